// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { MemoryRouter } from "react-router";
import { afterEach, beforeEach, expect, test } from "vitest";

import type { Variable } from "../../../common/world-settings.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { setDraftDatabase } from "../../store/kept-drafts.ts";
import { letGoOfForm } from "../../store/kept-form.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Variables } from "./variables-screen.tsx";

let core: FakeBridge;
let saved: Variable[];
/**
 * Read when a save arrives and not when the answer is set up, so a test can switch it on after the
 * screen is drawn.
 */
let isRefused: boolean;
// The order matters: the bridge and its variables must be in place before the world is loaded, and
// the world before the screen is drawn. The tests begin with the editor of "fears" open.
beforeEach(async () => {
  setDraftDatabase(createMemoryDraftDatabase());
  core = installFakeBridge({});
  saved = [];
  isRefused = false;
  core.openWorld().singletons.variables = [
    { name: "fears", type: "set", scope: "global", element_type: "string" },
    { name: "steed", type: "entry-reference", scope: "global", target_type: "dragon" },
  ];
  // Stands for the saving side: it records what would be stored, or throws as a refusal does.
  core.answer("variablesSave", () => async (variable) => {
    if (isRefused) throw new Error("The list changed since it was read.");
    saved.push(variable);
    return [];
  });
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
  render(<Variables />, { wrapper: MemoryRouter });
  fireEvent.click(await screen.findByTestId("variable-edit-fears"));
});
// The screen goes first, then the kept form, the world and at last the bridge that they rely on.
afterEach(async () => {
  cleanup();
  // What a test leaves unsaved would stand in the form of the next.
  await letGoOfForm("/variables?variable=fears");
  await useWorldStore.getState().closeWorld();
  core.uninstall();
});

/**
 * Replaces the whole text of a field in one change and does not add to it. It does not move focus
 * either, so no blur follows.
 */
const type = (label: string | RegExp, text: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value: text } });

// Item 2 passes through "sea", the same as item 1, on its way to "seagulls" and must survive that.
// Item 3 stays "sea" and is dropped. As nothing here causes a blur, the repeat is removed on
// saving.
test("a set keeps one of what is in it twice, and a word on its way to another", async () => {
  fireEvent.click(screen.getByRole("button", { name: "+ Add item" }));
  type("Item 1", "sea");
  fireEvent.click(screen.getByRole("button", { name: "+ Add item" }));
  type("Item 2", "sea");
  type("Item 2", "seagulls");
  fireEvent.click(screen.getByRole("button", { name: "+ Add item" }));
  type("Item 3", "sea");
  fireEvent.click(screen.getByTestId("variable-save"));
  await waitFor(() => expect(saved[0]?.default).toEqual(["sea", "seagulls"]));
});

// The message is looked for in the row of "steed", so a notice elsewhere on the page would not do.
test("a variable that points at an entry type the world has lost says so", async () => {
  const notice = await screen.findByText(/points at the entry type 'dragon'/);
  expect(notice.closest("li")?.textContent).toContain("steed · entry-reference");
});

// The message must carry the reason from the thrown error, and the category must still be in its
// field afterwards.
test("a refused save keeps what was typed", async () => {
  isRefused = true;
  type(/Category/, "Moods");
  fireEvent.click(screen.getByTestId("variable-save"));
  await screen.findByText(/Nothing was saved: The list changed/);
  expect(screen.getByLabelText<HTMLInputElement>(/Category/).value).toBe("Moods");
});

// The second change builds on what the field shows after "-". Had the lone sign been wiped, the
// text would become "5" and the saved default 5 instead of -5.
test("a negative default keeps its sign, though the sign alone is no number", async () => {
  fireEvent.change(screen.getByTestId("variable-type"), { target: { value: "integer" } });
  const input = screen.getByTestId<HTMLInputElement>("variable-default");
  type("Default", "-");
  type("Default", `${input.value}5`);
  fireEvent.click(screen.getByTestId("variable-save"));
  await waitFor(() => expect(saved[0]?.default).toBe(-5));
});
