// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";

/**
 * Waits until the question has gone, so that a second one in the same test is not mistaken for the
 * first.
 */
async function answer(choice: string): Promise<void> {
  fireEvent.click(await screen.findByRole("button", { name: choice }));
  await waitFor(() => expect(screen.queryByRole("alertdialog")).toBeNull());
}

test("a changed genre is asked about, whether another topic or Settings itself is pressed", async () => {
  await using tavro = await pageOnCore({ route: "/settings?topic=world" });
  fireEvent.click(await screen.findByTestId("world-profile-genre-horror"));
  fireEvent.click(screen.getByTestId("settings-topic-writing"));
  await answer("Keep editing");
  // The address without a topic is a move away from the form too, and has to ask just as the
  // topic's button does.
  await tavro.go("/settings");
  await answer("Keep editing");
  expect(screen.getByTestId("world-profile-genre-horror").getAttribute("aria-checked")).toBe("true");

  // The genre is still changed after two refusals, so the question comes a third time. Discarding
  // lets the move that was held back go through.
  fireEvent.click(screen.getByTestId("settings-topic-writing"));
  await answer("Discard");
  await waitFor(() => expect(tavro.address()).toBe("/settings?topic=writing"));
});

test("a begun pick list is asked about before the other tab takes its place", async () => {
  await using tavro = await pageOnCore({ route: "/schemas?tab=enums" });
  fireEvent.click(await screen.findByTestId("pick-list-new"));
  fireEvent.change(await screen.findByLabelText("Name"), { target: { value: "Winds" } });
  fireEvent.click(screen.getByRole("tab", { name: "Entry types" }));
  await answer("Keep editing");
  expect(tavro.address()).toBe("/schemas?tab=enums");
  // This is a check in itself, as the query throws when no field holds the word.
  screen.getByDisplayValue("Winds");
});

test("the keyboard's Save takes an alias that still stands in its input", async () => {
  const file = "characters/mira.md";
  await using tavro = await pageOnCore({
    files: { [file]: "---\nid: mira\nname: Mira\n---\n" },
    route: "/entries/mira",
  });
  // The store is changed from outside React, so `act` lets the page finish drawing before the
  // field is looked for.
  act(() => useEntryModeStore.getState().setMode("edit"));
  const aliases = await screen.findByLabelText(/^Aliases/);
  aliases.focus();
  fireEvent.change(aliases, { target: { value: "pirate" } });
  // The press bubbles up to the document, where the frame listens. Save first finishes the field
  // and then waits for a timer, so the alias has reached the entry by the time the handler runs.
  fireEvent.keyDown(aliases, { key: "s", ctrlKey: true });
  await expect.poll(() => tavro.read(file)).toContain("pirate");
  // Finishing the field must not cost the person their place in it.
  expect(document.activeElement).toBe(aliases);
});
