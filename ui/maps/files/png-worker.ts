/** A thread that puts the bands of a large picture together and packs them: the window would stand still meanwhile. */

export type ToPngWorker = { width: number; height: number } | { band: ImageBitmap; top: number } | "pack";
/** A picture once it is packed; null says that the next part can come. */
export type FromPngWorker = Blob | null;

let context: OffscreenCanvasRenderingContext2D | null = null;

function take(message: ToPngWorker): Promise<Blob> | null {
  if (message === "pack") return context!.canvas.convertToBlob({ type: "image/png" });
  if ("band" in message) {
    context!.drawImage(message.band, 0, message.top);
    message.band.close();
  } else {
    // It is only read back, so the graphics card would be a detour.
    context = new OffscreenCanvas(message.width, message.height).getContext("2d", {
      willReadFrequently: true,
    });
  }
  return null;
}

async function answer(message: ToPngWorker): Promise<void> {
  const part: FromPngWorker = await take(message);
  postMessage(part);
}

addEventListener("message", ({ data }: MessageEvent<ToPngWorker>) => {
  // The window hears of nothing else that fails here.
  answer(data).catch(reportError);
});
