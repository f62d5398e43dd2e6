/*
 * Runs whole packs through preview, import and install against a world on disk, then reads the
 * files back to see what changed. A test usually seeds the person's own files, builds a pack from
 * a map of paths to contents, and compares the result rows with what lies in the world. Several
 * import more than once, because the later run must recognise what the earlier one left, so the
 * order of steps inside a test matters. The fixtures are shared and are extended by spreading,
 * never changed in place. Each world is held with "await using", so it is disposed of when its
 * scope ends, also after a failed expectation.
 */
import { readdir } from "node:fs/promises";
import { dirname, join } from "node:path";

import { expect, test, vi } from "vitest";

import { drawingBlock } from "../../../common/maps/drawing-block.ts";
import { buildPack, packEdge, packEntry, packKey } from "../../../test/packs/build-pack.ts";
import { sha256OfBytes } from "../../disk/file-content-hash.ts";
import { prepareAssetManifestBytes } from "../../formats/asset-manifest.ts";
import type { AssetManifestMember } from "../../saving/cross-family-types.ts";
import { listRelationshipTypesFromDisk } from "../../schemas/relationship-types.ts";
import { withPictureRows } from "../../sync/picture-list.ts";
import { entryTypeFile, packTestWorld, SUPPORT_FILES } from "../pack-testing.ts";
import { previewPackImport } from "./import-preview.ts";

const OWN_UID = "11111111-1111-4111-8111-111111111111";
/**
 * Has no pack_origin, so it counts as the person's own entry and collides with the pack's ada.
 */
const own = `---\nid: ada\nobject_uid: ${OWN_UID}\n---\nMy own Ada`;
/**
 * The relationship joins both entries, so whatever happens to ada shows in e1 as well.
 */
const pair = {
  "characters/ada.md": packEntry("ada", "The pack's Ada"),
  "characters/bo.md": packEntry("bo"),
  "relationships/e1.yaml": packEdge("e1", "ada", "bo"),
};

// One preview has to show all four classifications, so the world is first brought into a state
// where each of them occurs.
test("the preview tells new, equal, changed and colliding entries apart, and writes nothing", async () => {
  await using world = await packTestWorld({ "characters/ada.md": own });
  const files = { ...pair, "characters/cy.md": packEntry("cy") };
  await world.importPack(files);
  // An edit after the import turns cy into a modified entry of the same pack, while bo stays
  // equal.
  await world.append("characters/cy.md", "Edited");
  // Only this second archive holds di, which makes it the new entry. The unknown license is an
  // error to the validator, and the preview must pass it on as a warning.
  const archive = await buildPack(
    { ...files, "characters/di.md": packEntry("di") },
    { pack_license: "unknown" },
  );
  const preview = await previewPackImport(world.root, await world.fileOf(archive));
  // The rows stand for ada, bo, cy and di in that order. The person's ada has no pack to name,
  // hence undefined.
  expect(preview.ok && preview.conflicts.map((row) => [row.classification, row.existing_pack_id])).toEqual([
    ["cross-pack-collision", undefined],
    ["content-equal", "river-folk"],
    ["same-pack-modified", "river-folk"],
    ["clean-install", undefined],
  ]);
  expect(preview).toMatchObject({
    validation: { errors: [], warnings: [{ rule: "manifest-pack-license-unknown", severity: "warning" }] },
  });

  await using fresh = await packTestWorld({}, { fresh: true });
  const file = await fresh.fileOf(
    await buildPack({ ...pair, ...SUPPORT_FILES }, { game_systems: ["a", "b", "c"] }),
  );
  // Two conflicts, since the relationship and the support files are not entries. Of the three game
  // systems the first is the one reported, while the name lists them all.
  expect(await previewPackImport(fresh.root, file)).toMatchObject({
    conflicts: { length: 2 },
    game_system: {
      pack_system: "a",
      pack_system_name: "a, b and c",
      world_system_name: "Default",
      matches: false,
    },
  });
  // The archive itself is the only file, so the preview worked with planned entry types without
  // writing them.
  expect(Object.keys(await fresh.snapshot())).toEqual(["chosen.halvekpack"]);
});

// The skipped ada leaves e1 without one of its ends. Linking it to the person's ada instead would
// tie a stranger's relationship to their entry.
test("skipping leaves the person's entry, and drops the relationship that led to the pack's", async () => {
  await using world = await packTestWorld({ "characters/ada.md": own });
  expect(await world.importPack(pair, "skip-all")).toMatchObject({
    entries: [{ status: "skipped-by-action" }, { status: "written" }],
    relationships: { written: 0, dropped: 1 },
  });
  expect(await world.text("characters/ada.md")).toBe(own);
  const { data } = await world.entry("characters/bo.md");
  expect(data).toMatchObject({
    world: "pack/river-folk",
    pack_origin: { pack_id: "river-folk", pack_version: "1.0.0" },
  });
  // The entry gets an identity that differs from the key it has in the pack.
  expect(data["object_uid"]).not.toBe(packKey("bo"));
});

// The pack holds a character and an asset that are both called ada, and only the character
// collides. The asset lands as ada, so a lookup by id alone could attach the relationship to the
// portrait. Skipping must leave no end at all, and renaming must give the character's new id.
test.each([
  ["skip-all", undefined],
  ["rename-all", "ada-from-river-folk"],
] as const)(
  "%s: a relationship never takes a portrait for the person of the same id",
  async (action, end) => {
    await using world = await packTestWorld({ "characters/ada.md": own });
    const portrait = { "assets/ada.md": packEntry("ada", "", { file_path: "images/ada.png" }) };
    await world.importPack({ ...pair, ...portrait, "images/ada.png": "picture" }, action);
    const edge = await world.text("relationships/e1.yaml");
    // A relationship file that was not written reads as null, and the optional chaining turns that
    // into the undefined of the first case.
    expect(edge?.match(/^from_entry_id: (.*)/m)?.[1]).toBe(end);
  },
);

// Equality is judged before the action, so even overwrite-all has nothing to write the second
// time. The snapshot proves it for the whole world and not just for the entries.
test("overwriting keeps the identity of the world's entry, and the same import again writes nothing", async () => {
  await using world = await packTestWorld({ "characters/ada.md": own });
  const files = { ...pair, "images/a.png": "picture" };
  await world.importPack(files, "overwrite-all");
  expect(await world.entry("characters/ada.md")).toMatchObject({
    data: { object_uid: OWN_UID },
    content: "The pack's Ada",
  });

  const before = await world.snapshot();
  expect(await world.importPack(files, "overwrite-all")).toMatchObject({
    ok: true,
    images_copied: 0,
    relationships: { written: 0, already_present: 1 },
  });
  expect(await world.snapshot()).toEqual(before);
});

// After the second import the world holds the edited ada and an untouched copy beside it. The
// third must not settle for the equal copy and report ada as done; it has to replace the edited
// one.
test("an edited entry is replaced when the person says so, though the pack's text lies beside it", async () => {
  await using world = await packTestWorld();
  await world.importPack(pair);
  await world.append("characters/ada.md", " and mine");
  await world.importPack(pair, "rename-all");
  await world.importPack(pair, "overwrite-all");
  expect(await world.entry("characters/ada.md")).toMatchObject({ content: "The pack's Ada" });
});

// The first candidate is occupied by a file without front matter, which still blocks the path.
// Numbering then goes on with 2, not 1.
test("renaming finds the first free name, and the relationship follows", async () => {
  await using world = await packTestWorld({
    "characters/ada.md": own,
    "characters/ada-from-river-folk.md": "Taken",
  });
  const result = await world.importPack(pair, "rename-all");
  expect(result.entries[0]).toMatchObject({ status: "renamed", written_as: "ada-from-river-folk-2" });
  expect(await world.text("characters/ada.md")).toBe(own);
  expect(await world.yaml("relationships/e1.yaml")).toMatchObject({ from_entry_id: "ada-from-river-folk-2" });
});

test("whatever the pack says of a renamed entry follows it, and a second import finds nothing changed", async () => {
  // Both harbours and the drawing are already here. The two entries lie in different folders, so
  // both can take the same new id.
  await using world = await packTestWorld({
    "places/harbour.md": "Mine",
    "assets/harbour.md": "---\nfile_path: images/assets/harbour.png\n---\n",
    "images/maps/bay.map.svg": "My bay",
  });
  // The text of bo refers to harbour in each form that must follow the rename: links, front matter
  // and the relationship list. Two things must stay: cy, which the pack does not hold, and the
  // plain word in notes, which is no link.
  const files = {
    "places/harbour.md": packEntry("harbour", "", { drawing: "images/maps/bay.map.svg" }),
    "assets/harbour.md": packEntry("harbour", "", { file_path: "images/assets/harbour.png" }),
    "characters/bo.md": packEntry("bo", "Of [[harbour|the port]], [there](#/entries/harbour) and [[cy]].", {
      hero_image: "[[harbour]]",
      home: "[[harbour]]",
      notes: "harbour",
      relationships: [{ type: "friend", target: "harbour", score: 1 }],
    }),
    "images/maps/bay.map.svg": drawingBlock({ regions: [{ linked_entry: "harbour" }] }),
    "images/maps/bay.map.png": "Its picture",
  };
  await world.importPack(files, "rename-all");
  const bo = await world.entry("characters/bo.md");
  const there = "harbour-from-river-folk";
  expect(bo.content).toBe(`Of [[${there}|the port]], [there](#/entries/${there}) and [[cy]].`);
  expect(bo.data).toMatchObject({
    hero_image: `[[${there}]]`,
    home: `[[${there}]]`,
    notes: "harbour",
    relationships: [{ target: there }],
  });
  const { drawing } = (await world.entry(`places/${there}.md`)).data;
  // The drawing moves aside like an entry, and the place that shows it is rewritten to the new
  // path.
  expect(drawing).toBe("images/maps/bay-from-river-folk.map.svg");
  expect(await world.text(String(drawing))).toContain(`"linked_entry": "${there}"`);
  // The png moves along with its svg although nothing was in its own way, so the two keep a common
  // name.
  expect(await world.text("images/maps/bay-from-river-folk.map.png")).toBe("Its picture");
  expect(await world.text("images/maps/bay.map.svg")).toBe("My bay");

  // The pack still says harbour where the world says harbour-from-river-folk. Comparing the two
  // without translating the names first would report bo as changed on every later import.
  const again = await world.importPack(files, "skip-all");
  expect(again.entries.map(({ entry_id, status }) => `${entry_id} ${status}`)).toContain(
    "bo skipped-content-equal",
  );
});

// The plain import leaves ada under a new name, and the install must find it there. Otherwise
// rename-all would add a second copy ending in -2.
test("a pack that comes again knows its entries under the names that they were given here", async () => {
  await using world = await packTestWorld({ "characters/ada.md": own });
  const there = "characters/ada-from-river-folk.md";
  await world.importPack(pair, "rename-all");
  const before = await world.text(there);
  // Content-equal entries are not written again, yet the record lists them, under the ids that
  // they have in this world.
  expect(await world.install(pair, "rename-all")).toMatchObject({
    kind: "installed",
    record: { entries: [{ entry_id: "ada-from-river-folk" }, { entry_id: "bo" }] },
  });
  expect(await world.text("characters/ada-from-river-folk-2.md")).toBeNull();
  expect(await world.text(there)).toBe(before);
});

test("a file in the way that calls itself by another id refuses the whole import", async () => {
  // The file lies at bo's path but calls itself somebody-else, so classification finds no bo and
  // takes the pack's entry for new. Only the look at the path itself reveals the clash, and
  // overwrite-all does not override it.
  await using world = await packTestWorld({ "characters/bo.md": "---\nid: somebody-else\n---\n" });
  const error = expect.stringMatching(
    /^the destination for 'bo' is occupied.*world\. Nothing from this pack was written\.$/,
  );
  // The refusal comes before there is a decision, so each entry and each picture of the archive is
  // reported as failed, with the same sentence.
  expect(await world.importPack({ ...pair, "images/a.png": "x" }, "overwrite-all")).toMatchObject({
    ok: false,
    entries: [{ error }, { error }],
    images_failed: ["images/a.png"],
  });
  // The path of ada was free, but the import lands as a whole or not at all.
  expect(await world.text("characters/ada.md")).toBeNull();
});

/**
 * One entry refers to its picture by path and asset_uid, the other by file_path alone, since the
 * two are rewritten in different ways.
 */
const pictured = {
  "characters/ada.md": packEntry("ada", "", {
    images: [{ path: "images/ada.png", asset_uid: "the author's" }],
  }),
  "assets/map.md": packEntry("map", "", { file_path: "images/assets/map.png" }),
  "images/ada.png": "Ada's picture",
  "images/assets/map.png": "The pack's map",
};

// The person's map lies exactly where the pack wants its own. Both the file and its record must
// survive, and the pack's entries must lead to the pack's pictures.
test("no picture of a pack takes the place of the person's, nor do the pack's entries show theirs", async () => {
  const ownRecord = { asset_uid: OWN_UID, sha256: sha256OfBytes(Buffer.from("My map")), kind: "image" };
  await using world = await packTestWorld({
    "images/assets/map.png": "My map",
    "_world/asset-manifest.yaml": JSON.stringify({
      assets: [{ ...ownRecord, path: "images/assets/map.png" }],
    }),
  });
  expect(await world.importPack(pictured)).toMatchObject({ ok: true, images_copied: 2 });

  const [mine, ada, map] = await world.assets();
  expect(mine).toMatchObject({ ...ownRecord, path: "images/assets/map.png" });
  expect(await world.text("images/assets/map.png")).toBe("My map");
  // The place in the world changes, while source keeps the path inside the pack.
  expect(map).toMatchObject({
    path: "images/_packs/river-folk/assets/map.png",
    source: "pack:river-folk:images/assets/map.png",
  });
  expect((await world.entry("assets/map.md")).data["file_path"]).toBe(map?.path);
  expect(await world.text(map!.path)).toBe("The pack's map");
  expect(ada?.path).toBe("images/_packs/river-folk/ada.png");
  // Here the path stays as the pack wrote it, and the asset_uid leads to the file: the author's
  // value was replaced by the one in this world's manifest.
  expect((await world.entry("characters/ada.md")).data["images"]).toEqual([
    { path: "images/ada.png", asset_uid: ada?.asset_uid },
  ]);
  const again = await world.importPack(pictured, "rename-all");
  expect(again.entries.map(({ status }) => status)).toEqual([
    "skipped-content-equal",
    "skipped-content-equal",
  ]);

  // The bytes no longer match what the pack brought, so the next import moves them to a -kept name
  // before it puts its own picture back.
  await world.put("images/_packs/river-folk/ada.png", "Painted over");
  await world.importPack(pictured);
  expect(await world.text("images/_packs/river-folk/ada-kept.png")).toBe("Painted over");
});

// In both cases the file and its manifest row change as a sync would change them, without an
// import. What decides is the content: "Painted over" never came from the pack and must be kept,
// while "2" is what its next version brings.
test.each([
  ["painted over on another computer is kept too", "Painted over", ["ada-kept.png", "ada.png"]],
  ["brought up to date there is the pack's", "2", ["ada.png"]],
])("a picture that was %s", async (_, arrived, left) => {
  await using world = await packTestWorld();
  await world.importPack(pictured);
  const [ada] = await world.assets();
  const bytes = Buffer.from(arrived);
  await world.put(ada!.path, bytes);
  const arrival = { family: "opaque", relativePath: ada!.path, contentHash: sha256OfBytes(bytes) } as const;
  const rows = { ok: true, token: "", rows: await world.assets() } as const;
  const synced = { ...arrival, size: 12, media: "image", expected: "", derivation: "authored" } as const;
  // The list ends with the change to the asset manifest, which is the part needed here.
  const change = withPictureRows([synced], rows, new Date()).at(-1) as AssetManifestMember;
  const manifest = "_world/asset-manifest.yaml";
  const after = prepareAssetManifestBytes(await world.text(manifest), change.changes);
  await world.put(manifest, after.ok ? after.bytes : "");

  // Two versions in a row show that the pack's own "2" is replaced by "3" without leaving another
  // kept copy.
  for (const version of ["2", "3"]) await world.importPack({ ...pictured, "images/ada.png": version });
  expect(await world.text(ada!.path)).toBe("3");
  expect(await readdir(join(world.root, dirname(ada!.path)))).toEqual(left);
});

// The count goes 0, 0, 1, 0: nothing was brought yet, then the bytes are equal, then one picture
// differs, and at last the files are gone.
test("the preview counts the pictures that another pack of the same id would replace", async () => {
  await using world = await packTestWorld();
  const previewed = async (files: typeof pictured) =>
    previewPackImport(world.root, await world.fileOf(await buildPack(files)));
  expect(await previewed(pictured)).toMatchObject({ image_count: 2, replaced_image_count: 0 });
  await world.importPack(pictured);
  expect(await previewed(pictured)).toMatchObject({ replaced_image_count: 0 });
  const strangers = { ...pictured, "images/ada.png": "Not Ada" };
  expect(await previewed(strangers)).toMatchObject({ replaced_image_count: 1 });
  // Removes only the files. Their records stay in the manifest and must not count as pictures that
  // would be replaced.
  for (const { path } of await world.assets()) await world.remove(path);
  expect(await previewed(strangers)).toMatchObject({ replaced_image_count: 0 });
});

// No field of the entry mentions these pictures, so the markdown itself must be rewritten. Only
// the occupied path moves; the bell keeps its place. The space in the other name also tests the
// form with angle brackets.
test("a picture that only a text names is the pack's own there too", async () => {
  await using world = await packTestWorld({ "images/old quay.png": "My quay" });
  const files = {
    "characters/ada.md": packEntry("ada", "![](<images/old quay.png>) ![](images/bell.png)"),
    "images/old quay.png": "Their quay",
    "images/bell.png": "Their bell",
  };
  await world.importPack(files);
  expect((await world.entry("characters/ada.md")).content).toBe(
    "![](<images/_packs/river-folk/old quay.png>) ![](images/bell.png)",
  );
  expect(await world.text("images/_packs/river-folk/old quay.png")).toBe("Their quay");
  expect(await world.text("images/bell.png")).toBe("Their bell");
  expect((await world.importPack(files)).entries).toMatchObject([{ status: "skipped-content-equal" }]);
});

// The record in the way has another pack as its source. Merging would hand its asset_uid to ada's
// picture, so neither of the two remaining records may carry it.
test("another pack's record at a picture's place is displaced, never merged", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const theirs = {
    asset_uid: OWN_UID,
    sha256: sha256OfBytes(Buffer.from("Theirs")),
    kind: "image",
    source: "pack:b:x",
  };
  const path = "images/_packs/river-folk/ada.png";
  await using world = await packTestWorld({
    [path]: "Theirs",
    "_world/asset-manifest.yaml": JSON.stringify({ assets: [{ ...theirs, path }] }),
  });
  await world.importPack(pictured);
  expect((await world.assets()).map(({ asset_uid }) => asset_uid === OWN_UID)).toEqual([false, false]);
  expect(warn).toHaveBeenCalledWith(expect.stringContaining(`displaces asset record ${OWN_UID}`));
  warn.mockRestore();
});

// A manifest whose assets are not a list cannot give pictures an identity. Entries then refer to
// them by path alone, and the damaged file keeps its bytes.
test("with a damaged asset manifest pictures are found by their paths, and the manifest is left alone", async () => {
  await using world = await packTestWorld({
    "_world/asset-manifest.yaml": "assets: 7",
    "images/ada.png": "Mine",
  });
  expect(await world.importPack(pictured)).toMatchObject({ ok: true });
  expect(await world.text("images/ada.png")).toBe("Mine");
  expect(await world.text("images/assets/map.png")).toBe("The pack's map");
  expect(await world.text("_world/asset-manifest.yaml")).toBe("assets: 7");
  const path = "images/_packs/river-folk/ada.png";
  expect(await world.text(path)).toBe("Ada's picture");
  // The author's asset_uid must be gone too, since nothing here could resolve it, and the path now
  // leads to the real place.
  expect((await world.entry("characters/ada.md")).data["images"]).toEqual([{ path }]);
});

test("a world gains the support files that it lacks, and keeps its own types and lists", async () => {
  // The same list with one value changed, so the pack's version counts as different and the
  // person's must stay.
  const myFish = SUPPORT_FILES["_enums/fish.yaml"].replace("Eel", "Pike");
  await using world = await packTestWorld({ "_enums/fish.yaml": myFish });
  const before = await listRelationshipTypesFromDisk(world.root);
  // The type of punt comes with the pack itself, so the entry can land only after that type has.
  const files = { ...SUPPORT_FILES, "boats/punt.md": packEntry("punt") };
  expect(await previewPackImport(world.root, await world.fileOf(await buildPack(files)))).toMatchObject({
    support: {
      schemas: [{ id: "boat", state: "missing" }],
      calendar: { id: "tides", state: "missing", active: false },
      eventTypes: { added: ["Flood"], kept: [] },
      relationshipTypes: { added: ["Pack ferries"], kept: ["Pack allied"] },
      pickLists: [{ id: "fish", state: "different" }],
    },
  });

  expect(await world.importPack(files)).toMatchObject({ ok: true, entries: [{ status: "written" }] });
  expect(await listRelationshipTypesFromDisk(world.root)).toEqual([
    ...before,
    expect.objectContaining({ id: "ferries" }),
  ]);
  expect(await world.yaml("event-types.json")).toHaveLength(11);
  expect(await world.text("_enums/fish.yaml")).toBe(myFish);
  // Bringing a calendar does not make it the active one; that takes a choice of its own.
  expect(await world.text("calendars/_config.json")).toBeNull();
  expect(await previewPackImport(world.root, await world.fileOf(await buildPack(files)))).toMatchObject({
    support: { schemas: [{ state: "same" }], calendar: { state: "same" }, eventTypes: { added: [] } },
  });
});

// The thief type claims the folder that characters already use, and the broken event types cannot
// be extended. Both are passed over while the rest of the pack lands.
test("an entry type is replaced only by choice, and no pack takes the person's entries from their type", async () => {
  await using world = await packTestWorld({
    "_schemas/boat.yaml": entryTypeFile("boat", "ships"),
    "event-types.json": "{",
  });
  const files = {
    ...SUPPORT_FILES,
    "_schemas/boat.yaml": entryTypeFile("boat", "boats", [{ id: "oars", name: "Oars", type: "number" }]),
    "_schemas/thief.yaml": entryTypeFile("thief", "characters"),
  };
  await world.importPack(files);
  expect(await world.yaml("_schemas/boat.yaml")).toMatchObject({ fields: [] });

  await world.importPack(files, "skip-all", { schemas: { boat: "use-pack" }, makeCalendarActive: true });
  // The chosen type brings its fields, but the folder stays ships; with boats the person's
  // existing entries would fall outside their type.
  expect(await world.yaml("_schemas/boat.yaml")).toMatchObject({ folder: "ships", fields: [{ id: "oars" }] });
  expect(await world.yaml("calendars/_config.json")).toEqual({ active_calendar_id: "tides" });
  expect(await world.text("_schemas/thief.yaml")).toBeNull();
  expect(await world.text("event-types.json")).toBe("{");
});
