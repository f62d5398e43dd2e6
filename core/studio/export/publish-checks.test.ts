/*
 * Puts a small pack archive by hand at the place where a passed check leaves one and reads it back
 * as a customer's preview. No export runs here. The entry's picture is reached in two steps, from
 * the link in its front matter to the asset with that id, and from there to the asset's file path.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { dirname } from "node:path";

import { expect, test } from "vitest";

import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { writePackZip } from "../../packs/format/pack-zip.ts";
import { preparedArchivePath } from "../prepared-archive.ts";
import { readInstalledArchive } from "./publish-checks.ts";

test("what a customer would get is shown with the picture that its type has a field for", async () => {
  const type = (id: string, fields: string) =>
    `id: ${id}\nname: ${id}\nfolder: ${id}s\nsort_order: 1\ncustom: true\nfields: ${fields}\n`;
  await using home = await worldOnDisk({
    "_schemas/ship.yaml": type("ship", "[{ id: figurehead, name: Figurehead, type: image_asset }]"),
    "_schemas/asset.yaml": type("asset", "[]"),
  });
  const archive = preparedArchivePath(home.dataFolder, "fleet");
  await mkdir(dirname(archive), { recursive: true });
  // The asset's id is its file name, so `[[hera]]` finds assets/hera.md.
  const files = {
    "manifest.yaml": "",
    "ships/argo.md": '---\nfigurehead: "[[hera]]"\n---\n',
    "assets/hera.md": "---\nfile_path: images/hera.png\n---\n",
  };
  await writeFile(archive, await writePackZip(Object.entries(files)));
  const pack = { root: home.world, dataFolder: home.dataFolder, packId: "fleet" };
  expect((await readInstalledArchive(pack))?.entries).toMatchObject([
    { id: "argo", image: "images/hera.png" },
  ]);
});
