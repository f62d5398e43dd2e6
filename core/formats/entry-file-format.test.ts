/*
 * Exercises how entry files become entries and how entries become text again. Some tests stay with
 * texts and go through parseMarkdownUncached and serializeMarkdown. Others put files into a
 * temporary world folder, made anew for each test, and load them singly with loadEntry, together
 * with loadAllEntries or bit by bit with entriesInPortions. A few replace the readers of
 * world-file-access, to see which failures stop a load and which are shown on the entry itself.
 */
import { createHash } from "node:crypto";
import { link, mkdir, mkdtemp, readdir, readFile, rm, symlink, truncate, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { FrontMatter, ParsedEntry } from "../../common/entries.ts";
import { UNREAD } from "../../common/persistence.ts";
import * as worldFiles from "../disk/world-file-access.ts";
import {
  buildParsedEntry,
  buildRelativePath,
  entriesInPortions,
  entryExists,
  FOLDER_TO_TYPE,
  loadAllEntries,
  loadEntry,
  parseMarkdown,
  serializeMarkdown,
  splitRelativePath,
} from "./entry-file-format.ts";
import {
  breaksOffEarly,
  CLOSED_FILE,
  LONGEST_MARKDOWN,
  LONGEST_YAML,
  parseMarkdownUncached,
  TOO_LONG,
} from "../../common/markdown-text.ts";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "entries-"));
});
// The spies sit on a shared module and would reach into the next test if they were not taken off.
// With force, the clean-up also passes where a test has removed the folder itself.
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

/**
 * Takes a Buffer as well, for bytes that are not valid UTF-8 and could not be given as a string.
 */
async function put(relativePath: string, content: string | Buffer): Promise<void> {
  const target = path.join(world, relativePath);
  await mkdir(path.dirname(target), { recursive: true });
  await writeFile(target, content);
}

// Files as people's editors, other programs and older versions leave them.
test.each<[string, string, FrontMatter, string]>([
  ["an ordinary file", "---\nname: Mira\n---\nHello.\n", { name: "Mira" }, "Hello.\n"],
  ["no final line break", "---\nname: Mira\n---\nHello.", { name: "Mira" }, "Hello."],
  ["a file that ends with its front matter", "---\nname: Mira\n---", { name: "Mira" }, ""],
  ["Windows line breaks", "---\r\nname: Mira\r\n---\r\n\r\nHello.\r\n", { name: "Mira" }, "\r\nHello.\r\n"],
  ["a byte-order mark", "\uFEFF---\nname: Mira\n---\nHello.", { name: "Mira" }, "Hello."],
  ["a byte-order mark without front matter", "\uFEFFHello.", {}, "Hello."],
  ["an empty block", "---\n---\nHello.", {}, "Hello."],
  ["a block of comments", "---\n# later\n---\nHello.", {}, "Hello."],
  ["no front matter", "Hello.\n---\nname: Mira\n---\n", {}, "Hello.\n---\nname: Mira\n---\n"],
  ["a block that is never closed", "---\nname: Mira\n", {}, "---\nname: Mira\n"],
  ["a rule in the body", "---\nname: Mira\n---\none\n---\ntwo", { name: "Mira" }, "one\n---\ntwo"],
  ["blanks after the closing line", "---\nname: Mira\n---  \nHello.", { name: "Mira" }, "Hello."],
  ["words on the closing line", "---\nname: Mira\n---Hello.", { name: "Mira" }, "Hello."],
  [
    "a program in the header",
    "---js\n({ a: process.exit() })\n---\n",
    {},
    "---js\n({ a: process.exit() })\n---\n",
  ],
  ["a date", "---\nborn: 2024-05-01\n---\n", { born: new Date("2024-05-01") }, ""],
  ["a key that every object has", "---\nconstructor: x\n---\n", { constructor: "x" }, ""],
])("reads %s", (_, text, data, content) => {
  // A block that is never closed and a header that names a program are no errors: both come back
  // as body, untouched. The byte-order mark is dropped from the body even where no front matter
  // follows.
  expect(parseMarkdownUncached(text)).toEqual({ data, content, parseErrors: [] });
});

test.each([
  ["broken YAML", "---\nname: [Mira\n---\nHello."],
  ["one key twice", "---\nname: Mira\nname: Mara\n---\nHello."],
  ["a list where keys belong", "---\n- Mira\n---\nHello."],
])("%s is reported, and the whole text is kept as the body", (_, text) => {
  // Each reader gets the same text twice, because an answer remembered from the first call must
  // still carry the error in the second.
  for (const parse of [parseMarkdownUncached, parseMarkdownUncached, parseMarkdown, parseMarkdown]) {
    const { data, content, parseErrors } = parse(text);
    expect({ data, content }).toEqual({ data: {}, content: text });
    expect(parseErrors).toEqual([expect.stringMatching(/^failed to parse YAML frontmatter: ./)]);
  }
});

// To YAML, [[a]] is a list within a list. It becomes text where it is the whole value of a key or
// a list item, but grid stays nested lists, and so does b: [[c]] inside a list in brackets. In
// quoted, folded and multi-line texts the brackets are already text, so added quotes would show up
// in the value.
test.each<[string, FrontMatter]>([
  ["home: [[rivendell]]", { home: "[[rivendell]]" }],
  ["home:   [[rivendell]]  # where else", { home: "[[rivendell]]" }],
  ["home:\n  [[rivendell]]", { home: "[[rivendell]]" }],
  ['home: [[a "b" \\c]]', { home: '[[a "b" \\c]]' }],
  ["homes:\n- [[a]]\n- name: [[b]]\n  also: [[c]]", { homes: ["[[a]]", { name: "[[b]]", also: "[[c]]" }] }],
  ["'my home': [[a]]\n\"x: y\": [[b]]\nC#: [[c]]", { "my home": "[[a]]", "x: y": "[[b]]", "C#": "[[c]]" }],
  ["home: '[[a]]'\nother: \"[[b]]\"", { home: "[[a]]", other: "[[b]]" }],
  ["motto: seek [[hero]]", { motto: "seek [[hero]]" }],
  ["grid: [[1, 2], [3]]", { grid: [[1, 2], [3]] }],
  ["text: |\n  home: [[a]]\n  - [[b]]\nnext: [[c]]", { text: "home: [[a]]\n- [[b]]\n", next: "[[c]]" }],
  ["list:\n  - >-\n    [[a]]\n    [[b]]\n  - [[c]]", { list: ["[[a]] [[b]]", "[[c]]"] }],
  ["text: one\n  [[a]]\n  - [[b]]\nnext: [[c]]", { text: "one [[a]] - [[b]]", next: "[[c]]" }],
  ["text:\n  one\n  - [[b]]\nnext: [[c]]", { text: "one - [[b]]", next: "[[c]]" }],
  [
    'text: "one \\"\n  home: [[a]]\n  - [[b]]"\nnext: [[c]]',
    { text: 'one " home: [[a]] - [[b]]', next: "[[c]]" },
  ],
  ["text: 'it''s\n  home: [[a]]'\nnext: [[c]]", { text: "it's home: [[a]]", next: "[[c]]" }],
  [
    "texts: [it's, 'one\n  home: [[a]]',\n  b: [[c]] ]\nnext: [[c]]",
    { texts: ["it's", "one home: [[a]]", { b: [["c"]] }], next: "[[c]]" },
  ],
])("a wiki link reads as its own text only where it is the whole value: %j", (yaml, data) => {
  // The same data is expected with Windows line breaks, since YAML reads a line break within a
  // text as a plain \n.
  for (const text of [yaml, yaml.replaceAll("\n", "\r\n")]) {
    expect(parseMarkdownUncached(`---\n${text}\n---\n`)).toEqual({ data, content: "", parseErrors: [] });
  }
});

test("any front matter and body come back as they were written", () => {
  let seed = 20240501;
  const below = (limit: number): number => {
    // Math.imul keeps the low 32 bits of the product, and >>> 0 makes the sum unsigned, so the
    // seed never turns negative and the index never falls below 0. A seed of 2 ** 31 with a limit
    // of 10 gives 5.
    seed = (Math.imul(seed, 1103515245) + 12345) >>> 0;
    return Math.floor((seed / 2 ** 32) * limit);
  };
  const pick = <T>(choices: readonly T[]): T => choices[below(choices.length)] as T;
  // Fragments that mean something to YAML, to the search for the fences or to the reading of wiki
  // links. Strung together at random they give texts that change their meaning unless they are
  // quoted well. The doubled bar yields an empty piece; the bar itself separates and so cannot be
  // one.
  const pieces =
    "---|\n|\r\n|[[hero]]|: |- |  |#|\"|'|\\|word |a longer run of words |{|]|>|| |é|\u2028|\uFEFF|\t|key: [[x]]|12|true|~|<<".split(
      "|",
    );
  const text = (): string => Array.from({ length: below(9) }, () => pick(pieces)).join("");
  const value = (depth: number): unknown => {
    // Lists and mappings begin at 7. Below a depth of 3 the draw ends at 6, so the nesting must
    // come to an end.
    const kind = below(depth > 3 ? 7 : 10);
    if (kind < 4) return text();
    if (kind === 4) return pick([0, -1.5, 1e21, 12]);
    if (kind === 5) return pick([true, false, null]);
    // Whole seconds from 1970 until early 2038, turned into the milliseconds that Date takes.
    if (kind === 6) return new Date(below(2 ** 31) * 1000);
    if (kind === 7) return Array.from({ length: below(4) }, () => value(depth + 1));
    return mapping(depth + 1);
  };
  // Object.fromEntries makes __proto__ an ordinary key, where an assignment would change the
  // prototype instead. If a key is drawn twice, the later value wins.
  const mapping = (depth: number): FrontMatter =>
    Object.fromEntries(
      Array.from({ length: below(5) }, () => [pick(["__proto__", text(), text()]), value(depth)]),
    );

  for (let round = 0; round < 2000; round++) {
    const data = mapping(0);
    const body = text();
    const written = serializeMarkdown(data, body);
    // The text stands in both, so that a failure shows it.
    expect({ written, ...parseMarkdownUncached(written) }).toEqual({
      written,
      data,
      content: body,
      parseErrors: [],
    });
  }
});

test("absent values and the derived type are not written; null and nested keys are", () => {
  const written = serializeMarkdown(
    {
      entry_type: "place",
      gone: undefined,
      list: [1, undefined, null],
      deep: { entry_type: "x", gone: undefined },
    },
    "",
  );
  // The undefined item is taken out and the list closes up, from three items to two. The key
  // entry_type is dropped at the top only; the one inside deep belongs to the person's own data.
  expect(parseMarkdownUncached(written).data).toEqual({ list: [1, null], deep: { entry_type: "x" } });
});

test.each([
  ["name: 1984", "1984"],
  ["name: true", "true"],
  ["name: 1204-03-15", "1204-03-15"],
  ["name: [Redacted]", "[Redacted]"],
  ["name: {Unknown}", "{Unknown}"],
  ["name: []", "e"],
])("%s is a name, whatever else YAML takes it for", async (line, name) => {
  // The name is the text as it stands in the file, not the number, boolean, date or list that YAML
  // makes of it. An empty list offers no such text, so the id, here taken from the file name,
  // steps in.
  await put("events/e.md", `---\n${line}\n---\n`);
  expect(await loadEntry(world, "events/e.md")).toMatchObject({ id: "e", frontmatter: { name } });
});

test("a day in the front matter stays the day it was, and a time of day the time", () => {
  // Both values are read as a Date, so the writer must choose the short form for one and the long
  // form for the other.
  const text = "---\nborn: 1204-03-15\nupdated: 2024-05-01T10:20:30.000Z\n---\n";
  const { data, content } = parseMarkdownUncached(text);
  expect(serializeMarkdown(data, content)).toBe(text);
});

test("an entry takes its id and name from the front matter where they are usable texts", async () => {
  await put("characters/plain.md", "Just text");
  await put("characters/file-name.md", "---\nid: mira\nname: ' '\n---\n");
  await put("places/Old Town.MD", "---\nid: 12\nsize: 3\n---\n");
  // The file states neither id nor name, yet both appear in the front matter. The hash is taken
  // from the text of the file, not from this completed entry.
  expect(await loadEntry(world, "characters/plain.md")).toEqual({
    type: "character",
    id: "plain",
    relativePath: "characters/plain.md",
    frontmatter: { id: "plain", name: "plain" },
    body: "Just text",
    parseErrors: [],
    byteHash: createHash("sha256").update("Just text").digest("hex"),
  });
  expect(await loadEntry(world, "characters/file-name.md")).toMatchObject({
    id: "mira",
    frontmatter: { name: "mira" },
  });
  const town = await loadEntry(world, "places/Old Town.MD");
  // Compared as pairs, because toEqual on objects ignores the order of keys. The number 12 is no
  // usable id and is replaced in its place, while the missing name is added at the end.
  expect(Object.entries(town?.frontmatter ?? {})).toEqual([
    ["id", "Old Town"],
    ["size", 3],
    ["name", "Old Town"],
  ]);
});

test("a file named on a Mac, which keeps accents apart, has the id that people type in their links", async () => {
  // In this form the ë is two characters, an e and a combining mark, while the id expected below
  // is the composed one.
  await put(`characters/${"Zoë".normalize("NFD")}.md`, "text");
  const [entry] = await loadAllEntries(world);
  expect(entry).toMatchObject({ id: "Zoë", frontmatter: { id: "Zoë", name: "Zoë" } });
  // The path must still open the file under the name it has on the disk, even though the id is
  // spelled otherwise.
  expect(await loadEntry(world, entry!.relativePath)).toEqual(entry);
});

test("a copied file is an entry of its own beside its original, although both state one id", async () => {
  // The file whose name equals the stated id keeps it, and the others fall back on their file
  // names. So alone.md becomes "alone", although it states "hero".
  for (const name of ["hero", "hero copy", "alone"])
    await put(`characters/${name}.md`, "---\nid: hero\n---\n");
  // No file is called somebody here, so one of the two may carry that id: other.md does, and the
  // copy gets its file name.
  for (const name of ["other", "other copy"]) await put(`characters/${name}.md`, "---\nid: somebody\n---\n");
  // Some disks keep these two apart, and a program that copies to such a disk can leave both.
  const twins = ["Zoë", "zoë"];
  for (const name of twins) await put(`characters/${name}.md`, "---\nid: zoë\n---\n");
  const loaded = await loadAllEntries(world);
  // On a disk that ignores case the second twin overwrites the first, so the names that are really
  // there decide how many entries to expect.
  const kept = (await readdir(path.join(world, "characters"))).filter((name) => /^zoë/i.test(name));
  expect(new Set(loaded.map(({ id }) => id))).toEqual(
    new Set([
      "alone",
      "hero copy",
      "hero",
      "somebody",
      "other copy",
      ...kept.map((name) => name.slice(0, -3)),
    ]),
  );
  for (const { id, frontmatter } of loaded) expect(frontmatter["id"]).toBe(id);
  // A single load must settle the id just as the full load does. For alone.md that takes knowledge
  // of hero.md, which its own text does not give.
  for (const entry of loaded) expect(await loadEntry(world, entry.relativePath)).toEqual(entry);
});

test("loading a world lists its entries only, whatever state they are in, and changes no file", async () => {
  const files: Record<string, Buffer> = {
    "characters/b.md": Buffer.from("---\r\nname: B\r\nfuture_key: { x: 1 }\r\n---\r\ntext"),
    "characters/A.md": Buffer.from("---\nname: [broken\n---\ntext"),
    "characters/latin1.md": Buffer.from("---\nname: Zo\xeb\n---\ncaf\xe9", "latin1"),
    "characters/deeper/c.md": Buffer.from("not an entry"),
    "languages/elvish/vocabulary/sun.md": Buffer.from("not an entry"),
    "unknown/x.md": Buffer.from("not an entry"),
    "constructor/x.md": Buffer.from("not an entry"),
    "README.md": Buffer.from("not an entry"),
  };
  for (const [file, content] of Object.entries(files)) await put(file, content);

  const entries = await loadAllEntries(world);
  // Only files directly in a folder with a known type count. The folder "constructor" is a trap
  // for a lookup that also finds inherited names. Broken YAML still gives an entry, with its one
  // error, and bytes that are not UTF-8 give none.
  expect(entries.map((entry) => [entry.relativePath, entry.parseErrors.length])).toEqual([
    ["characters/A.md", 1],
    ["characters/b.md", 0],
    ["characters/latin1.md", 0],
  ]);
  // Read as Buffers, because decoding would hide a change to the latin1 bytes or make one up.
  const after = Object.keys(files).map(
    async (file) => [file, await readFile(path.join(world, file))] as const,
  );
  expect(Object.fromEntries(await Promise.all(after))).toEqual(files);
});

test("a file that the disk does not give out closes no world, and passes for no empty text", async () => {
  for (const id of ["a", "locked"]) await put(`characters/${id}.md`, `---\nid: ${id}\n---\n`);
  const { readEntryFile } = worldFiles;
  const refused = Object.assign(new Error("refused"), { code: "EACCES" });
  // With the joint read refused, the portions can only be filled by reading file by file, which is
  // where locked.md alone fails.
  vi.spyOn(worldFiles, "readEntryFiles").mockRejectedValue(refused);
  vi.spyOn(worldFiles, "readEntryFile").mockImplementation(async (root, file) => {
    if (file.endsWith("locked.md")) throw refused;
    return readEntryFile(root, file);
  });
  // Without showsClosedFiles a refused file rejects the whole load. With it, the entry is listed
  // with the error code, and its hash is UNREAD rather than the hash of an empty text.
  await expect(loadAllEntries(world)).rejects.toThrow("refused");
  const shown: ParsedEntry[] = [];
  for await (const portion of entriesInPortions(world, FOLDER_TO_TYPE, { showsClosedFiles: true }))
    shown.push(...portion);
  expect(shown).toMatchObject([
    { id: "a", parseErrors: [] },
    { id: "locked", parseErrors: [`${CLOSED_FILE} (EACCES)`], byteHash: UNREAD },
  ]);
});

test("a world whose drive is pulled out while it is read is not one without entries", async () => {
  await put("characters/a.md", "");
  const { readEntryFiles } = worldFiles;
  // The files have been listed by now, and the folder vanishes before they are read. Taken one by
  // one they would look like deleted files, and the world like an empty one.
  vi.spyOn(worldFiles, "readEntryFiles").mockImplementation(async (root, files) => {
    await rm(world, { recursive: true });
    return readEntryFiles(root, files);
  });
  await expect(loadAllEntries(world)).rejects.toThrow("is not there");
});

test("a file that would fill the memory is shown as too large, and the others as always", async () => {
  await mkdir(path.join(world, "characters"), { recursive: true });
  await writeFile(path.join(world, "characters/a.md"), "A");
  await writeFile(path.join(world, "characters/zeros.md"), "");
  // It takes no room on the disk, and little in an archive.
  await truncate(path.join(world, "characters/zeros.md"), 6e9);
  const shown: ParsedEntry[] = [];
  for await (const portion of entriesInPortions(world, FOLDER_TO_TYPE, { showsClosedFiles: true }))
    shown.push(...portion);
  expect(shown).toMatchObject([
    { id: "a", parseErrors: [] },
    { id: "zeros", parseErrors: [TOO_LONG] },
  ]);
});

test("a few copies of a log leave room for what a person wrote, in the memory and on the screen", async () => {
  await mkdir(path.join(world, "characters"), { recursive: true });
  const log = path.join(world, "characters/log-1.md");
  await writeFile(log, "");
  await truncate(log, LONGEST_MARKDOWN);
  // Hard links give nine names to one file, so the disk holds it once, while each name reports the
  // full LONGEST_MARKDOWN.
  for (let copy = 2; copy <= 9; copy += 1) await link(log, path.join(world, `characters/log-${copy}.md`));
  await writeFile(path.join(world, "characters/zoe.md"), "Zoe");
  // No log is really read, so what is refused below is refused by its size alone.
  vi.spyOn(worldFiles, "readEntryFile").mockResolvedValue("");
  const problems: string[] = [];
  for await (const portion of entriesInPortions(world, FOLDER_TO_TYPE, { showsClosedFiles: true }))
    problems.push(...portion.map(({ id, parseErrors }) => [id, ...parseErrors].join(": ")));
  // Five logs fit into one load, and log-6 to log-9 are refused. The small zoe.md comes last and
  // is still read, so a refused file must not use up room.
  const logs = Array.from({ length: 9 }, (_, index) => `log-${index + 1}${index < 5 ? "" : `: ${TOO_LONG}`}`);
  expect(problems).toEqual([...logs, "zoe"]);
  // On a slow disk several are read at once, and whichever comes last has no room.
  await expect(loadAllEntries(world)).rejects.toThrow(/log-\d\.md is too large/);
});

// The first text is one character over its limit. In the second each line has four characters, so
// a quarter of LONGEST_YAML plus one line takes the head just past the limit for YAML.
test.each([
  { what: "text", text: "x".repeat(LONGEST_MARKDOWN + 1) },
  { what: "head", text: `---\n${"- 1\n".repeat(LONGEST_YAML / 4 + 1)}---\n` },
])(
  "a $what that would hold up everybody is said to be too long, and only its beginning shown",
  ({ text }) => {
    const entry = buildParsedEntry("character", "characters/log.md", "log", text);
    // The head is also a list, which would be an error of its own, but the length is the only
    // problem reported.
    expect(entry).toMatchObject({ id: "log", body: text.slice(0, 10_000), parseErrors: [TOO_LONG] });
  },
);

test("a file that cannot be read is never taken for a missing one", async () => {
  // A folder with the name of an entry file exists but cannot be read, so the load must reject;
  // null is kept for a path where nothing stands.
  await mkdir(path.join(world, "characters/folder.md"), { recursive: true });
  await expect(loadEntry(world, "characters/folder.md")).rejects.toThrow("EISDIR");
  expect(await loadEntry(world, "characters/none.md")).toBeNull();
  // The third argument registers ".." as a folder of characters, so the path passes as a known
  // folder and only the check against the root can stop it.
  await expect(loadEntry(world, "../x.md", { "..": "character" })).rejects.toThrow(
    'path "../x.md" escapes the doverodiz root',
  );
});

test("a path is built only from a known type and an id that names one file", async () => {
  expect(buildRelativePath("story-arc", "the fall")).toBe("storyArcs/the fall.md");
  // The name toString is found on ordinary objects by inheritance, so the lookup must look at own
  // keys only.
  expect(() => buildRelativePath("toString", "x")).toThrow(
    '[devadidov] no folder registered for entry type "toString"',
  );
  // An empty id, the dot names, both kinds of slash and a NUL character. Building a path throws
  // for them, while entryExists simply answers false.
  for (const id of ["", ".", "..", "a/b", "a\\b", "a\0b"]) {
    expect(() => buildRelativePath("place", id)).toThrow("is not a usable object id");
    expect(await entryExists(world, "place", id)).toBe(false);
  }
  await put("places/inn.md", "");
  // A link whose target is missing is listed in the folder but leads to no file, so it does not
  // count as an entry.
  await symlink("nowhere", path.join(world, "places/ghost.md"));
  expect(await entryExists(world, "place", "inn")).toBe(true);
  expect(await entryExists(world, "place", "ghost")).toBe(false);
  // Backslashes separate folders too, and the extension is cut off in capitals as well, while the
  // name keeps its case.
  expect(splitRelativePath("places\\Inn.MD")).toEqual({ folder: "places", id: "Inn" });
});

test.each([
  ["", true],
  ["\uFEFF--", true],
  ["---\nid: tide\nna", true],
  ["---\r\nid: tide\r\nname: The Ti", true],
  ["---\nid: tide\n---\n", false],
  ["---\nid: tide\n\nThe sea was in.\n", false],
  ["---\nid: tide\n\nThe sea was in.", false],
  ["- a list", false],
  ["A cook.", false],
])("%j is what is left of an emptied file: %s", (text, isIt) => {
  // Nothing at all, a cut-off fence and a front matter that stops in mid-line count as broken off.
  // An open fence alone is not enough: with a sentence after the blank line the text counts as
  // whole, with or without a final line break.
  expect(breaksOffEarly(text)).toBe(isIt);
});
