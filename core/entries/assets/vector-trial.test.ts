import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import type { HiddenPage } from "../../../runtime/index.ts";
import { createVectorTrial } from "./vector-trial.ts";

/** Never draws anything. */
function stuckPage(): HiddenPage {
  const listeners: (() => void)[] = [];
  return {
    call: () => new Promise(() => {}),
    isDestroyed: () => false,
    onClosed(listener) {
      listeners.push(listener);
      return () => {};
    },
    close: () => listeners.forEach((listener) => listener()),
  };
}

test("a world full of pictures that take for ever holds up the window for a few of them only", async () => {
  const folder = await mkdtemp(join(tmpdir(), "vectors-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, "endless.svg");
  await writeFile(file, "<svg/>");
  let waited = 0;
  const clock = vi.spyOn(globalThis, "setTimeout").mockImplementation((work, time = 0) => {
    waited += time;
    queueMicrotask(work);
    return undefined as never;
  });
  onTestFinished(() => clock.mockRestore());

  const tryVector = createVectorTrial({ createHiddenPage: async () => stuckPage() });
  const pictures = Array.from({ length: 20 }, (_, size) => tryVector(file, { size, mtimeMs: 0 }));
  expect(await Promise.all(pictures)).toEqual(pictures.map(() => false));
  expect(waited).toBeLessThan(20_000);
});
