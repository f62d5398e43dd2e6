/*
 * These tests pin down which picture stands for an entry, and which drawing a map shows to a given
 * reader. The table runs `entryPicture` over rows that share one schema, one list of entries and
 * one list of asset records, so each case differs only in the row it passes. The map test compares
 * the full row with the row as the reader sees it.
 */
import { expect, test } from "vitest";

import type { LoadedEntry } from "../store/loaded-entry.ts";
import { fakeSchema } from "../store/testing/fake-bridge.ts";
import { drawnMapAddress, entryPicture } from "./entry-picture.ts";

const row = (type: string, fields: object) =>
  ({ type, entry: { id: "x", name: "X", ...fields } }) as unknown as LoadedEntry;

const schema = fakeSchema("place", { fields: [{ id: "hero_image", name: "Hero", type: "image_asset" }] });
const harbour = row("asset", { id: "harbour", name: "Harbour", file_path: "images/harbour view.PNG" });
/**
 * The place has the same id as the harbour asset, so an id alone does not settle which row a hero
 * link means.
 */
const rows = [harbour, row("asset", { id: "lost", file_path: "" }), row("place", { id: "harbour" })];
const assets = [
  { asset_uid: "u1", path: "images/moved.webp", sha256: "", kind: "image", imported_at: "" } as const,
];
/**
 * This path differs from that of the record with uid `u1`, so the expected `images/moved.webp` can
 * only be found through the uid.
 */
const images = [{ path: "images/old.webp", asset_uid: "u1", caption: "At low water" }];

test.each<[string, LoadedEntry, string | null, string]>([
  ["an asset shows its own file", harbour, "halvek-asset://world/images/harbour%20view.PNG", "Harbour"],
  [
    "the hero picture comes first",
    row("place", { hero_image: "[[harbour]]", images }),
    "halvek-asset://world/images/harbour%20view.PNG",
    "Harbour",
  ],
  [
    "a hero without a file gives way to the first picture, which is found where it was moved",
    row("place", { hero_image: "[[lost]]", images }),
    "halvek-asset://world/images/moved.webp",
    "At low water",
  ],
  ["damaged pictures are none", row("place", { images: ["images/a.png"] }), null, ""],
])("%s", (_, entry, src, alt) => {
  expect(entryPicture(entry, schema, rows, "/world", assets)).toMatchObject({ src, alt });
  // Without a world path there is no address to build, so even the cases with a good file give
  // null.
  expect(entryPicture(entry, schema, rows, null, assets).src).toBeNull();
});

test("a map shows its drawing, but for whoever may not see the picture under it", () => {
  const drawn = { drawing: "images/maps/coast.map.svg", updated: "today" };
  const map = row("map", { ...drawn, images });
  expect(drawnMapAddress(map, map)).toBe("/halvek-asset/world/images/maps/coast.map.png?save=today");
  // The first paths differ here, `images/old.webp` against undefined, and that withholds the
  // drawing.
  expect(drawnMapAddress(map, row("map", { ...drawn, images: [] }))).toBeNull();
  // A map with no picture under it has undefined on both sides, which counts as equal.
  expect(drawnMapAddress(row("map", drawn), row("map", drawn))).not.toBeNull();
  expect(drawnMapAddress(row("map", {}), row("map", {}))).toBeNull();
});
