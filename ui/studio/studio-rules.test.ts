/*
 * Checks the rules by which the studio imports, copies, drafts, names and matches entries, without
 * drawing a screen. Most tests hand entries made by `row` to a function and compare the whole
 * result. The import tests share `target`: its world has a mill and a ford, but its pack only the
 * mill. An imported Ford therefore becomes ford-2, while an imported Mill is refused as a
 * duplicate. Two tests also put state into the stores, and that state stays there for the tests
 * after them.
 */
import { expect, test } from "vitest";

import { AT_NEXT_OPENING } from "../../common/persistence.ts";
import type { Schema } from "../../common/schemas.ts";
import type { ArtworkImportView, ArtworkPair } from "../../common/studio/artwork.ts";
import type { PackSummary } from "../../common/studio/registry.ts";
import { STUB_BODY } from "../store/entry-index.ts";
import type { LoadedEntry } from "../store/loaded-entry.ts";
import { usePackRegistryStore } from "../store/pack-registry-store.ts";
import { useWorldStore } from "../store/world-store.ts";
import { artworkRows } from "./artwork/artwork-actions.ts";
import { artworkMatcher } from "./artwork/artwork-match.ts";
import { duplicatePackEntries, movePackToBin } from "./dashboard/pack-actions.ts";
import { applyReviewRenames, selectEntitiesToDraft, worldEntryMatcher } from "./drafting/entity-listing.ts";
import { namingFlags } from "./drafting/entry-pipeline.ts";
import { regenerationTargets } from "./drafting/field-regeneration.ts";
import { buildImportPlan } from "./import/import-plan.ts";
import { readJsonImport, readMarkdownFolderImport } from "./import/import-readers.ts";
import { applyFieldEdits, BODY_ROW } from "./shared/field-groups.ts";
import { isWritten } from "./shared/pack-saves.ts";
import { freePackId, keysInUse, plannedIdMaker } from "./shared/studio-entries.ts";
import { readCellText, readFieldText } from "./shared/typed-values.ts";

/**
 * The name equals the id unless `more` gives another; `more` is spread last, so it can replace any
 * of the entry's fields.
 */
const row = (type: string, id: string, body = "", more = {}): LoadedEntry => ({
  type,
  relativePath: `${type}s/${id}.md`,
  entry: { id, name: id, entry_type: type, ...more },
  body,
  rawFrontmatter: {},
  parseErrors: [],
  byteHash: "absent",
});
const PLACE: Schema = {
  id: "place",
  name: "Place",
  folder: "places",
  sort_order: 1,
  custom: false,
  fields: [
    { id: "souls", name: "Souls", type: "number" },
    { id: "type", name: "Type", type: "choice", options: ["city"] },
  ],
};
/**
 * A type that the world knows but `target.types` leaves out, so its files must be refused.
 */
const LANGUAGE: Schema = { ...PLACE, id: "language", name: "Language", folder: "languages", fields: [] };
const target = {
  schemas: [PLACE, LANGUAGE],
  types: [PLACE],
  defaultType: PLACE,
  members: [row("place", "mill")],
  entries: [row("place", "mill"), row("place", "ford")],
};

// An ordinary reason gives way to a general sentence about the entries. A reason that promises to
// finish at the next opening is told as it is, because the entries are then not simply left
// behind.
test.each([
  ["The disk is full.", /Its entries could not be moved there, and are still in your world\.$/],
  [`Tavro will finish it ${AT_NEXT_OPENING}.`, /from there\. Tavro will finish it when/],
])("a pack in the Bin whose entries did not follow: %s", async (reason, told) => {
  // The pack's own deletion goes through here, so the message can only come from the entries,
  // whose move is rejected below.
  usePackRegistryStore.setState({ deletePack: async () => undefined });
  useWorldStore.setState({
    entries: [row("place", "mill")],
    trashEntries: () => Promise.reject(new Error(reason)),
  });
  const pack: PackSummary = {
    pack_id: "fen",
    status: "finalised",
    created_at: "",
    entry_ids: [{ type: "place", id: "mill" }],
    marker: null,
    manifest: null,
  };
  expect(await movePackToBin(pack, { withEntries: true })).toMatchObject({
    severity: "danger",
    text: expect.stringMatching(told),
  });
});

// The first item is no object and is reported by the reader; the other three reach the plan, where
// each refusal is a note without an entry.
test("an import reads what people type, takes no id that is in use, and says what it leaves out", () => {
  const items = [
    7,
    {
      name: "Ford",
      fields: { name: "Lost", Souls: "12,000", Type: "City", tags: ["wet", {}, 3] },
      object_uid: "x",
    },
    { name: "Mill" },
    { name: "Ada", entry_type: "spell" },
  ];
  const read = readJsonImport("a.json", JSON.stringify({ entries: items }));
  expect(read.problems).toEqual(["Item 1 is not an object, so it was left out."]);
  // Ford's outer name wins over the "Lost" in its fields. "Souls" and "City" are recognised
  // despite their capitals, "12,000" becomes a number, the tag 3 becomes a text, and `object_uid`
  // is not taken over. Mill names no type, so the default type applies, and there the pack has a
  // Mill already.
  expect(buildImportPlan(read, target).map(({ entry, notes }) => [entry?.base, notes])).toEqual([
    [
      { id: "ford-2", name: "Ford", souls: 12_000, type: "city", tags: ["wet", "3"] },
      ["Tags: one item is not plain words, so it was left out"],
    ],
    [undefined, ["The pack has an entry of this name already"]],
    [undefined, ["Its entry type is not one of this pack’s"]],
  ]);
});

// What `notes` means depends on its neighbours. Alone, or beside "designer's notes", it is the
// text for readers. Beside a `description` or `text` it joins the designer's notes instead; in the
// last case both notes are kept, with a blank line between them.
test.each([
  [{ notes: "Wet." }, "Wet.", undefined],
  [{ notes: "It floods.", description: "Wet." }, "Wet.", "It floods."],
  [{ notes: "Wet.", "designer's notes": "It floods." }, "Wet.", "It floods."],
  [{ notes: "It floods.", "designer's notes": "In May.", text: "Wet." }, "Wet.", "It floods.\n\nIn May."],
])("of the columns %j, only what is for readers becomes the text", (columns, body, notes) => {
  const read = readJsonImport("a.json", JSON.stringify([{ name: "Weir", ...columns }]));
  const [weir] = buildImportPlan(read, target);
  expect([weir?.entry?.body, weir?.entry?.base["designer_notes"]]).toEqual([body, notes]);
});

// The sheet's Weir has the id 1, and so does the Mill in the world, so a link by id could reach
// the wrong one.
test("a cell leads to the entry of its name, in the pack or further down the sheet", () => {
  const type: Schema = {
    ...PLACE,
    fields: [{ id: "near", name: "Near", type: "link_list", target_type: "place" }],
  };
  const mill = row("place", "1", "", { name: "Mill" });
  // In each sheet the ids may begin anew.
  const items = [
    { id: 1, name: "Weir", near: "Mill, Ford, Мира, 1, Nowhere" },
    { name: "Ford" },
    { name: "Мира" },
  ];
  const [weir, ford, mira] = buildImportPlan(readJsonImport("a.json", JSON.stringify(items)), {
    ...target,
    types: [type],
    defaultType: type,
    members: [mill],
    entries: [...target.entries, mill],
  });
  // These two ids are taken from the plan, so the test does not fix how they are made. It demands
  // only that Ford avoids the id "ford", which the world has.
  const [fordId, miraId] = [ford, mira].map((one) => String(one?.entry?.base["id"]));
  expect(fordId).not.toBe("ford");
  // "Mill" is found by name and gives [[1]]. The cell's bare "1" must not lead there as well,
  // hence [[1-2]]. "Nowhere" names no entry and still becomes a link, so nothing typed is lost.
  expect(weir?.entry?.base["near"]).toEqual([
    "[[1]]",
    `[[${fordId}]]`,
    `[[${miraId}]]`,
    "[[1-2]]",
    "[[nowhere]]",
  ]);
});

// The file under `_author` is dropped without a word, while the one with broken settings is
// reported, since its owner would miss it.
test("a folder's system files and unreadable files stay out, and an id cannot lead out of the world", () => {
  const read = readMarkdownFolderImport("world", [
    { path: "_author/x.md", text: "x" },
    { path: "places/bad.md", text: "---\nname: [\n---\n" },
    { path: "places/Weir.md", text: "---\nid: ../../.git/x\n---\n\nWet." },
  ]);
  expect(read.problems).toEqual([
    "places/bad.md: its settings at the top could not be read, so it was left out.",
  ]);
  // The dots and slashes of "../../.git/x" are gone from the id, which leaves "git-x". The name
  // comes from the file, as its settings give none.
  expect(buildImportPlan(read, target).map(({ entry }) => entry)).toEqual([
    { type: "place", base: { id: "git-x", name: "Weir" }, body: "Wet." },
  ]);
});

// The Weir's name differs from its file name, so [[weir]] shows that links go by the file.
// [[ford]] must change along with its target, which becomes ford-2.
test("of a world's folder only what the pack allows and the owner wants becomes an entry, and links go by file names", () => {
  const read = readMarkdownFolderImport("world", [
    { path: "README.md", text: "About this world" },
    { path: "languages/elvish.md", text: "" },
    { path: "places/ford.md", text: "By [[weir]]" },
    { path: "places/sluice.md", text: "" },
    { path: "places/weir.md", text: "---\nname: The Weir\n---\nBy [[ford]]" },
  ]);
  const plan = buildImportPlan({ ...read, leftOut: ["places/sluice.md"] }, target);
  // The plan keeps the order of the files and has a row for each refused one too, so a text or the
  // first note can be compared for all five.
  expect(plan.map(({ entry, notes }) => entry?.body ?? notes[0])).toEqual([
    "Its entry type is not one of this pack’s",
    "Its entry type is not one of this pack’s",
    "By [[weir]]",
    "You left it out",
    "By [[ford-2]]",
  ]);
  // When the languages folder itself is chosen, its files must not fall back to the default type
  // and arrive as places.
  const languages = readMarkdownFolderImport("languages", [{ path: "elvish.md", text: "" }]);
  expect(buildImportPlan(languages, target)).toMatchObject([{ entry: null }]);
});

// The world has a ford, so the imported "ford" becomes ford-2. That takes the id of the second
// file, which becomes ford-2-2.
test("imported entries link to each other, and not to those of the world that have their old ids", () => {
  const file = (id: string, name: string, body: string) => ({
    path: `places/${name}.md`,
    text: `---\nid: ${id}\nname: ${name}\nnear: "[[ford]]"\n---\n${body}`,
  });
  const read = readMarkdownFolderImport("world", [
    file("ford", "Ford", "[[ford-2]], [[mill]]"),
    file("ford-2", "High Ford", "[[ford|The low one]]"),
    file("old-mill", "Mill", ""),
    file("weir", "Weir", "[[old-mill]]"),
  ]);
  // Each link is replaced once, from old id to new. If [[ford]] were turned into [[ford-2]] and
  // then replaced again, it would end at High Ford. The imported Mill is refused because the pack
  // has one, and links to its old id lead to that one instead.
  expect(buildImportPlan(read, target).map(({ entry }) => entry && [entry.base, entry.body])).toEqual([
    [{ id: "ford-2", name: "Ford", near: "[[ford-2]]" }, "[[ford-2-2]], [[mill]]"],
    [{ id: "ford-2-2", name: "High Ford", near: "[[ford-2]]" }, "[[ford-2|The low one]]"],
    null,
    [{ id: "weir", name: "Weir", near: "[[ford-2]]" }, "[[mill]]"],
  ]);
});

// Endings such as "_final" or "02", capitals and missing blanks do not prevent a match, and paths
// of both kinds are read. "pike" fits a character and a species equally well, so it is marked
// ambiguous. A file that fits nothing gives null, not a weak guess.
test.each([
  ["/art/SaltMother_final.png", { entry_id: "salt-mother", band: "high" }],
  ["C:\\art\\brinewife02.jpg", { entry_id: "salt-mother", method: "alias" }],
  ["pike.png", { ambiguous: true, band: "medium" }],
  ["Portrait.png", { entry_id: "portrait", band: "high" }],
  ["holiday.png", null],
])("the picture %s is matched", (path, match) => {
  const matcher = artworkMatcher([
    { type: "character", id: "salt-mother", name: "Salt Mother", aliases: ["Brine Wife"] },
    { type: "character", id: "pike", name: "Pike", aliases: [] },
    { type: "species", id: "pike", name: "Pike", aliases: [] },
    { type: "artifact", id: "portrait", name: "Portrait", aliases: [] },
  ]);
  expect(matcher(path)).toMatchObject({ match });
});

test("an approved picture waits again once its entry no longer shows it, but not while that is unknown", () => {
  const attached = { entry_type: "place", entry_id: "mill", image_path: "images/mill.png", role: "hero" };
  const picture = { id: "a", status: "approved", attached } as ArtworkImportView;
  const pair = { ...attached, status: "approved" } as ArtworkPair;
  const kinds = (pairs: ArtworkPair[] | null) => artworkRows([picture], pairs).map((one) => one.kind);
  // An empty list means that no entry shows the picture, so it returns as an import. Null means
  // that the pairs are not known, and then no row is drawn at all.
  expect([kinds([pair]), kinds([]), kinds(null)]).toEqual([["pair"], ["import"], []]);
});

// The link to ada follows to the copy, ada-2. Two originals have the id pike, so a link by id
// alone cannot tell which copy is meant and stays as it was.
test("copies link to each other, except by an id that two of them share, and keep their pictures", () => {
  const rows = [
    // The picture's own entry has the mill's id.
    row("place", "mill", "[[ada|Ada]], [[pike]]", { object_uid: "x", hero_image: "[[mill]]" }),
    row("character", "ada"),
    row("character", "pike"),
    row("species", "pike"),
  ];
  const [mill] = duplicatePackEntries(rows, plannedIdMaker(keysInUse(rows)));
  // `hero_image` also says [[mill]] but means the picture, so it must not become [[mill-2]]. The
  // copy does not take over `object_uid`.
  expect([mill?.base, mill?.body]).toEqual([
    { id: "mill-2", name: "mill", hero_image: "[[mill]]" },
    "[[ada-2|Ada]], [[pike]]",
  ]);
});

// "merowhythe" lacks one letter of an existing name. "The eleventh pump 12" is just as close to
// its neighbour, but differs only in its number.
test("a draft whose name is nearly another's is flagged, but not the next of a numbered row", () => {
  const entries = [row("place", "merrowhythe"), row("place", "the eleventh pump 11")];
  const flagged = ["merowhythe", "the eleventh pump 12"].filter(
    (name) => namingFlags({ name }, entries).length > 0,
  );
  expect(flagged).toEqual(["merowhythe"]);
});

// The limit of 2 leaves Mølle, which the world knows as an alias of old-mill, and Weir.
test("a proposal that the world has is drafted only under a name that nothing else has", () => {
  const matcher = worldEntryMatcher([row("place", "old-mill", "", { aliases: ["Mølle"] })]);
  const listed = ["Mølle", "Weir", " weir", "Ford"].map((name) => ({
    name,
    entry_type: "place",
    tier: "major" as const,
    rationale: "x",
  }));
  const rows = selectEntitiesToDraft(listed, 2, plannedIdMaker([]), matcher);
  const idsAfter = (name: string) =>
    applyReviewRenames(rows, new Map([[rows[0]!, name]]), [], matcher).map(({ entryId }) => entryId);
  // The first row gets each new name in turn. "Weir" belongs to the second row and "Old Mill" to
  // the world, so both leave its id empty; only "New Mill" is free and earns one.
  expect(["Weir", "Old Mill", "New Mill"].map(idsAfter)).toEqual([
    ["", "weir"],
    ["", "weir"],
    ["new-mill", "weir"],
  ]);
});

// The asset comes first on purpose: a search that took the first entry of that name would return
// the picture. A map alone is no match either.
test("a character is found in the world, and not the picture that is called after them", () => {
  const matcher = worldEntryMatcher([row("asset", "ada"), row("character", "ada"), row("map", "marsh")]);
  expect(matcher("Ada")).toMatchObject({ type: "character" });
  expect(matcher("Marsh")).toBeUndefined();
});

// The maker remembers the ids it has given, so the second Camelot gets camelot-2. Ada gets ada-2
// because the type in "character/ada" does not count.
test("two planned entries of one name never share an id, or the draft of one would replace the other's", () => {
  const newId = plannedIdMaker(["character/ada"]);
  expect([newId("Camelot"), newId("Camelot"), newId("Ada")]).toEqual(["camelot", "camelot-2", "ada-2"]);
});

// The list of packs is empty, so only the `pack_origin` of the leftover entry can take "fen".
test("a new pack never gets the id that a deleted pack's drafts still carry", () => {
  const left = row("place", "marsh", "Wet.", { pack_origin: { pack_id: "fen" } });
  expect(freePackId("Fen", [], [left])).toBe("fen-2");
});

test("an entry that was made for its name alone is not written, and is filled", () => {
  const stub = row("place", "weir", STUB_BODY);
  expect(isWritten(stub)).toBe(false);
  // A stub's body is not empty, yet "fill" must treat it as if it were and choose its body row.
  expect(regenerationTargets([stub], new Map([["place", [BODY_ROW]]]), "fill")).toHaveLength(1);
});

// The name is found in spite of its capitals and gives the entry's id, fen-2, while a link that is
// already written stays, though this world has no mill. One unknown name refuses the whole cell,
// including the part that was found.
test("a link cell leads to the entry of that name, and drops no name unsaid", () => {
  useWorldStore.setState({ entries: [row("place", "fen-2", "", { name: "The Great Fen" })] });
  const field = { id: "near", name: "Near", type: "link_list", target_type: "place" } as const;
  expect(readCellText(field, "the great fen, [[mill]]")).toEqual({ value: ["[[fen-2]]", "[[mill]]"] });
  expect(readCellText(field, "The Great Fen, Мира")).toEqual({
    problem: "“Мира” in Near must be the name of an entry.",
  });
});

// Removing `hp` empties `other`, and that in turn empties `system_stats`, so neither may stay
// behind as an empty mapping.
test("the last statistic takes its section with it, and a list shown as JSON is never saved as text", () => {
  const entry = { type: "place", frontmatter: { id: "a", system_stats: { other: { hp: 3 } } }, body: "" };
  expect(applyFieldEdits(entry, [["other:hp", undefined]]).frontmatter).toEqual({ id: "a" });
  // The field is a long text, which would accept anything typed; the stored list is what makes the
  // broken JSON a problem.
  expect(readFieldText({ key: "notes", name: "Notes", kind: "long" }, '["a", ', ["a"])).toEqual({
    problem: "Notes must stay readable JSON.",
  });
});
