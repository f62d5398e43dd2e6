/*
 * Checks that the measured size decides before any decoding: 22,000 by 1 is refused, while 16,384
 * by 1, exactly the limit, goes through.
 */
import { expect, test, vi } from "vitest";

import { decodePicture } from "./decode-picture.ts";

test("a few kilobytes that stand for gigabytes are not decoded", async () => {
  const decode = vi.fn<() => Promise<string>>().mockResolvedValue("decoded");
  vi.stubGlobal("createImageBitmap", decode);
  let naturalWidth = 22_000;
  vi.stubGlobal(
    "Image",
    class {
      onload = () => {};
      /**
       * Reads the outer variable at each construction, so reassigning it changes what the next
       * picture measures.
       */
      naturalWidth = naturalWidth;
      naturalHeight = 1;
      set src(_address: string) {
        queueMicrotask(() => this.onload());
      }
    },
  );
  await expect(decodePicture(new Blob())).rejects.toMatchObject({ width: 22_000, height: 1 });
  expect(decode).not.toHaveBeenCalled();
  naturalWidth = 16_384;
  expect(await decodePicture(new Blob())).toBe("decoded");
});
