// @vitest-environment happy-dom
import { fireEvent, screen, waitFor } from "@testing-library/react";
import type { Editor } from "@tiptap/core";
import { expect, test } from "vitest";

import { pageOnCore, press } from "../../../test/page-on-core.ts";

/**
 * Waits for the editor, since the desk mounts it some time after the route opens.
 */
const text = () => screen.findByRole("textbox", { name: "Text of the document" });

// The character and the picture share one name on purpose: both mentions must link to the
// character, whose id is "tamsin", and not to "portrait".
test("a name is linked to the person, the undo keys mean the text from beside it too, and the caret is kept", async () => {
  await using tavro = await pageOnCore({
    route: "/documents/tide",
    files: {
      "documents/tide.md": "---\nname: Tide\n---\nThere was Tamsin Ode.\n\nThen Tamsin Ode left.",
      "characters/tamsin.md": "---\nname: Tamsin Ode\n---\n",
      "assets/portrait.md": "---\nname: Tamsin Ode\nfile_path: images/tamsin.png\n---\n",
    },
  });
  const linked = async () =>
    [...(await text()).querySelectorAll<HTMLElement>("[data-slug]")].map(({ dataset }) => dataset["slug"]);
  await waitFor(async () => expect(document.activeElement).toBe(await text()));
  const saveButton = await screen.findByRole("button", { name: /^Save/ });
  await press("Link");
  await expect.poll(linked).toEqual(["tamsin", "tamsin"]);
  // The undo keys are sent to the Save button, outside the text. One undo must remove both links
  // and hand the focus back to the text.
  saveButton.focus();
  fireEvent.keyDown(saveButton, { key: "z", ctrlKey: true });
  await expect.poll(linked).toEqual([]);
  expect(document.activeElement).toBe(await text());

  // Looked up anew on each use, because leaving the page and coming back can put another editor in
  // its place.
  const editor = async () => ((await text()) as unknown as { editor: Editor }).editor;
  (await editor()).commands.setTextSelection(30);
  await tavro.go("/documents");
  await tavro.go("/documents/tide");
  expect((await editor()).state.selection.head).toBe(30);
});
