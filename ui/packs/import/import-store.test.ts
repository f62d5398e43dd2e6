// @vitest-environment happy-dom
import { writeFile } from "node:fs/promises";
import { expect, test } from "vitest";

import { buildPack } from "../../../test/packs/build-pack.ts";
import { entryText, worldOnCore } from "../../../test/world-on-core.ts";
import { usePackImportStore } from "./import-store.ts";

// Ash is in both the world and the pack with another text, while Elm is in the world alone.
test("what a pack file replaces of one's own is in the Bin", async () => {
  await using tavro = await worldOnCore({
    "characters/ash.md": entryText({ id: "ash", name: "Ash" }, "Mine."),
    "characters/elm.md": entryText({ id: "elm", name: "Elm" }, "Not in the pack."),
  });
  const file = `${tavro.folder}/trees.halvekpack`;
  const theirs = entryText({ id: "ash", name: "Ash" }, "Theirs.");
  await writeFile(file, await buildPack({ "characters/ash.md": theirs }));
  // Has to come before the store's `choose`, which asks for a path and goes straight on to the
  // preview that `commit` needs.
  tavro.choose(file);
  await usePackImportStore.getState().choose();
  await usePackImportStore.getState().commit("overwrite-all", undefined);
  expect(await tavro.read("characters/ash.md")).toContain("Theirs.");
  // An array given to `toMatchObject` must match in length too, so this also proves that Elm was
  // not put in the Bin.
  expect(await tavro.bridge.listTrash()).toMatchObject([
    { label: "Copy of Ash, from before a pack was imported" },
  ]);
});
