// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { turnHistoryOn } from "../../test/history-on.ts";
import { pageOnCore } from "../../test/page-on-core.ts";
import { AS_OWNER, studioPack } from "../../test/studio-world.ts";
import { applyEntryRename, buildRenamePreview } from "../editing/rename/entry-rename.ts";
import { readPackContext } from "./pack-entries.ts";
import { writePackRunEntry } from "./pack-run.ts";
import { usePackRegistryStore } from "./pack-registry-store.ts";
import { useWorldStore } from "./world-store.ts";

const world = () => useWorldStore.getState();
/**
 * Looks at the first pack alone, which is enough while a test creates one pack. Undefined as long
 * as the registry store holds none.
 */
const members = () => usePackRegistryStore.getState().packs[0]?.entry_ids.map(({ id }) => id);

test.each(["without", "with"])(
  "a pack's list follows its entries as they are made, renamed and binned, %s a history",
  async (history) => {
    await using tavro = await pageOnCore({
      env: AS_OWNER,
      ...(history === "with" && { prepare: turnHistoryOn }),
    });
    await usePackRegistryStore.getState().createPack(...studioPack("river-folk"));
    // Holds the registry's token from before any place was listed. The import below uses it up,
    // and the draft after that is refused because of it.
    const before = await readPackContext("river-folk");
    const items = [
      { type: "place", base: { id: "mill" }, body: "It hums." },
      { type: "place", base: { id: "weir" } },
    ];
    const [mill, weir] = await world().createEntriesInPack(items, { ...before, intent: "Import two places" });
    expect(members()).toEqual(["mill", "weir"]);
    // Only the mill came with a body, so only the mill gets a fact; the weir is listed as a member
    // without one.
    expect(Object.keys((await tavro.bridge.entryFactsRead("river-folk")).entries)).toEqual(["place/mill"]);

    const draft = (pack: typeof before) =>
      world().createEntryInPack("place", { id: "ford" }, "", {
        ...pack,
        alreadyMember: false,
        producedBy: "ai",
      });
    await expect(draft(before)).rejects.toMatchObject({ status: "editor-stale" });
    // The refusal covers the whole save: the registry stays as it was, and no file is left behind
    // for the ford.
    await expect(tavro.read("places/ford.md")).rejects.toThrow("ENOENT");
    await draft(await readPackContext("river-folk"));

    expect(await applyEntryRename(await buildRenamePreview(mill!, "old-mill"), "place")).toMatchObject({
      ok: true,
    });
    // A rename keeps the entry's place in the list, so "old-mill" is still first and the ford,
    // made last, stands at the end.
    expect(members()).toEqual(["old-mill", "weir", "ford"]);
    const [binned] = await world().trashEntries([weir!]);
    expect(members()).toEqual(["old-mill", "ford"]);
    await world().restoreTrashItem(binned!.itemId, "world");
    // Whatever comes back is added at the end, so the weir, second before it was binned, is now
    // third.
    expect(members()).toEqual(["old-mill", "ford", "weir"]);
  },
);

test("a draft fills the entry that waits for it, also where the file is called otherwise", async () => {
  // The file's name gives "fen-ford" while its front matter says "ford". The pack and the plan
  // both go by the file's name.
  const file = "places/fen-ford.md";
  await using tavro = await pageOnCore({
    env: AS_OWNER,
    files: { [file]: "---\nid: ford\nname: Ford\n---\n" },
  });
  await usePackRegistryStore.getState().createPack(...studioPack("river-folk"));
  const ref = { type: "place", id: "fen-ford" };
  await usePackRegistryStore.getState().setMembership("river-folk", [ref]);
  const planned = { entry_type: "place", entry_id: "fen-ford" };
  await writePackRunEntry({ name: "Ford", body: "Wet." }, planned, "river-folk", "1.0.0");
  // The text went into the waiting file, and the id stated there was kept, not replaced by the
  // planned one.
  expect(await tavro.read(file)).toMatch(/^id: ford$[^]*Wet\./m);
});
