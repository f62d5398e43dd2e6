// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { expect, onTestFinished, test } from "vitest";

import { blocksToMarkdown } from "../../../editing/rich-text/markdown-out.ts";
import { MarkdownSession } from "../../../editing/rich-text/markdown-session.ts";
import { useNotificationStore } from "../../../services/notifications.ts";
import { stripSpoilerBlocks } from "../../../store/rules/spoilers.ts";
import { editorDocumentToScript } from "../editor-document.ts";
import { plainBlock } from "./script-nodes.ts";
import { ScriptSession } from "./script-session.ts";

function open(text: string): Editor {
  const editor = new Editor(new ScriptSession(text).editorOptions);
  onTestFinished(() => editor.destroy());
  return editor;
}

/**
 * A chapter in Markdown, the other side of pasting between prose and a screenplay.
 */
function prose(text: string): Editor {
  const editor = new Editor(new MarkdownSession(text, {}).editorOptions);
  onTestFinished(() => editor.destroy());
  return editor;
}

const written = ({ state }: Editor) =>
  editorDocumentToScript({ type: "doc", content: state.doc.children.map(plainBlock) }, null);

/** Before the first letter of a block, or behind its last one. */
function placeOf({ state }: Editor, words: string, side: "before" | "behind"): number {
  // Stays 0 when no block has these words. When several have them, the last one counts.
  let place = 0;
  state.doc.descendants((node, at) => {
    if (node.textContent === words) place = at + 1 + (side === "behind" ? node.content.size : 0);
    // Going on into a text block would meet its text node, which has the same words, and give a
    // place one too far on.
    return !node.isTextblock;
  });
  return place;
}

/**
 * "PELL ^" speaks beside "ODO", so these two speeches form a single block at the top level, and
 * nothing may be pasted between them.
 */
const SCRIPT = "INT. A\n\nHe sits.\n\nMARA\nHello.\n\nCUT TO:\n\nEXT. B\n\nODO\nLeft.\n\nPELL ^\nRight.\n";

// The columns are where the cut starts and ends, where the paste goes, and a part of the text
// afterwards. "Before" and "behind" name the side of the block's words.
test.each([
  // Down to the start of the next element, as the arrow keys select, and to the end of the last one, as the mouse does.
  ["MARA", "before", "CUT TO:", "before", "INT. A", "before", "MARA\nHello.\n\nINT. A\n\nHe sits.\n\nCUT"],
  ["MARA", "before", "CUT TO:", "before", "He sits.", "behind", "He sits.\n\nMARA\nHello.\n\nCUT"],
  ["MARA", "before", "Hello.", "behind", "INT. A", "before", "MARA\nHello.\n\nINT. A\n\nHe sits.\n\nCUT"],
  ["MARA", "before", "Hello.", "behind", "EXT. B", "behind", "CUT TO:\n\nEXT. B\n\nMARA\nHello.\n\nODO"],
  ["MARA", "before", "Hello.", "behind", "Left.", "behind", "PELL ^\nRight.\n\nMARA\nHello.\n"],
  ["He sits.", "behind", "Hello.", "behind", "INT. A", "before", "MARA\nHello.\n\nINT. A\n\nHe sits.\n\nCUT"],
  ["CUT TO:", "before", "ODO", "before", "INT. A", "before", "CUT TO:\n\nEXT. B\n\nINT. A\n\nHe sits."],
  [
    "ODO",
    "before",
    "Right.",
    "behind",
    "INT. A",
    "behind",
    "INT. A\n\nODO\nLeft.\n\nPELL ^\nRight.\n\nHe sits.",
  ],
] as const)(
  "elements cut from %s (%s) to %s (%s) and pasted at %s (%s) go between the others, and none changes",
  (start, startSide, end, endSide, target, side, after) => {
    const editor = open(SCRIPT);
    const [from, to] = [placeOf(editor, start, startSide), placeOf(editor, end, endSide)];
    editor.commands.setTextSelection({ from, to });
    // Copied before the deletion, as a cut does. The HTML keeps ProseMirror's note of how the
    // slice was open, which tells whole elements from words.
    const { dom } = editor.view.serializeForClipboard(editor.state.selection.content());
    editor.commands.deleteSelection();
    // Looked up only now, because the deletion has moved everything below it.
    editor.commands.setTextSelection(placeOf(editor, target, side));
    // Without an event of its own, this paste carries no clipboard data. It therefore counts as
    // coming from the editor, and the slice's open ends decide whether its elements are whole.
    editor.view.pasteHTML(dom.innerHTML);
    expect(written(editor)).toContain(after);
  },
);

test("words of two lines that are cut and pasted back leave the text as it was", () => {
  const editor = open(SCRIPT);
  // From "sits." through the speaker's name to the "He" of "Hello.". Both ends lie within words,
  // so the slice stays open and the library joins it to the line again.
  editor.commands.setTextSelection({
    from: placeOf(editor, "He sits.", "before") + 3,
    to: placeOf(editor, "Hello.", "before") + 2,
  });
  const { dom } = editor.view.serializeForClipboard(editor.state.selection.content());
  editor.commands.deleteSelection();
  editor.view.pasteHTML(dom.innerHTML);
  expect(written(editor)).toBe(SCRIPT);
});

test.each([
  ["a word processor", '<p class="MsoNormal"><span>', "</span></p>"],
  ["a mail", "<div>", "</div>"],
])("a scene from %s keeps its headings, names and speeches", (_program, start, end) => {
  const editor = open("Rain.");
  editor.commands.setTextSelection(6);
  // "BANG!" is in capitals but ends in a sign that no name ends in. "(low)" keeps the speech
  // going, "Hello." is its dialogue, and "He goes." is action again, since only what directly
  // follows a name or a parenthetical is spoken.
  const lines = [
    "INT. ROOM - DAY",
    "He sits.",
    "BANG!",
    "MARA (V.O.)",
    "(low)",
    "Hello.",
    "He goes.",
    "> FADE OUT.",
  ];
  const html = lines.map((line) => `${start}${line}${end}`).join("\n");
  // The event has to carry the HTML: without `data-pm-slice` in it, the paste counts as coming
  // from elsewhere, and several blocks are taken as whole elements.
  const clipboardData = new DataTransfer();
  clipboardData.setData("text/html", html);
  editor.view.pasteHTML(html, new ClipboardEvent("paste", { clipboardData }));
  expect(written(editor)).toBe(
    "Rain.\n\nINT. ROOM - DAY\n\nHe sits.\n\nBANG!\n\nMARA (V.O.)\n(low)\nHello.\n\nHe goes.\n\n> FADE OUT.\n",
  );
});

test("two speeches side by side are still so as plain text", () => {
  const editor = open(SCRIPT);
  const to = placeOf(editor, "Right.", "behind");
  editor.commands.setTextSelection({ from: placeOf(editor, "ODO", "before"), to });
  const { text } = editor.view.serializeForClipboard(editor.state.selection.content());
  // The caret is all that marks the second speech as standing beside the first in plain text.
  expect(text).toBe("ODO\nLeft.\n\nPELL ^\nRight.\n");
});

test("lines that another program broke within a paragraph are not joined", () => {
  const editor = open("Rain.");
  editor.commands.setTextSelection(6);
  // The paragraph's `textContent` would run the two lines together as "FADE OUT.INT. ROOM", so a
  // paragraph with a `<br>` is not parsed for its type.
  editor.view.pasteHTML("<p>&gt; FADE OUT.<br>INT. ROOM</p><p>He sits.</p>");
  expect(written(editor)).toContain("FADE OUT.\nINT. ROOM\n\nHe sits.");
});

// In the first row only the first line has a marker, and the second depends on it. In the second
// row there is no marker at all, and only the style says that the words are hidden.
test.each([
  [
    "an editor of code, which copies each line by itself",
    "<div><div>&gt; [spoiler:hidden] Odo did it.</div><div>&gt; Mara knows.</div></div>",
  ],
  [
    "a word processor",
    `<p><span style="display:none;mso-hide:all">Odo did it.</span></p><p style="mso-hide:all">Mara knows.</p>`,
  ],
])("a passage stays hidden when it comes from %s", (_program, html) => {
  const [script, chapter] = [open(""), prose("")];
  for (const { view } of [script, chapter]) view.pasteHTML(html);
  for (const text of [written(script), blocksToMarkdown(chapter.state.doc.children)]) {
    // The words must have arrived before their absence from the public text means anything. A
    // paste that lost them would pass the second check.
    expect(text).toMatch(/Odo did it[^]*Mara/);
    expect(stripSpoilerBlocks(text, "public").trim()).toBe("");
  }
});

test("a passage that is hidden in prose stays hidden in a screenplay, and the other way round", () => {
  // Position 6 is behind "Rain.", in prose as in a screenplay.
  const pasteInto = (editor: Editor, { view, state }: Editor) => {
    const { dom } = view.serializeForClipboard(state.selection.content());
    editor.commands.setTextSelection(6);
    editor.view.pasteHTML(dom.innerHTML);
    return editor;
  };
  const chapter = prose("Wind.\n\n> [spoiler:hidden] Odo did it.\n>\n> - Mara knows.\n");
  // One word less than the whole passage, and all there is.
  for (const from of [9, 1]) {
    // "Wind." and its ends take up 0 to 7, then the quote and its paragraph open, so 9 is the
    // first place in the passage and 1 is in front of everything.
    chapter.commands.setTextSelection({ from, to: chapter.state.doc.content.size - 5 });
    const script = written(pasteInto(open("Rain."), chapter));
    expect(script).toMatch(/Odo did it[^]*Mara/);
    expect(stripSpoilerBlocks(script, "public")).not.toMatch(/Odo|Mara/);
  }
  // The marker stands on the second line of the quote, so "Wind." stays public, and nothing may
  // follow it.
  const quote = prose("> Wind.\n> [spoiler:hidden] Odo did it.\n>\n> Mara knows.\n");
  quote.commands.selectAll();
  expect(stripSpoilerBlocks(written(pasteInto(open("Rain."), quote)), "public")).toMatch(/Wind\.\s*$/);

  const script = open("SAM\nHo.\n> [spoiler:hidden] Odo did it.\n(low)\nMara knows.\n\nWind.");
  // All there is, and from the hidden line on.
  for (const [from, above] of [
    [1, "Ho."],
    [10, "Rain."],
  ] as const) {
    // "SAM" takes up 0 to 5, "Ho." runs from 6 to 9, and the break behind it ends at 10, where the
    // hidden line begins.
    script.commands.setTextSelection({ from, to: script.state.doc.content.size });
    const text = blocksToMarkdown(pasteInto(prose("Rain."), script).state.doc.children);
    // The last two public words show both sides of the passage: nothing hidden stands between
    // them, and "Wind.", an element of its own below the speech, has not been hidden along with
    // it.
    expect(stripSpoilerBlocks(text, "public").split(/\s+/).slice(-2)).toEqual([above, "Wind."]);
  }
});

// The first sentence is no name because of its full stop, the second because it has four words and
// ends in a small letter. "Odo" may be one and is written in capitals. With no speech below it, a
// name needs the "@" to be read as one again.
test.each([
  ["She sat down.", "Hello.\n\nShe sat down.\n"],
  ["She looks at him", "Hello.\n\nShe looks at him\n"],
  ["INT. HALL - DAY", "Hello.\n\nINT. HALL - DAY\n"],
  ["MARA", "Hello.\n\n@MARA\n"],
  ["Odo", "Hello.\n\n@ODO\n"],
])("“%s”, pasted below a speech, becomes a speaker only when it can be a name", (line, expected) => {
  // Plain text and HTML reach the editor by different ways, and both have to end in the same
  // element.
  for (const type of ["text/plain", "text/html"]) {
    const editor = open("SAM\nHello.");
    editor.commands.focus("end");
    // Enter behind a speech opens an empty line for the next speaker, the one place where
    // `pasteInEmptyCue` acts.
    editor.view.someProp("handleKeyDown", (press) =>
      press(editor.view, new KeyboardEvent("keydown", { key: "Enter" })),
    );
    const clipboardData = new DataTransfer();
    clipboardData.setData(type, type === "text/html" ? `<p>${line}</p>` : line);
    // A paste event on the editor's element lets the view read the clipboard by itself, so the
    // plain text is parsed as in a real paste.
    editor.view.dom.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
    expect(written(editor)).toContain(expected);
  }
});

test("a picture that is pasted into a screenplay does not vanish without a word", () => {
  const clipboardData = new DataTransfer();
  // The clipboard holds a file and neither text nor HTML, so the notification is what the test can
  // look for.
  clipboardData.items.add(new File(["map"], "image.png", { type: "image/png" }));
  open("Rain.").view.dom.dispatchEvent(new ClipboardEvent("paste", { clipboardData }));
  expect(useNotificationStore.getState().current?.message).toContain("1 picture did not come");
});
