/*
 * Counts how often the work behind `oncePerVersion` really runs, with a lock that makes its first
 * run fail.
 */
import { expect, test } from "vitest";

import { oncePerVersion } from "./once-per-version.ts";

test("work is done once for each version of a file, and again after it has failed", async () => {
  let isLocked = true;
  let done = 0;
  const count = oncePerVersion(() =>
    isLocked ? Promise.reject(new Error("EBUSY")) : Promise.resolve((done += 1)),
  );
  const [old, changed] = [1, 2].map((mtimeMs) => ({ size: 1, mtimeMs }));
  await expect(count("a.png", old!)).rejects.toThrow("EBUSY");
  isLocked = false;
  // The first two share one run although neither has settled; another `mtimeMs` starts the second.
  const answers = [count("a.png", old!), count("a.png", old!), count("a.png", changed!)];
  expect(await Promise.all(answers)).toEqual([1, 1, 2]);
});
