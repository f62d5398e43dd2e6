/*
 * Follows a picture from the request through the pending store to a file in a world. Drawing,
 * converting and importing are passed in, so each can be replaced by one that answers at once or
 * fails.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test, vi } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { importImageIntoWorld } from "../../entries/assets/asset-import.ts";
import { createPendingPictures } from "./pending-pictures.ts";
import { discardPicture, generatePicture, keepPicture, type PictureKeeping } from "./picture-maker.ts";

const bytes = Buffer.from("drawn");

test("only a fitting description and shape reach the broker", async () => {
  const pending = createPendingPictures();
  const draw = vi.fn<NonNullable<Parameters<typeof generatePicture>[2]>>(
    async () => ({ kind: "ok", bytes, format: "webp", shape: "square" }) as const,
  );
  // Blank, one character too long, and a shape in the wrong case.
  for (const [prompt, shape] of [
    ["  ", "square"],
    ["a".repeat(4001), "square"],
    ["a", "Portrait"],
  ])
    expect(await generatePicture({ prompt, shape }, pending, draw)).toEqual({ kind: "invalid-request" });
  const prompt = "a".repeat(4000);
  // 4002 characters as sent, so the length has to be measured after trimming.
  expect(await generatePicture({ prompt: ` ${prompt}\n`, shape: "square" }, pending, draw)).toMatchObject({
    previewDataUrl: "data:image/webp;base64,ZHJhd24=",
  });
  // A single call: the three refused requests never got here.
  expect(draw.mock.calls).toEqual([[{ prompt, shape: "square" }]]);
});

test("a picture is held until it is discarded, pushed out by a fifth, or over an hour old", () => {
  let now = 0;
  const pending = createPendingPictures(() => now);
  const ids = Array.from({ length: 5 }, () => pending.add(bytes, "square"));
  const held = () => ids.map((id) => pending.get(id) !== undefined);
  // Ids are looked up in lower case, so this one is found.
  discardPicture(ids[2]?.toUpperCase(), pending);
  // Exactly an hour old is still held; one millisecond more is too old.
  now = 3_600_000;
  expect(held()).toEqual([false, true, false, true, true]);
  now += 1;
  expect(held()).not.toContain(true);
});

// The steps share one pending picture and depend on their order: both failures must leave it held
// for the save that succeeds.
test("a picture whose save failed can be kept again, once, and leaves no temporary file", async () => {
  await using home = await worldOnDisk({ "scratch/other": "" });
  const pending = createPendingPictures();
  const sizes = { width: 1, height: 1, originalWidth: 1, originalHeight: 1 };
  const keeping: PictureKeeping = {
    pending,
    // Other bytes than the drawn ones, so the file shows which were saved.
    convert: async () => ({ bytes: Buffer.from("smaller"), ...sizes }),
    importImage: (...file) => importImageIntoWorld(home.world, ...file),
    temporaryFolder: join(home.world, "scratch"),
  };
  const request = {
    pictureId: pending.add(bytes, "square"),
    destSubfolder: "assets",
    entryId: "../../old harbour",
  };
  const refuse = () => Promise.reject(new Error("The disk is full."));

  expect(await keepPicture({ ...request, pictureId: "1" }, keeping)).toEqual({ kind: "invalid-request" });
  // A failed conversion gets a message of its own, while that of a failed import is passed on.
  expect(await keepPicture(request, { ...keeping, convert: refuse })).toMatchObject({
    message: "The picture could not be prepared for saving.",
  });
  expect(await keepPicture(request, { ...keeping, importImage: refuse })).toEqual({
    kind: "error",
    message: "The disk is full.",
  });
  const relativePath = "images/assets/old-harbour.webp";
  expect(await keepPicture(request, keeping)).toEqual({
    kind: "ok",
    relativePath,
    assetUid: expect.any(String),
  });
  // The save that succeeded let go of the picture.
  expect(await keepPicture(request, keeping)).toEqual({ kind: "gone" });
  expect(await readFile(join(home.world, relativePath), "utf8")).toBe("smaller");
  // The file that was there before stays, so the folder is not simply emptied.
  expect(await readdir(join(home.world, "scratch"))).toEqual(["other"]);
});
