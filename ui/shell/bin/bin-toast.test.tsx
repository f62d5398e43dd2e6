// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, expect, test } from "vitest";

import { useBinToastStore } from "../../store/bin-toast-store.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { BinToast } from "./bin-toast.tsx";
import { ROWS_IN_A_STEP } from "./restore-in-steps.ts";

let core: FakeBridge;
afterEach(async () => {
  cleanup();
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/** Except the characters. */
async function removeAll(...entries: { type: string; fields: Record<string, unknown> & { id: string } }[]) {
  core = installFakeBridge({ entries });
  const { loadInto, trashEntries } = useWorldStore.getState();
  await loadInto(core.settings.doverodizPath!);
  render(
    <MemoryRouter>
      <BinToast />
      <DialogHost />
    </MemoryRouter>,
  );
  await act(async () => {});
  const leaving = useWorldStore.getState().entries.filter(({ type }) => type !== "character");
  await act(() => trashEntries(leaving));
}

const MILL = { type: "place", fields: { id: "mill", name: "Mill" } };
const WEIR = { type: "place", fields: { id: "weir", name: "Weir" } };

test("Undo brings back all it can, and names what it could not", async () => {
  await removeAll(MILL, WEIR);
  expect(screen.getByTestId("bin-toast-message").textContent).toBe("2 entries are in the Bin.");

  await act(() => useWorldStore.getState().createEntry("place", { id: "mill" }, "Another mill."));
  fireEvent.click(screen.getByTestId("bin-toast-undo"));
  await screen.findByText(/^“Mill” could not be put back\. Nothing was overwritten\./);
  expect(screen.queryByTestId("bin-toast")).toBeNull();
  expect(core.file("place", "weir")).toBeDefined();
  expect(core.file("place", "mill")?.body).toBe("Another mill.");
});

test("Undo names a character who was changed meanwhile, and so did not get the class back", async () => {
  const classes = [{ id: "a1", class: "[[guard]]", level: 2 }];
  await removeAll(
    { type: "class", fields: { id: "guard", name: "Guard" } },
    { type: "character", fields: { id: "oda", name: "Oda", classes } },
  );
  const { getEntryById, updateEntry } = useWorldStore.getState();
  await act(() => updateEntry({ ...getEntryById("oda", "character")!, body: "She left the guard." }));
  fireEvent.click(screen.getByTestId("bin-toast-undo"));
  await screen.findByText("Changed meanwhile, so left without the class: Oda.");
  expect(core.file("class", "guard")).toBeDefined();
});

test("an undo can be stopped, and the rest is offered again", async () => {
  const others = Array.from({ length: ROWS_IN_A_STEP }, (_, index) => `weir-${index}`);
  await removeAll(MILL, ...others.map((id) => ({ type: "place", fields: { id, name: id } })));
  fireEvent.click(screen.getByTestId("bin-toast-undo"));
  fireEvent.click(screen.getByText("Stop"));
  // The newest come back first.
  expect((await screen.findByTestId("bin-toast-message")).textContent).toBe("“Mill” is in the Bin.");
  expect(others.filter((id) => !core.file("place", id))).toEqual([]);
  expect(core.file("place", "mill")).toBeUndefined();
});

test("a copy that was kept of a replaced version is told, and stays in the Bin", async () => {
  await removeAll(MILL);
  const copy = { id: "copy", label: "Your version of Weir", scope: "device", kind: "entry" } as const;
  act(() => useBinToastStore.getState().show([copy]));
  fireEvent.keyDown(document.body, { key: "z", ctrlKey: true });
  expect(screen.getByTestId("bin-toast").textContent).toBe(
    "“Your version of Weir” is in the Bin.Open the Bin",
  );
});
