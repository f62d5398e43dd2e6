// @vitest-environment happy-dom
import { expect, test } from "vitest";

import type { OneFileObjectAddress } from "../../common/one-file.ts";
import { dump } from "../../common/yaml.ts";
import { entryText, worldOnCore } from "../../test/world-on-core.ts";
import { entryKey } from "./loaded-entry.ts";
import { useWorldStore } from "./world-store.ts";

/**
 * Drives the world store over files on a disk: things are removed into the Bin and restored, and
 * the tests look at the store's rows, at the files or at both. `worldOnCore` builds each world
 * from a map of paths to texts, and `await using` disposes of it when the test ends. What another
 * program writes goes through `tavro.write`, behind the store's back, until `takeInChanges` or a
 * refused removal brings it in. The helpers ask the store or the Bin anew at each call, because a
 * row from before a change is stale.
 */
const world = () => useWorldStore.getState();
const row = (type: string, id: string) => world().getEntryById(id, type)!;
const shown = () => world().entries.map(({ type, entry }) => entryKey(type, entry.id));
/**
 * Takes the first row with that label. Its id, scope and token are what a restore is called with,
 * so it is looked up after the removal that put it there.
 */
const binRow = async (label: string) => {
  const rows = await devadidov!.listTrash();
  return rows.find((one) => one.label === label)!;
};

test("a removed entry leaves the links to it dangling, and comes back with its text and its links", async () => {
  await using tavro = await worldOnCore({
    "places/mill.md": entryText({ name: "Old Mill" }, "It turns."),
    "characters/hesper.md": entryText({}, "Lives at [[mill]]."),
  });
  // The answer has one item for each removed entry, and its `itemId` is what the restore below
  // takes.
  const [trashed] = await world().trashEntries([row("place", "mill")]);
  expect(trashed).toMatchObject({ type: "place", id: "mill", name: "Old Mill" });
  expect(shown()).toEqual(["character|hesper"]);
  await expect(tavro.read("places/mill.md")).rejects.toThrow("ENOENT");

  expect(await world().restoreTrashItem(trashed!.itemId, "world")).toMatchObject({ outcome: "ok" });
  expect(row("place", "mill").body).toContain("It turns.");
  // Nothing here wrote to `hesper` in between: the link in its text counts again as soon as its
  // target is back.
  expect(world().backlinksFor("mill")).toHaveLength(1);
});

test("an entry that changed on the disk meanwhile stays, here and there", async () => {
  await using tavro = await worldOnCore({ "places/mill.md": entryText({ name: "mill" }, "It turns.") });
  // The store is not told of this, so the removal below starts from a row that no longer matches
  // its file.
  await tavro.write("places/mill.md", entryText({ name: "mill" }, "Written elsewhere."));
  await expect(world().trashEntries([row("place", "mill")])).rejects.toMatchObject({
    status: "editor-stale",
    message: expect.stringContaining("“mill” was changed elsewhere"),
  });
  // The refusal has also brought the new text into the store, with no `takeInChanges` here. That
  // is why the same call with a freshly read row goes through at the end.
  expect(row("place", "mill").body).toContain("Written elsewhere.");
  expect(await tavro.read("places/mill.md")).toContain("Written elsewhere.");
  // Whoever has seen that and still wants it gone has it on the next press.
  expect(await world().trashEntries([row("place", "mill")])).toHaveLength(1);
});

test("of copies that all state the id of a note that is gone, each is shown when they come back", async () => {
  const copies = Object.fromEntries(
    ["a", "b", "c"].map((id) => [`places/${id}.md`, entryText({ id: "note" })]),
  );
  await using _tavro = await worldOnCore(copies);
  const items: string[] = [];
  // The loop runs over the rows from the start, while the filter finds the current row of the same
  // file. The path is what can be relied on here: after a copy has left, the others may go by
  // other ids.
  for (const { relativePath } of world().entries) {
    const [trashed] = await world().trashEntries(
      world().entries.filter((one) => one.relativePath === relativePath),
    );
    items.push(trashed!.itemId);
    await world().takeInChanges();
  }
  await world().restoreTrashItems(items.map((id) => ({ id, scope: "world" })));
  // Three files state the id `note`, and one id can stand for one row: one carries it, the other
  // two go by their file names, `b` and `c`.
  expect(shown().toSorted()).toEqual(["place|b", "place|c", "place|note"]);
});

test("a restore takes nobody's place, and says why it did not happen", async () => {
  await using _tavro = await worldOnCore({ "places/mill.md": entryText({}, "Old.") });
  const [trashed] = await world().trashEntries([row("place", "mill")]);
  await world().createEntry("place", { id: "mill" }, "New.");
  // A restore that finds its path taken answers with `conflict` and names the path, it does not
  // throw. The body `New.` shows that the file in its way was left alone.
  expect(await world().restoreTrashItem(trashed!.itemId, "world")).toMatchObject({
    outcome: "conflict",
    detail: expect.stringContaining("places/mill.md"),
  });
  expect(row("place", "mill").body).toBe("New.");
});

test("what is both here and in the Bin after a sync can be removed, and comes back", async () => {
  const text = entryText({ object_uid: "3b241101-e2bb-4255-8caf-4136c566a962" }, "Older.");
  await using tavro = await worldOnCore({ "places/pan.md": text });
  const [older] = await world().trashEntries([row("place", "pan")]);
  // The same `object_uid` is now in the Bin and in the world. Without `takeInChanges` the store
  // would have no row for the second removal.
  await tavro.write("places/pan.md", text.replace("Older", "Newer"));
  await world().takeInChanges();
  expect(await world().trashEntries([row("place", "pan")])).toHaveLength(1);

  // Two items with this uid are in the Bin by now, and a third file has it at another path. As
  // `places/pan.md` is free, the older text can return there while the newest keeps its own place.
  await tavro.write("places/salt-pan.md", text.replace("Older", "Newest"));
  await world().takeInChanges();
  expect(await world().restoreTrashItem(older!.itemId, "world")).toMatchObject({ outcome: "ok" });
  expect(row("place", "pan").body).toContain("Older.");
  expect(row("place", "salt-pan").body).toContain("Newest.");
});

test("so can an entry type with its entries, a relationship and a word", async () => {
  // `last` has to be a single digit: it completes the twelve characters of the last group, and
  // gives each file a uid of its own.
  const uid = (last: number) => ({ object_uid: `3b241101-e2bb-4255-8caf-4136c566a96${last}` });
  const files = {
    "_schemas/omen.yaml": dump({
      id: "omen",
      name: "Omen",
      folder: "omens",
      sort_order: 1,
      fields: [],
      ...uid(1),
    }),
    "omens/tide.md": entryText(uid(2)),
    "relationships/road.yaml": dump({
      id: "road",
      from_entry_id: "mill",
      to_entry_id: "inn",
      type: "near",
      score: 1,
      created_at: "2024-01-01T00:00:00.000Z",
      updated_at: "2024-01-01T00:00:00.000Z",
      ...uid(3),
    }),
    "languages/undertongue/vocabulary/ebb.md": entryText({ id: "ebb", headword: "ebb", ...uid(4) }),
  };
  await using tavro = await worldOnCore(files);
  const read = devadidov!.oneFileListWithTokens;
  // Removes one file that is no entry, hence the empty `entryEdits`. `expected` is the token of
  // the version that the caller has read.
  const leave = (address: OneFileObjectAddress, expected: string) =>
    world().persistCrossFamily({
      intent: "Remove",
      subsystem: "test",
      authored: [
        { family: "one-file-lifecycle", action: "trash", address, expected, derivation: "authored" },
      ],
      entryEdits: [],
    });
  // The second round writes the same files with the same uids again, as another computer would,
  // while those of the first are still in the Bin. Each removal has to work then too, with tokens
  // read anew.
  for (const _computer of ["one", "other"]) {
    for (const [path, text] of Object.entries(files)) await tavro.write(path, text);
    await world().takeInChanges();
    await world().removeEntryTypeWithEntries("omen", (await read("schema")).tokens["omen"]);
    await leave({ kind: "edge", id: "road" }, (await read("edge")).tokens["road"]!);
    const word = await devadidov!.loadVocabularyEntry("undertongue", "ebb");
    await leave({ kind: "vocabulary", scope: "undertongue", id: "ebb" }, word!.token);
  }
  for (const path of Object.keys(files)) await expect(tavro.read(path)).rejects.toThrow("ENOENT");
});

test("so can copies that a file manager made, one by one and together", async () => {
  const text = entryText({ object_uid: "3b241101-e2bb-4255-8caf-4136c566a962" });
  const copies = ["a", "b", "c", "d", "e", "f"].map((id) => [`places/${id}.md`, text]);
  await using tavro = await worldOnCore(Object.fromEntries(copies));
  // The rows are looked up when it is called, so a second try after a refusal works with what the
  // store has learned meanwhile.
  const leave = (...ids: string[]) => world().trashEntries(ids.map((id) => row("place", id)));
  await leave("a");
  // Campaigns and collaborators know by it what stays, also when the copy comes back.
  await world().restoreTrashItems([await binRow("a")]);
  expect(await tavro.read("places/b.md")).toBe(text);
  await leave("a");
  await leave("b");
  // Two ways to differ from the copy: `d` gets more text at its end, while in `f` the replacement
  // of the first `---` puts a new field into the front matter.
  for (const [one, other, newer] of [
    ["c", "d", `${text}Written elsewhere.`],
    ["e", "f", text.replace("---", "---\nmotto: Written elsewhere.")],
  ] as const) {
    await tavro.write(`places/${other}.md`, newer);
    // One changed file stops the removal of both. The unchanged one has to be still there, as the
    // next line removes the same pair.
    await expect(leave(one, other)).rejects.toThrow("was changed elsewhere");
    await leave(one, other);
  }
  expect(shown()).toEqual([]);
});

test("a copy that has the id of a note which left before it is not shown any more once it leaves too", async () => {
  const text = entryText({ id: "mill", object_uid: "3b241101-e2bb-4255-8caf-4136c566a962" });
  const files = ["places/mill.md", "places/mill (1).md", "places/mill copy.md"];
  await using _tavro = await worldOnCore(Object.fromEntries(files.map((file) => [file, text])));
  await world().trashEntries([row("place", "mill")]);
  // No `takeInChanges` comes between the two removals, so this copy is still found by its file
  // name, although its text states the id `mill`, which has become free.
  await world().trashEntries([row("place", "mill (1)")]);
  expect(world().entries.map(({ relativePath }) => relativePath)).toEqual(["places/mill copy.md"]);
});

/**
 * One assignment in a character's `classes`. The link names the class, and `id` the assignment
 * itself, to which another can point, as `via_assignment` does further down.
 */
const RINGER = { id: "a1", class: "[[bell-ringer]]", level: 4 };

test("a class leaves its holders with it, and comes back whatever they were changed to meanwhile", async () => {
  const holder = (name: string, more = {}) =>
    entryText({ name, ...more, classes: [RINGER], class_stats: { ropes: 7 } });
  await using tavro = await worldOnCore({
    "classes/bell-ringer.md": entryText({ class_stats: [{ key: "ropes", type: "number" }] }),
    "characters/hesper.md": holder("hesper"),
    "characters/tam.md": holder("tam"),
    "characters/odo.md": holder("odo"),
    // A level that nobody knows hides from everybody.
    "characters/iven.md": holder("iven", { spoiler_level: "utmost" }),
  });
  await world().trashEntries([row("class", "bell-ringer")]);
  expect(row("character", "hesper").entry["classes"] ?? []).toEqual([]);

  const iven = row("character", "iven");
  // Changes the body alone. The class has to come back later without undoing this.
  await world().updateEntry({ ...iven, body: "He rings no more." });
  const tam = row("character", "tam");
  const other = { id: "a2", class: "[[ferryman]]", level: 1 };
  // The character takes up another class while the first is in the Bin, so the restore has to
  // merge the two lists and may not put the old one back over the new.
  await world().updateEntry({ ...tam, entry: { ...tam.entry, classes: [other] } });
  const restore = async (label: string) => {
    const { id, scope, token } = await binRow(label);
    return world().restoreTrashItem(id, scope, token);
  };
  await world().trashEntries([row("character", "odo")]);
  // `odo` is in the Bin himself at this moment and is skipped. `iven` gets the class back, but the
  // answer calls him “Hidden entry”, as his name is not to be told.
  expect(await restore("bell-ringer")).toEqual({
    outcome: "ok",
    reattached: ["hesper", "Hidden entry", "tam"],
    reattachSkipped: ["odo"],
  });
  const back = { classes: [RINGER], class_stats: { ropes: 7 } };
  // On another day.
  await world().closeWorld();
  await world().loadInto(tavro.world, { activate: true });
  // The world was closed and loaded in between, so what `odo` missed cannot come from the store's
  // memory. His own restore now attaches the class, with `ropes` at 7.
  await restore("odo");
  expect(row("character", "odo").entry).toMatchObject(back);
  expect(row("character", "hesper").entry).toMatchObject(back);
  expect(row("character", "iven")).toMatchObject({ body: "He rings no more.", entry: back });
  // The old assignment stands before the one that was added meanwhile.
  expect(row("character", "tam").entry).toMatchObject({ ...back, classes: [RINGER, other] });
});

test("what was typed for a class waits for its character, and for the class where that has left again", async () => {
  const held = { classes: [RINGER], class_stats: { ropes: 7 } };
  await using tavro = await worldOnCore({
    "classes/bell-ringer.md": entryText({ class_stats: [{ key: "ropes", type: "number" }] }),
    "characters/hesper.md": entryText(held),
    "characters/tam.md": entryText(held),
  });
  const restore = async (label: string) => {
    const { id, scope, token } = await binRow(label);
    return world().restoreTrashItem(id, scope, token);
  };
  await world().trashEntries([row("class", "bell-ringer")]);
  await world().trashEntries([row("character", "tam")]);
  // Nobody can save her on top of what another program has written.
  await tavro.write("characters/hesper.md", `${await tavro.read("characters/hesper.md")}\nShe is deaf.\n`);
  // Both are skipped, each for its own reason: the file of `hesper` no longer matches the row in
  // the store, and `tam` is in the Bin.
  expect(await restore("bell-ringer")).toMatchObject({ reattachSkipped: ["hesper", "tam"] });
  await world().takeInChanges();
  // Neither character holds the class now, so this second removal finds no assignment to take.
  // What the first one took has to outlast it, for `tam` comes back before the class does.
  await world().trashEntries([row("class", "bell-ringer")]);
  await restore("tam");
  await restore("bell-ringer");
  for (const name of ["hesper", "tam"]) expect(row("character", name).entry).toMatchObject(held);
});

const FIGHTER = { id: "a1", class: "[[fighter]]", level: 3 };
const BARD = { id: "a2", class: "[[bard]]", level: 1 };
const HESPER = { classes: [FIGHTER, BARD], class_stats: { fighter: 7, bard: 8 } };

// The third case restores `bard` before `fighter` and still expects `FIGHTER` first: the order is
// that of the character's list, not that of the restores.
test.each([
  [["fighter"], [FIGHTER]],
  [["bard"], [BARD]],
  [
    ["bard", "fighter"],
    [FIGHTER, BARD],
  ],
])("of classes that left together, a character gets back only what is back: %j", async (back, held) => {
  const classOf = (key: string) => entryText({ class_stats: [{ key, type: "number" }] });
  await using _tavro = await worldOnCore({
    "classes/fighter.md": classOf("fighter"),
    "classes/bard.md": classOf("bard"),
    "characters/hesper.md": entryText(HESPER),
  });
  await world().trashEntries([row("class", "fighter"), row("class", "bard")]);
  for (const label of back) {
    const { id, scope, token } = await binRow(label);
    expect(await world().restoreTrashItem(id, scope, token)).toMatchObject({ reattached: ["hesper"] });
  }
  // What is back decides about `classes` alone. The stats 7 and 8 are both expected in each case,
  // also that of a class which is still in the Bin.
  expect(row("character", "hesper").entry).toMatchObject({ ...HESPER, classes: held });
});

test("classes that left together and come back together leave a character as it was", async () => {
  const feature = { id: "f1", type: "grant_entries", entries: ["[[lute]]"] };
  await using _tavro = await worldOnCore({
    "classes/fighter.md": entryText({}),
    "classes/bard.md": entryText({ class_levels: [{ features: [feature] }] }),
    "characters/hesper.md": entryText({ classes: [FIGHTER, BARD] }),
  });
  const before = row("character", "hesper").entry;
  await world().trashEntries([row("class", "fighter"), row("class", "bard")]);
  // With its class gone, what the feature granted is kept on the character itself. The file began
  // without this key, so the last comparison fails if the restore leaves it behind.
  expect(row("character", "hesper").entry["class_entries"]).toEqual(["[[lute]]"]);
  const answers = await world().restoreTrashItems([await binRow("bard"), await binRow("fighter")]);
  expect(answers).toMatchObject([{ reattached: ["hesper"] }, { reattached: ["hesper"] }]);
  // Restoring saves the character, so `updated` may be any text. All else has to equal the state
  // before, with no key too many.
  expect(row("character", "hesper").entry).toEqual({ ...before, updated: expect.any(String) });
});

test.each<[string, string[][]]>([
  ["together", [["fighter", "bard"]]],
  ["the later one first", [["bard"], ["fighter"]]],
  ["the earlier one first", [["fighter"], ["bard"]]],
])("classes that left one after the other come back %s, and leave nothing behind", async (_how, steps) => {
  const classOf = (key: string, given: string) =>
    entryText({
      class_stats: [{ key, type: "number" }],
      class_levels: [{ features: [{ id: given, type: "grant_entries", entries: [`[[${given}]]`] }] }],
    });
  await using _tavro = await worldOnCore({
    "classes/fighter.md": classOf("fighter", "sword"),
    "classes/bard.md": classOf("bard", "lute"),
    "characters/hesper.md": entryText(HESPER),
  });
  const before = row("character", "hesper").entry;
  for (const id of ["fighter", "bard"]) await world().trashEntries([row("class", id)]);
  // Each class leaves its own grant behind, in the order in which they left. Each restore has to
  // take away its own and leave the other until that class returns.
  expect(row("character", "hesper").entry["class_entries"]).toEqual(["[[sword]]", "[[lute]]"]);
  for (const step of steps) {
    const answers = await world().restoreTrashItems(await Promise.all(step.map(binRow)));
    expect(answers).toMatchObject(step.map(() => ({ reattached: ["hesper"], reattachSkipped: [] })));
  }
  expect(row("character", "hesper").entry).toEqual({ ...before, updated: expect.any(String) });
});

test.each([
  ["fighter", "bard"],
  ["bard", "fighter"],
])("a class and the one that it brought leave and come back one by one, %s first", async (...ids) => {
  const oath = { id: "oath", type: "choose_entries", count: 1, options: ["[[bard]]"] };
  const fighter = { ...FIGHTER, choices: { oath: { entries: ["[[bard]]"] } } };
  // `via_assignment` is `a1`, the id of the fighter's assignment, and `via_feature` is the feature
  // in which `bard` was chosen. So two things tie the classes together: the choice on one side,
  // this pointer on the other.
  const bard = { ...BARD, via_feature: "oath", via_assignment: FIGHTER.id };
  await using _tavro = await worldOnCore({
    "classes/fighter.md": entryText({ class_levels: [{ features: [oath] }] }),
    "classes/bard.md": entryText({}),
    "characters/hesper.md": entryText({ classes: [fighter, bard] }),
  });
  const before = row("character", "hesper").entry;
  for (const id of ids) await world().trashEntries([row("class", id)]);
  // The same order as for the removals. With `fighter` first, it leaves while `bard` still points
  // to it and returns while `bard` is in the Bin; the choice and the pointer have to survive both.
  for (const id of ids) {
    const { id: item, scope, token } = await binRow(id);
    await world().restoreTrashItem(item, scope, token);
  }
  expect(row("character", "hesper").entry).toEqual({ ...before, updated: expect.any(String) });
});

test("an entry type goes and comes back with its entries, as one thing that carries its name", async () => {
  await using tavro = await worldOnCore({
    "_schemas/relic.yaml":
      "id: relic\nname: Relic\nfolder: relics\nsort_order: 1\ncustom: true\nfields: []\n",
    "relics/rope.md": entryText({}),
    "relics/bell.md": entryText({}),
    "places/mill.md": entryText({}),
  });
  const { tokens } = await tavro.bridge.oneFileListWithTokens("schema");
  // The answer counts the entries, `rope` and `bell`, and not the type itself.
  expect(await world().removeEntryTypeWithEntries("relic", tokens["relic"], "Relic")).toBe(2);
  expect(shown()).toEqual(["place|mill"]);
  const item = await binRow("Relic");
  // One row of the Bin stands for the type and its entries. `arrayContaining` leaves open the
  // order of the files and whether the row lists more than these two.
  expect(item).toMatchObject({
    kind: "entry-type",
    files: expect.arrayContaining([
      expect.objectContaining({ id: "bell" }),
      expect.objectContaining({ id: "rope" }),
    ]),
  });
  await world().restoreTrashItem(item.id, item.scope, item.token);
  // The two relics and the mill: one restore has brought back both entries.
  expect(shown()).toHaveLength(3);
});
