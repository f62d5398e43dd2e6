/** Packing pictures in a thread of its own. The window would stand still, or pack a small one only when it is idle. */
import type { FromPngWorker, ToPngWorker } from "./png-worker.ts";

/** What is asked of it fails at once when the signal says stop. */
export function startPngWorker(signal?: AbortSignal) {
  const worker = new Worker(new URL("png-worker.js", document.baseURI));
  const ask = (message: ToPngWorker, handedOver: Transferable[] = []) =>
    new Promise<FromPngWorker>((resolve, reject) => {
      signal?.throwIfAborted();
      signal?.addEventListener("abort", () => reject(new Error("stopped")), { once: true });
      worker.onmessage = ({ data }: MessageEvent<FromPngWorker>) => resolve(data);
      worker.onerror = ({ message: why }) =>
        reject(new Error("the picture could not be saved as PNG", { cause: why }));
      worker.postMessage(message, handedOver);
    });
  async function pack(): Promise<Uint8Array> {
    const packed = await ask("pack");
    if (!packed) throw new Error("the picture could not be saved as PNG");
    return new Uint8Array(await packed.arrayBuffer());
  }
  return { ask, pack, end: () => worker.terminate() };
}

export async function packPng(picture: ImageBitmap): Promise<Uint8Array> {
  const { width, height } = picture;
  const worker = startPngWorker();
  try {
    await worker.ask({ width, height });
    await worker.ask({ band: picture, top: 0 }, [picture]);
    return await worker.pack();
  } finally {
    worker.end();
  }
}
