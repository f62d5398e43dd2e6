// @vitest-environment happy-dom
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { act, fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { turnHistoryOn } from "./history-on.ts";
import { pageOnCore } from "./page-on-core.ts";
import {
  addRelationship,
  openRelationship,
  removeRelationship,
} from "../ui/editing/relationships/relationship-saves.ts";
import { useCalendarsStore } from "../ui/store/calendars-store.ts";
import { useEventTypesStore } from "../ui/store/event-types-store.ts";
import { useRelationshipEdgesStore } from "../ui/store/relationship-edges-store.ts";
import { useSchemasStore } from "../ui/store/schemas-store.ts";
import { useSettingsStore } from "../ui/store/settings-store.ts";
import { useVariablesStore } from "../ui/store/variables-store.ts";
import { useWorldStore } from "../ui/store/world-store.ts";

/**
 * Whatever is passed as "more" has to end with a line break, or the closing dashes would land on
 * the line of its last field.
 */
const entry = (id: string, name: string, more = "") => `---\nid: ${id}\nname: ${name}\n${more}---\n`;
/**
 * Asks the store anew at each call. Entries change with every save, so a row kept from an earlier
 * step could be out of date.
 */
const world = () => useWorldStore.getState();
const rowOf = (id: string) => world().getEntryById(id)!;

test("whatever the page saves in a world with history is recorded as one change", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": entry("ann", "Ann"), "characters/bo.md": entry("bo", "Bo") },
    prepare: turnHistoryOn,
  });
  const { bridge } = tavro;
  let total = 0;
  // Runs one piece of work and checks that the history grew by exactly one row, and that the
  // newest reads as given. A save that left two rows, or none, would put the total off. The names
  // are sorted before they are joined, so objects Bo and Ann with the action "Changed" read
  // "Changed: Ann; Bo". The calls must be awaited one by one, as they share the running total.
  async function records(words: string, work: () => Promise<unknown>): Promise<void> {
    await act(work);
    total += 1;
    const activity = await bridge.worldActivityHistory();
    // The newest row comes first. Without an "ok" outcome there is no row, and the comparison
    // fails with the whole answer in its message.
    const [row] = activity.outcome === "ok" ? activity.rows : [];
    expect([activity, `${row?.action}: ${row?.objects.toSorted().join("; ")}`]).toMatchObject([
      { total },
      words,
    ]);
  }
  // Puts back the first item of the Bin, so it belongs directly after the step that put that item
  // there.
  const restoreNewest = async () => {
    const [item] = await bridge.listTrash();
    expect(await world().restoreTrashItem(item!.id, item!.scope, item!.token)).toMatchObject({
      outcome: "ok",
    });
  };
  // Fetches the token that a save has to present as the state it expects to replace. It is asked
  // for just before use, because a save in between would make it outdated.
  const tokenOf = async (family: Parameters<typeof bridge.singletonsListWithToken>[0]) =>
    (await bridge.singletonsListWithToken(family)).token;

  await records("Added: Guild", () => world().createEntry("faction", { id: "guild", name: "Guild" }));
  await records("Changed: Ann; Bo", () =>
    world().bulkUpdateEntries([rowOf("ann"), rowOf("bo")], () => ({ tags: ["crew"] }), "Tag the crew"),
  );

  await records("Moved to the Bin: Ann; Bo", () => world().trashEntries([rowOf("ann"), rowOf("bo")]));
  // Takes the whole Bin, which at this point holds only these two.
  await records("Restored from the Bin: Ann; Bo", async () =>
    world().restoreTrashItems(await bridge.listTrash()),
  );

  await useRelationshipEdgesStore.getState().load();
  const edge = { id: "one", from_entry_id: "ann", to_entry_id: "bo", type: "vassal", score: 0 };
  await records("Added: A relationship", () => addRelationship([edge]));
  await records("Moved to the Bin: A relationship", () =>
    removeRelationship(openRelationship("one")!, "Ann and Bo"),
  );
  await records("Restored from the Bin: A relationship", restoreNewest);

  // The tokens are read once for the whole loop. That works because each type has a token of its
  // own and is saved only once.
  const { schemas, tokens } = useSchemasStore.getState();
  for (const schema of schemas) {
    await records(`Changed: Entry type “${schema.name}”`, () =>
      bridge.schemasSave({ ...schema, description: "Mine" }, tokens[schema.id]!),
    );
  }
  const ship = { id: "ship", name: "Ship", folder: "ships", sort_order: 99, custom: true, fields: [] };
  // "absent" stands in the place of a token and says that nothing is expected to be there yet.
  await records("Added: Entry type “Ship”", () => bridge.schemasSave(ship, "absent"));
  // The type was saved past the store, so the store is read again before an entry of that type is
  // made. This also yields the token for removing it.
  const { tokens: saved } = await useSchemasStore.getState().reload();
  await records("Added: Gull", () => world().createEntry("ship", { id: "gull", name: "Gull" }));
  await records("Moved to the Bin: Entry type “Ship”; Gull", () =>
    world().removeEntryTypeWithEntries("ship", saved["ship"], "Ship"),
  );
  // Only one item is restored, and both come back: the type and its entry went to the Bin
  // together.
  await records("Restored from the Bin: Entry type “Ship”; Gull", restoreNewest);

  await useCalendarsStore.getState().load();
  // The draft that came with the calendar goes back with the save, and the record uses the new
  // name.
  const { calendar, draft } = useCalendarsStore.getState().openDraft("gregorian")!;
  await records("Changed: Calendar “Ours”", () =>
    useCalendarsStore.getState().save({ ...calendar, name: "Ours" }, draft),
  );
  const list = {
    id: "winds",
    name: "Winds",
    values: [{ id: "north", value: "North" }],
    created_at: "",
    updated_at: "",
  };
  await records("Added: List “Winds”", () => bridge.enumListsSave(list, "absent"));

  await useVariablesStore.getState().load();
  // Settings are recorded by their family and not by the name of the variable. The first save adds
  // the family; what follows only changes it, even a deletion or a restore.
  await records("Added: World settings (variables)", () =>
    useVariablesStore.getState().save({ name: "tide", type: "boolean", scope: "global" }),
  );
  await records("Changed: World settings (variables)", async () => {
    const expected = await tokenOf("variables");
    // Two steps in one save, and so one row: the variable leaves the list, and its copy goes to
    // the Bin. Both expect the same token, and causedByIndex 0 points the second step at the
    // first.
    await world().persistCrossFamily({
      intent: "Move the variable tide to the Bin",
      subsystem: "ui:variables",
      authored: [
        {
          family: "singleton",
          action: { family: "variables", action: { kind: "delete", name: "tide" } },
          expected,
          derivation: "authored",
        },
        {
          family: "list-item-lifecycle",
          action: "trash",
          list: "variables",
          id: "tide",
          expected,
          derivation: "generated",
          causedByIndex: 0,
        },
      ],
      entryEdits: [],
    });
  });
  await records("Changed: World settings (variables)", restoreNewest);
  await records("Added: World settings (event types)", async () => {
    const { types, token } = await bridge.readEventTypes();
    // Turned round so that there is something to save: the same types in another order.
    await useEventTypesStore.getState().save(types.toReversed(), token);
  });
  await records("Added: World settings (naming ignores)", async () =>
    bridge.namingIgnoresSave({ phrase: "Old Tom" } as never, await tokenOf("ignores:naming")),
  );

  const source = join(tavro.folder, "crest.svg");
  await writeFile(source, "<svg/>");
  await records("Added: Crest; Picture “crest.svg”", async () => {
    const described = {
      type: "asset",
      idBase: "crest",
      avoidIds: [],
      frontmatter: { name: "Crest" },
      body: "",
    };
    tavro.drop(source);
    await bridge.assetsImportIntent({
      lane: "image",
      sourcePath: source,
      destSubfolder: "crests",
      entry: described,
    });
    // The import went past the store. Without this, rowOf("crest") would find nothing further
    // down.
    await world().reload();
  });
  await records("Added: File “notes.txt”", async () => {
    await writeFile(join(tavro.folder, "notes.txt"), "Notes");
    // Here the folder is dropped, and the file that is imported lies inside it.
    tavro.drop(tavro.folder);
    await bridge.importAttachmentFromPath(join(tavro.folder, "notes.txt"), "notes");
  });
  await records("Moved to the Bin: Crest", () => world().trashEntries([rowOf("crest")]));
  // Only the entry went to the Bin; its picture stays where it was.
  expect(await tavro.read("images/crests/crest.svg")).toBe("<svg/>");
  // Everything binned earlier has been restored, so Crest is the only name in this record.
  await records("Deleted permanently from the Bin: Crest", () => bridge.emptyTrash());
});

test("the activity keeps the names of hidden entries to itself: earlier ones, in the Bin, and in the export", async () => {
  await using tavro = await pageOnCore({ prepare: turnHistoryOn });
  await act(async () => {
    await world().createEntry("place", { id: "mill", name: "Mill" });
    const from = await world().createEntry("place", {
      id: "traitors-den",
      name: "Traitors’ Den",
      spoiler_level: "hidden",
    });
    // Only the id changes. The history now holds an old id, a new id and a name, and none of them
    // may show.
    const renamed = { ...from, entry: { ...from.entry, id: "cellar" } };
    await world().persistEntryRename({
      from,
      renamed,
      entryEdits: [],
      generated: [],
      afterLanding: async () => [],
    });
    // One public entry and two hidden ones, for three states: pond and plot will lie in the Bin,
    // and gone will have left it for good.
    for (const id of ["pond", "plot", "gone"]) {
      await world().createEntry("place", {
        id,
        name: id,
        spoiler_level: id === "pond" ? "public" : "hidden",
      });
    }
    await world().trashEntries([rowOf("gone")]);
    // Has to come before the other two are binned, or they would be deleted along with it.
    await tavro.bridge.emptyTrash();
    await world().trashEntries([rowOf("pond"), rowOf("plot")]);
    // Set last, after the hidden names have entered the history, so that the activity has to hold
    // them back when it is read.
    await useSettingsStore.getState().updateView({ spoilerThreshold: "public" });
  });
  await tavro.go("/activity");
  const { textContent } = await screen.findByTestId("activity-table");
  const csv = join(tavro.folder, "activity.csv");
  // The path is set before the click, so that it is there when the export asks where to save.
  tavro.choose(csv);
  fireEvent.click(screen.getByTestId("activity-export"));
  await screen.findByTestId("activity-export-notice");
  for (const text of [textContent, await readFile(csv, "utf8")]) {
    // The newest comes first, so pond stands before Mill. The s flag lets the dot cross the lines
    // of the export.
    expect(text).toMatch(/pond.*Mill/s);
    expect(text).not.toMatch(/traitor|cellar|plot|gone/i);
  }
});

test("a copied world is told from its original, and can become a world of its own", async () => {
  // Both folders get this same text, and the shared world_uid is what makes the second a copy of
  // the first.
  const manifest = "world_uid: 3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10\nmanifest_version: 1\n";
  await using tavro = await pageOnCore({
    files: { "_world/world.yaml": manifest },
    route: "/settings?topic=world",
  });
  // The original has to be open before the copy is loaded, since the notice about the copy names
  // the original's path.
  await screen.findByText("Object identities");
  const copy = join(tavro.folder, "copy");
  await mkdir(join(copy, "_world"), { recursive: true });
  await writeFile(join(copy, "_world/world.yaml"), manifest);
  tavro.drop(copy);
  await act(() => world().loadInto(copy, { activate: true }));
  await tavro.go("/settings?topic=world");

  expect((await screen.findByTestId("world-identity-copied")).textContent).toContain(tavro.world);
  fireEvent.click(screen.getByRole("button", { name: "Clone as a new world…" }));
  fireEvent.click(await screen.findByTestId("app-dialog-ok"));
  await expect.poll(() => screen.queryByTestId("world-identity-copied")).toBeNull();
  expect(await readFile(join(copy, "_world/world.yaml"), "utf8")).not.toContain("3f0c8c1e");
  // The new identity goes to the copy alone; the original keeps its file to the letter.
  expect(await tavro.read("_world/world.yaml")).toBe(manifest);
});

test("a tree arranged before its world had an identity stays as it was arranged", async () => {
  await using tavro = await pageOnCore({ files: { "places/mill.md": entry("mill", "Mill") } });
  // Without an identity, a layout is filed under the last 100 characters of the world's path;
  // afterwards under its uid.
  const byPath = `all_${tavro.world.slice(-100)}`;
  const { nodePositions } = await tavro.bridge.treeLayoutUpdateNodePosition("place", byPath, "mill", {
    x: 7,
    y: 9,
  });
  await tavro.go("/settings?topic=world");
  fireEvent.click(await screen.findByTestId("world-identity-adopt"));
  const uid = (await screen.findByText(/^[0-9a-f-]{36}$/)).textContent;

  // The adoption is done by now, and opening the tree is awaited to bring the layout under its new
  // key.
  await tavro.go("/place-tree");
  await expect
    .poll(() => tavro.bridge.treeLayoutLoad("place", `all_${uid}`))
    .toMatchObject({ nodePositions });
  // Moved and not copied: nothing is left under the old key.
  await expect
    .poll(async () => (await tavro.bridge.treeLayoutLoad("place", byPath)).nodePositions)
    .toEqual({});
});

// Both files describe the same membership but differ in the year, 3 against 4, and neither side is
// taken as right.
test("the review of the faction update shows both sides of a disagreement, and offers no run", async () => {
  await using _tavro = await pageOnCore({
    files: {
      "characters/ann.md": entry(
        "ann",
        "Ann",
        "faction_memberships: [{faction: '[[guild]]', role: Cook, joined_year: 3}]\n",
      ),
      "factions/guild.md": entry(
        "guild",
        "Salt Guild",
        "members: [{character: '[[ann]]', role: Cook, joined_year: 4}]\n",
      ),
    },
    route: "/faction-update",
  });
  const { textContent } = await screen.findByTestId("faction-migration-blockers");
  expect(textContent).toMatch(
    /Open Salt Guild.*character says: Cook, joined 3.*faction says: Cook, joined 4/,
  );
  // The list of disagreements was found above, so the page is drawn and the button is really
  // absent, not just late.
  expect(screen.queryByTestId("faction-migration-run")).toBeNull();
});
