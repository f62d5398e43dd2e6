// @vitest-environment happy-dom
import { rm } from "node:fs/promises";

import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { useWorldStore } from "../../store/world-store.ts";

/**
 * The smallest type file the test needs; the name simply repeats the id.
 */
const typeFile = (id: string, folder: string) =>
  `id: ${id}\nname: ${id}\nfolder: ${folder}\nsort_order: 1\ncustom: true\nfields: []\n`;

const foldersOf = () =>
  Object.fromEntries(useSchemasStore.getState().schemas.map(({ id, folder }) => [id, folder]));

test("new types leave their ids and folders to those in the Bin, which come back beside them", async () => {
  await using tavro = await pageOnCore({
    files: {
      "_schemas/ship.yaml": typeFile("ship", "sailors"),
      "sailors/gull.md": "---\nname: Gull\n---\n",
      // A built-in type would keep its entries there.
      "_schemas/errand.yaml": typeFile("errand", "quests"),
    },
    route: "/schemas",
  });
  // The address changes only after the save, so it is polled. It also shows which id the type was
  // given.
  const make = async (name: string, id: string) => {
    await tavro.go("/schemas");
    await press("New entry type");
    fireEvent.change(await screen.findByTestId("new-type-name"), { target: { value: name } });
    await press("Make it");
    await expect.poll(tavro.address).toBe(`/schemas/${id}`);
  };
  // Reloads first, to pass the token of the type as it is now.
  const moveToBin = async (id: string) =>
    useWorldStore
      .getState()
      .removeEntryTypeWithEntries(id, (await useSchemasStore.getState().reload()).tokens[id]);

  // No letter of this name survives in an id, so the fallback is used.
  await make("Корабли", "entry-type");
  await moveToBin("entry-type");
  await moveToBin("ship");
  // Falls back likewise, but "entry-type" is still held by the type in the Bin.
  await make("Острова", "entry-type-2");
  // Its folder would be "sailors", which the ship in the Bin keeps.
  await make("Sailor", "sailor");
  const answers = await useWorldStore.getState().restoreTrashItems(await tavro.bridge.listTrash());
  expect(answers.map(({ outcome }) => outcome)).toEqual(["ok", "ok"]);

  // Without its file the built-in type can be added anew; "quests" belongs to errand, so it gets
  // "quests-2".
  await rm(`${tavro.world}/_schemas/quest.yaml`);
  await tavro.go("/schemas/quest");
  await press("Add to this world");
  await expect.poll(foldersOf).toMatchObject({ quest: "quests-2" });
  const folders = Object.values(foldersOf());
  expect(new Set(folders).size).toBe(folders.length);
  // The entry came back under its own type, not under sailor.
  expect(useWorldStore.getState().getEntryById("gull", "ship")).toBeDefined();
});
