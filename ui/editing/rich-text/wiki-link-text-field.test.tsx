// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import type { Editor } from "@tiptap/core";
import { useState } from "react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import { useNotificationStore } from "../../services/notifications.ts";
import { resetWorldStores } from "../../store/world-reset.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { installFakeBridge, type FakeBridge } from "../../store/testing/fake-bridge.ts";
import { DictationProvider } from "../../widgets/field-frame.ts";
import { linkSelection } from "./wiki-link-suggestion.ts";
import { WikiLinkTextField } from "./wiki-link-text-field.tsx";

let core: FakeBridge;
// Links look up their names in the store, so loading is awaited before a test opens a text. The
// one entry has the id `anna` and the name `Anna`, which lets a test tell a stored link from its
// shown words.
beforeEach(async () => {
  core = installFakeBridge({ entries: [{ type: "character", fields: { id: "anna", name: "Anna" } }] });
  await useWorldStore.getState().loadInto(core.settings.doverodizPath!);
});
afterEach(async () => {
  // Unmounting comes first: an open editor may still hand over pending text and reads the world's
  // entries, so it has to go before the world is closed.
  cleanup();
  await useWorldStore.getState().closeWorld();
  resetWorldStores();
});

/**
 * Shared by all tests here, and filled only by what the field passes to `onChange`. Whoever
 * renders a `Form` has to empty it first.
 */
const reported: string[] = [];
/**
 * Holds the text as a real form would: each report comes back as the new `value`. The Dictate
 * button changes `value` without touching `reported`, so it stands for a change from elsewhere,
 * and any report that follows it comes from the field.
 */
function Form({ text }: { text: string }) {
  const [value, setValue] = useState(text);
  const onChange = (next: string) => {
    reported.push(next);
    setValue(next);
  };
  return (
    <>
      <WikiLinkTextField label="Body" value={value} onChange={onChange} />
      <button onClick={() => setValue(`${value}\nspoken`)}>Dictate</button>
    </>
  );
}

function open(text: string): Editor {
  reported.length = 0;
  render(<Form text={text} />);
  return (screen.getByRole("textbox", { name: "Body" }) as HTMLElement & { editor: Editor }).editor;
}

/**
 * Holds what rewriting the Markdown could easily alter: three line breaks in a row, a narrow table
 * rule, two spaces at a line's end and a final line break.
 */
const text = "* one\n* two\n\n\n| a |\n|---|\n\nlast  \n";

test("opening a text reports nothing, and an edit only itself", () => {
  const editor = open(text);
  // One less than the document's size is inside the last paragraph, behind its words.
  act(() => void editor.commands.setTextSelection(editor.state.doc.content.size - 1));
  expect(reported).toEqual([]);
  act(() => void editor.commands.insertContent("ing"));
  expect(reported).toEqual([text.replace("last  ", "last  ing")]);
});

test("a text that comes from elsewhere takes its place, and can be edited on", () => {
  const editor = open(text);
  act(() => void editor.commands.setTextSelection(4));
  fireEvent.click(screen.getByText("Dictate"));
  expect(editor.state.selection.from).toBe(4);
  expect(reported).toEqual([]);
  act(() => void editor.commands.insertContentAt(editor.state.doc.content.size - 1, " word"));
  // `text` already ends in a line break, so the added `\nspoken` leaves an empty line between and
  // becomes a paragraph of its own. That is the last block, where ` word` goes.
  expect(reported).toEqual([`${text}\nspoken word`]);
});

test("what is copied names entries as they are read, and a pasted picture comes into the world", async () => {
  const editor = open("Of [[anna]]");
  const { dom } = editor.view.serializeForClipboard(editor.state.doc.slice(0));
  expect(dom.textContent).toBe("Of Anna");

  const brought: unknown[] = [];
  // The refusal keeps the test to the request itself and to the notification, which quotes this
  // error.
  core.answer("assetsImportIntent", () => async (request) => {
    brought.push(request);
    return { ok: false, status: "write-failed", error: "The disk is full" };
  });
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File(["map"], "image.png", { type: "image/png" }));
  fireEvent.paste(editor.view.dom, { clipboardData });
  await vi.waitFor(() => expect(brought).toHaveLength(1));
  expect(brought[0]).toMatchObject({
    sourcePath: "Pasted picture.png",
    isNameOurs: true,
    bytes: new TextEncoder().encode("map"),
  });
  expect(useNotificationStore.getState().current?.message).toBe(
    "“Pasted picture.png” was not added: The disk is full.",
  );
});

const anna = '<span data-wiki-link="true" data-slug="anna">Anna</span>';
// Positions count from 1 inside the paragraph: 5 is behind `See `, and 13 is behind all twelve
// characters. The link therefore lands between words, while the passage becomes a block below.
test.each([
  ["a link", 5, anna, "See [[anna]], for more"],
  [
    "a hidden passage",
    13,
    `<blockquote><p>[spoiler:hidden] ${anna}</p></blockquote>`,
    "See for more\n\n> [spoiler:hidden] [[anna]],",
  ],
])("behind %s that was dropped into a text, one writes on", (_what, pos, html, expected) => {
  const editor = open("See for more");
  // The test DOM has no layout to work out a drop position from, so the position is given.
  vi.spyOn(editor.view, "posAtCoords").mockReturnValue({ pos, inside: 0, affinity: 1 });
  const dataTransfer = new DataTransfer();
  dataTransfer.setData("text/html", html);
  fireEvent.drop(editor.view.dom, { dataTransfer });
  // `insertText` without a position replaces the selection. Were the dropped link or passage still
  // selected, the comma would wipe it out instead of following it.
  act(() => editor.view.dispatch(editor.state.tr.insertText(", ")));
  expect(reported.at(-1)?.trim()).toBe(expected);
});

test("a screen reader is told which entry a link being typed would lead to", () => {
  const editor = open("");
  // Focus stays in the text while one chooses, so the offered entry is known only through the id
  // in `aria-activedescendant`. The result is undefined once no such element exists.
  const spoken = () =>
    document.getElementById(editor.view.dom.getAttribute("aria-activedescendant") ?? "")?.textContent;
  act(() => void editor.chain().focus().insertContent("[[an").run());
  expect(spoken()).toContain("Anna");
  act(() => void editor.commands.insertContent(" Marl"));
  expect(spoken()).toContain("Make a new entry “an Marl”");
  fireEvent.keyDown(editor.view.dom, { key: "Escape" });
  expect(spoken()).toBeUndefined();
});

test("a name without an entry can get one while it is being linked", async () => {
  const editor = open("");
  act(() => void editor.chain().focus().insertContent("[[Old Marl").run());
  screen.getByText("Make a new entry “Old Marl”");
  fireEvent.keyDown(editor.view.dom, { key: "Tab" });
  // The link is in the text before the entry exists, and carries the typed name as its display
  // text until then.
  expect(reported.at(-1)).toBe("[[old-marl|Old Marl]]");
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Make the entry" })));
  expect(core.file("character", "old-marl")?.frontmatter).toMatchObject({
    name: "Old Marl",
    needs_followup: true,
  });
  expect(screen.queryByTestId("stub-create-dialog")).toBeNull();
  // From now on the link shows the entry's name.
  expect(reported.at(-1)).toBe("[[old-marl]]");
});

test("words that were to become a link and did not are as they were", () => {
  const text = "The **old *harbour*** of [[anna]] town";
  const editor = open(text);
  const { dom } = editor.view;
  // Position 5 is before `old`, and 21 is behind the link: fifteen characters of plain text and
  // one for the link, which counts as a single piece. The second `linkSelection` finds a link
  // already begun and only sets the focus, so there is just one pair of brackets.
  const beginLink = () => {
    act(() => void editor.commands.setTextSelection({ from: 5, to: 21 }));
    act(() => linkSelection(editor));
    act(() => linkSelection(editor));
    expect(editor.getText()).toContain("[[");
  };
  beginLink();
  act(() => void editor.commands.insertContent("s"));
  // Whoever saves while the entries are on offer saves no brackets.
  expect(reported).toEqual([text.replace("[[anna]]", "[[anna]]s")]);
  // Each way out takes its own path: Escape puts the selected slice back, which also drops the
  // typed `s`; a caret outside the words has the brackets deleted by an appended transaction; blur
  // deletes them itself.
  for (const leave of [
    () => fireEvent.keyDown(dom, { key: "Escape" }),
    () => act(() => void editor.commands.setTextSelection(2)),
    () => fireEvent.blur(dom),
  ]) {
    leave();
    expect(reported.at(-1)).toBe(text);
    beginLink();
  }
});

const table = "<table><tr><th>Day</th><th>Tide</th></tr><tr><td>First</td><td>Low | slack</td></tr></table>";
/**
 * The pipe inside the cell is escaped, or it would start a third cell.
 */
const tableText = "| Day | Tide |\n| --- | --- |\n| First | Low \\| slack |";
test.each([
  ["", `<p>Tides</p>${table}`, `Tides\n\n${tableText}`],
  ["Tides: ", table, `Tides: \n\n${tableText}`],
  ["Run:", "<pre>one\ntwo</pre>", "Run:\n\n```\none\ntwo\n```"],
])("after %j, what is pasted keeps its lines", (text, html, expected) => {
  const editor = open(text);
  act(() => void editor.commands.focus("end"));
  act(() => void editor.view.pasteHTML(html));
  expect(reported.at(-1)).toBe(expected);
});

test.each([
  ["text/html", `${table}<!--EndFragment-->`],
  ["text/html", `<div>${table}</div>\n`],
  ["text/html", `<pre data-markdown="block" data-pm-slice="1 1 []">${tableText}</pre>`],
  ["text/plain", tableText],
])("below a table that was pasted last, the text goes on: %s %s", (type, pasted) => {
  const editor = open("Tides\n\nRest");
  // The end of `Tides`, so the table lands between two paragraphs. The words typed next must go
  // neither into its last cell nor into `Rest`.
  act(() => void editor.commands.setTextSelection("Tides".length + 1));
  const clipboardData = new DataTransfer();
  clipboardData.setData(type, pasted);
  fireEvent.paste(editor.view.dom, { clipboardData });
  act(() => editor.view.dispatch(editor.state.tr.insertText("And so on")));
  expect(reported.at(-1)).toBe(`Tides\n\n${tableText}\n\nAnd so on\n\nRest`);
});

test("letters typed into a long text reach the form in a moment, and at once before a command or when it is left", () => {
  const long = "A long line.\n\n".repeat(2000);
  const editor = open(`${long}End`);
  // Only now, so that the long text opens on real timers.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const press = (key: string) => {
    fireEvent.keyDown(editor.view.dom, { key });
    act(() => editor.view.dispatch(editor.state.tr.insertText(key, editor.state.doc.content.size - 1)));
  };
  const heard = () => reported.at(-1)?.slice(long.length);
  press("a");
  press("b");
  // The first letter is reported at once, the second waits. That is why letters are pressed in
  // pairs below: one is still pending when the next event comes.
  expect(heard()).toBe("Enda");
  act(() => void vi.advanceTimersByTime(250));
  expect(heard()).toBe("Endab");
  press("c");
  fireEvent.keyDown(editor.view.dom, { key: "s", ctrlKey: true });
  expect(heard()).toBe("Endabc");
  press("d");
  press("e");
  fireEvent.blur(editor.view.dom);
  expect(heard()).toBe("Endabcde");
  press("!");
  press("?");
  fireEvent.mouseDown(screen.getByText("Dictate"));
  expect(heard()).toBe("Endabcde!?");

  press("f");
  press(" ");
  press("g");
  // A click without a `mouseDown` before it, so the new value arrives while letters are still
  // pending. Both must survive, and the report with `spoken` in it can only come from the field.
  fireEvent.click(screen.getByText("Dictate"));
  expect(heard()).toBe("Endabcde!?f g\nspoken");

  press("h");
  press("i");
  // Unmounting flushes the session, so the last letters are not lost with the editor.
  cleanup();
  expect(heard()).toBe("Endabcde!?f g\nspokenhi");
});

test("spoken words go to the caret, or to the end of a text that nobody has put one into", () => {
  reported.length = 0;
  render(
    <DictationProvider value={({ onChange }) => <button onClick={() => onChange("very")}>Speak</button>}>
      <Form text={"It is old. She is\n"} />
    </DictationProvider>,
  );
  const { editor } = screen.getByRole("textbox", { name: "Body" }) as HTMLElement & { editor: Editor };
  const speak = () => fireEvent.click(screen.getByText("Speak"));
  speak();
  // A space is put before the word, and the final line break stays last.
  expect(reported.at(-1)).toBe("It is old. She is very\n");
  // Position 7, right before `old`: here the space has to go behind the spoken word.
  act(() => void editor.commands.setTextSelection("It is ".length + 1));
  speak();
  expect(reported.at(-1)).toBe("It is very old. She is very\n");
});
