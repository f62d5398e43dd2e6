/*
 * Proves that vector pictures which never finish drawing cost the window little waiting in all,
 * and that a failed one is tried anew after a calm minute. Page and clock are both fakes, so the
 * test itself waits for nothing.
 */
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { expect, onTestFinished, test, vi } from "vitest";

import type { HiddenPage } from "../../../runtime/index.ts";
import { createVectorTrial } from "./vector-trial.ts";

function slowPage(isCalm: () => boolean): HiddenPage {
  const listeners: (() => void)[] = [];
  return {
    call: () => (isCalm() ? Promise.resolve(true) : new Promise(() => {})),
    isDestroyed: () => false,
    onClosed(listener) {
      listeners.push(listener);
      return () => {};
    },
    close: () => listeners.forEach((listener) => listener()),
  };
}

test("pictures that take for ever hold up the window a few times only, and each gets a second chance later", async () => {
  const folder = await mkdtemp(join(tmpdir(), "vectors-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const file = join(folder, "endless.svg");
  await writeFile(file, "<svg/>");
  let waited = 0;
  let isCalm = false;
  const later: (() => void)[] = [];
  // Waits for an answer end at once and their lengths are added up; timers of a minute or more are
  // kept until the test runs them.
  const clock = vi.spyOn(globalThis, "setTimeout").mockImplementation((work, time = 0) => {
    if (time >= 60_000) later.push(work);
    else if (!isCalm) {
      waited += time;
      queueMicrotask(work);
    }
    return { unref: () => {} } as never;
  });
  onTestFinished(() => clock.mockRestore());

  const tryVector = createVectorTrial({ createHiddenPage: async () => slowPage(() => isCalm) });
  // The sizes make twenty versions of one file.
  const pictures = Array.from({ length: 20 }, (_, size) => tryVector(file, { size, mtimeMs: 0 }));
  expect(await Promise.all(pictures)).toEqual(pictures.map(() => false));
  // Two waits of 5,000 ms and eighteen of 500 make 19,000; at full patience twenty would take
  // 100,000.
  expect(waited).toBeLessThan(20_000);

  isCalm = true;
  const tryAgain = () => tryVector(file, { size: 0, mtimeMs: 0 });
  // The first refusal is remembered, so a calm machine alone changes nothing until `forget` has
  // run.
  expect(await tryAgain()).toBe(false);
  for (const work of later) work();
  expect(await tryAgain()).toBe(true);
});
