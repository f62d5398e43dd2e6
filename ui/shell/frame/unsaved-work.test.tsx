// @vitest-environment happy-dom
import { act, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { unsavedWork } from "../../services/close-guard.ts";
import { useEntryModeStore } from "../../store/editing-stores.ts";
import { useNamePatternsStore } from "../../store/name-patterns-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { chooseWorld } from "./frame-world.ts";

/**
 * Presses a button of the question on screen and returns once no question is left. It fails if
 * none appears, so each call also proves that the person was asked.
 */
async function answer(choice: string): Promise<void> {
  fireEvent.click(await screen.findByRole("button", { name: choice }));
  await waitFor(() => expect(screen.queryByRole("alertdialog")).toBeNull());
}

// Pressing a topic and going to the plain address are two ways out of the same form. Both must
// leave the genre as chosen until the person discards it.
test("a changed genre is asked about, whether another topic or Settings itself is pressed", async () => {
  await using tavro = await pageOnCore({ route: "/settings?topic=world" });
  fireEvent.click(await screen.findByTestId("world-profile-genre-horror"));
  fireEvent.click(screen.getByTestId("settings-topic-writing"));
  await answer("Keep editing");
  await tavro.go("/settings");
  await answer("Keep editing");
  expect(screen.getByTestId("world-profile-genre-horror").getAttribute("aria-checked")).toBe("true");

  fireEvent.click(screen.getByTestId("settings-topic-writing"));
  await answer("Discard");
  // The address changes only after the answer, hence the wait.
  await waitFor(() => expect(tavro.address()).toBe("/settings?topic=writing"));
});

test("unsaved work stays while another world is only looked for, and is asked about before it opens", async () => {
  await using tavro = await pageOnCore({ route: "/settings?topic=world" });
  await using other = await worldOnDisk({ "characters/ann.md": "---\nid: ann\n---\n" });
  tavro.drop(other.world);
  // The first call gives null, as when a person closes the folder dialog without choosing.
  const choose = vi.fn<() => Promise<string | null>>().mockResolvedValueOnce(null);
  // A copy of the bridge with only the folder dialog replaced, so all else still works on the real
  // files.
  globalThis.devadidov = { ...tavro.bridge, chooseDoverodizFolder: choose };
  const isHorror = () => screen.getByTestId("world-profile-genre-horror").getAttribute("aria-checked");
  fireEvent.click(await screen.findByTestId("world-profile-genre-horror"));
  await chooseWorld();
  // The dialog was opened once, and choosing nothing has left the changed genre alone.
  expect([choose.mock.calls.length, isHorror()]).toEqual([1, "true"]);

  choose.mockResolvedValue(other.world);
  // Not awaited yet: the opening waits for the answer, which the next line has to give while the
  // promise is still pending.
  const opening = chooseWorld();
  await answer("Keep editing");
  await opening;
  // Both halves count: the first world is still open, and its unsaved genre is still there.
  expect([useWorldStore.getState().path, isHorror()]).toEqual([tavro.world, "true"]);
});

// The tab is part of the address, so a refusal must leave both the address and the typed name as
// they were.
test("a begun pick list is asked about before the other tab takes its place", async () => {
  await using tavro = await pageOnCore({ route: "/schemas?tab=enums" });
  fireEvent.click(await screen.findByTestId("pick-list-new"));
  fireEvent.change(await screen.findByLabelText("Name"), { target: { value: "Winds" } });
  fireEvent.click(screen.getByRole("tab", { name: "Entry types" }));
  await answer("Keep editing");
  expect(tavro.address()).toBe("/schemas?tab=enums");
  screen.getByDisplayValue("Winds");
});

test("a begun kind of names is asked about before somebody else needs a name", async () => {
  await using tavro = await pageOnCore({
    files: { "cultures/elves.md": "---\nname: Elves\n---\n" },
    route: "/random-names?for=elves",
  });
  // Adding an empty kind is enough to count as begun; nothing is typed into it here.
  fireEvent.click(await screen.findByTestId("culture-names-add"));
  // Clearing the choice would take `for=elves` out of the address, and the begun kind with it.
  fireEvent.click(screen.getByRole("button", { name: "Clear Who needs a name?" }));
  await answer("Keep editing");
  expect(tavro.address()).toBe("/random-names?for=elves");
  screen.getByLabelText("Kind of name 1");
});

// The form was begun on an older state of the file. The first save must bring up the conflict
// instead of writing over it, and only a second one, after the person has chosen, may write.
test("a begun kind of names does not replace those that another program wrote meanwhile", async () => {
  const file = "cultures/elves.md";
  await using tavro = await pageOnCore({
    files: { [file]: "---\nname: Elves\n---\n" },
    route: "/random-names?for=elves",
  });
  fireEvent.click(await screen.findByTestId("culture-names-add"));
  fireEvent.change(screen.getByLabelText("Kind of name 1"), { target: { value: "Nicknames" } });
  // Written past the app, as another program would do it. The window's focus afterwards stands for
  // the person coming back.
  await tavro.write(file, "---\nname: Elves\nname_lists: [{ label: Family names }]\n---\n");
  fireEvent.focus(window);
  // The new lists must have reached the store before Save is pressed, or the test would not be
  // about a conflict that the app knows of.
  await expect.poll(() => useWorldStore.getState().getEntryById("elves")?.entry["name_lists"]).toBeDefined();
  fireEvent.click(screen.getByTestId("culture-names-save"));
  fireEvent.click(await screen.findByRole("button", { name: "Keep mine" }));
  // "Keep mine" keeps the words in the form but writes nothing yet, so the other program's list is
  // still on disk.
  expect(await tavro.read(file)).toContain("Family names");
  fireEvent.click(screen.getByTestId("culture-names-save"));
  await expect.poll(() => tavro.read(file)).toContain("Nicknames");
});

// The question's own Save has to write the structure first and then let the move to the settings
// go on.
test("words typed for a name's structure are asked about before the screen goes", async () => {
  await using tavro = await pageOnCore({
    files: { "cultures/elves.md": "---\nname: Elves\n---\n" },
    route: "/random-names?for=elves",
  });
  fireEvent.click(await screen.findByRole("button", { name: "Add a step" }));
  fireEvent.click(await screen.findByRole("menuitem", { name: "Words that stay" }));
  fireEvent.change(await screen.findByLabelText("Words that stay"), { target: { value: "of the" } });
  await tavro.go("/settings");
  await answer("Save");
  await waitFor(() => expect(tavro.address()).toBe("/settings"));
  // Read without polling: the address has changed by now, and the file must already be written
  // when it does.
  expect(await tavro.read("_world/name-patterns.yaml")).toContain("text: of the");
});

// The same conflict for structures, which lie in one file for the whole world. The screen is
// opened for Mira, but the structure is kept under her culture, `elves`, so that is where the
// other one is put.
test("words typed for a name's structure do not replace a structure that came meanwhile", async () => {
  const file = "_world/name-patterns.yaml";
  await using tavro = await pageOnCore({
    files: {
      "cultures/elves.md": "---\nname: Elves\n---\n",
      // By hand, without a list around the only one.
      "characters/mira.md": '---\nname: Mira\ncultures: "[[elves]]"\n---\n',
    },
    route: "/random-names?for=mira",
  });
  fireEvent.click(await screen.findByRole("button", { name: "Add a step" }));
  fireEvent.click(await screen.findByRole("menuitem", { name: "Words that stay" }));
  fireEvent.change(await screen.findByLabelText("Words that stay"), { target: { value: "of the" } });
  await tavro.write(file, "version: 1\npatterns: { elves: [{ kind: text, text: son of }] }\n");
  fireEvent.focus(window);
  // Waits until the store has the other structure, so that the next press meets it.
  await expect.poll(() => useNamePatternsStore.getState().patterns).toHaveProperty("elves");
  // The first press only tells of the other structure. After "Close" the file still holds "son
  // of", and the second press is the one that replaces it.
  fireEvent.click(screen.getByTestId("random-name-remember"));
  await answer("Close");
  expect(await tavro.read(file)).toContain("son of");
  fireEvent.click(screen.getByTestId("random-name-remember"));
  // The button is disabled once there is nothing left to remember, which shows that the writing is
  // done and the file can be read at once.
  await waitFor(() =>
    expect(screen.getByTestId<HTMLButtonElement>("random-name-remember").disabled).toBe(true),
  );
  expect(await tavro.read(file)).toContain("of the");
  // The next one builds on that.
  fireEvent.change(screen.getByLabelText("Words that stay"), { target: { value: "from the" } });
  // No question is answered here: the structure just saved is now the known state, so a further
  // change must not be taken for a conflict.
  fireEvent.click(screen.getByTestId("random-name-remember"));
  await expect.poll(() => tavro.read(file)).toContain("from the");
});

// The word is typed but not confirmed, so it stands only in the input when the keys are pressed.
// Saving must pick it up from there and leave the focus where it was.
test("the keyboard's Save takes an alias that still stands in its input", async () => {
  const file = "characters/mira.md";
  await using tavro = await pageOnCore({
    files: { [file]: "---\nid: mira\nname: Mira\n---\n" },
    route: "/entries/mira",
  });
  act(() => useEntryModeStore.getState().setMode("edit"));
  const aliases = await screen.findByLabelText(/^Aliases/);
  aliases.focus();
  fireEvent.change(aliases, { target: { value: "pirate" } });
  fireEvent.keyDown(aliases, { key: "s", ctrlKey: true });
  // Polled, because the key press returns long before the file is written.
  await expect.poll(() => tavro.read(file)).toContain("pirate");
  expect(document.activeElement).toBe(aliases);
});

// Two ways out that never take the focus from the input, so the word in it must count as unsaved
// without that help.
test("the way back and the window ask about an alias that still stands in its input", async () => {
  await using tavro = await pageOnCore({
    files: {
      "characters/mira.md": "---\nid: mira\nname: Mira\n---\n",
      "characters/tom.md": "---\nid: tom\n---\n",
    },
    route: "/entries/tom",
  });
  // Tom's page comes first so that there is a screen to go back to.
  await tavro.go("/entries/mira");
  act(() => useEntryModeStore.getState().setMode("edit"));
  const aliases = await screen.findByLabelText(/^Aliases/);
  aliases.focus();
  fireEvent.change(aliases, { target: { value: "pirate" } });
  // Imitates the browser's back button, which changes the address first and reports it afterwards.
  // React Router reads `idx` from the history state to tell how far the step went.
  history.pushState({ idx: 0 }, "", "#/entries/tom");
  act(() => void dispatchEvent(new PopStateEvent("popstate", { state: history.state })));
  await answer("Keep editing");
  // The address had already changed, so "Keep editing" must also bring it back to Mira.
  expect(tavro.address()).toBe("/entries/mira");
  // Found as text and not as the value of an input: the question has made a finished alias of the
  // word.
  screen.getByText("pirate");

  // So does the window, which closes without leaving the input, and Save takes the word along.
  fireEvent.change(aliases, { target: { value: "captain" } });
  expect(unsavedWork()).toMatchObject({ dirty: true, canSave: true });
  // The result tells the window whether it may close, so it must be true only with the word on
  // disk, which the next line reads.
  expect(await act(() => unsavedWork().save())).toBe(true);
  // `[^]*` also runs over line breaks, since the two aliases may stand on separate lines. The
  // earlier one must come first and not be lost.
  expect(await tavro.read("characters/mira.md")).toMatch(/pirate[^]*captain/);
});
