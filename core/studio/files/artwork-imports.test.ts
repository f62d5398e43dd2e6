/*
 * Sends a folder of good, empty, repeated and unsupported files through the importer, together
 * with two single paths, and compares the copies and the refusals. Then it reads the stored list
 * back and tries to approve a picture that has no place yet.
 */
import { join } from "node:path";

import { expect, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import type { ConvertPictureToWebp } from "../../shell/picture-conversion.ts";
import {
  addArtworkImports,
  expandImportPaths,
  readArtworkImports,
  updateArtworkImport,
} from "./artwork-imports.ts";

/** The real one needs a browser. */
const convert: ConvertPictureToWebp = async (bytes) => {
  // Fails on an empty file, as for a broken picture, and otherwise returns the bytes unchanged.
  if (bytes.length === 0) throw new Error("no picture");
  return { bytes, width: 2, height: 1, originalWidth: 4, originalHeight: 2 };
};

test("each picture is copied once under a name that reads back, and a refused one stops no other", async () => {
  await using home = await worldOnDisk({
    "in/Café.PNG": "a",
    "in/empty.png": "",
    "in/twin.jpg": "a",
    "in/wait....png": "b",
    "in/notes.txt": "",
    "in/deeper/c.png": "c",
  });
  const base = { root: home.world, folder: "_packs/river-folk" };
  // The folder gives its four pictures by name, without `notes.txt` and without the subfolder. The
  // two single paths pass through as they are, to be refused later.
  const paths = await expandImportPaths([
    join(home.world, "in"),
    join(home.world, "gone.png"),
    join(home.world, "in/notes.txt"),
  ]);
  const { imports, skipped } = await addArtworkImports(
    base,
    paths.map((sourcePath) => ({ sourcePath })),
    new Date(),
    convert,
  );

  expect(imports.map(({ id, file }) => file.replace(id, "ID"))).toEqual([
    "_author/imports/ID-Caf.webp",
    "_author/imports/ID-wait.webp",
  ]);
  // In the order of the requests: `empty.png`, `twin.jpg` with the same bytes as `Café.PNG`,
  // `gone.png` and `notes.txt`.
  expect(skipped.map(({ reason }) => reason)).toEqual([
    "Tavro could not read this picture.",
    "This picture is already in the importer.",
    "Tavro could not read this file.",
    "Only PNG, JPG and WebP pictures can be imported.",
  ]);
  expect(await readArtworkImports(base)).toEqual(imports);
  await expect(updateArtworkImport(base, imports[0]!.id, { status: "approved" })).rejects.toThrow(
    "names where it went",
  );
});
