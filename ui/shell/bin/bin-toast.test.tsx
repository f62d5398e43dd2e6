// @vitest-environment happy-dom
import { rm } from "node:fs/promises";

import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test } from "vitest";

import { entryText, worldOnCore } from "../../../test/world-on-core.ts";
import { useBinToastStore } from "../../store/bin-toast-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { BinToast } from "./bin-toast.tsx";
import { ROWS_IN_A_STEP } from "./restore-in-steps.ts";

// Unmounts the toast with its key listener on the window, so that a later test does not meet two
// of them.
afterEach(cleanup);

/** Except the characters. */
async function removeAll(files: Readonly<Record<string, string>>) {
  // The world must be open before the toast is mounted and anything is removed.
  const tavro = await worldOnCore(files);
  render(
    <MemoryRouter>
      <BinToast />
      <DialogHost />
    </MemoryRouter>,
  );
  // Lets the effects of mounting settle, `followBin` among them, before the removal they should
  // see.
  await act(async () => {});
  const { entries, trashEntries } = useWorldStore.getState();
  // Characters stay in the world because one test needs a holder for the class that is restored.
  await act(() => trashEntries(entries.filter(({ type }) => type !== "character")));
  return tavro;
}

const MILL = { "places/mill.md": entryText({ name: "Mill" }) };

test("Undo brings back all it can, and names what it could not", async () => {
  await using tavro = await removeAll({ ...MILL, "places/weir.md": entryText({ name: "Weir" }) });
  expect((await screen.findByTestId("bin-toast-message")).textContent).toBe("2 entries are in the Bin.");

  // Takes the place of the removed mill, so that one of the two rows is refused and the other can
  // still come back.
  await act(() => useWorldStore.getState().createEntry("place", { id: "mill" }, "Another mill."));
  fireEvent.click(screen.getByTestId("bin-toast-undo"));
  // A single failure is told by its label; two would read “2 items”.
  await screen.findByText(/^“Mill” could not be put back\. Nothing was overwritten\./);
  expect(screen.queryByTestId("bin-toast")).toBeNull();
  expect(await tavro.read("places/weir.md")).toContain("Weir");
  // The refused restore must leave the newer file as it was.
  expect(await tavro.read("places/mill.md")).toContain("Another mill.");
});

test("Undo names a character who has gone meanwhile, and so did not get the class back", async () => {
  const classes = [{ id: "a1", class: "[[guard]]", level: 2 }];
  await using tavro = await removeAll({
    "classes/guard.md": entryText({ name: "Guard" }),
    "characters/oda.md": entryText({ name: "Oda", classes }),
  });
  const undo = await screen.findByTestId("bin-toast-undo");
  // Deletes the file behind the store's back, and `takeInChanges` then lets the store notice. The
  // removal of the class came earlier, while Oda still had it, so the undo looks for a character
  // who is gone.
  await rm(`${tavro.world}/characters/oda.md`);
  await act(() => useWorldStore.getState().takeInChanges());
  fireEvent.click(undo);
  await screen.findByText(/^Left without the class.*: Oda\.$/);
  expect(await tavro.read("classes/guard.md")).toContain("Guard");
});

test("an undo can be stopped, and the rest is offered again", async () => {
  // With the mill this makes one row more than a step holds: 101 rows, cut into 100 and 1. Fewer
  // would show no progress toast and so no Stop.
  const others = Array.from({ length: ROWS_IN_A_STEP }, (_, index) => `places/weir-${index}.md`);
  await using _tavro = await removeAll({
    ...MILL,
    ...Object.fromEntries(others.map((path) => [path, entryText({})])),
  });
  fireEvent.click(await screen.findByTestId("bin-toast-undo"));
  // Stop is heard only between steps, so the first 100 rows still land and the last one is left
  // over.
  fireEvent.click(screen.getByText("Stop"));
  // The pattern takes any name, since the test does not depend on which row came last.
  await expect
    .poll(() => screen.queryByTestId("bin-toast-message")?.textContent)
    .toMatch(/^“.*” is in the Bin\.$/);
  expect(useWorldStore.getState().entries).toHaveLength(ROWS_IN_A_STEP);
});

test("a copy that was kept of a replaced version is told, and stays in the Bin", async () => {
  await using _tavro = await removeAll(MILL);
  // Device scope together with the kind “entry” is what marks a row as a kept copy, for which no
  // undo is offered.
  const copy = { id: "copy", label: "Your version of Weir", scope: "device", kind: "entry" } as const;
  act(() => useBinToastStore.getState().show([copy]));
  // An undo would close the toast at once, so finding it still there proves that the keys did
  // nothing.
  fireEvent.keyDown(document.body, { key: "z", ctrlKey: true });
  expect(screen.getByTestId("bin-toast").textContent).toBe(
    "“Your version of Weir” is in the Bin.Open the Bin",
  );
});
