/*
 * Runs small made-up exports through conversion, matching, planning and landing, and checks the
 * entries that would be saved. The helper "imported" joins these steps: parsed files give rows,
 * rows give a plan, and the plan lands on operations that collect new entries in memory. Some
 * tests call a single step directly, such as the merging of fields. Expectations with
 * toMatchObject ignore fields they do not name, but a list must still have exactly as many members
 * as stated.
 */
import { expect, test } from "vitest";

import type { MigrationTool } from "../../../common/documents/migration.ts";
import type { Schema } from "../../../common/schemas.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import type { NewEntry } from "../../store/world-state.ts";
import { rowOf } from "../testing.ts";
import { landImport, mergeImportedFields } from "./land-import.ts";
import { findEarlierImport } from "./review/earlier-import.ts";
import { planImport } from "./review/plan-import.ts";
import { guessTypes, reviewRows } from "./review/review-rows.ts";
import { bbcodeToMarkdown } from "./sources/bbcode.ts";
import { convertExport } from "./sources/convert-export.ts";
import { withoutOwnFiles } from "./sources/notes-in-world.ts";

const schema = (id: string, fields: Schema["fields"] = []): Schema => ({
  id,
  name: id,
  folder: id,
  sort_order: 0,
  custom: false,
  fields,
});
const SCHEMAS = [
  schema("document"),
  schema("event", [
    { id: "type", name: "Type", type: "text" },
    { id: "date_start", name: "Start date", type: "date" },
  ]),
  schema("character", [{ id: "home", name: "Home", type: "link" }]),
  schema("place", [
    { id: "people", name: "People", type: "number" },
    {
      id: "goods",
      name: "Goods",
      type: "data_table",
      row_mode: "dynamic",
      columns: [{ id: "ware", name: "Ware", type: "text" }],
    },
  ]),
];

/** From the export's files to the entries that are handed to the save. A picture called "broken" and a batch with "Bad" fail. */
async function imported(tool: MigrationTool, texts: Record<string, string>, entries: LoadedEntry[] = []) {
  const files = Object.entries(texts).map(([path, text]) => ({
    path,
    size: 0,
    ...(path.endsWith(".png") ? { absPath: path } : { text }),
  }));
  const parse = convertExport({ tool, files, skipped: [] });
  const settings = { onConflict: "skip", otherType: "document" } as const;
  const earlier = findEarlierImport({ label: "", parse }, entries, {});
  const rows = reviewRows(parse, guessTypes(parse, SCHEMAS), new Map(), settings, earlier);
  const plan = planImport(parse, rows, settings, {
    entries,
    schemas: SCHEMAS,
    // Marks each date that passes through it: 1201 comes out as "1201 AD".
    dateIn: (text) => `${text} AD`,
    eventTypes: [{ id: "naval-war", name: "Naval war" }],
  });
  const made: NewEntry[] = [];
  const result = await landImport(
    plan,
    parse,
    {
      // Each picture that lands gets the same id, so links to pictures read [[picture]] whatever
      // the file.
      importAsset: async ({ absPath: path }) =>
        path.includes("broken")
          ? Promise.reject(new Error("no"))
          : { assetId: "picture", relativePath: path },
      // Throws before anything is collected, so one "Bad" costs its whole batch. Otherwise it
      // answers every id, and landImport counts all of them as landed.
      async createMany(batch) {
        if (batch.some(({ base }) => base["name"] === "Bad")) throw new Error("disk full");
        made.push(...batch);
        return batch.map(({ base }) => base.id);
      },
      overwrite: async () => undefined,
      shouldStop: () => false,
    },
    () => undefined,
  );
  return { made, result, parse };
}

// Each pair is the text of "Note.md" and its expected body without the closing newline. In the
// second, "map.png" lands and becomes a link, its width of 128 dropped; "broken.png" fails and
// "gone.png" is not in the export, so both leave just their names.
test.each([
  ["[[b/port.md#Docks|there]] and [[Port]]", "[[port-2|there]] and [[port]]"],
  ["![[map.png|128]] ![[broken.png]] ![[gone.png]]", "[[picture]] broken.png gone.png"],
  ["[[mighty-river]] `[[mig:0]]` `[[Port]]`", "mighty-river `[[mig:0]]` `[[Port]]`"],
  ["| A |\n|---|\n| [[Port\\|it]] |", "| A |\n|---|\n| [[port\\|it]] |"],
  ["> Said %%a lie%%so.\n\nNext", "> Said so.\n\n> [spoiler:hidden]\n> a lie\n\nNext"],
  [
    "%%3 May%%\nRain.\n%%4 May%%\n\nSun.",
    "> [spoiler:hidden]\n> 3 May\n\nRain.\n\n> [spoiler:hidden]\n> 4 May\n\nSun.",
  ],
  ["| A |\n|---|\n%%so%%\n| B |", "| A |\n|---|\n| B |\n\n> [spoiler:hidden]\n> so"],
  [
    "> [!tip|wide]- The **tide**\n> Runs.\n\n> [!warning]\n\n~~~\n> [!tip] x\n~~~",
    "> **The tide**\n>\n> Runs.\n\n> **Warning**\n\n~~~\n> [!tip] x\n~~~",
  ],
  ["---\n%%so%%\n---\nText", "---\n\n> [spoiler:hidden]\n> so\n\n---\nText"],
  ["---\na: [\n---\nText", "~~~yaml\na: [\n~~~\n\nText"],
  ["---\n## Tides\n---\nText", "---\n## Tides\n---\nText"],
  ["---\n\nThe tide runs.\n\n---\nText", "---\n\nThe tide runs.\n\n---\nText"],
  [
    "---\nborn on: May 2, 2023\n---\n# `=this.file.name`\nText",
    "Text\n\n## Imported fields\n\n- **born on:** May 2, 2023",
  ],
])("an Obsidian note %j", async (text, body) => {
  // Three files share the name Port and take "port", "port-2" and "port-3" in this order. That is
  // why [[Port]] leads to "port", and a link with the folder "b" to "port-2".
  const { made } = await imported("obsidian", {
    "Note.md": text,
    "Port.md": "",
    "b/Port.md": "",
    "Port.txt": "",
    "x/map.png": "",
    "broken.png": "",
  });
  expect(made.map(({ base }) => base.id)).toEqual(["note", "port", "port-2", "port-3"]);
  expect(made[0]).toMatchObject({ base: { name: "Note" }, body: `${body}\n` });
});

test("pictures that are part of a text come in as files, and one that no place shows stays where it is", async () => {
  // Neither of these is used: nothing refers to "two", and the first definition of "one" wins over
  // this second one.
  const unused = "[two]: <data:image/png;base64,CCCC>\n[one]: <data:image/png;base64,DDDD>\n";
  const { made, parse } = await imported("obsidian", {
    "Inn (old).md": `![A map](data:image/png;base64,AAAA) ![][one] ![One]\n\n[one]: <data:image/jpeg;base64,BBBB>\n${unused}`,
  });
  // Each bracket in the note's name becomes a space, hence the double ones in "Inn  old  1.jpeg".
  expect(parse.assets).toEqual([
    { absPath: "Inn  old  1.jpeg", exportPath: "Inn  old  1.jpeg", data: "BBBB" },
    { absPath: "Inn  old  2.png", exportPath: "Inn  old  2.png", data: "AAAA" },
  ]);
  expect(made).toMatchObject([{ body: `[[picture|A map]] [[picture]] [[picture|One]]\n\n${unused}` }]);
});

test("tags and folders give types, and properties and tables fill their fields", async () => {
  const { made } = await imported("obsidian", {
    "04 NPCs/Odo.md": '---\nhome: "[[Port]]"\nart: x/map.png\ntags: city\n---\n',
    "Notes/Ida.md": "---\ntags: npc\nhome: [[Port]]\n---\n",
    "Port.md": '---\ntags: ["#Location/Settlement"]\npeople: 9,385\n---\n## Goods\n| Ware |\n|---|\n| Salt |',
    "x/map.png": "",
  });
  // Odo's type comes from the folder "04 NPCs", Ida's from the tag "npc", the port's from
  // "#Location/Settlement". Ida's unquoted [[Port]] is a list within a list to YAML and must still
  // come out as a link. The rows that went into "goods" leave only their heading behind.
  expect(made).toMatchObject([
    { type: "character", base: { home: "[[port]]", images: [{ path: "x/map.png" }] } },
    { type: "character", base: { name: "Ida", home: "[[port]]" } },
    { type: "place", base: { people: 9385, goods: [{ ware: "Salt" }] }, body: "## Goods\n" },
  ]);
});

test("a table stays in the text when a row says more than its columns hold", async () => {
  const text = "## Goods\n| Ware |\n|---|\n| Salt | or sand |\n";
  const { made } = await imported("obsidian", { "places/Port.md": text });
  expect(made).toMatchObject([{ type: "place", base: { goods: [{ ware: "Salt" }] }, body: text }]);
});

test("an event's type and date are stored as its form stores them, and a link within a note is no tag", async () => {
  const { made } = await imported("obsidian", {
    "Events/Flood.md": "---\ntype: Naval War\ndate: 1201\n---\n",
    "Events/Ebb.md": "---\ntype: event\n---\n",
    "People.md": "---\ntags: npc\n---\n[Location](#location)",
  });
  // "Naval War" is matched to the event type "naval-war". "event" matches no event type, so it is
  // kept as text in the body. The exact list of tags shows that the link to #location added none.
  expect(made).toMatchObject([
    { base: { type: "naval-war", date_start: "1201 AD" } },
    { type: "event", body: "## Imported fields\n\n- **Type:** event\n" },
    { type: "character", base: { tags: ["npc"] } },
  ]);
});

test("a Notion database gives one entry a row, and only rows have properties", async () => {
  const [db, odo, port] = ["a", "b", "c"].map((digit) => digit.repeat(32));
  // The table starts with a byte order mark and has Windows line ends. The links to the port hold
  // a bracket that is never closed, and "100%.png" cannot be percent-decoded, yet each must find
  // its file.
  const { made } = await imported("notion", {
    [`NPCs ${db}_all.csv`]: "\uFEFFName,Home\r\nOdo,x\r\nPageless,\r\n",
    [`NPCs/Odo ${odo}.md`]: `# Odo\n\nHome: Port (old) (../Port%20(old%20${port}.md)\nTags: city\n\n[it](../Port%20(old%20${port}.md) [web](https://www.notion.so/${port}?pvs=21) ![](100%.png)`,
    [`Port (old ${port}.md`]: "# Port (old)\n\nNote: wet\n\n<aside>\nMind\n</aside>",
    "NPCs/100%.png": "",
  });
  // Odo's page belongs to a row, so its "Home:" line fills a field. No table lists the port, so
  // "Note: wet" stays text. Pageless comes in from its row alone.
  expect(made).toMatchObject([
    {
      type: "character",
      base: { home: "[[port-old]]" },
      body: "[[port-old|it]] [[port-old|web]] [[picture]]\n",
    },
    { body: "Note: wet\n\n> Mind\n" },
    { base: { name: "Pageless" } },
  ]);
});

test("a Notion row whose page words its title differently comes in once", async () => {
  const { made } = await imported("notion", {
    [`Days ${"a".repeat(32)}.csv`]: "Day,Ran\n@1 May,No",
    [`Days/@Today ${"b".repeat(32)}.md`]: "# @Today\n\nRan: No",
  });
  expect(made).toMatchObject([{ base: { name: "@Today" } }]);
});

test("of two Notion rows with one title, each keeps what it says when only one has a page", async () => {
  const { made } = await imported("notion", {
    [`NPCs ${"a".repeat(32)}_all.csv`]: "Name,Trade\nUntitled,Smith\nUntitled,Miller",
    [`NPCs/Untitled ${"b".repeat(32)}.md`]: "# Untitled\n\nTrade: Miller\n\nGrinds.",
  });
  // Trade is no field of the type, so it is read from the body. The page says Miller and therefore
  // belongs to the second row; Smith comes in from its row alone.
  expect(made.map(({ body }) => body?.match(/Smith|Miller/)?.[0])).toEqual(["Miller", "Smith"]);
});

test("Notion rows without pages come in once, and keep their links to each other", async () => {
  const [npcs, places, view] = ["a", "b", "c"].map((digit) => digit.repeat(32));
  const odo = `Odo,Port (../Places%20${places}/Port%20${"d".repeat(32)}.md)`;
  const { made } = await imported("notion", {
    [`NPCs ${npcs}.csv`]: `Name,Home\n${odo}`,
    [`NPCs ${npcs}_all.csv`]: `Name,Home\n${odo}\nPort,"Odo (https://www.notion.so/Odo-${"e".repeat(32)}?pvs=21)"`,
    [`Places ${places}_all.csv`]: "Name\nPort",
    [`Start/Villains ${view}.csv`]: `Name,Home\n${odo}`,
    [`Start/Elsewhere ${"f".repeat(32)}.csv`]: "Name,Home\nNobody,",
  });
  // Odo stands in three tables and comes in once. The two Ports are different rows: Odo's link
  // goes through the folder of Places and so means "port-2", the one made from that table. Nobody
  // stands in a single view and must not be lost.
  expect(made.map(({ base }) => [base.id, base["home"]])).toEqual([
    ["odo", "[[port-2]]"],
    ["port", "[[odo]]"],
    ["port-2", undefined],
    ["nobody", undefined],
  ]);
});

test("lists within lists keep their levels", () => {
  const none = { mention: () => "", picture: () => "", secret: () => undefined };
  const list = "[ol][li]Salt[ul][li]Bay[ul][li]Deep[/li][/ul][/li][li]Rock[/li][/ul][/li][li]Iron[/li][/ol]";
  expect(bbcodeToMarkdown(list, none)).toBe("1. Salt\n   - Bay\n      - Deep\n   - Rock\n1. Iron");
});

test("spoilers within spoilers are hidden to the last end, and thousands of them stop no import", () => {
  const none = { mention: () => "", picture: () => "", secret: () => undefined };
  // There are 20,000 openings and as many ends, and only Odo stands after the last. An inner end
  // taken for the outer one would let a SECRET through, and recursion this deep could exhaust the
  // stack.
  const text = `${"[spoiler]SECRET ".repeat(20_000)}${"[/spoiler]SECRET ".repeat(19_999)}[/spoiler]Odo`;
  expect(stripSpoilerBlocks(bbcodeToMarkdown(text, none), "public").trim()).toBe("Odo");
});

test("World Anvil's secrets stay hidden wherever they stand", async () => {
  const content =
    "[p]@[Me](Article:1) is [b]bold[/b] [sic][/p][quote]Hi [secret:s]|Odo[/quote][ul]- [spoiler]SECRET too|More[/spoiler][/ul]";
  const { made } = await imported("world-anvil", {
    "W/articles/a.json": JSON.stringify({
      id: "1",
      title: "Odo",
      entityClass: "Person",
      state: "private",
      content,
      motto: "Go [secret:s]",
    }),
    "W/secrets/s.json": JSON.stringify({
      id: "s",
      title: "S",
      entityClass: "Secret",
      content: "SECRET[br][br]SECRET",
    }),
  });
  expect(made).toMatchObject([{ type: "character", base: { spoiler_level: "hidden" } }]);
  expect(made[0]!.body).toContain("[[odo|Me]] is **bold** [sic]");
  // Two from the secret in the quote, one from the spoiler in the list and two from the motto:
  // nothing secret is dropped, only hidden.
  expect(made[0]!.body!.match(/SECRET/g)).toHaveLength(5);
  expect(stripSpoilerBlocks(made[0]!.body!, "public")).not.toContain("SECRET");
});

test("an entry that the world has is left alone, and links lead to it", async () => {
  const mine = {
    type: "document",
    relativePath: "document/mine.md",
    entry: { id: "mine", name: "port" },
    body: "",
  } as LoadedEntry;
  const { made, result } = await imported("obsidian", { "Mine.md": "[[Port]]", "Port.md": "Theirs" }, [mine]);
  // "mine" is taken by the entry of the world, so the new note gets "mine-2". The note Port
  // matches that entry by its name "port" and is skipped, and the link follows the name to the id
  // "mine".
  expect(made).toMatchObject([{ base: { id: "mine-2" }, body: "[[mine]]\n" }]);
  expect(result).toMatchObject({ skipped: 1, overwritten: 0 });
});

test("of namesakes that came in before their places were remembered, each is known by its own words", () => {
  const note = (folder: string, ...lines: string[]) => ({
    path: `${folder}/Session.md`,
    size: 0,
    text: ["## Loot", ...lines].join("\n\n"),
  });
  // Only lines of at least three words that are no headings can tell notes apart. "No fight." has
  // two and "## Loot" is a heading, so the first note has nothing to be known by and counts as
  // new.
  const files = [note("A", "No fight."), note("B", "The flood came.", "More."), note("C", "The ebb came.")];
  const parse = convertExport({ tool: "obsidian", files, skipped: [] });
  const entries = [
    rowOf("session-2", { name: "Session" }, "## Loot\n\nThe ebb came."),
    rowOf("session", { name: "Session" }, "## Loot\n\nThe flood came."),
  ];
  const settings = { onConflict: "overwrite", otherType: "document" } as const;
  const earlier = findEarlierImport({ label: "", parse }, entries, {});
  const rows = reviewRows(parse, [null, null, null], new Map(), settings, earlier);
  expect(rows.map(({ status, existing }) => [status, existing?.entry.id])).toEqual([
    ["new", undefined],
    ["conflict", "session"],
    ["conflict", "session-2"],
  ]);
});

test("a batch that fails is reported, and the others land", async () => {
  // "Bad" comes first, so it fails together with the 199 others of the first batch of 200, and the
  // remaining 50 land.
  const notes = Array.from({ length: 250 }, (_, number) => [number === 0 ? "Bad.md" : `${number}.md`, ""]);
  const { result } = await imported("obsidian", Object.fromEntries(notes));
  expect([result.created, result.failed.length, result.failed[0]]).toEqual([
    50,
    200,
    { name: "Bad", message: "disk full" },
  ]);
});

test("overwriting keeps the name, and adds to tags and pictures", () => {
  const patch = { name: "B", tags: ["Port", "new"], images: [{ path: "a" }, { path: "b" }], size: 2 };
  // "Port" equals "port" without regard to case and is not added again. The picture "a", stored as
  // bare text, equals the given one with the path "a".
  expect(mergeImportedFields({ name: "A", tags: ["port"], images: ["a"], size: 1 }, patch)).toEqual({
    name: "A",
    tags: ["port", "new"],
    images: ["a", { path: "b" }],
    size: 2,
  });
});

test("notes that lie in the open world come in without what Tavro keeps beside them", () => {
  const world = { path: "C:\\Lore", entries: [{ relativePath: "characters/odo.md" }] };
  const filesIn = (folder: string, ...paths: string[]) =>
    withoutOwnFiles(
      paths.map((path) => ({ path, size: 0 })),
      folder,
      world,
    ).map(({ path }) => path);
  // The first two are left out: one is an entry of the world, the other lies in a vocabulary
  // folder. "Odo.md" shares only the name of an entry, not its path.
  const inside = [
    "characters/odo.md",
    "languages/elvish/vocabulary/sea.md",
    "Odo.md",
    "characters/New one.md",
  ];
  expect(filesIn("C:\\Lore\\", ...inside)).toEqual(["Odo.md", "characters/New one.md"]);
  expect(filesIn("C:\\Lore\\characters", "odo.md")).toEqual([]);
  // This folder's path begins with that of the world, but it does not lie in it.
  expect(filesIn("C:\\Lore 2", ...inside)).toEqual(inside);
});
