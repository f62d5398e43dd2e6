import { expect, test, vi } from "vitest";

import { createSmallPictures } from "./small-pictures.ts";

test("a small picture that could not be made in time is made when it is asked for again", async () => {
  const call = vi.fn<() => Promise<unknown>>(async () => ({ base64: "AAAA" }));
  call.mockRejectedValueOnce(new Error("The hidden page was closed."));
  const page = { call, isDestroyed: () => false, onClosed: () => () => {}, close: () => {} };
  const smallPicture = createSmallPictures({ createHiddenPage: async () => page });
  const ask = () => smallPicture(import.meta.filename, { size: 1, mtimeMs: 0 });
  await expect(ask()).rejects.toThrow("closed");
  expect(await ask()).toHaveLength(3);
  expect(await ask()).toHaveLength(3);
  expect(call).toHaveBeenCalledTimes(2);
});
