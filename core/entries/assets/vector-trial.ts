/**
 * A vector picture of a kilobyte can take minutes to draw, and would take the window with it. So each is drawn once in a
 * process of its own first.
 */
import type { Stats } from "node:fs";

import type { Windows } from "../../../runtime/index.ts";
import { readPlainFile } from "../../base/plain-files.ts";
import { createHiddenWorker } from "../../shell/hidden-worker.ts";

const PATIENCE_MS = 5_000;
/**
 * After so many that were too slow, each other one gets less time: the window asks for its screens in the same queue as for its
 * pictures, and would open none until all have been tried.
 */
const MANY = 2;
const LITTLE_PATIENCE_MS = 500;

/** Whether the window may draw this file. */
export type VectorTrial = (file: string, facts: Pick<Stats, "size" | "mtimeMs">) => Promise<boolean>;

export function createVectorTrial(windows: Pick<Windows, "createHiddenPage">): VectorTrial {
  let failures = 0;
  const patience = () => (failures < MANY ? PATIENCE_MS : LITTLE_PATIENCE_MS);
  const draw = createHiddenWorker(windows, TRIAL_PAGE, patience);
  const verdicts = new Map<string, Promise<boolean>>();

  async function judge(file: string): Promise<boolean> {
    const picture = (await readPlainFile(file)).toString("base64");
    return draw("drawPicture", [picture]).then(
      () => true,
      () => {
        failures += 1;
        return false;
      },
    );
  }

  return (file, { size, mtimeMs }) => {
    const version = `${file}\0${size}\0${mtimeMs}`;
    const verdict = verdicts.get(version) ?? judge(file);
    verdicts.set(version, verdict);
    return verdict;
  };
}

/** A damaged picture is none to the window either, and harms nobody. */
const TRIAL_PAGE = `<!doctype html>
<meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="default-src 'none'; script-src 'unsafe-inline'; img-src data:">
<script>
  async function drawPicture(base64) {
    const picture = new Image();
    const isLoaded = new Promise((done) => {
      picture.onload = () => done(true);
      picture.onerror = () => done(false);
    });
    picture.src = "data:image/svg+xml;base64," + base64;
    if (!(await isLoaded)) return;
    // Read back, it is drawn at once and by this process.
    const pen = new OffscreenCanvas(1024, 1024).getContext("2d", { willReadFrequently: true });
    pen.drawImage(picture, 0, 0, 1024, 1024);
    pen.getImageData(0, 0, 1, 1);
  }
</script>`;
