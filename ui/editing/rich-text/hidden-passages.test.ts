// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/dom";
import { Editor, getSchema } from "@tiptap/core";
import { EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import { expect, test } from "vitest";

import { withoutComments } from "../../../common/markdown-comments.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { documentNodes } from "./document-nodes.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { hiddenPassages, hidePassage, showPassage } from "./hidden-passages.ts";
import { linesOf } from "./kept-passages.ts";
import { openText } from "./kept-source.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

/**
 * Serves the tests that need no running editor: `run` and the random texts at the end parse with
 * it.
 */
const schema = getSchema(documentNodes);

/** Runs a command on a text whose selection stands between `‹` and `›`; null when it refuses. */
function run(command: (state: EditorState, tr: Transaction) => boolean, marked: string): string | null {
  // The signs go through the whole conversion as ordinary letters, so they mark places in the
  // finished document and not in the Markdown. Each must stand in the text exactly once.
  let doc = parseEditorHtml(schema, markdownToEditorHtml(marked));
  const places: number[] = [];
  // The opening sign is deleted before the closing one is looked for, so the second place needs no
  // correction. In "He is‹ the spy ›of them" the text begins at position 1: the first sign stands
  // at 6, and the second, once the first is gone, at 15.
  for (const sign of ["‹", "›"]) {
    doc.descendants((node, position) => {
      // A node without text gives undefined, which becomes -1 and is passed over like a text
      // without the sign.
      const at = node.text?.indexOf(sign) ?? -1;
      if (at >= 0) places.push(position + at);
    });
    // The state is made just to get a transaction that can delete the sign; only the resulting
    // document is kept.
    const state = EditorState.create({ doc });
    doc = state.tr.delete(places.at(-1)!, places.at(-1)! + 1).doc;
  }
  // With "‹›" both places are equal, and the selection is a caret.
  const state = EditorState.create({ doc, selection: TextSelection.create(doc, places[0]!, places[1]) });
  const { tr } = state;
  // The command writes its steps into `tr`, so the result is read from there and nothing is
  // dispatched.
  return command(state, tr) ? blocksToMarkdown(tr.doc.children) : null;
}

// Each row is used in both directions: the marked text is hidden and compared with the third
// column, and that column is then shown again.
test.each([
  ["words in the middle", "He is‹ the spy ›of them", "He is\n\n> [spoiler:hidden] the spy\n\nof them"],
  ["words at the start", "‹He› is", "> [spoiler:hidden] He\n\nis"],
  ["words at the end", "He ‹is [[a]]›", "He\n\n> [spoiler:hidden] is [[a]]"],
  ["the block of the caret", "One\n\nT‹›wo\n\nThree", "One\n\n> [spoiler:hidden] Two\n\nThree"],
  ["all blocks that are touched", "O‹ne\n\nTw›o", "> [spoiler:hidden] One\n>\n> Two"],
  ["a list", "- a‹›", "> [spoiler:hidden]\n>\n> - a"],
])("hides %s, and shows it again", (_what, marked, hidden) => {
  expect(run(hidePassage, marked)).toBe(hidden);
  // Puts a caret right behind the marker; `$&` stands for the marker as it was found. The space is
  // optional because a hidden list has its marker alone on the line.
  const selected = hidden.replace(/\[spoiler:hidden\] ?/, "$&‹›");
  const shown = run(showPassage, selected)!;
  expect(shown).not.toContain("spoiler");
  // Hiding words in the middle splits their paragraph into blocks, and showing them need not join
  // these again. So every run of white space counts as one space, and only the words and their
  // order are compared.
  expect(shown.replace(/\s+/g, " ")).toBe(marked.replace(/[‹›]/g, "").replace(/\s+/g, " "));
});

test("a passage that begins with a heading is shown without its quote", () => {
  // The caret stands in the paragraph below the marker, so the command has to find the passage
  // from any of its lines. The sign of the heading stays while the quote around it goes.
  expect(run(showPassage, "> ## [spoiler:hidden] One\n>\n> T‹›wo")).toBe("## One\n\nTwo");
});

// The caret is in the part for one audience, yet the spoiler marker above it is the one that goes.
// The quote stays, since it also holds a line that was open from the start.
test("what is for one audience stays so when the passage around it is shown", () => {
  const text = "> One\n>\n> [spoiler:hidden] Two\n>\n> [audience:dm] Th‹›ree";
  expect(run(showPassage, text)).toBe("> One\n>\n> Two\n>\n> [audience:dm] Three");
});

// Null means that the command returned false.
test("hides nothing twice, and no mere spaces", () => {
  expect(run(hidePassage, "> [spoiler:hidden] a‹ ›b")).toBeNull();
  expect(run(hidePassage, "a‹ ›b")).toBeNull();
  // A quote alone hides nothing: without a marker there is no passage to show.
  expect(run(showPassage, "> a‹›")).toBeNull();
  // No reader is kept from this one.
  expect(run(showPassage, "> [Spoiler:hidden] a‹›")).toBeNull();
});

/**
 * Fires the keys one after the other at the editor's element. Such an event changes no text by
 * itself, so what happens is the work of the editor's own key handlers. Letters therefore go
 * through `type` instead.
 */
const press =
  (...keys: string[]) =>
  (editor: Editor) =>
    keys.forEach((key) => fireEvent.keyDown(editor.view.dom, { key }));
/**
 * Goes through the editor's handling of pasted HTML and lands at the current selection, replacing
 * what is selected.
 */
const paste = (editor: Editor) => editor.view.pasteHTML("<blockquote><p>[spoiler:hidden] P</p></blockquote>");
/**
 * The passage stands between two open paragraphs, so the pasted piece mixes hidden words with
 * words that have no marker.
 */
const pasteNotes = ({ view }: Editor) =>
  view.pasteHTML("<p>N</p><blockquote><p>[spoiler:hidden] P</p></blockquote><p>M</p>");

/**
 * ProseMirror reads the two zeros as a slice that is open on neither side. The paragraph therefore
 * arrives as a block of its own and is not merged into the words at the caret.
 */
const COPIED_WHOLE = '<p data-pm-slice="0 0 []">N</p>';
/**
 * Plays a drop from outside the editor, at the start of the selection.
 */
const dropWhole = ({ view, state }: Editor) => {
  // There is no layout here to turn the mouse's coordinates into a position, so the view is given
  // a fixed answer.
  Object.assign(view, { posAtCoords: () => ({ pos: state.selection.from, inside: -1 }) });
  // Offers HTML alone; any other type that the editor asks for is empty.
  const dataTransfer = { getData: (type: string) => (type === "text/html" ? COPIED_WHOLE : "") };
  view.dom.dispatchEvent(Object.assign(new Event("drop"), { dataTransfer }));
};

/** Takes the selection from the caret to the end of these words. */
const select =
  (words: string, ...then: ((editor: Editor) => unknown)[]) =>
  (editor: Editor) => {
    // Stays 0 when no single text node holds the words, so they must not run across a change of
    // marks. If several nodes hold them, the last one wins.
    let to = 0;
    editor.state.doc.descendants((node, position) => {
      const at = node.text?.indexOf(words) ?? -1;
      if (at >= 0) to = position + at + words.length;
    });
    // The start is the caret that the sign left behind. With "[spoi‹ler:hidden]" and the word
    // "hid" the selection is "ler:hid", and erasing it leaves "[spoiden]".
    editor.commands.setTextSelection({ from: editor.state.selection.from, to });
    // Without further steps the selection stays, and the "X" that the test types at the end
    // replaces it.
    then.forEach((act) => act(editor));
  };
/**
 * Leaves a caret, so the "X" comes as a second change after the deletion. Writing over a selection
 * does both in one, and the rows try both ways.
 */
const erase = (editor: Editor) => editor.commands.deleteSelection();
/**
 * Inserts all the letters in one transaction, past the handlers for typed text. So "## " stays
 * plain letters here and does not set off the rule that makes a heading.
 */
const type =
  (letters: string) =>
  ({ view }: Editor) =>
    view.dispatch(view.state.tr.insertText(letters));

/**
 * Copies the current selection and pastes it at another place, as a person would with the
 * clipboard.
 */
const pasteAt = (place: number, { commands, view }: Editor) => {
  // Has to come before the caret moves, since moving it gives up the selection. The HTML also
  // carries ProseMirror's note on how far the slice is open, which the paste reads again.
  const { dom } = view.serializeForClipboard(view.state.selection.content());
  commands.setTextSelection(place);
  view.pasteHTML(dom.innerHTML);
};
/**
 * Copies from the caret to two positions before the end of the document. If the last block is a
 * quote, that is the end of its last paragraph's words. If it is an open paragraph "bc", that is
 * between the letters, so only "b" is copied. Place 2 is behind a first paragraph "a", and 22 is
 * behind "[spoiler:hidden] One" at the start of a quote: 2 for the two openings and 20 letters.
 */
const copyTo = (place: number) => (editor: Editor) => {
  const { commands, state } = editor;
  commands.setTextSelection({ from: state.selection.from, to: state.doc.content.size - 2 });
  pasteAt(place, editor);
};

// Each row gives a name, a text with the caret at "‹", a change, and the Markdown expected after
// an "X" is typed. The "X" shows where the caret ended up, and also that typing right after the
// change keeps hidden words hidden. Most expected texts therefore hold both a marker and an "X"
// whose place matters as much as the words.
test.each<[string, string, (editor: Editor) => unknown, string]>([
  [
    "Enter twice in the middle",
    "> [spoiler:hidden] One‹\n>\n> Two",
    press("Enter", "Enter"),
    "> [spoiler:hidden] One\n\nX\n\n> [spoiler:hidden] Two",
  ],
  [
    "Enter twice in what is for one audience",
    "> [audience:dm] One‹\n>\n> Two",
    press("Enter", "Enter"),
    "> [audience:dm] One\n\nX\n\n> [audience:dm] Two",
  ],
  [
    "Enter twice in a spoiler within what is for one audience",
    "> [audience:dm] One\n>\n> [spoiler:teased] Two‹\n>\n> Three",
    press("Enter", "Enter"),
    "> [audience:dm] One\n>\n> [spoiler:teased] Two\n\nX\n\n> [spoiler:hidden] Three",
  ],
  [
    "Enter twice at the end",
    "> [spoiler:hidden] One‹",
    press("Enter", "Enter"),
    "> [spoiler:hidden] One\n\nX",
  ],
  [
    "its hiding, while somebody writes there",
    "One‹ two",
    (editor) => editor.commands.hidePassage(),
    "> [spoiler:hidden] OneX two",
  ],
  ["words before the marker", "> ‹[spoiler:teased] One", () => {}, "> [spoiler:teased] XOne"],
  [
    "the letters of a heading's sign in front of it",
    "> ‹[spoiler:hidden] One",
    type("## "),
    "> [spoiler:hidden] ## XOne",
  ],
  ["a backslash in front of it", "> ‹[spoiler:hidden] One", type("\\"), "> [spoiler:hidden] \\XOne"],
  [
    "one in front of the sign that another program wrote",
    "‹\\> [spoiler:hidden] One",
    type("\\"),
    "> [spoiler:hidden] \\XOne",
  ],
  ["a backslash in its marker", "> [spoiler:hidden‹] One", type("\\"), "> [spoiler:hidden] \\XOne"],
  [
    "bold",
    "> [spoiler:hidden] One‹",
    (editor) => editor.chain().selectAll().toggleBold().setTextSelection(2).run(),
    "> [spoiler:hidden] X**One**",
  ],
  [
    "a list",
    "> [spoiler:hidden] One‹",
    (editor) => editor.commands.toggleBulletList(),
    "> [spoiler:hidden]\n>\n> - OneX",
  ],
  [
    "one list of two passages and what stands between them",
    "> [spoiler:teased] One‹\n\nTwo\n\n> [spoiler:hidden] Three",
    (editor) => editor.chain().selectAll().toggleBulletList().run() && editor.commands.focus("end"),
    "- > [spoiler:teased] One\n- Two\n- > [spoiler:hidden] ThreeX",
  ],
  [
    "an undone Delete at its end, which leaves the words below as they were",
    "> [spoiler:hidden] One‹\n\nTwo",
    (editor) => (press("Delete")(editor), editor.commands.undo()),
    "> [spoiler:hidden] OneX\n\nTwo",
  ],
  [
    "no quote",
    "> [spoiler:hidden] One‹\n>\n> Two",
    (editor) => editor.commands.toggleBlockquote(),
    "> [spoiler:hidden] OneX\n\n> [spoiler:hidden] Two",
  ],
  [
    "Backspace at the marker",
    "a\n\n> [spoiler:hidden] ‹One",
    press("Backspace"),
    "a\n\n> [spoiler:hidden] XOne",
  ],
  ["Backspace, until no words are left", "a\n\n> [spoiler:hidden] ‹", press("Backspace"), "a\n\nX"],
  [
    "Delete above it",
    "a‹\n\n> [spoiler:hidden] One\n>\n> Two",
    press("Delete"),
    "aX\n\n> [spoiler:hidden] One\n>\n> Two",
  ],
  ["Delete at the marker", "> ‹[spoiler:hidden] One", press("Delete"), "> [spoiler:hidden] XOne"],
  [
    "Backspace between two",
    "> [spoiler:hidden] One\n\n> [spoiler:hidden] ‹Two",
    press("Backspace"),
    "> [spoiler:hidden] OneXTwo",
  ],
  [
    "Backspace between two of its paragraphs",
    "> [spoiler:hidden] One\n>\n> ‹Two\n>\n> Three",
    press("Backspace"),
    "> [spoiler:hidden] OneXTwo\n>\n> Three",
  ],
  [
    "Backspace behind a sign that made a heading",
    "> [spoiler:hidden] One\n>\n> ‹Two",
    (editor) => {
      const { view, state, commands } = editor;
      // Taken before the sign is inserted, so the caret is at `at + 1` afterwards.
      const at = state.selection.from;
      commands.insertContent("#");
      // The space is offered to the handlers of typed text and not inserted directly, because only
      // they turn "# " into a heading. They look at the text in front of the caret, so the "#" has
      // to be there already.
      view.someProp("handleTextInput", (handle) => handle(view, at + 1, at + 1, " ", () => view.state.tr));
      // Takes the heading back but keeps the typed letters, which is why the expected text has an
      // escaped "#".
      press("Backspace")(editor);
    },
    "> [spoiler:hidden] One\n>\n> \\# XTwo",
  ],
  ["a new line in front of it", "> ‹[spoiler:hidden] One", press("Enter"), "> [spoiler:hidden] XOne"],
  [
    "being shown to readers",
    "> [spoiler:hidden] One ‹two\n\n> [spoiler:hidden] Three",
    (editor) => editor.commands.showPassage(),
    "One Xtwo\n\n> [spoiler:hidden] Three",
  ],
  [
    "Backspace between two levels",
    "> [spoiler:teased] One\n\n> [spoiler:hidden] ‹Two",
    press("Backspace"),
    "> [spoiler:teased] One\n\n> [spoiler:hidden] XTwo",
  ],
  [
    "copying all of its words",
    "a\n\n> [spoiler:hidden] ‹One",
    copyTo(2),
    "a\n\n> [spoiler:hidden] OneX\n\n> [spoiler:hidden] One",
  ],
  [
    "copying one of its lines",
    "a\n\n> [spoiler:hidden] One\n>\n> ‹Two",
    copyTo(2),
    "a\n\n> [spoiler:hidden] TwoX\n\n> [spoiler:hidden] One\n>\n> Two",
  ],
  [
    "copying one of its lines with what stands below it",
    "a\n\n> [spoiler:hidden] One\n>\n> ‹Two\n\nbc",
    copyTo(2),
    "a\n\n> [spoiler:hidden] Two\n\nbX\n\n> [spoiler:hidden] One\n>\n> Two\n\nbc",
  ],
  [
    "copying one of its lines out of an item",
    "a\n\n- b\n\n  > [spoiler:hidden] One\n  >\n  > ‹Two\n\nbc",
    copyTo(2),
    "a\n\n> [spoiler:hidden] Two\n\nbX\n\n- b\n\n  > [spoiler:hidden] One\n  >\n  > Two\n\nbc",
  ],
  [
    "copying a table of it",
    "a\n\n> [spoiler:hidden] One‹\n>\n> | b |\n> | --- |",
    (editor) => {
      // One position past the end of "One" its paragraph closes and the table begins. In numbers:
      // the caret is at 25 and the table at 26.
      editor.commands.setNodeSelection(editor.state.selection.to + 1);
      pasteAt(2, editor);
    },
    "a\n\n> [spoiler:hidden]\n>\n> | b |\n> | --- |X\n\n> [spoiler:hidden] One\n>\n> | b |\n> | --- |",
  ],
  [
    "copying lines from one place in it to another",
    "> [spoiler:hidden] One\n>\n> ‹Two\n>\n> Three",
    copyTo(22),
    "> [spoiler:hidden] OneTwo\n>\n> ThreeX\n>\n> Two\n>\n> Three",
  ],
  [
    "its first sentence written anew",
    "> ‹[spoiler:hidden] One.\n>\n> Two.",
    select("One."),
    "> [spoiler:hidden] X\n>\n> Two.",
  ],
  [
    "its first sentence taken out, and then another one",
    "> ‹[spoiler:teased] One.\n>\n> Two.",
    select("One.", erase),
    "> [spoiler:teased] X\n>\n> Two.",
  ],
  ["all its words written anew", "> ‹[spoiler:hidden] One.", select("One.", erase), "> [spoiler:hidden] X"],
  [
    "half of its marker taken out",
    "> [spoi‹ler:hidden] One.",
    select("hid", erase),
    "> [spoiler:hidden] XOne.",
  ],
  [
    "the end of its marker taken out in front of words with a bracket",
    "> [audience:d‹m] One two] three",
    select("One", erase),
    "> [audience:dm] X two] three",
  ],
  [
    "being joined with what is for somebody else",
    "> [audience:player:a] One‹ two\n\n> [audience:player:b] Three four",
    select("Three", erase),
    "> [spoiler:hidden] OneX four",
  ],
  [
    "its first words being joined with open ones, where a part of it is for one audience",
    "One‹ two\n\n> [spoiler:teased] Three four\n>\n> [audience:dm] Five",
    select("Three", erase),
    "> [spoiler:teased] OneX four\n\n> [spoiler:hidden] Five",
  ],
  [
    "another level, letter by letter",
    "> [spoiler:‹hidden] One",
    select("hidden", ({ view }) =>
      Array.from("teased", (letter) => view.dispatch(view.state.tr.insertText(letter))),
    ),
    "> [spoiler:teasedX] One",
  ],
  [
    "a selection that begins above it",
    "Zero‹ words\n\n> [spoiler:hidden] One. Two.\n>\n> Three.",
    select("One.", erase),
    "> [spoiler:hidden] ZeroX Two.\n\n> [spoiler:hidden] Three.",
  ],
  ["being taken out", "Zero‹\n\n> [spoiler:hidden] One.\n\nTwo", select("One.", erase), "ZeroX\n\nTwo"],
  [
    "its first sentence written anew in an item",
    "- a\n\n  > ‹[spoiler:hidden] One.\n  >\n  > Two.",
    select("One."),
    "- a\n\n  > [spoiler:hidden] X\n  >\n  > Two.",
  ],
  [
    "half of its marker taken out in the midst of a quote",
    "> Zero\n>\n> [spoi‹ler:hidden] One.\n>\n> Two.",
    select("hid", erase),
    "> Zero\n>\n> [spoiler:hidden] XOne.\n>\n> Two.",
  ],
  [
    "Enter twice in the midst of a quote",
    "> Zero\n>\n> [spoiler:hidden] One‹\n>\n> Two",
    press("Enter", "Enter"),
    "> Zero\n>\n> [spoiler:hidden] One\n\nX\n\n> [spoiler:hidden] Two",
  ],
  [
    "no quote in an item",
    "- a\n\n  > [spoiler:hidden] One‹",
    (editor) => editor.commands.toggleBlockquote(),
    "- a\n\n  > [spoiler:hidden] OneX",
  ],
  [
    "no quote in a quote",
    "> > [spoiler:hidden] One‹\n>\n> Zero",
    (editor) => editor.commands.toggleBlockquote(),
    "> [spoiler:hidden] OneX\n>\n> Zero",
  ],
  [
    "Backspace at its marker in an item",
    "- a\n\n  > [spoiler:hidden] ‹One",
    press("Backspace"),
    "- a\n\n  > [spoiler:hidden] XOne",
  ],
  [
    "Backspace at its marker below a list in the same quote",
    "> - a\n>\n> ‹[spoiler:hidden] One",
    press("Backspace"),
    "> - a\n>\n> [spoiler:hidden] XOne",
  ],
  [
    "half of its marker made bold in an item",
    "- a\n\n  > [spoi‹ler:hidden] One",
    select("hidden", (editor) => editor.chain().toggleBold().focus("end").run()),
    "- a\n\n  > [spoiler:hidden] OneX",
  ],
  [
    "no quote in an item that has nothing else",
    "> - > [spoiler:hidden] One‹",
    (editor) => editor.commands.toggleBlockquote(),
    "> - > [spoiler:hidden] OneX",
  ],
  [
    "no quote in an item that is for one audience",
    "- > [audience:dm] One‹",
    (editor) => editor.commands.toggleBlockquote(),
    "- > [audience:dm] OneX",
  ],
  ["pasting into words", "a‹b", paste, "a\n\n> [spoiler:hidden] P\n\nXb"],
  [
    "pasting a list in front of words",
    "‹a",
    ({ view }) =>
      view.pasteHTML("<ul><li>b<blockquote><p>[spoiler:hidden] P</p></blockquote></li><li>c</li></ul>"),
    "- b\n\n  > [spoiler:hidden] P\n- cXa",
  ],
  ["pasting behind words", "a‹\n\nb", paste, "a\n\n> [spoiler:hidden] PX\n\nb"],
  ["pasting into a list", "- a‹\n- b", paste, "- a\n- b\n\n> [spoiler:hidden] PX"],
  [
    "pasting notes with a passage of their own into one in an item",
    "- a\n\n  > [spoiler:hidden] One‹",
    pasteNotes,
    "- a\n\n  > [spoiler:hidden] OneN\n  >\n  > > [spoiler:hidden] P\n  >\n  > MX",
  ],
  [
    "pasting such notes over all of its words",
    "> ‹[spoiler:hidden] One",
    select("One", pasteNotes),
    "> [spoiler:hidden] N\n>\n> > [spoiler:hidden] P\n>\n> MX",
  ],
  [
    "pasting such notes into a table of it",
    "> [spoiler:hidden] One\n>\n> | b‹ |\n> | --- |",
    pasteNotes,
    "> [spoiler:hidden] One\n>\n> | b |\n> | --- |\n>\n> N\n>\n> > [spoiler:hidden] P\n>\n> MX",
  ],
  [
    "pasting a quote and more in front of its first word",
    "> [spoiler:hidden] ‹One\n\nTwo",
    ({ view }) => view.pasteHTML("<blockquote><p>N</p></blockquote><p>M</p><p>L</p>"),
    "> [spoiler:hidden]\n>\n> > N\n>\n> M\n>\n> LXOne\n\nTwo",
  ],
  [
    "pasting a list in front of its marker",
    "> ‹[spoiler:hidden] One",
    ({ view }) => view.pasteHTML("<ul><li>N</li><li>M</li></ul>"),
    "> [spoiler:hidden] N\n>\n> - MXOne",
  ],
  [
    "pasting a paragraph that was copied whole at its end",
    "> [spoiler:hidden] One‹\n\nTwo",
    ({ view }) => view.pasteHTML(COPIED_WHOLE),
    "> [spoiler:hidden] One\n>\n> NX\n\nTwo",
  ],
  [
    "dropping such a paragraph on its first words",
    "> [spoiler:hidden] ‹One, and all that came of it",
    dropWhole,
    "> [spoiler:hidden]\n>\n> N\n>\n> XOne, and all that came of it",
  ],
])("what is hidden stays so through %s", (_what, marked, change, after) => {
  // Unlike `run`, this is a live editor with the extension among its parts, so whatever that does
  // in answer to a change is tested as well.
  const editor = new Editor({
    extensions: [...documentNodes, hiddenPassages],
    content: markdownToEditorHtml(marked),
  });
  // The walk goes over the document as it was at the start, even though the sign is deleted on the
  // way. That holds for one sign; the place of a second would be out of date.
  editor.state.doc.descendants((node, position) => {
    const at = node.text?.indexOf("‹") ?? -1;
    if (at < 0) return;
    const caret = position + at;
    // Removing the sign is preparation, and its `loaded` entry sets it apart from the changes that
    // the rows make.
    editor.view.dispatch(editor.state.tr.delete(caret, caret + 1).setMeta("loaded", true));
    // The deletion does not bring the caret here by itself, and the changes start from wherever
    // the selection is.
    editor.commands.setTextSelection(caret);
  });
  change(editor);
  // Reads the state anew, since the change has replaced the earlier one.
  editor.view.dispatch(editor.state.tr.insertText("X"));
  expect(blocksToMarkdown(editor.state.doc.children)).toBe(after);
  editor.destroy();
});

/** Each `w` becomes a word of its own. */
const PIECES = [
  ..."w|w|w|w  |w\\|> w|> w|>|- w|2. w|# w|---|~~w~~|[^1]: w|w[^1]|:::w|<b>w</b>|<!-- w -->|w <!-- w --> w".split(
    "|",
  ),
  "\u00a0",
  "",
  "",
  "```\nw\n\nw\n```",
  "| w | w |\n|---|---|\n| w | w |",
];
/**
 * Repeated entries come up more often: "> " fills two of the 13 places.
 */
const SIGNS = ["", "", "", "> ", "> ", ">", "> > ", "> - ", "- ", "- > ", "  ", "   ", "  > "];
/**
 * Every one has a ">", so the marker is always written inside a quote, if at times in an item,
 * behind odd spacing or below another paragraph.
 */
const MARKERS = [">", "> ", "   > ", ">\t", "- > ", "> > ", "> - > ", "  > ", "> w\n>\n> "];

test("whatever stands around and in it, what the editor shades as hidden is what no reader gets", () => {
  // Numbers that look random, and are the same each time.
  let state = 1;
  // Each draw depends on all draws before it, so a new entry in any list changes the texts that
  // follow. The first state is 48271, and 48271 % 13 is 2, which picks the third of `SIGNS`. The
  // product stays far below the largest exact integer, so no digits are lost.
  const anyOf = (choices: readonly string[]): string =>
    choices[(state = (state * 48271) % 0x7fffffff) % choices.length]!;
  // A text without words gives null, of which `Set` makes an empty set.
  const wordsIn = (text: string) => new Set(text.match(/w\d+w/g));
  for (let turn = 0; turn < 1500; turn += 1) {
    const piece = () => {
      const sign = anyOf(SIGNS);
      // Further lines of a piece repeat the quote signs but have a space for each dash. Below "> -
      // " stands ">   ", which keeps them in the same item and starts no new one.
      const below = sign.replaceAll("-", " ");
      return sign + anyOf(PIECES).replaceAll("\n", `\n${below}`);
    };
    // The marker has one piece above it and three below, so both what leads into the passage and
    // what ends it vary.
    const parts = [piece(), `${anyOf(MARKERS)}[spoiler:hidden] w`, piece(), piece(), piece()];
    let count = 0;
    // One kind of line break serves the whole text. The words become w1w, w2w and so on, each of
    // them unique, so a set of words tells exactly which places were kept.
    const text = parts.join(anyOf(["\n", "\n", "\r\n"])).replace(/(?<![a-z])w/g, () => `w${(count += 1)}w`);

    const shown = wordsIn(withoutComments(stripSpoilerBlocks(text, "public")));
    // Taking out comments first or last must leave a reader the same words. The text is given as
    // the message, so a failure shows which one it was.
    expect(wordsIn(stripSpoilerBlocks(withoutComments(text), "public")), text).toEqual(shown);
    const { document } = openText(text, (html) => parseEditorHtml(schema, html));
    // Words inside comments are not in this set; the comparison below leaves them out.
    const written = wordsIn(withoutComments(text));
    // A marker below an empty item can be read as its words, and hides all the same.
    const mayHideMore = /^[ >]*-\s*$/m.test(text);
    for (const block of document.children) {
      const kept = linesOf(block).filter(({ marker }) => marker !== null);
      // The places of a line count the opening of the block as one position, while `textBetween`
      // starts at its content; hence the 1 taken from each.
      const shaded = wordsIn(kept.map(({ from, to }) => block.textBetween(from - 1, to - 1)).join(" "));
      // `textContent` puts nothing between lines, but "w1ww2w" still gives both words, as each
      // ends with a letter of its own.
      for (const word of wordsIn(block.textContent)) {
        // The exception goes one way only: an unshaded word may be hidden from readers in such a
        // text, but a shaded one must still never reach them.
        if (!written.has(word) || (!shaded.has(word) && mayHideMore)) continue;
        // Holds in both directions: a shaded word that readers get would give a secret away, and
        // an unshaded one that they do not get would mislead the writer.
        expect(shown.has(word), `${word} in ${JSON.stringify(text)}`).toBe(!shaded.has(word));
      }
    }
  }
});
