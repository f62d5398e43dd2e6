// @vitest-environment happy-dom
import { fireEvent, screen, waitFor, within } from "@testing-library/react";
import { expect, test } from "vitest";

import { pageOnCore } from "../../../test/page-on-core.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { setOnAll, takeBack } from "./cell-saves.ts";

test("a cell that is pressed again while it is being saved opens with what was saved", async () => {
  // `await using` disposes of the page when the test's block ends, also when an expectation
  // throws, so each test starts from a page of its own.
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": "---\nname: Ann\nborn: 1150\n---\n" },
    route: "/data-table?type=character",
  });
  const table = await screen.findByTestId("data-table");
  // `fireEvent.click` sends a click and nothing before it, so the mousedown of a real press is
  // sent by hand. The cell is looked up on each press, since a save can render the row anew.
  const press = () => {
    const cell = table.querySelector('[data-row="ann"] [data-column="born"]')!;
    fireEvent.mouseDown(cell);
    fireEvent.click(cell);
  };
  // Looked up on each call as well: the editor's key contains the row's byte hash, so a save
  // followed by reopening mounts another input and an element kept from before would be stale.
  const input = () => within(screen.getByTestId("cell-editor")).getByLabelText<HTMLInputElement>(/^Born/);

  press();
  fireEvent.change(await waitFor(input), { target: { value: "1160" } });
  // The second press lands on the same cell with 1160 typed but not yet saved. Opening the panel
  // has to finish that save first, then take the row again.
  press();
  await expect.poll(() => tavro.read("characters/ann.md")).toContain("1160");
  await waitFor(() => expect(table.textContent).toContain("1160"));
  // 1150 here would mean that the editor was opened with the row as it stood when the cell was
  // pressed.
  await waitFor(() => expect(input().value).toContain("1160"));

  // Saving once more from the reopened editor shows that it works from the newest row and doesn't
  // just display it.
  fireEvent.change(input(), { target: { value: "1170" } });
  fireEvent.click(screen.getByTestId("cell-editor-save"));
  await expect.poll(() => tavro.read("characters/ann.md")).toContain("1170");
});

test("a double click on a cell leaves the keyboard in its editor", async () => {
  await using _tavro = await pageOnCore({
    files: { "characters/ann.md": "---\nname: Ann\nborn: 1150\n---\n" },
    route: "/data-table?type=character",
  });
  const table = await screen.findByTestId("data-table");
  const cell = table.querySelector('[data-row="ann"] [data-column="born"]')!;
  fireEvent.click(cell);
  const editor = await screen.findByTestId("cell-editor");
  fireEvent.mouseDown(cell);
  // Synthetic events don't move the focus, so the table takes it by hand, as it would on a real
  // mousedown. The last click must bring it back to the input inside the editor found after the
  // first click; as nothing was saved, that editor's key is unchanged and no new mount would do
  // it.
  table.focus();
  fireEvent.click(cell);
  await waitFor(() => expect(document.activeElement).toBe(within(editor).getByLabelText(/^Born/)));
});

test("a table that is scrolled stays there when a panel over it closes", async () => {
  await using _tavro = await pageOnCore({
    files: { "characters/ann.md": "---\nname: Ann\n---\n" },
    route: "/data-table?type=character",
  });
  const table = await screen.findByTestId("data-table");
  const scroller = table.parentElement!;
  fireEvent.click(table.querySelector('[data-row="ann"] [data-column="born"]')!);
  const editor = await screen.findByTestId("cell-editor");
  scroller.scrollTop = 300;
  fireEvent.keyDown(within(editor).getByLabelText(/^Born/), { key: "Escape" });
  // The focus returns in a later animation frame. Without this wait the scroll position would be
  // checked before the focus could have disturbed it.
  await waitFor(() => expect(document.activeElement).toBe(table));
  expect(scroller.scrollTop).toBe(300);
});

test("the keys take back a field that was set on several entries", async () => {
  await using tavro = await pageOnCore({
    files: { "characters/ann.md": "---\nname: Ann\n---\n", "characters/bo.md": "---\nname: Bo\n---\n" },
    route: "/data-table?type=character",
  });
  const table = await screen.findByTestId("data-table");
  fireEvent.keyDown(table, { key: "a", ctrlKey: true });
  const opener = await screen.findByTestId("data-table-bulk-set");
  // Focused by hand so that the button holds the keyboard when the panel opens, as after a real
  // click. That is the case in which the focus could wrongly go back to the button.
  opener.focus();
  fireEvent.click(opener);
  fireEvent.change(await screen.findByTestId("bulk-set-field"), { target: { value: "pronouns" } });
  fireEvent.change(await screen.findByLabelText(/^Pronouns/), { target: { value: "they" } });
  fireEvent.click(screen.getByTestId("bulk-set-apply"));
  await expect.poll(() => tavro.read("characters/bo.md")).toContain("they");
  await waitFor(() => expect(screen.queryByTestId("bulk-set-apply")).toBeNull());
  // Lets the frame pass in which closing the panel moves the focus, so that the key below goes to
  // its final place.
  await new Promise(requestAnimationFrame);

  // Sent to whatever has the focus rather than to the table directly: the undo works only if the
  // focus has come back to the table, not to the button in the selection dock.
  fireEvent.keyDown(document.activeElement!, { key: "z", ctrlKey: true });
  await expect.poll(() => tavro.read("characters/bo.md")).not.toContain("they");
});

test("a long text for several entries is given up only when the person says so", async () => {
  await using _tavro = await pageOnCore({
    files: {
      "_schemas/omen.yaml":
        "id: omen\nname: Omen\nfolder: omens\ncustom: true\nsort_order: 500\nfields:\n  - { id: reading, name: Reading, type: long_text, allow_markdown: false }\n  - { id: sign, name: Sign, type: text }\n",
      "omens/comet.md": "---\nname: Comet\n---\n",
    },
    route: "/data-table?type=omen",
  });
  fireEvent.keyDown(await screen.findByTestId("data-table"), { key: "a", ctrlKey: true });
  fireEvent.click(await screen.findByTestId("data-table-bulk-set"));
  await screen.findByTestId("bulk-set-field");
  const choose = (value: string) =>
    fireEvent.change(screen.getByTestId("bulk-set-field"), { target: { value } });
  choose("reading");
  // The element itself is kept, so the checks below can tell this textarea from a new one that
  // happens to hold the same text.
  const text = await screen.findByLabelText<HTMLTextAreaElement>(/^Reading/);
  fireEvent.change(text, { target: { value: "Ill for kings" } });
  // Four ways out of the form: another field, a press outside, Escape and Cancel. Each must ask
  // first, and after "Keep editing" the next one starts from the same untouched text.
  for (const leave of [
    () => choose("sign"),
    () => fireEvent.mouseDown(document.body),
    () => fireEvent.keyDown(text, { key: "Escape" }),
    () => fireEvent.click(screen.getByRole("button", { name: "Cancel" })),
  ]) {
    leave();
    fireEvent.click(await screen.findByRole("button", { name: "Keep editing" }));
    // A detached textarea makes this expression `false`, so one comparison covers both that it is
    // still in the page and that its text is unchanged.
    expect(text.isConnected && text.value).toBe("Ill for kings");
  }
  fireEvent.mouseDown(document.body);
  fireEvent.click(await screen.findByRole("button", { name: "Discard" }));
  await waitFor(() => expect(text.isConnected).toBe(false));
});

test("a field is set on entries that another program has changed meanwhile, and its changes stay", async () => {
  await using tavro = await pageOnCore({
    files: {
      "characters/ann.md": "---\nname: Ann\nborn: 1150\n---\n",
      "characters/bo.md": "---\nname: Bo\n---\n",
    },
    route: "/data-table?type=character",
  });
  // Read at each call, so every attempt starts from the entries the store holds at that moment.
  const rows = () => useWorldStore.getState().entries;
  const setBorn = (value: string) => setOnAll(rows(), { fieldId: "born", fieldLabel: "Born", value });
  const change = (text: string) => tavro.write("characters/bo.md", text);

  // Only the body differs and `born` is untouched, so setting the field doesn't conflict and must
  // keep the new text.
  await change("---\nname: Bo\n---\nWritten elsewhere.\n");
  expect(await setBorn("1160")).toHaveLength(2);
  // `[^]` matches line breaks too, which lets the pattern reach from the front matter into the
  // body.
  expect(await tavro.read("characters/bo.md")).toMatch(/1160[^]*Written elsewhere/);

  // Now the field itself has moved from 1160 to 1170 elsewhere, which does conflict with setting
  // it.
  await change("---\nname: Bo\nborn: 1170\n---\n");
  await expect(setBorn("1180")).rejects.toThrow("Born of “Bo” was changed elsewhere meanwhile.");
  // Ann had no conflict of her own, yet still has 1160 and not 1180: one conflicting entry keeps
  // the change from both.
  expect(await tavro.read("characters/ann.md")).toContain("1160");
  // Whoever still wants it has it on the next press.
  const again = await setBorn("1180");
  expect(await tavro.read("characters/bo.md")).toContain("1180");

  // Bo's 1180 has become 1190 since the change. Taking it back therefore returns Ann to 1160,
  // leaves Bo alone and counts him as the 1 in `left`.
  await change("---\nname: Bo\nborn: 1190\n---\n");
  expect(await takeBack(again)).toEqual({ left: 1 });
  expect(await tavro.read("characters/ann.md")).toContain("1160");
  expect(await tavro.read("characters/bo.md")).toContain("1190");
});
