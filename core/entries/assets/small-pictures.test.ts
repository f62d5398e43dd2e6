/*
 * Tests the making of small pictures with a fake hidden page, whose `call` fails, answers or hangs
 * as each test needs. What is checked is when the page is called again and how much time each
 * picture is given.
 */
import { expect, onTestFinished, test, vi } from "vitest";

import { createSmallPictures } from "./small-pictures.ts";

test("a small picture that could not be made in time is made when it is asked for again", async () => {
  const call = vi.fn<() => Promise<unknown>>(async () => ({ base64: "AAAA" }));
  call.mockRejectedValueOnce(new Error("The hidden page was closed."));
  const page = { call, isDestroyed: () => false, onClosed: () => () => {}, close: () => {} };
  const smallPicture = createSmallPictures({ createHiddenPage: async () => page });
  const ask = () => smallPicture(import.meta.filename, { size: 1, mtimeMs: 0 });
  await expect(ask()).rejects.toThrow("closed");
  // The base64 text `AAAA` decodes to three bytes.
  expect(await ask()).toHaveLength(3);
  expect(await ask()).toHaveLength(3);
  // One call failed and one succeeded; the third request was answered from the kept result.
  expect(call).toHaveBeenCalledTimes(2);
});

test("only a picture that was too slow leaves the next ones less time, and no damaged one", async () => {
  const given: number[] = [];
  // Notes each time limit and lets it run out almost at once, so no test waits 20 seconds.
  vi.spyOn(globalThis, "setTimeout").mockImplementation((work, time = 0) => {
    given.push(time);
    return setImmediate(work) as never;
  });
  vi.spyOn(globalThis, "clearTimeout").mockImplementation((timer) => clearImmediate(timer as never));
  onTestFinished(() => void vi.restoreAllMocks());
  const call = vi.fn<() => Promise<unknown>>(() => new Promise(() => {}));
  call.mockRejectedValueOnce(new Error("The source image could not be decoded."));
  const createHiddenPage = async () => {
    let isClosed: () => void = () => {};
    const onClosed = (listener: () => void) => ((isClosed = listener), () => {});
    return { call, isDestroyed: () => false, onClosed, close: () => isClosed() };
  };
  const smallPicture = createSmallPictures({ createHiddenPage });
  // The index serves as the size, so each request is another version and gets its own attempt.
  for (const [size, reason] of ["decoded", "closed", "closed"].entries())
    await expect(smallPicture(import.meta.filename, { size, mtimeMs: 0 })).rejects.toThrow(reason);
  // The damaged picture leaves the limit at 20 seconds; the first one that hangs cuts it to 3.
  expect(given).toEqual([20_000, 20_000, 3_000]);
});
