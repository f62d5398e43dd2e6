/*
 * Puts folders and archives on disk and reads them through readMigrationSource, so the walk, the
 * budget, the decoding and the unpacking are tested together. Small limits make two files and a
 * hundred bytes enough to reach the edges. The archive tests also cover the unpacked copies, which
 * outlive the read until they are released.
 */
import { existsSync } from "node:fs";
import { readFile, symlink, writeFile } from "node:fs/promises";
import { basename, join } from "node:path";

import { expect, test } from "vitest";

import { MIGRATION_LIMITS } from "../../../common/documents/migration.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { writePackZip } from "../../packs/format/pack-zip.ts";
import { readMigrationSource, releaseAllSources } from "./migration-source.ts";
import { newBudget } from "./reading-budget.ts";

const small = () => newBudget({ ...MIGRATION_LIMITS, maxFiles: 2, maxTextFileBytes: 100 });

async function read(name: string, bytes: Buffer) {
  await using home = await worldOnDisk({});
  await writeFile(join(home.folder, name), bytes);
  // The await keeps the temporary world standing until the read is over; without it the folder
  // would be removed while it is being read.
  return await readMigrationSource("notion", join(home.folder, name), small());
}

test("a folder gives no settings and nothing behind a link, and lists what is over a limit", async () => {
  await using home = await worldOnDisk({
    ".obsidian/app.json": "{}",
    "a.md": "A",
    "b.md": "x".repeat(101),
    "c/d.png": "",
    "e.md": "",
  });
  await symlink(home.dataFolder, join(home.world, "a-link"), "junction");
  // In name order, a.md takes the first of two places, b.md fails at 101 bytes without using one,
  // d.png takes the second, and nothing is left for e.md. Arrays must match in length, so this
  // also proves that the link and .obsidian gave nothing.
  expect(await readMigrationSource("obsidian", home.world, small())).toMatchObject({
    bundle: {
      files: [{ path: "a.md", text: "A" }, { absPath: join(home.world, "c/d.png") }],
      skipped: [
        { path: "b.md", reason: "too-large" },
        { path: "e.md", reason: "too-many-files" },
      ],
    },
  });
});

test("what older Windows programs wrote keeps its letters", async () => {
  await using home = await worldOnDisk({ "utf-8.md": "\uFEFFЖ" });
  // In Windows-1252 the bytes E9, 96 and 80 are é, the dash and the euro sign.
  await writeFile(join(home.world, "ansi.md"), Buffer.from("Caf\xE9 \x96 \x80\x35", "latin1"));
  // Ten bytes less one: four whole letters and half of the fifth. The broken end must cost that
  // letter alone, not turn the file into another encoding.
  await writeFile(join(home.world, "cut.md"), Buffer.from("Жабаж").subarray(0, -1));
  await writeFile(join(home.world, "unicode.txt"), Buffer.from("\uFEFFЖ", "utf16le"));
  expect(await readMigrationSource("obsidian", home.world)).toMatchObject({
    bundle: { files: [{ text: "Café – €5" }, { text: "Жаба\uFFFD" }, { text: "Ж" }, { text: "Ж" }] },
  });
});

test("the parts of a zip are read as one, without bombs and climbing names, until they are released", async () => {
  const sound = await writePackZip([
    ["zz/out.md", "!"],
    ["bomb.md", "0".repeat(5000)],
    ["b.md", "B"],
  ]);
  // Latin1 keeps one character for each byte, and the new name is as long as the old, so the
  // offsets in the archive still hold.
  const climbing = Buffer.from(sound.toString("latin1").replaceAll("zz/out", "../out"), "latin1");
  // As Windows writes it.
  const map = await writePackZip([["a/Mapa ~.png", "map"]]);
  // The byte A4 is ñ in the old DOS code pages.
  const parts = [
    ["1.zip", climbing],
    ["2.zip", Buffer.from(map.toString("latin1").replaceAll("~", "\xA4"), "latin1")],
  ] as const;
  const answer = await read("export.ZIP", await writePackZip(parts));
  if (!answer.ok) throw new Error(answer.message);
  expect(answer.bundle.skipped).toEqual([
    { path: "../out.md", reason: "unsafe-path" },
    { path: "bomb.md", reason: "too-large" },
  ]);
  // Refused entries use up no place, so both files fit a limit of two that the parts share.
  expect(answer.bundle.files.map(({ path }) => path)).toEqual(["a/Mapa ñ.png", "b.md"]);
  const copy = answer.bundle.files[0]!.absPath!;
  // The listed path keeps its ñ, while the name on disk is reduced to plain characters.
  expect([basename(copy), await readFile(copy, "utf8")]).toEqual(["Mapa _.png", "map"]);
  releaseAllSources();
  expect(existsSync(copy)).toBe(false);
});

test("a cut-off zip, an empty one and another format are refused", async () => {
  // A sound archive whose one file lies in an ignored folder, so it opens and yet gives nothing.
  const zip = await writePackZip([[".trash/a.md", "A"]]);
  expect(await read("a.zip", zip.subarray(0, 40))).toMatchObject({ reason: "bad-zip" });
  expect(await read("a.zip", zip)).toMatchObject({ reason: "empty" });
  // The bytes are a good zip; the extension alone decides.
  expect(await read("a.7z", zip)).toMatchObject({ reason: "unsupported" });
});
