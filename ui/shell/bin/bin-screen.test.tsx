// @vitest-environment happy-dom
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";

import { AT_NEXT_OPENING } from "../../../common/persistence.ts";
import { entryText, worldOnCore } from "../../../test/world-on-core.ts";
import { useBinStore } from "../../store/bin-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { purgeProblem, restoreProblem } from "./bin-rows.ts";
import { BinScreen } from "./bin-screen.tsx";

// The screen's own reading on mount has to find the row, because nothing here refreshes the store
// between the removal and the render.
test("the Bin shows what another device put there since it was last read, and names what is in its way", async () => {
  await using _tavro = await worldOnCore({ "places/mill.md": entryText({ name: "Mill" }) });
  // This reading comes before the removal, so Mill cannot be in it.
  await useBinStore.getState().refresh();
  await useWorldStore.getState().trashEntries(useWorldStore.getState().entries);

  render(<BinScreen />);
  expect(await screen.findByText("Mill")).toBeTruthy();

  // The id is taken again while the old entry lies in the Bin, so the restore is refused. The new
  // name differs from the row's label, which proves that the sentence names the present holder.
  await useWorldStore.getState().createEntry("place", { id: "mill", name: "The New Mill" });
  fireEvent.click(screen.getByRole("button", { name: /Restore/ }));
  expect(await screen.findByText(/An entry called “The New Mill” has its place now/)).toBeTruthy();
});

test("what keeps a hidden entry in the Bin is told without its file name", () => {
  const file = { path: "places/secret-lair.md", role: "entry", type: "place", id: "secret-lair" } as const;
  const row = {
    id: "1",
    kind: "entry",
    trashedAt: "",
    legacy: false,
    typeMissing: false,
    scope: "world",
  } as const;
  // Only the label and name are masked; the path still holds the real id, as the detail below
  // does.
  const hidden = { ...row, label: "Hidden entry", files: [{ ...file, name: "Hidden entry" }] };
  const shown = { ...row, label: "The lair", files: [{ ...file, name: "The lair" }] };
  // Both refusals, of a restore and of a purge, go through the same checks.
  const said = (item: typeof hidden, detail: string) => [
    restoreProblem(item, { outcome: "refused", reattached: [], reattachSkipped: [], detail }, []),
    purgeProblem(item, { removed: false, staged: [], detail }),
  ];
  const detail = `${file.path} could not be read`;
  for (const sentence of said(shown, detail)) expect(sentence).toContain(detail);
  // The lookahead fails on “lair” anywhere after the opening words, so a detail that carries the
  // path must be dropped for this row.
  for (const sentence of said(hidden, detail)) expect(sentence).toMatch(/^“Hidden entry” was not (?!.*lair)/);
  // It may yet be finished, so nobody may say that it was not done.
  for (const sentence of said(hidden, `${detail} ${AT_NEXT_OPENING}`))
    expect(sentence).toMatch(/^(?!.*(?:lair|was not)).*when this world is next opened/);
});
