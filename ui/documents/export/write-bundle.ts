/** Hands a bundle to the core a portion at a time, so that the work can be watched and stopped. */
import type { ExportBundlePayload, ExportBundleResult } from "../../../common/documents/export-bundle.ts";
import { bridge } from "../../bridge/devadidov.ts";
import type { Bundle } from "./build-bundle.ts";
import { engineFiles, type EngineChoices } from "./engine-files.ts";
import { mapsForReaders } from "./map-for-readers.ts";

export interface BundleWatcher {
  /** From 0 to 1. */
  onProgress: (done: number) => void;
  signal: AbortSignal;
}

export interface BundleWritten extends ExportBundleResult {
  /** The manifest comes last, so a bundle that was stopped did not get one. */
  isStopped: boolean;
}

/**
 * 250 items in portions of 100 make lists of 100, 100 and 50. No items make no portion, and so no
 * call to the core.
 */
function inPortions<Item>(items: readonly Item[], size: number): Item[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, at) =>
    items.slice(at * size, (at + 1) * size),
  );
}

export async function writeBundle(
  destination: string,
  bundle: Bundle,
  engine: EngineChoices,
  { onProgress, signal }: BundleWatcher,
): Promise<BundleWritten> {
  const total: BundleWritten = {
    destination,
    writtenFiles: 0,
    copiedImages: 0,
    skippedImages: 0,
    errors: [],
    isStopped: false,
  };
  // The share of the progress that goes to making the engine files. With 0.25 and 8 portions, the
  // bar stands at 0.25 + 0.75 × 2 / 8 = 0.4375 after the second.
  const preparing = engine.json || engine.csv ? 0.25 : 0;
  try {
    const files = await engineFiles(bundle, engine, async (done) => {
      onProgress(done * preparing);
      // Waiting for a timer lets the window draw and take clicks. The signal is looked at
      // afterwards, so a stop during the wait counts at once.
      await new Promise((drawn) => setTimeout(drawn));
      signal.throwIfAborted();
    });
    const { drawings, imagesToCopy, errors } = await mapsForReaders(bundle);
    total.errors.push(...errors);
    const portions: Partial<ExportBundlePayload>[] = [
      ...inPortions(bundle.entries, 100).map((entries) => ({ entries })),
      ...inPortions(imagesToCopy, 10).map((paths) => ({ imagesToCopy: paths })),
      ...[...drawings, ...files].map((file) => ({ files: [file] })),
      { manifest: { ...bundle.manifest, generatedAt: new Date().toISOString() } },
    ];
    for (const [index, portion] of portions.entries()) {
      // A stop takes hold between portions; one that has been sent is waited for and counted.
      signal.throwIfAborted();
      // The empty lists stand in for whatever the portion does not carry, so `portion` must be
      // spread after them.
      const answer = await bridge().writeExportBundle({
        destination,
        entries: [],
        imagesToCopy: [],
        ...portion,
      });
      // A refusal ends the run with the counts so far, and the portions after it, the manifest
      // among them, are not sent.
      if (answer.refused !== undefined) return { ...total, refused: answer.refused };
      total.writtenFiles += answer.writtenFiles;
      total.copiedImages += answer.copiedImages;
      total.skippedImages += answer.skippedImages;
      total.errors.push(...answer.errors);
      onProgress(preparing + ((1 - preparing) * (index + 1)) / portions.length);
    }
    return total;
  } catch (error) {
    // `throwIfAborted` throws the signal's own reason, so comparing identity tells a stop from a
    // real failure, which goes on to the caller.
    if (error === signal.reason) return { ...total, isStopped: true };
    throw error;
  }
}
