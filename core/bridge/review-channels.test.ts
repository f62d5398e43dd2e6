/*
 * Runs the ignore lists, findings, pinned entries and filter sets through their channels, and
 * compares both the answers and the files in a temporary world. The clock is fixed, so stored
 * times can be compared as text. A recurring question is what happens to content that the code
 * cannot read: ignore lists refuse to save over it, findings are replaced by the next scan, and
 * filter sets put the old file aside. Files written by hand with `put` go round the channels and
 * set up such cases.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { oneFileCalls as calls } from "../../common/bridge/one-file.ts";
import type { SingletonFamily } from "../../common/one-file.ts";
import { followEntryRename } from "../entries/entry-rename-follow-up.ts";
import { planSingletonAction } from "../singletons/settings-files.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerOneFileChannels } from "./one-file-channels.ts";
import { createTestBridge } from "./registry-testing.ts";
import type { TestBridge } from "./registry-testing.ts";
import { registerReviewChannels } from "./review-channels.ts";

const NOW = "2026-03-01T12:00:00.000Z";
/**
 * A time that is sent or stored but is not the present one, to show whether the core keeps it or
 * writes its own.
 */
const EARLIER = "2025-01-01T00:00:00.000Z";

let world: string;
let bridge: TestBridge;
beforeEach(async () => {
  // `Date` alone is faked. Timers stay real, so that anything waiting on them still goes on.
  vi.useFakeTimers({ now: new Date(NOW), toFake: ["Date"] });
  world = await mkdtemp(path.join(tmpdir(), "reviews-"));
  setActiveWorld(world);
  bridge = createTestBridge();
  registerOneFileChannels(bridge.registry);
  registerReviewChannels(bridge.registry);
  // Keeps the output quiet and records the calls, which `warnings` reads back.
  vi.spyOn(console, "warn").mockImplementation(() => undefined);
});
afterEach(async () => {
  vi.useRealTimers();
  setActiveWorld(null);
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

const textOf = (file: string): Promise<string> => readFile(path.join(world, file), "utf8");
/**
 * Writes straight to the disk, past every check of the channels. The folder is made first, as a
 * new world has none.
 */
async function put(file: string, text: string): Promise<void> {
  await mkdir(path.dirname(path.join(world, file)), { recursive: true });
  await writeFile(path.join(world, file), text);
}
/**
 * Joins what was warned since the spy was made or last cleared.
 */
const warnings = (): string => vi.mocked(console.warn).mock.calls.flat().map(String).join("\n");

// ---- Ignore lists ------------------------------------------------------------------------------------------

interface ListCase {
  family: SingletonFamily;
  file: string;
  /**
   * The token tells which state of the file the caller has seen; `absent` means that there was
   * none.
   */
  save: (ignore: unknown, token?: string) => Promise<unknown>;
  remove: (key: string, token?: string) => Promise<unknown>;
  /** As a screen sends it, out of order and with a time of its own. */
  sent: object;
  /**
   * The text of the one stored item after its leading dash, which is why its first line has no
   * indentation and the others have four spaces.
   */
  stored: string;
  /**
   * Names the item to remove, made of its fields joined by `::`.
   */
  key: string;
  /**
   * An ignore that must be refused, with nothing written.
   */
  bad: object;
}

/**
 * Sent with the earlier time, yet `findingText` expects the present one: the time of an ignore is
 * set by the core.
 */
const findingCase = { kind: "finding", finding_id: "a::b", ignored_at: EARLIER, note: "known" };
const findingText = `kind: finding\n    finding_id: a::b\n    ignored_at: '${NOW}'\n    note: known\n`;
const lists: ListCase[] = [
  {
    family: "ignores:crossref",
    file: "_config/crossref-ignores.yaml",
    // Has to be a function that reads `bridge` when called, because this table is built before
    // `beforeEach` has made the first bridge. The item is sent with `sourceField` first and stored
    // after `linkText`, and its empty text is kept.
    save: (...args) => bridge.ask(calls.crossrefIgnoresSave, ...args),
    remove: (...args) => bridge.ask(calls.crossrefIgnoresDelete, ...args),
    sent: { sourceField: "", linkText: "the sea", ignored_at: EARLIER },
    stored: `linkText: the sea\n    sourceField: ''\n    ignored_at: '${NOW}'\n`,
    key: "the sea::*::",
    bad: { linkText: " " },
  },
  {
    family: "ignores:naming",
    file: "_config/naming-ignores.yaml",
    // The key joins phrase and type, here `Élan::spelling-variant`. The bad item has a proper
    // phrase and is refused for its null note.
    save: (...args) => bridge.ask(calls.namingIgnoresSave, ...args),
    remove: (...args) => bridge.ask(calls.namingIgnoresDelete, ...args),
    sent: { phrase: "Élan", type: "spelling-variant" },
    stored: `phrase: Élan\n    type: spelling-variant\n    ignored_at: '${NOW}'\n`,
    key: "Élan::spelling-variant",
    bad: { phrase: "Élan", note: null },
  },
  {
    family: "ignores:lore-review",
    file: "_config/lore-review-ignores.yaml",
    // The finding's id contains `::` itself: `finding::a::b` is the kind `finding` with the id
    // `a::b`, so a key cannot simply be cut at each separator. The bad item has another kind.
    save: (...args) => bridge.ask(calls.loreReviewIgnoresSave, ...args),
    remove: (...args) => bridge.ask(calls.loreReviewIgnoresDelete, ...args),
    sent: findingCase,
    stored: findingText,
    key: "finding::a::b",
    bad: { kind: "scan", finding_id: "a" },
  },
  {
    family: "ignores:rule-integrity",
    file: "_config/rule-integrity-ignores.yaml",
    // Same item and same text as in the list before, but in a file of its own. The bad item fails
    // on its empty id.
    save: (...args) => bridge.ask(calls.ruleIntegrityIgnoresSave, ...args),
    remove: (...args) => bridge.ask(calls.ruleIntegrityIgnoresDelete, ...args),
    sent: findingCase,
    stored: findingText,
    key: "finding::a::b",
    bad: { kind: "finding", finding_id: "" },
  },
];
const read = (family: SingletonFamily) => bridge.ask(calls.singletonsListWithToken, family);

test.each(lists)("$family: ignored until it is brought back", async ({ family, file, ...list }) => {
  await list.save(list.sent, "absent");
  expect(await textOf(file)).toBe(`version: 1\nignores:\n  - ${list.stored}`);
  await expect(list.save(list.bad)).rejects.toThrow("Nothing was saved.");
  // The same token that was right for the first save is refused now, since that save has created
  // the file.
  await expect(list.remove(list.key, "absent")).rejects.toThrow("created by something else");

  // Read after the save, so the token belongs to the file as it is now and the removal is
  // accepted.
  const { items, token } = await read(family);
  expect(items).toHaveLength(1);
  expect(await list.remove(list.key, token)).toEqual([]);
  // Removing the last item leaves the file in place with an empty list.
  expect(await textOf(file)).toBe("version: 1\nignores: []\n");
});

test.each(lists)(
  "$family: never loses what this version does not know",
  async ({ family, file, ...list }) => {
    await put(file, "version: 1\nignores: []\nfrom_the_future:\n  a: 1\n");
    await list.save(list.sent, (await read(family)).token);
    expect(await textOf(file)).toContain("from_the_future:\n  a: 1\n");

    // Puts an unknown field into the stored item itself, where replacing the item would lose it.
    const extended = (await textOf(file)).replace("    ignored_at:", "    colour: red\n    ignored_at:");
    // In turn: an item with an unknown field, a higher version, a missing list, broken YAML, and a
    // list where a mapping belongs.
    for (const text of [extended, "version: 2\nignores: []\n", "version: 1\n", "a: [", "- 1\n"]) {
      await put(file, text);
      // No token is sent, so the refusal is due to the content of the file and not to a stale
      // token.
      await expect(list.save({ ...list.sent, note: "new" })).rejects.toThrow(
        "The existing file is unchanged",
      );
      expect(await textOf(file)).toBe(text);
    }
  },
);

test("several names are ignored in one save, and a name that is there already keeps its place", async () => {
  const save = (ignores: unknown) => bridge.ask(calls.namingIgnoresSaveMany, ignores);
  await save([{ phrase: "a", note: "why" }, { phrase: "b" }]);
  // The name a is sent again without its note: it stays first and the note is gone, so the new
  // item replaces the old one in its place. The new name c goes to the end.
  expect(await save([{ phrase: "c" }, { phrase: "a" }])).toEqual([
    { phrase: "a", ignored_at: NOW },
    { phrase: "b", ignored_at: NOW },
    { phrase: "c", ignored_at: NOW },
  ]);
  // One empty phrase refuses the whole list. The name d is not saved either, and the count at the
  // end stays at three.
  await expect(save([{ phrase: "d" }, { phrase: "" }])).rejects.toThrow("Nothing was saved.");
  await expect(save({ phrase: "d" })).rejects.toThrow("naming-ignores:saveMany takes a list of ignores");
  expect(await bridge.ask(calls.namingIgnoresList)).toHaveLength(3);
});

test("findings stay ignored when the entry that they are about gets a new id", async () => {
  const ignore = (id: string) => ({ kind: "finding", finding_id: id, ignored_at: EARLIER });
  // Asks the planner directly and gives it the text of a file, so nothing is read from or written
  // to the world. JSON serves as the text because a YAML reader takes it too.
  const plan = (changes: unknown, family: SingletonFamily = "ignores:lore-review") =>
    planSingletonAction(world, { family, action: { kind: "rekey", changes } })(
      JSON.stringify({ version: 1, ignores: ["a", "b", "c"].map(ignore) }),
    );
  const text = await plan([
    { from: "a", to: "new" },
    { from: "b", to: "c" },
    { from: "c", to: "" },
  ]);
  // Three findings go in and two come out: a is now new, and one c is left, although b became c
  // and c itself was mapped to an empty id. The changes are not chained. Unlike a save, this keeps
  // the earlier times.
  expect(text?.match(/finding_id: .*|ignored_at: .*/g)).toEqual([
    "finding_id: new",
    `ignored_at: '${EARLIER}'`,
    "finding_id: c",
    `ignored_at: '${EARLIER}'`,
  ]);
  // No id matched, so there is no new text to write, and null says so.
  expect(await plan([{ from: "other", to: "new" }])).toBeNull();
  // The refusal is thrown at once and not through a promise, hence the function around the call.
  expect(() => plan([{ from: "a", to: "b" }], "ignores:naming")).toThrow("no such change of this list");
});

// ---- Findings ----------------------------------------------------------------------------------------------

const texts = { title: "Two ages", description: "", evidence: "old" };
const loreFinding = {
  id: "body-cross-entry::town::old",
  scan_id: NOW,
  entry_id: "town",
  detection_class: "body-cross-entry",
  severity: "high",
  ...texts,
  related_entry_ids: ["mill"],
  suggested_action: "",
  detected_at: NOW,
};
const ruleFinding = {
  id: "rule-contra:law:town:0",
  scan_id: NOW,
  rule_id: "law",
  entry_id: "town",
  severity: "low",
  ...texts,
  message: "Breaks the law",
  detected_at: NOW,
};

test.each([
  {
    name: "lore-review-findings",
    finding: loreFinding,
    read: () => bridge.ask(calls.loreReviewFindingsRead),
    // The time of the scan goes first, as an argument of its own, and is read back as
    // `last_scan_at`.
    write: (findings: unknown) => bridge.ask(calls.loreReviewFindingsWrite, NOW, findings),
    clear: () => bridge.ask(calls.loreReviewFindingsClear),
  },
  {
    name: "rule-contradiction-findings",
    finding: ruleFinding,
    read: () => bridge.ask(calls.ruleContradictionFindingsRead),
    write: (findings: unknown) => bridge.ask(calls.ruleContradictionFindingsWrite, NOW, findings),
    clear: () => bridge.ask(calls.ruleContradictionFindingsClear),
  },
])("$name: a scan replaces what was found before", async ({ name, finding, ...ask }) => {
  // Before any scan there is no file, and the answer is an empty result and no error.
  expect(await ask.read()).toEqual({ version: 1, last_scan_at: null, findings: [] });
  const file = `_world/${name}.yaml`;
  // A file of a higher version does not stop a scan from being written, unlike with the ignore
  // lists: findings are replaced as a whole.
  await put(file, "version: 2\nfindings: []\n");

  // The first has a field too many and comes back without it. The second has a severity that is
  // not known, and is dropped on reading.
  await ask.write([
    { ...finding, extra: 1 },
    { ...finding, id: "bad", severity: "dire" },
  ]);
  // Forgets any warning from the write, so that the text compared below comes from the read alone.
  vi.mocked(console.warn).mockClear();
  expect(await ask.read()).toEqual({ version: 1, last_scan_at: NOW, findings: [finding] });
  expect(warnings()).toBe(`[devadidov] ${name}: dropped 1 malformed finding: bad`);

  await ask.clear();
  // Clearing writes an empty result with no scan time, and does not delete the file.
  expect(await textOf(file)).toBe("version: 1\nlast_scan_at: null\nfindings: []\n");
});

// ---- Pinned context and filter sets ------------------------------------------------------------------------

test("pins made at the same moment, and a rename beside them, all last", async () => {
  const pin = (id: string) => bridge.ask(calls.halvekContextPinEntry, id);
  await pin("mill");
  // All four change the same list at once. If they did not wait for one another, a later write
  // would undo an earlier one, and a pin or the rename would be missing. Pinning inn twice leaves
  // it there once.
  await Promise.all([
    pin("inn"),
    followEntryRename(world, { type: "place", fromId: "mill", toId: "old-mill", ambiguous: false }),
    pin("tower"),
    pin("inn"),
  ]);
  const { entries } = await bridge.ask(calls.halvekContextList);
  // Sorted, because the order in which they land is not what is being checked.
  expect(entries.map(({ entry_id }) => entry_id).toSorted()).toEqual(["inn", "old-mill", "tower"]);
  expect((await bridge.ask(calls.halvekContextUnpinEntry, "inn")).entries).toHaveLength(2);
  await expect(pin("")).rejects.toThrow("requires a non-empty entry_id");
});

const filters = {
  search: "",
  types: ["place"],
  spoilerLevels: [],
  worlds: [],
  tags: [],
  licenses: [],
  fileTypes: [],
  sortKey: null,
};
/**
 * An empty id asks for one made from the name. The earlier `created_at` is kept as sent, in
 * contrast to the time of an ignore.
 */
const filterSet = { id: "", name: "Élite Names!", filters, exclude_stubs: true, created_at: EARLIER };

test("a filter set is saved under its name, replaced in its place, and deleted", async () => {
  const save = (set: unknown) => bridge.ask(calls.randomFilterSetsSave, set);
  await save(filterSet);
  // The id is empty again, so this adds a second set and does not replace the first. It gets
  // `elite-names-2`, as the next answer shows.
  const [first] = await save({ ...filterSet, colour: "red" });
  // `Élite Names!` has become `elite-names`: no accent, small letters, a hyphen for the space, and
  // no exclamation mark.
  expect(first).toEqual({ ...filterSet, id: "elite-names", updated_at: NOW });
  const renamed = { ...first, name: "Names" };
  // This one carries its id, so it replaces the first set where it stands. The id stays
  // `elite-names` under the new name, and the unknown `colour` of the other set survives.
  expect(await save(renamed)).toMatchObject([{ name: "Names" }, { id: "elite-names-2", colour: "red" }]);
  expect(await bridge.ask(calls.randomFilterSetsList)).toHaveLength(2);
  expect(JSON.parse(await textOf("random-filter-sets.json"))).toMatchObject({
    version: 1,
    sets: [renamed, {}],
  });
  expect(await bridge.ask(calls.randomFilterSetsDelete, "elite-names")).toMatchObject([{ colour: "red" }]);
});

test("saving a filter set loses nothing that could not be shown", async () => {
  // Has no filters, so it cannot be shown, yet it must survive a save by someone who never saw it.
  const half = { id: "half", name: "Half" };
  await put("random-filter-sets.json", JSON.stringify({ version: 1, sets: [half], more: true }));
  expect(await bridge.ask(calls.randomFilterSetsSave, filterSet)).toHaveLength(1);
  const file = JSON.parse(await textOf("random-filter-sets.json")) as { sets: unknown[] };
  // The answer lists one set, but the file holds two: the incomplete one keeps its place before
  // the new one, and the unknown field `more` stays.
  expect(file).toMatchObject({ version: 1, sets: [half, { id: "elite-names" }], more: true });

  // Broken JSON and a higher version are treated alike: the list reads as empty, and a save keeps
  // the old text in a file beside the new one.
  for (const text of ["{", '{"version": 2, "sets": []}']) {
    await put("random-filter-sets.json", text);
    expect(await bridge.ask(calls.randomFilterSetsList)).toEqual([]);
    await bridge.ask(calls.randomFilterSetsSave, filterSet);
    const kept = (await readdir(world)).filter((name) => name.includes(".unreadable-"));
    // Asks whether the text is among the copies, since one from the round before may be there too.
    expect(await Promise.all(kept.map(textOf))).toContain(text);
  }
});
