/*
 * Imports a picture through a fake bridge and a fake `Image`, and expects a path and size only
 * when the picture can be decoded; otherwise the result is null.
 */
import { afterEach, expect, test, vi } from "vitest";

import { installFakeBridge } from "../../store/testing/fake-bridge.ts";
import { importMapPicture } from "./import-picture.ts";

afterEach(() => void vi.unstubAllGlobals());

test.each([
  ["a picture", 40, { picture: { path: "images/maps/new.png" }, size: { width: 40, height: 40 } }],
  ["a file that is none", 0, null],
])("%s goes onto a map only if it can be shown there", async (_what, naturalWidth, taken) => {
  const core = installFakeBridge();
  core.answer("importImage", () => async () => ({
    relativePath: "images/maps/new.png",
    bytesCopied: 1,
    sourceFilename: "new.png",
  }));
  vi.stubGlobal(
    "Image",
    class {
      /**
       * The name on the right is the test's parameter, so 40 decodes and 0 is refused.
       */
      naturalWidth = naturalWidth;
      naturalHeight = naturalWidth;
      decode = () => (naturalWidth > 0 ? Promise.resolve() : Promise.reject(new Error("no picture")));
    },
  );
  expect(await importMapPicture()).toEqual(taken);
  core.uninstall();
});
