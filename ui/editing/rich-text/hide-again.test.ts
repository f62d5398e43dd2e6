// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { TextSelection } from "@tiptap/pm/state";
import { expect, test } from "vitest";

import { toggleDualDialogue } from "../../documents/screenplay/editor/script-commands.ts";
import { ScriptSession } from "../../documents/screenplay/editor/script-session.ts";
import { randomNumbers } from "../../documents/screenplay/script-testing.ts";
import { stripSpoilerBlocks } from "../../store/rules/spoilers.ts";
import { MarkdownSession } from "./markdown-session.ts";

/**
 * Puts random edits to two kinds of text and checks after each that no letter kept from a reader
 * before it can be read afterwards. Prose and screenplays offer samples, formats, seeds and a
 * `begin` of the same shape, so one test body serves both. An edit is a function that is given the
 * editor, be it a key, a format, typing, a paste or a drop. What a reader gets is worked out from
 * the text that the session hands back, not from the editor's document. At the end, all is undone
 * and compared with the start.
 */
type Edit = (editor: Editor) => unknown;

/** Each `a` becomes a letter that stands nowhere else, so that every one can be followed. */
const PROSE = {
  open: [
    "a a",
    "a\na **a**",
    "- a\n- a a",
    "1. a\n\n   a",
    "> a\n>\n> a",
    "## a",
    "```\na\na\n```",
    "| a |\n| --- |\n| a |",
  ],
  hidden: [
    "> [spoiler:hidden] a a\n>\n> a",
    "> [spoiler:teased] a\n> a",
    "> [spoiler:hidden]\n>\n> - a\n> - a\n>\n> a",
    "> a\n>\n> [spoiler:hidden] a\n>\n> > a\n>\n> a",
    "- a\n\n  > [spoiler:hidden] a\n  >\n  > a\n- a",
    "> [spoiler:hidden]\n>\n> | a |\n> | --- |\n> | a |\n>\n> ## a",
  ],
  formats: [
    ({ commands }) => commands.toggleBold(),
    ({ commands }) => commands.toggleBlockquote(),
    ({ commands }) => commands.toggleBulletList(),
    ({ commands }) => commands.toggleHeading({ level: 2 }),
    ({ commands }) => commands.toggleCodeBlock(),
    ({ commands }) => commands.hidePassage(),
  ] satisfies Edit[],
  // A heading of several lines, and the end of code that is dragged out of an item.
  seeds: [13_623, 100_077],
  begin: (text: string, onChange: (text: string) => void) => {
    const session = new MarkdownSession(text, {});
    const nobody = { onTyping: () => {}, onKey: () => false, onFiles: async () => {} };
    session.connect({ ...nobody, onChange, entryId: undefined, checks: [], attributes: {} });
    return session;
  },
};
const SCRIPT = {
  open: ["a a", "INT. a", "SAM\na\n(a)\na", "> a TO:", "SAM\na\n\nBO ^\na"],
  hidden: [
    "!> [spoiler:hidden] a a",
    "> [spoiler:teased] a\n> a",
    "SAM\na\n> [spoiler:hidden] a\n(a)\na a",
    "a\n> [spoiler:hidden] a\n> a",
  ],
  formats: [({ state, view }) => toggleDualDialogue(state, view.dispatch)] satisfies Edit[],
  // A speech that is moved into a passage.
  seeds: [101_221],
  begin: (text: string, onChange: (text: string) => void) => {
    const session = new ScriptSession(text);
    session.connect({ onChange, onTyping: () => {}, onKey: () => false, onOfferKey: () => false });
    return session;
  },
};

/**
 * Asks the key handlers directly and dispatches no DOM event, so what none of them takes has to be
 * done by hand.
 */
const press =
  (key: string, held: KeyboardEventInit = {}): Edit =>
  ({ view, commands }) => {
    const event = new KeyboardEvent("keydown", { key, ...held });
    if (view.someProp("handleKeyDown", (handle) => handle(view, event))) return;
    // Of the keys used here, only "Backspace" and "Delete" are longer than five letters, so Enter
    // and Tab leave a selection alone. At the edge of a block nothing is erased, as joining is up
    // to the handlers.
    const { $from, from, empty } = view.state.selection;
    // What the browser does by itself.
    if (!empty && key.length > 5) commands.deleteSelection();
    else if (key === "Backspace" && $from.parentOffset > 0)
      commands.deleteRange({ from: from - 1, to: from });
    else if (key === "Delete" && from < $from.end()) commands.deleteRange({ from, to: from + 1 });
  };
/**
 * Enter stands here twice, and so comes up in 2 of 9 draws.
 */
const KEYS = [
  press("Enter"),
  press("Enter"),
  press("Backspace"),
  press("Delete"),
  press("Tab"),
  press("Tab", { shiftKey: true }),
  press("Enter", { shiftKey: true }),
  press("2", { altKey: true }),
  press("4", { altKey: true }),
];

/**
 * Copies as the editor does, so that `transformCopied` can add markers. That reads the selection,
 * so this has to come before any deletion.
 */
const taken = ({ view, state }: Editor) => view.serializeForClipboard(state.selection.content());
const moveTo =
  (place: number): Edit =>
  (editor) => {
    const { dom } = taken(editor);
    editor.commands.deleteSelection();
    // `place` was drawn before the deletion, and can now lie beyond the end.
    editor.commands.setTextSelection(Math.min(place, editor.state.doc.content.size));
    editor.view.pasteHTML(dom.innerHTML);
  };
const dragTo =
  (pos: number): Edit =>
  (editor) => {
    const dragging = { slice: taken(editor).slice, move: true };
    // Without a layout, no place can be found by coordinates, so the drop is told its own.
    Object.assign(editor.view, { dragging, posAtCoords: () => ({ pos, inside: -1 }) });
    const dataTransfer = { files: [], types: [], getData: () => "" };
    editor.view.dom.dispatchEvent(Object.assign(new Event("drop"), { dataTransfer }));
  };

/** The letters that whoever sees this much does not get. */
function keptFrom(level: "public" | "teased", text: string): string[] {
  const shown = stripSpoilerBlocks(text, level);
  // Works only because no letter occurs twice. A text without letters matches nothing, hence the
  // empty list.
  return (text.match(/[\u4e00-\u9fff]/g) ?? []).filter((letter) => !shown.includes(letter));
}

test.each([
  ["prose", PROSE],
  ["a screenplay", SCRIPT],
])(
  "no edit of %s shows a hidden letter, and undo brings all back",
  (_what, { open, hidden, formats, seeds, begin }) => {
    // A few of many that were tried: these put both kinds of text to hard tests.
    for (const seed of [...Array.from({ length: 25 }, (_, index) => 325 + index), ...seeds]) {
      // One more draw, or a longer list of samples, turns the chosen seeds into other cases.
      const random = randomNumbers(seed * 7919);
      const any = <Item>(items: readonly Item[]): Item => items[random(items.length)]!;
      let letter = 0x4e00;
      // Each lone `a` takes two letters: "a a" becomes U+4E01 U+4E02, a space, U+4E03 U+4E04.
      // Typing counts on from there.
      const withLetters = (text: string) =>
        text.replaceAll(/\ba\b/g, () => String.fromCharCode((letter += 1), (letter += 1)));
      let text = withLetters([any(open), any(hidden), any([...open, ...hidden]), any(open)].join("\n\n"));
      const session = begin(text, (now) => (text = now));
      const editor = new Editor(session.editorOptions);
      const first = editor.state.doc;
      for (let turn = 0; turn < 5; turn += 1) {
        const { doc, tr } = editor.state;
        const from = random(doc.content.size);
        // Two of the four choices are 0, so at least half of the draws ask for a mere caret.
        const to = Math.min(doc.content.size, from + any([0, 0, random(12), random(40)]));
        editor.view.dispatch(tr.setSelection(TextSelection.between(doc.resolve(from), doc.resolve(to))));
        const { $from, $to } = editor.state.selection;
        const place = random(doc.content.size);
        // Whoever takes some words of a line means just these.
        const moves = $from.sameParent($to) ? [] : [moveTo(place), dragTo(place)];
        const type: Edit = ({ commands }) => commands.insertContent(withLetters("a"));
        const before = text;
        // Taken before the edit, so letters typed in this turn count from the next one on.
        const kept = { public: keptFrom("public", text), teased: keptFrom("teased", text) };
        // `showPassage` is left out, since it shows letters on purpose.
        any([type, any(KEYS), any(KEYS), any(formats), ...moves])(editor);
        session.flush();
        for (const [level, letters] of Object.entries(kept)) {
          const shown = stripSpoilerBlocks(text, level as keyof typeof kept);
          const told = letters.filter((one) => shown.includes(one));
          // `told` has to be empty; `before` and `text` are there to be printed on failure.
          expect({ told, before, text }).toMatchObject({ told: [] });
        }
      }
      // Markers that are put back at an Undo stay out of the history, and must not keep the last
      // Undo from reaching the first document.
      while (editor.can().undo()) editor.commands.undo();
      expect(editor.state.doc.eq(first)).toBe(true);
      editor.destroy();
    }
  },
);
