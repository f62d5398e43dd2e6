import { afterEach, expect, test } from "vitest";

import { entryKey } from "./loaded-entry.ts";
import { installFakeBridge, type FakeBridge, type FakeBridgeOptions } from "./testing/fake-bridge.ts";
import { useWorldStore } from "./world-store.ts";

let core: FakeBridge;
afterEach(async () => {
  await world().closeWorld();
  core.uninstall();
});

const world = () => useWorldStore.getState();
const row = (type: string, id: string) => world().getEntryById(id, type)!;
const shown = () => world().entries.map(({ type, entry }) => entryKey(type, entry.id));

async function open(options: FakeBridgeOptions): Promise<void> {
  core = installFakeBridge(options);
  await world().loadInto(core.settings.doverodizPath!);
}

const binRow = async (label: string) => {
  const rows = await core.bridge.listTrash();
  return rows.find((one) => one.label === label)!;
};

test("a removed entry leaves the links to it dangling, and comes back with its text and its links", async () => {
  await open({
    entries: [
      { type: "place", fields: { id: "mill", name: "Old Mill" }, body: "It turns." },
      { type: "character", fields: { id: "hesper" }, body: "Lives at [[mill]]." },
    ],
  });
  const [trashed] = await world().trashEntries([row("place", "mill")]);
  expect(trashed).toMatchObject({ type: "place", id: "mill", name: "Old Mill" });
  expect(shown()).toEqual(["character|hesper"]);
  expect(core.file("place", "mill")).toBeUndefined();

  expect(await world().restoreTrashItem(trashed!.itemId, "world")).toMatchObject({ outcome: "ok" });
  expect(row("place", "mill").body).toBe("It turns.");
  expect(world().backlinksFor("mill")).toHaveLength(1);
});

test("an entry that changed on the disk meanwhile stays, here and there", async () => {
  await open({ entries: [{ type: "place", fields: { id: "mill" }, body: "It turns." }] });
  core.file("place", "mill")!.body = "Written elsewhere.";
  await expect(world().trashEntries([row("place", "mill")])).rejects.toMatchObject({
    status: "editor-stale",
    message: expect.stringContaining("“mill” was changed elsewhere"),
  });
  expect(row("place", "mill").body).toBe("Written elsewhere.");
  expect(core.file("place", "mill")?.body).toBe("Written elsewhere.");
  // Whoever has seen that and still wants it gone has it on the next press.
  expect(await world().trashEntries([row("place", "mill")])).toHaveLength(1);
});

test("a restore takes nobody's place, and says why it did not happen", async () => {
  await open({ entries: [{ type: "place", fields: { id: "mill" }, body: "Old." }] });
  const [trashed] = await world().trashEntries([row("place", "mill")]);
  await world().createEntry("place", { id: "mill" }, "New.");
  expect(await world().restoreTrashItem(trashed!.itemId, "world")).toMatchObject({
    outcome: "conflict",
    detail: "Something is already there.",
  });
  expect(row("place", "mill").body).toBe("New.");
});

test("a class leaves its holders with it, and comes back to those who did not change since", async () => {
  const holder = (id: string, more = {}) => ({
    type: "character",
    fields: { id, name: id, ...more, classes: [{ id: "a1", class: "[[bell-ringer]]", level: 1 }] },
    body: `About ${id}.`,
  });
  await open({
    entries: [
      { type: "class", fields: { id: "bell-ringer" } },
      holder("hesper"),
      holder("tam"),
      // A level that nobody knows hides from everybody.
      holder("iven", { spoiler_level: "utmost" }),
    ],
  });
  await world().trashEntries([row("class", "bell-ringer")]);
  expect(row("character", "hesper").entry["classes"] ?? []).toEqual([]);
  expect(core.requestsOf("crossFamilySaveIntent")).toHaveLength(1);

  const iven = row("character", "iven");
  await world().updateEntry({ ...iven, body: "He rings no more." });
  const tam = row("character", "tam");
  const other = { id: "a2", class: "[[ferryman]]", level: 1 };
  await world().updateEntry({ ...tam, entry: { ...tam.entry, classes: [other] } });
  const { id, scope, token } = await binRow("bell-ringer");
  expect(await world().restoreTrashItem(id, scope, token)).toEqual({
    outcome: "ok",
    reattached: ["hesper"],
    reattachSkipped: ["Hidden entry", "tam"],
  });
  expect(row("character", "hesper").entry["classes"]).toHaveLength(1);
  expect(row("character", "iven").body).toBe("He rings no more.");
});

const FIGHTER = { id: "a1", class: "[[fighter]]", level: 3 };
const BARD = { id: "a2", class: "[[bard]]", level: 1 };
test.each([
  [["fighter"], [FIGHTER]],
  [["bard"], [BARD]],
  [
    ["bard", "fighter"],
    [FIGHTER, BARD],
  ],
])("of classes that left together, a character gets back only what is back: %j", async (back, held) => {
  await open({
    entries: [
      ...["fighter", "bard"].map((id) => ({
        type: "class",
        fields: { id, class_stats: [{ key: id, type: "number" }] },
      })),
      {
        type: "character",
        fields: { id: "hesper", classes: [FIGHTER, BARD], class_stats: { fighter: 7, bard: 8 } },
      },
    ],
  });
  await world().trashEntries([row("class", "fighter"), row("class", "bard")]);
  for (const label of back) {
    const { id, scope, token } = await binRow(label);
    expect(await world().restoreTrashItem(id, scope, token)).toMatchObject({ reattached: ["hesper"] });
  }
  expect(row("character", "hesper").entry).toMatchObject({
    classes: held,
    class_stats: { fighter: 7, bard: 8 },
  });
});

test("classes that left together and come back together leave a character as it was", async () => {
  const feature = { id: "f1", type: "grant_entries", entries: ["[[lute]]"] };
  await open({
    entries: [
      { type: "class", fields: { id: "fighter" } },
      { type: "class", fields: { id: "bard", class_levels: [{ features: [feature] }] } },
      { type: "character", fields: { id: "hesper", classes: [FIGHTER, BARD] } },
    ],
  });
  const before = row("character", "hesper").entry;
  await world().trashEntries([row("class", "fighter"), row("class", "bard")]);
  expect(row("character", "hesper").entry["class_entries"]).toEqual(["[[lute]]"]);
  const answers = await world().restoreTrashItems([await binRow("bard"), await binRow("fighter")]);
  expect(answers).toMatchObject([{ reattached: ["hesper"] }, { reattached: ["hesper"] }]);
  expect(row("character", "hesper").entry).toEqual({ ...before, updated: expect.any(String) });
});

test.each<[string, string[][]]>([
  ["together", [["fighter", "bard"]]],
  ["the later one first", [["bard"], ["fighter"]]],
  ["the earlier one first", [["fighter"], ["bard"]]],
])("classes that left one after the other come back %s, and leave nothing behind", async (_how, steps) => {
  const gift = (id: string) => [{ features: [{ id, type: "grant_entries", entries: [`[[${id}]]`] }] }];
  const classOf = (id: string, given: string) => ({
    type: "class",
    fields: { id, class_stats: [{ key: id, type: "number" }], class_levels: gift(given) },
  });
  await open({
    entries: [
      classOf("fighter", "sword"),
      classOf("bard", "lute"),
      {
        type: "character",
        fields: { id: "hesper", classes: [FIGHTER, BARD], class_stats: { fighter: 7, bard: 8 } },
      },
    ],
  });
  const { classes, ...before } = row("character", "hesper").entry;
  for (const id of ["fighter", "bard"]) await world().trashEntries([row("class", id)]);
  expect(row("character", "hesper").entry["class_entries"]).toEqual(["[[sword]]", "[[lute]]"]);
  for (const step of steps) {
    const answers = await world().restoreTrashItems(await Promise.all(step.map(binRow)));
    expect(answers).toMatchObject(step.map(() => ({ reattached: ["hesper"], reattachSkipped: [] })));
  }
  const { classes: back, ...after } = row("character", "hesper").entry;
  expect(after).toEqual({ ...before, updated: expect.any(String) });
  expect(back).toHaveLength(2);
  expect(back).toEqual(expect.arrayContaining(classes as unknown[]));
});

test("an entry type goes and comes back with its entries, as one thing that carries its name", async () => {
  await open({
    entries: [
      { type: "artifact", fields: { id: "rope" } },
      { type: "artifact", fields: { id: "bell" } },
      { type: "place", fields: { id: "mill" } },
    ],
  });
  expect(await world().removeEntryTypeWithEntries("artifact", undefined, "Relic")).toBe(2);
  expect(shown()).toEqual(["place|mill"]);
  const item = await binRow("Relic");
  expect(item).toMatchObject({ kind: "entry-type", files: [{ id: "bell" }, { id: "rope" }] });
  await world().restoreTrashItem(item.id, item.scope, item.token);
  expect(shown()).toHaveLength(3);
});
