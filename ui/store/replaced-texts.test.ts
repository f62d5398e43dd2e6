// @vitest-environment happy-dom
import { expect, test } from "vitest";

import { entryText, worldOnCore } from "../../test/world-on-core.ts";
import type { ChildChange } from "./world-state.ts";
import { useWorldStore } from "./world-store.ts";

test("the Bin gets what passed-on fields replace, and nothing where no word is lost", async () => {
  await using tavro = await worldOnCore({
    "cultures/elves.md": entryText({ name: "Elves", tags: ["old"], climate: "cold" }, "They came by sea."),
  });
  const passOn = (change: Pick<ChildChange, "fields" | "body">) =>
    useWorldStore
      .getState()
      .propagateToChildren("Folk", [{ childType: "culture", childId: "elves", ...change }]);
  // The old tag is still among the new ones, the old body is contained in the new one, and
  // `summary` replaces nothing, so no copy is due.
  await passOn({
    fields: { tags: ["new", "old"], summary: "Tall." },
    body: "They came by sea.\n\nThey stayed.",
  });
  expect(await tavro.bridge.listTrash()).toEqual([]);

  // This builds on the change above: the stored body now has two paragraphs, and the new text
  // contains neither, so one copy is kept.
  await passOn({ fields: {}, body: "They came by land." });
  expect(await tavro.bridge.listTrash()).toMatchObject([
    { label: "Copy of Elves, from before fields of Folk were copied" },
  ]);
});
