/*
 * Tests the rules of an export on entries held in memory, with no screen or disk: what is left
 * out, how links to hidden entries read, which pictures go along, and what the engine files, the
 * brief and the checks say. Most tests build a bundle from a few rows and look at the outcome. A
 * shared world has the word SECRET planted wherever something must not get out, so one search
 * through the finished text finds any leak.
 */
import Papa from "papaparse";
import { expect, test } from "vitest";

import { rowOf } from "../testing.ts";
import { buildExportBundle } from "./build-bundle.ts";
import { exportBundleChecks } from "./bundle-checks.ts";
import { engineFiles } from "./engine-files.ts";
import { buildContextExport } from "./world-brief.ts";

/**
 * Used in the body, in a caption and deep inside a field, since hidden passages must go from each
 * of those places.
 */
const HIDDEN = "> [spoiler:hidden] SECRET";
/**
 * Each row covers a case of its own: "odo" is hidden by its level, "plan" is linked from a hidden
 * passage only, "moll" is both a picture and a character, and "torn" could not be parsed. When
 * adding to it, write SECRET just where a public export must stay silent.
 */
const WORLD = [
  rowOf(
    "quay",
    {
      type: "place",
      name: "The Quay",
      world: "north",
      motive: "SECRET",
      designer_notes: "SECRET until the second book",
      spoiler_reveal: "SECRET, chapter 5",
      field_spoilers: { motive: "hidden", file: "teased" },
      rooms: [{ note: `Damp<!-- SECRET -->\n${HIDDEN} [[plan]]` }],
      depth: "-5",
      trap: "=1+1",
      images: [
        { path: "img/quay.png", caption: `At dusk\n${HIDDEN}` },
        { path: "img/SECRET.png", spoiler_level: "teased" },
      ],
      drawing: "maps/quay.map.svg",
    },
    `**Wet** stones, [[odo]], [[seal]], [[moll]], [[key]].<!-- SECRET way out -->\n\n${HIDDEN}\n> SECRET too\n\n> [audience:dm] SECRET`,
  ),
  rowOf("odo", { type: "character", name: "SECRET", spoiler_level: "teased" }, "SECRET"),
  rowOf("seal", { type: "asset", name: "Great Seal", file_path: "img/seal.png" }),
  rowOf("plan", { type: "asset", file_path: "img/plan.png" }),
  rowOf("moll", { type: "asset", name: "moll.png", file_path: "img/moll.png" }),
  rowOf("moll", { type: "character", name: "Moll" }),
  rowOf("key", { type: "asset", file_path: "img/SECRET-key.png", spoiler_level: "hidden" }),
  rowOf("film", { format: "screenplay" }, `INT. QUAY\n\n!${HIDDEN}\n`),
  { ...rowOf("torn", {}, "SECRET"), parseErrors: ["bad indentation"] },
];
/**
 * Both formats and both options are on, so a search for leaks covers all that can be written.
 */
const ENGINE = { json: true, csv: true, plain: true, pictures: true };
/**
 * Stands in for the progress callback, which has no part in these results.
 */
const noPause = async () => {};
/**
 * The spaces around "Hello" are there on purpose: the brief is expected to trim them.
 */
const brief = {
  entries: WORLD,
  worldFilter: "all",
  worldFolderName: "Sea",
  wrapperInstructions: " Hello \n",
};

test("no file of a public export holds anything hidden", async () => {
  const bundle = buildExportBundle(WORLD, "public", "all");
  const files = await engineFiles(bundle, ENGINE, noPause);
  const { content } = buildContextExport({ ...brief, threshold: "public" });
  // Entries, manifest, engine files and brief are joined into one text, so a leak in a key, a path
  // or a name is caught too.
  expect(JSON.stringify([bundle.entries, bundle.manifest, files, content])).not.toContain("SECRET");
  // "img/plan.png" is missing because its one link sits in a hidden passage. The drawing of the
  // quay brings its flat picture and its layers folder along.
  expect(bundle.imagesToCopy).toEqual([
    "img/moll.png",
    "img/quay.png",
    "img/seal.png",
    "maps/quay.layers",
    "maps/quay.map.png",
    "maps/quay.map.svg",
  ]);
  // The reasons are in the order of the rows. An unreadable entry is held back because its level
  // is unknown, not because it is known to be hidden.
  expect(bundle.droppedEntries).toEqual([
    { id: "odo", reason: "spoiler_level teased exceeds public" },
    { id: "key", reason: "spoiler_level hidden exceeds public" },
    { id: "torn", reason: "spoiler_level could not be read" },
  ]);
});

// Puts the same hidden id in each place a link can lie: a field, a relationship, a list, a graph,
// a pin and two kinds of link in the body.
test("nothing that travels names a hidden entry by its id, and links to others stay", () => {
  const hidden = rowOf("the-spy", { spoiler_level: "hidden" });
  const open = rowOf(
    "quay",
    {
      type: "map",
      keeper: "[[the-spy]]",
      aside: "> [audience:dm] Odo did it.",
      // The last one another program wrote.
      relationships: [{ person: "[[the-spy]]", type: "parent", label: "Odo's secret son" }, "[[far]]"],
      guests: ["[[the-spy|Odo]]", "[[far]]"],
      graph: { nodes: [{ id: "n", data: { entry_refs: ["the-spy", "far"] } }] },
      pins: [
        { id: "a", label: "Lair", linked_entry: "the-spy" },
        { id: "b", label: "Inn", linked_entry: "far", linked_entries: ["far", "the-spy"] },
      ],
    },
    "Met [[the-spy|Odo]] and [[far]]. See [Odo](#/entries/the-spy).",
  );
  const { entries, manifest, leftOutLinks } = buildExportBundle(
    [open, hidden, rowOf("far", { world: "south" })],
    "public",
    "all",
  );
  // Looks for the id, the name, the label of the pin and also the key "aside": the field's only
  // text was for the game master, so the key has to go as well.
  expect(JSON.stringify([entries, manifest])).not.toMatch(/the-spy|Odo|Lair|aside/);
  // Lists lose the hidden item and keep the other. Pin "a" goes altogether, as it stood for the
  // spy, while pin "b" stays with "far" alone. In running text the link is replaced by words, so
  // the sentence still reads.
  expect(entries[0]).toMatchObject({
    frontmatter: {
      relationships: ["[[far]]"],
      guests: ["[[far]]"],
      pins: [{ label: "Inn", linked_entries: ["far"] }],
    },
    body: "Met Hidden entry and [[far]]. See Hidden entry.",
  });
  // Counts linked entries, not links: the spy is linked many times over and gives 1, while "far"
  // travels and gives none.
  expect(leftOutLinks).toBe(1);
});

// The id alone cannot tell which "ash" is meant, so the hidden one wins and the link is masked. A
// hidden picture is the exception: "moll" is taken to mean the character, and the link stays.
test("a hidden entry is not told of in links where an open one of another type shares its id", () => {
  const quay = rowOf(
    "quay",
    { relationships: [{ person: "[[ash]]", notes: "SECRET" }] },
    "Betrayed by [[ash|SECRET]], as [[moll]] said.",
  );
  const hidden = rowOf("ash", { type: "character", spoiler_level: "hidden" });
  const portrait = rowOf("moll", { type: "asset", spoiler_level: "hidden" });
  const rows = [
    quay,
    hidden,
    rowOf("ash", { type: "place" }),
    portrait,
    rowOf("moll", { type: "character" }),
  ];
  const { entries } = buildExportBundle(rows, "public", "all");
  expect(JSON.stringify(entries)).not.toContain("SECRET");
  expect(entries[0]!.body).toBe("Betrayed by Hidden entry, as [[moll]] said.");
});

// The unreadable entry has no world, so the filter for "north" would leave it out anyway. It must
// still count as hidden and not merely as foreign, or its id would stay in the link.
test("a hidden entry whose level cannot be read is not named in a bundle for one world either", () => {
  const quay = rowOf("quay", { world: "north" }, "Met [[the-spy]].");
  const torn = { ...rowOf("the-spy"), parseErrors: ["bad indentation"] };
  expect(buildExportBundle([quay, torn], "public", "north").entries[0]!.body).toBe("Met Hidden entry.");
});

// The marks of the beats are HTML comments just like the secret note, so removing comments
// wholesale would break the planner. The marks stay and the note goes.
test("a planner's beats keep their texts, without the notes in them", () => {
  const planner = rowOf(
    "plan",
    { type: "narrative-planner" },
    "Soon.\n\n<!-- beat: fair -->\nLamps.<!-- SECRET -->\n\n<!-- beat: flood -->\nWater.\n",
  );
  expect(buildExportBundle([planner], "public", "all").entries[0]!.body).toBe(
    "Soon.\n\n<!-- beat: fair -->\nLamps.\n\n<!-- beat: flood -->\nWater.\n",
  );
});

// The first case shows that even the unreadable entry travels at this level, and the second that a
// picture goes along without any entry linking to it.
test("at the highest level only the world filter holds entries back", () => {
  expect(buildExportBundle(WORLD, "all", "").droppedEntries).toEqual([]);
  expect(
    buildExportBundle([rowOf("map", { type: "asset", file_path: "img/map.png" })], "all", ""),
  ).toMatchObject({
    imagesToCopy: ["img/map.png"],
  });
  const { entries, droppedEntries } = buildExportBundle(WORLD, "all", "north");
  // The body must equal the source word for word, secrets included: at "all" nothing is cut from
  // the text.
  expect(entries.map(({ body }) => body)).toEqual([WORLD[0]!.body]);
  // An entry without a world does not pass a filter for one.
  expect(droppedEntries[0]).toEqual({ id: "odo", reason: "world (unset) does not match north" });
});

test("an engine gets plain words, sorted links, and no cell that a spreadsheet would run", async () => {
  const files = await engineFiles(buildExportBundle(WORLD, "public", "all"), ENGINE, noPause);
  const text = (path: string) => files.find(({ relativePath }) => relativePath === path)!.content;
  // In order, the links to odo, seal, moll and key: the hidden ones become "Hidden entry", and
  // moll takes the character's name and not "moll.png". The list of links holds just the two that
  // can be followed, sorted.
  expect(JSON.parse(text("engine/world.json")).entries[0]).toMatchObject({
    body: "Wet stones, Hidden entry, Great Seal, Moll, Hidden entry.",
    links: ["moll", "seal"],
    images: ["img/quay.png"],
    fields: { rooms: [{ note: "Damp" }] },
  });
  // "-5" is a plain number and stays as it is, while "=1+1" gets an apostrophe so that it is read
  // as text.
  expect(Papa.parse(text("engine/tables/place.csv"), { header: true }).data).toMatchObject([
    { name: "The Quay", depth: "-5", trap: "'=1+1" },
  ]);
});

// Both pictures claim the same old path, so only the uid can tell them apart. The records say
// where each lies now: "lake" in a place of its own, "key" at the path of the hidden asset.
test("a picture travels from where it lies now, and not if that is a hidden one", () => {
  const picture = (uid: string) => ({ path: "images/map.png", asset_uid: uid });
  const record = (uid: string) => ({ ...picture(uid), path: `images/_packs/${uid}.png`, sha256: "" });
  const { entries, imagesToCopy } = buildExportBundle(
    [
      rowOf("odo", { images: [picture("lake"), picture("key")] }),
      rowOf("key", { type: "asset", file_path: "images/_packs/key.png", spoiler_level: "hidden" }),
    ],
    "public",
    "all",
    ["lake", "key"].map((uid) => ({ ...record(uid), kind: "image", imported_at: "" })),
  );
  expect(imagesToCopy).toEqual(["images/_packs/lake.png"]);
  // The path in the entry is rewritten to the present one, and the hidden picture is gone from the
  // list as well as from the copying.
  expect(entries[0]!.frontmatter["images"]).toMatchObject([{ path: "images/_packs/lake.png" }]);
});

// To a markdown parser "[Guard]: Halt!" can look like the definition of a link, which would make
// the line vanish. The footnote is defined mid-text but is expected after the last paragraph, with
// its number in place of the label.
test("plain words keep speech in brackets, and number the footnotes", async () => {
  const bundle = buildExportBundle(
    [rowOf("quay", {}, "[Guard]: Halt!\n\nSo.[^see]\n\n[^see]: Ibid.\n\nEnd. <!-- SECRET")],
    "all",
    "all",
  );
  // The JSON file comes before the tables in the result, so the first item is the one to parse.
  const [world] = await engineFiles(bundle, ENGINE, noPause);
  expect(JSON.parse(world!.content).entries[0].body).toBe("[Guard]: Halt!\n\nSo.[1]\n\nEnd.\n\n[1] Ibid.");
});

// The rows are given as b, a and must come out as a, b. The designer note of "a" is absent at the
// public level, and the empty list of "b" is kept. A fixed date keeps the file name the same from
// run to run.
test("a brief is the instructions and then the entries by id", () => {
  const entries = [
    rowOf("b", { tags: ["x", 'a "y"'], kin: [] }, "Bee.\n"),
    rowOf("a", { designer_notes: "later" }),
  ];
  expect(buildContextExport({ ...brief, entries, threshold: "public", date: "2026-03-01" })).toMatchObject({
    filename: "Sea-world-brief-2026-03-01.md",
    includedEntryIds: ["a", "b"],
    content: [
      "Hello",
      '---\nid: "a"\nname: "a"\nentry_type: "document"\n---',
      '---\nid: "b"\nname: "b"\nentry_type: "document"\ntags:\n  - "x"\n  - "a \\"y\\""\nkin: []\n---\n\nBee.\n',
    ].join("\n\n---\n\n"),
  });
});

test("the checks count only warnings of entries that travel", () => {
  // Fills in what the checks need of a warning. The severity is "warning" unless a test says
  // otherwise.
  const finding = (entryId: string, rule: string, severity: "warning" | "info" = "warning") =>
    ({ entryId, rule, severity, entryType: "place", field: "body", message: "" }) as const;
  const warnings = [
    finding("a", "broken-link"),
    finding("a", "broken-link"),
    finding("gone", "required-field"),
    finding("a", "loop"),
    finding("a", "loop"),
    finding("a", "hint", "info"),
  ];
  // Two broken links in "a" give one entry, while its two "loop" findings give 2. The missing
  // field belongs to "gone", which does not travel, so that row is fine, and the "info" finding is
  // not counted.
  expect(exportBundleChecks(warnings, new Set(["a"]), 1).map(({ text }) => text)).toEqual([
    "1 entry links to something that does not exist",
    "Every required field is filled in",
    "1 linked entry is not in this bundle",
    "2 other warnings in Tavro's checks",
  ]);
  // With a broken link, not every link can point at an entry.
  expect(exportBundleChecks(warnings, new Set(["a"]), 0)[2]?.text).toMatch(/^Every other link/);
});
