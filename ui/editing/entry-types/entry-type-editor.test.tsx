// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { createMemoryRouter, RouterProvider } from "react-router";
import { afterEach, expect, test } from "vitest";

import type { Schema } from "../../../common/schemas.ts";
import { DialogHost } from "../../services/dialogs.tsx";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { setDraftDatabase } from "../../store/kept-drafts.ts";
import { letGoOfForm } from "../../store/kept-form.ts";
import { fakeSchema, installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { EntryTypeEditorScreen } from "./entry-type-editor.tsx";

/**
 * Serves both as the type saved in the world and, unless a test passes another shape, as the
 * built-in one, so the two start out equal.
 */
const CHARACTER = fakeSchema("character", {
  fields: [
    { id: "classes", name: "Classes", type: "classes" },
    { id: "rank", name: "Rank", type: "text" },
  ],
});

/**
 * Set by `openCharacter`, which each test must call first; the clean-up after the test uses it
 * too.
 */
let core: FakeBridge;
afterEach(async () => {
  // The screen is unmounted before its kept form is let go and the world closed. The fake bridge
  // goes last, so it is still installed while the steps before it run.
  cleanup();
  // What a test leaves unsaved would stand in the form of the next.
  await letGoOfForm("/schemas/character");
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * Opens the editor on a world with two characters, only one of which has classes. `builtIn: false`
 * leaves the type without a built-in shape, and `shape` supplies one that differs from the saved
 * type. It returns once the "Fields" heading is there, so tests start with a loaded form.
 */
async function openCharacter(options: { builtIn?: boolean; shape?: Schema } = {}): Promise<void> {
  setDraftDatabase(createMemoryDraftDatabase());
  core = installFakeBridge({
    schemas: [CHARACTER],
    entries: [
      { type: "character", fields: { id: "oda", classes: [{ class: "[[guard]]", level: 2 }], rank: "High" } },
      { type: "character", fields: { id: "tam" } },
    ],
  });
  core.answer(
    "schemasActiveTemplateShapes",
    () => async () => (options.builtIn === false ? {} : { character: options.shape ?? CHARACTER }),
  );
  core.answer("personalDefaultsGet", () => async () => null);
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
  // The second route is a bare text, which lets a test see that the editor has navigated away.
  const router = createMemoryRouter(
    [
      { path: "/schemas/:id", Component: EntryTypeEditorScreen },
      { path: "/schemas", element: "All types" },
    ],
    { initialEntries: ["/schemas/character"] },
  );
  render(
    <>
      <RouterProvider router={router} />
      <DialogHost />
    </>,
  );
  await screen.findByText("Fields");
}

/**
 * Waits for the button and takes the last match in the document, since a dialog and the page
 * behind it may have buttons of the same name. A plain string must match the whole name, so
 * "Delete field" does not find "Delete field Rank".
 */
const press = async (name: string | RegExp) =>
  fireEvent.click((await screen.findAllByRole("button", { name })).at(-1)!);
/**
 * A function, so that each call reads the type as the fake world holds it at that moment.
 */
const savedType = (): Schema => core.openWorld().oneFile.schema![0] as Schema;

test("classes leave the type and every character in one save, and nothing else of the draft is written", async () => {
  await openCharacter();
  // An unrelated change, left unsaved on purpose: the stored name must stay "Character" while the
  // input still shows "Person" at the end.
  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Person" } });
  await press("Delete field Classes");
  await press("Remove classes");
  await waitFor(() => expect(core.file("character", "oda")?.frontmatter["classes"]).toBeUndefined());
  expect(core.requestsOf("crossFamilySaveIntent")).toHaveLength(1);
  expect(savedType()).toMatchObject({ name: "Character", fields: [{ id: "rank" }] });
  expect(core.file("character", "oda")?.frontmatter["rank"]).toBe("High");
  await waitFor(() => expect(screen.queryByText("Remove classes")).toBeNull());
  expect(screen.getByLabelText<HTMLInputElement>("Name").value).toBe("Person");
});

test("a save that fails keeps the draft, and says what did not happen", async () => {
  await openCharacter();
  core.answer("schemasSave", () => async () => {
    throw new Error("The disk is full.");
  });
  await press("Delete field Rank");
  await press("Delete field");
  await press("Save");
  await screen.findByText("Nothing was saved: The disk is full.");
  // The field is still gone from the draft, while the stored type below keeps both of its fields.
  expect(screen.queryByRole("button", { name: "Delete field Rank" })).toBeNull();
  expect(savedType().fields).toHaveLength(2);
});

test("a reset that changed nothing is no success, and what only cannot be read back is saved", async () => {
  // An empty built-in shape differs from the saved type, and the reset then answers with the type
  // just as it was, so nothing has changed.
  await openCharacter({ shape: { ...CHARACTER, fields: [] } });
  core.answer("schemasResetToBundled", () => async () => [CHARACTER]);
  await press("Reset to the built-in type…");
  await press("Reset to default");
  await screen.findByText(/^Nothing was reset/);

  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Person" } });
  // The save itself succeeds and only the reading back fails, so the status has to report both.
  core.answer("schemasSave", () => async () => []);
  core.answer("oneFileListWithTokens", () => async () => {
    throw new Error("ship.yaml is damaged.");
  });
  await press("Save");
  await waitFor(() =>
    expect(screen.getByTestId("schema-status").textContent).toMatch(/^This type is saved, but .*ship\.yaml/),
  );
});

test("a type of the world's own goes to the Bin with its entries, and the editor closes", async () => {
  await openCharacter({ builtIn: false });
  await press("Move to Bin…");
  await screen.findByText(/^Delete the "Character" entry type\? Its 2 entries go to the Bin with it\./);
  await press("Move entry type to the Bin");
  await screen.findByText("All types");
  // "tam" has no class data, so its absence shows that the entries went along with the type.
  expect(core.file("character", "tam")).toBeUndefined();
});
