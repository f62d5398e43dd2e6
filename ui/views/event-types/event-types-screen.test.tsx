// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { afterEach, beforeEach, expect, test } from "vitest";

import { DEFAULT_EVENT_TYPES } from "../../../common/world-settings.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { useEventTypesStore } from "../../store/event-types-store.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { setDraftDatabase } from "../../store/kept-drafts.ts";
import { letGoOfForm } from "../../store/kept-form.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { EventTypesScreen } from "./event-types-screen.tsx";

let core: FakeBridge;
beforeEach(async () => {
  setDraftDatabase(createMemoryDraftDatabase());
  core = installFakeBridge({ entries: [{ type: "event", fields: { id: "siege", type: "battle" } }] });
  // A clone, so that nothing a test does to the world's list can reach the shared defaults.
  core.openWorld().eventTypes = structuredClone([...DEFAULT_EVENT_TYPES]);
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
  render(
    <>
      <EventTypesScreen />
      <DialogHost />
    </>,
  );
  // The form appears only after the list has been read, so waiting for a row gives each test
  // something to edit.
  await screen.findByLabelText("Name of battle");
});
// The screen is unmounted before its form and world are let go, and the bridge is taken away last,
// so it is still there for whatever they ask of it.
afterEach(async () => {
  cleanup();
  // What a test leaves unsaved would stand in the form of the next.
  await letGoOfForm("/event-types");
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

const press = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
/**
 * The label is made from the key, so the same row is found again after its name has changed.
 */
const rename = (id: string, name: string) =>
  fireEvent.change(screen.getByLabelText(`Name of ${id}`), { target: { value: name } });
/**
 * Looks into the fake world on each call, so `waitFor` sees a list that was replaced in the
 * meantime.
 */
const saved = () => core.openWorld().eventTypes as { id: string; name: string }[];

test("a new name alone is an unsaved change, and saves follow one another", async () => {
  expect(screen.getByRole("button", { name: "Save" })).toHaveProperty("disabled", true);
  rename("battle", "Battles");
  press("Save");
  await waitFor(() => expect(saved()[0]).toMatchObject({ id: "battle", name: "Battles" }));
  await waitFor(() => expect(screen.queryByText("Unsaved changes")).toBeNull());

  // Another screen reads the list meanwhile, which is no reason to refuse.
  await act(() => useEventTypesStore.getState().refresh());
  // The refresh may have brought another token, but the list still says the same, so the second
  // save has to go through with the store's token.
  rename("battle", "Fights");
  press("Save");
  await waitFor(() => expect(saved()[0]).toMatchObject({ name: "Fights" }));
});

test("a list that was changed elsewhere is only replaced when the person says so", async () => {
  rename("battle", "Mine");
  // Changed in the world without a refresh of the store, so the screen still works from the old
  // list when Save is pressed.
  core.openWorld().eventTypes = [{ ...DEFAULT_EVENT_TYPES[0]!, name: "Theirs" }];
  press("Save");
  await screen.findByText(/Nothing was saved\./);
  expect(saved()[0]).toMatchObject({ name: "Theirs" });
  expect(screen.getByLabelText<HTMLInputElement>("Name of battle").value).toBe("Mine");
  // This writes nothing: it takes the newer list as the basis and clears the refusal, which is why
  // Save has to be pressed once more.
  press("Keep mine");
  press("Save");
  // The other list held only "battle", a key that ours has too, so nothing is dropped and the
  // whole working list replaces it.
  await waitFor(() => expect(saved()).toHaveLength(DEFAULT_EVENT_TYPES.length));
  expect(saved()[0]).toMatchObject({ name: "Mine" });
});

test("a type that comes back from the Bin is in the list again, unless that has unsaved changes", async () => {
  const all = core.openWorld().eventTypes;
  // The form has no edits here, so it follows the store both when the type goes and when it
  // returns.
  core.openWorld().eventTypes = all.slice(1);
  await act(() => useEventTypesStore.getState().refresh());
  expect(screen.queryByLabelText("Name of battle")).toBeNull();
  core.openWorld().eventTypes = all;
  await act(() => useEventTypesStore.getState().refresh());
  expect(screen.getByLabelText("Name of battle")).toBeTruthy();

  // One edit is enough to stop the form from following the store, so the row stays although the
  // saved list has lost it.
  rename("battle", "Mine");
  core.openWorld().eventTypes = all.slice(1);
  await act(() => useEventTypesStore.getState().refresh());
  expect(screen.getByLabelText<HTMLInputElement>("Name of battle").value).toBe("Mine");
});

test("a save that fails is told, and can be tried again", async () => {
  let isFull = true;
  // Wraps the fake's own answer: it throws while `isFull` is set and passes through afterwards, so
  // the same edit can fail first and then be saved.
  core.answer("writeEventTypes", (original) => async (payload) => {
    if (isFull) throw new Error("The disk is full.");
    return original(payload);
  });
  rename("battle", "Fights");
  press("Save");
  await screen.findByText("Nothing was saved: The disk is full.");
  press("Close");
  isFull = false;
  // `press` throws while no button named Save can be found, so `waitFor` repeats it until there is
  // one.
  await waitFor(() => press("Save"));
  await waitFor(() => expect(saved()[0]).toMatchObject({ name: "Fights" }));
});

test("dropped types go to the Bin in the same change as the new list", async () => {
  // Read before the save, because the screen refreshes the store afterwards and the token may then
  // be another.
  const { token } = useEventTypesStore.getState();
  press("Remove Battle");
  press("Save");
  await waitFor(() => expect(core.requestsOf("crossFamilySaveIntent")).toHaveLength(1));
  // Battle is the first default, so this is the list without it.
  const types = DEFAULT_EVENT_TYPES.slice(1);
  expect(core.requestsOf("crossFamilySaveIntent")[0]![0]).toEqual({
    intent: "Save event types, moving 1 to the Bin",
    subsystem: "ui:event-type-reset",
    members: [
      {
        family: "singleton",
        action: { family: "event-types", types },
        expected: token,
        derivation: "authored",
      },
      {
        family: "list-item-lifecycle",
        action: "trash",
        list: "event-types",
        id: "battle",
        expected: token,
        derivation: "generated",
        causedByIndex: 0,
      },
    ],
  });
  // A list with dropped types takes the joint change instead of the plain write, not in addition
  // to it.
  expect(core.requestsOf("writeEventTypes")).toHaveLength(0);
});

test("a refused change with dropped types leaves the working list as it was", async () => {
  // The bridge answers with `ok: false` instead of rejecting, and the reason still has to reach
  // the person.
  core.answer("crossFamilySaveIntent", () => async () => ({
    ok: false,
    status: "write-failed",
    error: "Disk full",
  }));
  press("Remove Battle");
  press("Save");
  await screen.findByText(/no event type was moved to the Bin: Disk full/);
  // The removal stays in the working list and counts as unsaved, so Save can be pressed again.
  expect(screen.queryByLabelText("Name of battle")).toBeNull();
  expect(screen.getByText("Unsaved changes")).toBeTruthy();
});

test("a list that is saved while another world is opened does not take the place of that world's", async () => {
  // Stays pending until `land()` is called. That lets the test change worlds after the write was
  // made but before its answer arrives.
  let land!: () => void;
  const isLanding = new Promise<void>((resolve) => (land = resolve));
  core.answer("crossFamilySaveIntent", (save) => async (request) => {
    const answer = await save(request);
    await isLanding;
    return { ...answer, readTokens: { "event-types": "of the first world" } };
  });
  press("Remove Battle");
  press("Save");
  await waitFor(() => expect(core.requestsOf("crossFamilySaveIntent")).toHaveLength(1));
  await act(() => useWorldStore.getState().loadInto("/worlds/other", { activate: true }));
  // One type with a name of its own tells this list from the nine that the first world was saved
  // with.
  core.openWorld().eventTypes = [{ ...DEFAULT_EVENT_TYPES[0]!, name: "Theirs" }];
  land();
  await screen.findByDisplayValue("Theirs");
  expect(useEventTypesStore.getState().types).toHaveLength(1);
});
