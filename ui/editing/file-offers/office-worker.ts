/** A thread that reads what office programs wrote. */
import type { ToOfficeWorker } from "./read-apart.ts";
import { readOfficeFile } from "./office-file.ts";

addEventListener("message", ({ data }: MessageEvent<ToOfficeWorker>) => {
  // The window hears of nothing else that fails here.
  readOfficeFile(data).then((reading) => postMessage(reading), reportError);
});
