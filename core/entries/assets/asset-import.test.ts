/*
 * Runs real imports against a temporary world on the disk and then looks at what lies there. The
 * world is a folder inside the temporary one, so the sources can lie beside it without counting as
 * its files. `bringIn` sends a request through the whole import, and `filesOfWorld` and
 * `registered` read back the files and the rows of the register. Tests of the naming functions,
 * which need no disk, stand at the end.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import type { AssetImportRequest, AssetImportResult } from "../../../common/assets.ts";
import { importedFileName, sanitiseSegment } from "./asset-file-names.ts";
import { importImageIntoWorld, persistAssetImport } from "./asset-import.ts";
import { setSaveNoticeListener } from "../../base/save-notices.ts";
import { loadAssetManifest } from "../../formats/asset-manifest.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";

let folder: string;
let world: string;
beforeEach(async () => {
  folder = await mkdtemp(path.join(tmpdir(), "asset-import-"));
  world = path.join(folder, "world");
  await mkdir(world);
});
afterEach(async () => {
  // Puts `console.warn` back even when the test that silenced it failed halfway.
  vi.restoreAllMocks();
  await rm(folder, { recursive: true, force: true });
});

/**
 * The content defaults to the name, so files of different names have different bytes and are not
 * taken for the same asset. The same name written again replaces the earlier source.
 */
async function fileOutside(name: string, content: string | Uint8Array = name): Promise<string> {
  const file = path.join(folder, name);
  await writeFile(file, content);
  return file;
}

/**
 * `more` is spread last and can replace the lane and the folder. The folder map knows the one type
 * `asset`, which is why an entry of type `ship` is refused further down.
 */
function bringIn(sourcePath: string, more: Partial<AssetImportRequest> = {}): Promise<AssetImportResult> {
  const request = { lane: "image", sourcePath, destSubfolder: "assets", ...more } as const;
  return persistAssetImport(world, request, { asset: "assets" });
}

/**
 * `id: null` is a placeholder that the import fills. The size is measured only if a test adds
 * `dimensions: null`.
 */
const entry = (fields: Record<string, unknown> = {}) => ({
  type: "asset",
  idBase: "map",
  avoidIds: [],
  frontmatter: { id: null, name: "Map", ...fields },
  body: "",
});

/**
 * Sorted because the order in which a folder is listed is not promised. Folders themselves are
 * left out, so an empty one would not show.
 */
const filesOfWorld = async () =>
  (await readdir(world, { recursive: true, withFileTypes: true }))
    .filter((one) => one.isFile())
    .map((one) => path.relative(world, path.join(one.parentPath, one.name)))
    .sort();

/**
 * A register that is not valid is returned whole, so that a failed comparison shows its state and
 * not just a missing list.
 */
const registered = async () => {
  const manifest = await loadAssetManifest(world);
  return manifest.state === "valid" ? manifest.assets : manifest;
};

/** One pixel. */
const pixel = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

test("the entry of a pasted picture tells the name that the person gave it", async () => {
  const pasted = await fileOutside("tavro-f161.png");
  await bringIn(pasted, { preferredFilename: "Sketch of the keep.png", entry: entry() });
  const written = await readFile(path.join(world, "assets/map.md"), "utf8");
  expect(written).toContain("filename: Sketch of the keep.png");
});

test("two pictures that got one name from us have two in the world, on whichever computer", async () => {
  const paste = async (content: string) => {
    const sourcePath = await fileOutside("tavro-f161.png", content);
    const name = { preferredFilename: "Pasted picture.png", isNameOurs: true };
    const landed = await bringIn(sourcePath, { ...name, entry: { ...entry(), idBase: "pasted-picture" } });
    // The world is emptied after each paste, as if the next one happened on another computer. No
    // file or row of the first can then be the reason why the second gets another name.
    await rm(world, { recursive: true });
    await mkdir(world);
    return landed.ok && [landed.relativePath, landed.entry?.relativePath];
  };
  const [harbour, murder] = [await paste("harbour"), await paste("murder")];
  // Four different values: two paths of pictures and two of entries. A refused import would put
  // false in the list and make the set smaller.
  expect(new Set([harbour, murder].flat()).size).toBe(4);
  // The mark comes from the bytes alone, so the same picture gets the same two names in a fresh
  // world.
  expect(await paste("harbour")).toEqual(harbour);
});

test("a picture, its row and its entry come in together; the same picture again is the same file", async () => {
  // Each run of characters that cannot stay becomes one hyphen: the space and the opening bracket
  // together give one, the closing bracket another, hence `My-Map-final-.PNG`. The extension keeps
  // its capitals because it is compared in lower case.
  const map = await fileOutside("My Map (final).PNG", pixel);
  const first = await bringIn(map, { entry: entry({ dimensions: null }) });
  expect(first).toMatchObject({
    ok: true,
    relativePath: "images/assets/My-Map-final-.PNG",
    bytesCopied: pixel.length,
    dimensions: "1x1",
    entry: { type: "asset", id: "map", relativePath: "assets/map.md" },
  });
  const written = parseMarkdownUncached(await readFile(path.join(world, "assets/map.md"), "utf8")).data;
  expect(written).toMatchObject({
    id: "map",
    file_path: "images/assets/My-Map-final-.PNG",
    filename: "My Map (final).PNG",
    dimensions: "1x1",
  });
  const rows = await registered();
  expect(rows).toMatchObject([{ path: "images/assets/My-Map-final-.PNG", kind: "image" }]);

  const files = await filesOfWorld();
  // Only the bytes are the same here. The new name `other.png` counts for nothing, and the path of
  // the first import is returned.
  const again = await bringIn(await fileOutside("other.png", pixel));
  expect(again).toMatchObject({ ok: true, deduplicated: true, bytesCopied: 0 });
  expect(again).toMatchObject({ relativePath: "images/assets/My-Map-final-.PNG" });
  // A second entry may describe the same file.
  const described = await bringIn(map, { entry: entry({ dimensions: null }) });
  expect(described).toMatchObject({ deduplicated: true, entry: { id: "map-2" } });
  expect(await filesOfWorld()).toEqual([...files, "assets/map-2.md"].sort());
  expect(await registered()).toEqual(rows);
  // But none is made beside one that the page knows.
  const known = { ...entry(), describedFiles: ["images/assets/My-Map-final-.PNG"] };
  // The file is in the world and its entry is known to the page, so the import succeeds with
  // nothing to write.
  expect(await bringIn(map, { entry: known })).not.toHaveProperty("entry");
  expect(await filesOfWorld()).toEqual([...files, "assets/map-2.md"].sort());
  // As an attachment it is another thing.
  expect(await bringIn(map, { lane: "attachment" })).toMatchObject({ bytesCopied: pixel.length });
});

test("a registered picture that went missing keeps its identity when it comes back", async () => {
  const map = await fileOutside("map.png");
  const first = await bringIn(map);
  await rm(path.join(world, "images/assets/map.png"));
  // Another folder is asked for, so the row has to move along: one row with the old identity and
  // the new path, not a second row.
  const back = await bringIn(map, { destSubfolder: "maps" });
  expect(back).toMatchObject({ ok: true, relativePath: "images/maps/map.png" });
  expect(back).toMatchObject({ assetUid: (first as { assetUid?: string }).assetUid });
  expect(await registered()).toMatchObject([{ path: "images/maps/map.png" }]);

  // One whose bytes are others now is another picture's place.
  await writeFile(path.join(world, "images/maps/map.png"), "painted over");
  // The row still names these bytes, but the file at its path holds others. The row is left alone,
  // `map.png` counts as taken, and the import adds a file and a row of its own.
  expect(await bringIn(map, { destSubfolder: "maps" })).toMatchObject({
    relativePath: "images/maps/map-2.png",
  });
  expect(await registered()).toHaveLength(2);
});

// `Map.png` becomes `Map-2.png` because `map.png` is there. Its file is then deleted but its row
// stays, so the third import passes over both names and ends at `map-3.png`.
test("never takes a name that a file or a row has, in whatever case", async () => {
  await bringIn(await fileOutside("map.png", "one"));
  await bringIn(await fileOutside("Map.png", "two"));
  await rm(path.join(world, "images/assets/Map-2.png"));
  const third = await bringIn(await fileOutside("map.png", "three"));
  expect(third).toMatchObject({ relativePath: "images/assets/map-3.png" });
});

test("a register that cannot be read stays as it is, and the file comes in without it", async () => {
  // Readable as text, but `assets` holds a word where a list is needed.
  const damaged = "assets: nothing\n";
  await mkdir(path.join(world, "_world"));
  await writeFile(path.join(world, "_world/asset-manifest.yaml"), damaged);
  const warned = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const result = await bringIn(await fileOutside("map.png"), { entry: entry() });
  expect(result).toMatchObject({ ok: true, notice: expect.stringContaining("`assets` is not a list") });
  expect(result).not.toHaveProperty("assetUid");
  expect(warned).toHaveBeenCalledOnce();
  // What answers no notice tells the person itself.
  const told = vi.fn<(message: string) => void>();
  // The listener is shared by the whole module, so it is taken off again below, before another
  // test can reach it.
  setSaveNoticeListener(told);
  await importImageIntoWorld(world, await fileOutside("sea.png"), "maps");
  setSaveNoticeListener(null);
  expect(told).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(/^images\/maps\/sea\.png is in your world.*_world\/asset-manifest\.yaml/),
  );
  // Two imports went past the damaged register, and its text is still the same to the letter.
  expect(await readFile(path.join(world, "_world/asset-manifest.yaml"), "utf8")).toBe(damaged);
});

test("a picture without a readable size has none in its entry", async () => {
  // The extension is all that the import demands of a picture, so these bytes come in. Their size
  // cannot be read, and the placeholder is removed from the entry.
  await bringIn(await fileOutside("torn.png", "no picture"), { entry: entry({ dimensions: null }) });
  expect(await readFile(path.join(world, "assets/map.md"), "utf8")).not.toContain("dimensions");
});

test("what cannot come in is refused in a sentence and leaves no trace", async () => {
  const song = await fileOutside("song.mp3");
  const map = await fileOutside("map.png");
  await mkdir(path.join(folder, "folder.png"));
  // The song exists but fails on its extension. The folder has a fitting extension and fails only
  // when the disk is asked what it is.
  const refusals = [
    [song, {}, "invalid-intent", 'unsupported image extension ".mp3", supported: .png, .jpg, '],
    [
      path.join(folder, "gone.png"),
      {},
      "unreadable-target",
      "the file to import could not be read (it is not there)",
    ],
    [
      path.join(folder, "folder.png"),
      {},
      "unreadable-target",
      "the file to import could not be read (it is not a file)",
    ],
    [map, { entry: { ...entry(), type: "ship" } }, "invalid-intent", "'ship' is not an Entry type in this"],
  ] as const;
  for (const [file, more, status, error] of refusals) {
    // Each case runs twice, because a refusal that left something behind could change the second
    // answer.
    expect(await bringIn(file, more)).toMatchObject({ ok: false, status });
    expect(await bringIn(file, more)).toHaveProperty("error", expect.stringContaining(error));
  }
  // The `ship` case is refused after a place for the file was already chosen. Still no file is
  // there, since the decision only reads.
  expect(await filesOfWorld()).toEqual([]);
});

// No case sets `isNameOurs`, so the mark shows up only where the cleaned name is empty or begins
// with a dot. `海.v2.png` is cleaned to `.v2.png`, gets `image` in front, and the mark goes before
// the last extension. `cover.png` keeps its own ending inside the stem, because the source is a
// `.webp`.
test.each([
  ["image", "/a/Report Final.PDF", undefined, "Report-Final.PDF"],
  ["image", "/a/photo.jpeg", "Portrait", "Portrait.jpeg"],
  ["image", "/a/x.webp", "cover.png", "cover.png.webp"],
  ["image", "/a/海.png", undefined, "image-6f1e08b2.png"],
  ["image", "/a/海.png", "海", "image-6f1e08b2.png"],
  ["image", "/a/海.v2.png", undefined, "image.v2-6f1e08b2.png"],
  ["attachment", "/a/Travel notes", undefined, "Travel-notes"],
  ["attachment", "/a/notes", "..", "file-6f1e08b2"],
  ["attachment", `/a/${"n".repeat(250)}.txt`, undefined, `${"n".repeat(200)}.txt`],
] as const)("%s %s, preferred %s, is stored as %s", (lane, sourcePath, preferred, name) => {
  const request = { lane, sourcePath, ...(preferred && { preferredFilename: preferred }) };
  // The first eight characters of this hash make the mark, `-6f1e08b2`.
  expect(importedFileName(request, "6f1e08b2d5")).toBe(name);
});

test("a folder name leads nowhere else", () => {
  // In `../..` the slash becomes a hyphen, and `..-..` is an ordinary folder name. Names made of
  // dots alone come out empty.
  expect(["Old Maps/Region 1", "..", ".", "../.."].map(sanitiseSegment)).toEqual([
    "Old-Maps-Region-1",
    "",
    "",
    "..-..",
  ]);
});
