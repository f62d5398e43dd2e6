// @vitest-environment happy-dom
import { fireEvent, screen, waitFor } from "@testing-library/react";
import type { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";
import { createMemoryDraftDatabase } from "../../store/draft-database.ts";
import { setDraftDatabase } from "../../store/kept-drafts.ts";

/**
 * Waits up to 20 seconds, as one test below opens a text of some 18,000 words.
 */
const text = () => screen.findByRole("textbox", { name: "Text of the document" }, { timeout: 20_000 });

// Covers the keyboard's whole way around the desk: the first focus, undo from outside the text,
// the caret after a return, and the presses that must not take the focus away.
test("a name is linked to the person, the undo keys mean the text from beside it too, and the caret is kept", async () => {
  await using tavro = await pageOnCore({
    route: "/documents/tide",
    files: {
      "documents/tide.md": "---\nname: Tide\n---\nThere was Tamsin Ode.\n\nThen Tamsin Ode left.",
      "characters/tamsin.md": "---\nname: Tamsin Ode\n---\n",
      "assets/portrait.md": "---\nname: Tamsin Ode\nfile_path: images/tamsin.png\n---\n",
    },
  });
  // Lists the target of each link in the order of the text, so two mentions of one person give the
  // same id twice.
  const linked = async () =>
    [...(await text()).querySelectorAll<HTMLElement>("[data-slug]")].map(({ dataset }) => dataset["slug"]);
  await waitFor(async () => expect(document.activeElement).toBe(await text()));
  const saveButton = await screen.findByRole("button", { name: /^Save/ });
  await press("Link");
  await expect.poll(linked).toEqual(["tamsin", "tamsin"]);
  saveButton.focus();
  fireEvent.keyDown(saveButton, { key: "z", ctrlKey: true });
  await expect.poll(linked).toEqual([]);
  // Polled, because the focus may return to the text a little later than the links disappear.
  await waitFor(async () => expect(document.activeElement).toBe(await text()));

  const editor = async () => ((await text()) as unknown as { editor: Editor }).editor;
  (await editor()).commands.setTextSelection(30);
  await tavro.go("/documents");
  await tavro.go("/documents/tide");
  expect((await editor()).state.selection.head).toBe(30);

  // Neither Tab for an indent, a press on Save nor a thought of leaving takes the keyboard from who writes on.
  (await editor()).commands.setTextSelection(1);
  // fireEvent answers false when a handler prevented the default. The first Tab is therefore used
  // by the editor, and the second is left to the browser to move the focus.
  expect(fireEvent.keyDown(await text(), { key: "Tab" })).toBe(false);
  // Pressed again, it leads on.
  expect(fireEvent.keyDown(await text(), { key: "Tab" })).toBe(true);
  // Preventing the default of the mouse press keeps the focus in the text, while the click that
  // follows would still save.
  expect(fireEvent.mouseDown(screen.getByRole("button", { name: "Save" }))).toBe(false);
  (await editor()).commands.insertContent("!");
  await screen.findByText("Unsaved changes");
  // Moves the focus to the link first, as a real press on it would. Choosing to stay must then
  // bring it back to the text.
  screen.getByRole("link", { name: "Settings" }).focus();
  await tavro.go("/settings");
  await press("Keep editing");
  await waitFor(async () => expect(document.activeElement).toBe(await text()));
});

// Holds back the search for a kept draft to create a moment in which the document is asked for but
// its text is not there yet. Keys pressed in that gap must not be lost, and a save in it must not
// write a half-opened document.
test("a long document opens whole, with what was typed until then, and an early save changes nothing", async () => {
  const head = "---\nname: Tide\n---\n";
  // Each paragraph has 55 × 3 + 1 = 166 words, which makes 18,260 over 110 paragraphs.
  const body = `${"The *tide* turned. ".repeat(55)}Again.\n\n`.repeat(110);
  await using tavro = await pageOnCore({
    route: "/documents",
    files: { "documents/tide.md": head + body, "documents/other.md": head },
  });
  let findNoDraft = () => {};
  // A promise runs its executor at once, so findNoDraft already holds the real resolver when the
  // next line hands the promise to the database.
  const search = new Promise<null>((found) => (findNoDraft = () => found(null)));
  setDraftDatabase({ ...createMemoryDraftDatabase(), read: () => search });
  await tavro.go("/documents/tide");
  // No text box exists yet, so the keys go to whatever has the focus. The desk has to collect
  // them.
  for (const key of "Odo. ") fireEvent.keyDown(document.activeElement!, { key });
  findNoDraft();
  // Nothing was awaited since the search was answered, so the text is still absent and the save
  // below really comes too early.
  expect(screen.queryByRole("textbox", { name: "Text of the document" })).toBeNull();
  fireEvent.keyDown(document.body, { key: "s", ctrlKey: true });
  await text();
  // The comparison is with the whole file: neither the early save nor opening the text may alter a
  // character of it.
  expect(await tavro.read("documents/tide.md")).toBe(head + body);
  await press(/^Save/);
  // The letters typed early stand before the first paragraph, and the rest of the long body
  // follows unchanged.
  await expect.poll(() => tavro.read("documents/tide.md")).toContain(`\n---\nOdo. ${body}`);
});

test("a linked name without an entry gets one by a press on it", async () => {
  await using tavro = await pageOnCore({
    route: "/documents/tide",
    files: { "documents/tide.md": "---\nname: Tide\n---\nThere was [[odo-marsh|Odo Marsh]]." },
  });
  fireEvent.click(await screen.findByText("Odo Marsh"));
  await press("Make the entry");
  // The link's slug becomes the file name and its label the name of the entry, so the existing
  // link finds its target.
  await expect.poll(() => tavro.read("characters/odo-marsh.md")).toContain("name: Odo Marsh");
});

test("the title page of a screenplay is no part of the day's words", async () => {
  await using tavro = await pageOnCore({
    route: "/documents/tide",
    files: { "documents/tide.md": "---\nname: Tide\nformat: screenplay\n---\nINT. PIER" },
  });
  const today = async () => (await screen.findByRole("button", { name: /^Today/ })).textContent;
  // Compared with itself later rather than with a fixed number, so the test depends only on
  // whether the count moves.
  const before = await today();
  await press("Title page…");
  fireEvent.change(await screen.findByLabelText(/^Author/), { target: { value: "Ann Ode" } });
  await press("Set the title page");
  await press("Save");
  await screen.findByText("Saved ✓");
  // Shows that the title page did reach the file; without this an unchanged count could just mean
  // that nothing was saved.
  expect(await tavro.read("documents/tide.md")).toContain("Author: Ann Ode");
  expect(await today()).toBe(before);
});

// The day's count must rest on what was typed here, not on the difference from whatever the file
// held at the moment of saving.
test("a page that another program emptied, and that is kept all the same, was not written today", async () => {
  const head = "---\nname: Tide\n---\n";
  await using tavro = await pageOnCore({
    route: "/documents/tide",
    files: { "documents/tide.md": `${head}The tide came in and stayed.` },
  });
  const { editor } = (await text()) as unknown as { editor: Editor };
  editor.commands.insertContent("Then ");
  await screen.findByText("Unsaved changes");
  // Changes the file behind the open draft, so the save that follows meets a conflict and has to
  // be asked for again after "Keep mine".
  await tavro.write("documents/tide.md", `${head}Gone.`);
  await press("Save");
  await press("Keep mine");
  await press("Save");
  await screen.findByText("Saved ✓");
  // The draft has 7 words, 6 from before and "Then". Measured against the outside text "Gone." it
  // would have gained 6, but only one was written.
  expect((await screen.findByRole("button", { name: /^Today/ })).textContent).toBe("Today 1");
});
