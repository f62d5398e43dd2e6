/*
 * Checks importCover on a temporary world with made-up converters, so the photo's bytes need not
 * be a real image.
 */
import { join } from "node:path";

import { expect, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import type { ConvertPictureToWebp } from "../../shell/picture-conversion.ts";
import { importCover } from "./cover.ts";

test("of a large photo the world gets a small cover, and of what is no picture nothing", async () => {
  await using home = await worldOnDisk({});
  // `../` puts the photo outside the world's folder, as a chosen source would be.
  await home.write("../Fens.jpg", "large photo");
  const sizes = { width: 1, height: 1, originalWidth: 9, originalHeight: 9 };
  const scale: ConvertPictureToWebp = async () => ({ bytes: Buffer.from("small"), ...sizes });
  const photo = join(home.folder, "Fens.jpg");
  // The converter's rejection must surface as importCover's own message, not as `none`.
  await expect(importCover(home.world, photo, () => Promise.reject(new Error("none")))).rejects.toThrow(
    "Tavro could not read this picture.",
  );
  const cover = await importCover(home.world, photo, scale);
  expect([cover, await home.read(cover)]).toEqual(["images/covers/Fens.webp", "small"]);
});
