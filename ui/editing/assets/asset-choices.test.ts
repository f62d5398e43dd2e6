/*
 * Checks how a file's kind is told from its name or stored value, how the picker words its offer
 * for the kinds asked for, and which files it offers in which order.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { assetChoices, pickerWording } from "./asset-choices.ts";
import { assetKindOf, assetKindOfPath, fileExtension, isReadableDocument } from "./asset-kinds.ts";

// A dot at the start of a name or in a folder's name makes no extension, and a backslash parts
// folders as a slash does.
test.each([
  ["map.PNG", ".png", "image"],
  ["notes.MD", ".md", "document"],
  [".gitignore", "", "other"],
  ["a.b/c", "", "other"],
  ["a\\b.svg", ".svg", "vector"],
])("%s is known by its name", (path, extension, kind) => {
  expect([fileExtension(path), assetKindOfPath(path)]).toEqual([extension, kind]);
});

test("a stored kind counts when it is one", () => {
  expect(assetKindOf("pdf", "a.png")).toBe("pdf");
  // "poster" is no known kind, so the path decides.
  expect(assetKindOf("poster", "a.png")).toBe("image");
  expect(isReadableDocument("notes.MD")).toBe(true);
});

test("the picker speaks of what it offers", () => {
  expect(pickerWording(["image", "vector"]).title).toBe("Pick an image asset");
  expect(pickerWording(["audio"])).toMatchObject({
    title: "Pick an audio",
    empty: "No audio yet. Click + Add a file to add one.",
  });
  expect(pickerWording(["pdf"]).title).toBe("Pick a pdf");
  // Several kinds that are not all images get the general wording.
  expect(pickerWording(["pdf", "video"]).title).toBe("Pick a file");
});

test("offers each file once: the entry's own pictures first, then the others", () => {
  const row = (type: string, id: string, fields: object): LoadedEntry => ({
    type,
    relativePath: `${type}/${id}.md`,
    entry: { id, name: id, entry_type: type, ...fields },
    body: "",
    rawFrontmatter: {},
    parseErrors: [],
    byteHash: "absent",
  });
  const port = row("place", "port", { images: [{ path: "old.png", asset_uid: "u1" }, "images/sea.png"] });
  const entries = [
    row("asset", "sea", { file_path: "images\\sea.png" }),
    row("asset", "song", { file_path: "a/song.mp3" }),
    port,
  ];
  const record = { sha256: "", kind: "image", imported_at: "" } as const;
  const assets = [
    { ...record, asset_uid: "u1", path: "images/moved.png" },
    { ...record, asset_uid: "u2", path: "images/loose.png" },
    { ...record, asset_uid: "u3", path: "images/maps/coast.layers/layer-1.png" },
  ];
  const choices = assetChoices(entries, assets, { kinds: ["image"], ownPicturesOf: port });
  // The first picture's old path gives way to that of record u1. "images/sea.png" finds its asset
  // entry despite the backslash there, and is not offered again. The song is of the wrong kind,
  // and the layer file belongs to a map drawing, so both are left out.
  expect(choices.map(({ path, entryId }) => [path, entryId])).toEqual([
    ["images/moved.png", undefined],
    ["images/sea.png", "sea"],
    ["images/loose.png", undefined],
  ]);
});
