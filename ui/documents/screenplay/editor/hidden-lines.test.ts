// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import { deleteSelection, joinBackward } from "@tiptap/pm/commands";
import { type EditorState, TextSelection } from "@tiptap/pm/state";
import { expect, onTestFinished, test } from "vitest";

import { stripSpoilerBlocks } from "../../../store/rules/spoilers.ts";
import { editorDocumentToScript } from "../editor-document.ts";
import { randomNumbers } from "../script-testing.ts";
import { screenplayKeymap } from "./script-commands.ts";
import { plainBlock } from "./script-nodes.ts";
import { ScriptSession } from "./script-session.ts";

/** An editor on the text. What stands between two "¦" is selected. */
function open(text: string): Editor {
  // The editor under test never sees the marks. A second one keeps them, just to find their
  // places, and this works as long as the marks do not change how the text divides into blocks.
  const editor = new Editor(new ScriptSession(text.replaceAll("¦", "")).editorOptions);
  onTestFinished(() => editor.destroy());
  const marked = new Editor(new ScriptSession(text).editorOptions);
  const places: number[] = [];
  marked.state.doc.descendants((node, at) => {
    // Each mark found before takes up one position that the clean text lacks. In "¦ab¦" the marks
    // stand at 1 and 4, which gives 1 and 3, the two ends of "ab".
    for (const { index } of node.text?.matchAll(/¦/g) ?? []) places.push(at + index - places.length);
  });
  marked.destroy();
  // One mark sets a cursor, and no mark sets it at the start.
  const [from = 1, to = from] = places;
  editor.commands.setTextSelection({ from, to });
  return editor;
}

/**
 * Keys of the screenplay run their command directly. Whatever else is not "Backspace" is typed as
 * it stands, so "Nell" replaces the selection in one step, and a key name that the keymap lacks
 * would be typed too.
 */
function press({ view }: Editor, key: string): void {
  const { state, dispatch } = view;
  const event = new KeyboardEvent("keydown", { key });
  if (screenplayKeymap[key]) screenplayKeymap[key](state, dispatch);
  else if (key !== "Backspace") dispatch(state.tr.insertText(key));
  else if (!view.someProp("handleKeyDown", (handle) => handle(view, event))) {
    // No browser deletes here, so the usual order is imitated once no handler has taken the key:
    // first the selection, then the join with the block above, then a single character. At
    // position 1 there is nothing left to delete.
    const { from } = state.selection;
    if (!deleteSelection(state, dispatch) && !joinBackward(state, dispatch) && from > 1)
      dispatch(state.tr.delete(from - 1, from));
  }
}

/**
 * Takes anything that has a `doc`, so a transaction that was never dispatched can be written as
 * well.
 */
const written = ({ state }: Editor, { doc }: Pick<EditorState, "doc"> = state) =>
  editorDocumentToScript({ type: "doc", content: doc.children.map(plainBlock) }, null);

// Each row holds the text with its selection, the keys with spaces between them, and the text
// afterwards with a mark at the cursor.
test.each([
  ["¦> [spoiler:hidden] Odo did it.\n> Mara knows.¦", "Nell", "!> [spoiler:hidden] Nell¦"],
  ["!¦> [spoiler:hidden] Odo did it.¦", "Backspace Nell", "!> [spoiler:hidden] Nell¦"],
  ["¦> [spoiler:known] Odo did it.¦\n> Mara knows.", "Nell", "> [spoiler:known] Nell¦\n> Mara knows."],
  ["> [spoi¦ler:hidden] Odo¦ did it.\n> Mara", "He", "> [spoiler:hidden] He¦ did it.\n> Mara"],
  ["> [audience:d¦m] Odo¦ did it.", "He", "!> [audience:dm] He¦ did it."],
  ["!> [spoiler:hidden] Odo ¦did it.", "Enter", "!> [spoiler:hidden] Odo\n\n!> [spoiler:hidden] ¦did it."],
  ["!> [spoiler:hidden] A¦b", "Shift-Enter Shift-Enter", "!> [spoiler:hidden] A\n\n!> [spoiler:hidden] ¦b"],
  ["1999\n\n!¦> [spoiler:hidden] Odo", "Backspace", "1999¦\n> [spoiler:hidden] Odo"],
  ["!¦> [spoiler:hidden] Odo", "Enter Enter", "¦> [spoiler:hidden] Odo"],
  ["!¦> [spoiler:hidden] Odo", "H o", "Ho¦\n> [spoiler:hidden] Odo"],
  ["!> [spoiler:hid¦den] Odo", "Backspace", "!> [spoiler:hi¦den] Odo"],
  ["!> [spoiler:hidden] ¦Odo", "Backspace", "!> [spoiler:hidden] ¦Odo"],
  ["!> [spoiler:hidden] ¦Odo", "Backspace Backspace", "¦Odo"],
  ["> [spoiler:hidden] Odo ¦did", "Tab", "!> [spoiler:hidden] Odo ¦did"],
  [
    "SAM\n> [spoiler:hidden] Odo.\n(be¦at)\nMara",
    "Alt-2",
    "SAM\n> [spoiler:hidden] Odo.\n\n!> [spoiler:hidden] (be¦at)\n\n!> [spoiler:hidden] Mara",
  ],
])("%j and %s", (text, keys, after) => {
  const editor = open(text);
  for (const key of keys.split(" ")) press(editor, key);
  // The mark goes into a transaction that is not dispatched, so no plugin answers to it and the
  // editor stays as the keys left it.
  expect(written(editor, editor.state.tr.insertText("¦", editor.state.selection.to))).toBe(`${after}\n`);
});

test("whole lines that are taken out of a passage take its sign along", () => {
  const copied = (text: string) => {
    // `serializeForClipboard` runs `transformCopied`, where the sign is added to the copied slice.
    const { state, view } = open(text);
    return view.serializeForClipboard(state.selection.content()).text;
  };
  // The second line has no marker of its own, only the one above it. Copied alone, it must bring
  // that marker with it.
  expect(copied("> [spoiler:hidden] Odo did it.\n¦> Mara knows.¦")).toBe("> [spoiler:hidden] Mara knows.");
  expect(copied("> [spoiler:hidden] ¦Odo did it.\n> Mara¦ knows.")).toBe(
    "> [spoiler:hidden] Odo did it.\n> Mara",
  );
  expect(copied("> ¦[spoiler:hidden] Odo did it.\n> Mara knows.¦")).toBe(
    "> [spoiler:hidden] Odo did it.\n> Mara knows.",
  );
  expect(copied("> [spoiler:hidden] Odo ¦did it.\n> Mara knows.¦")).toBe(
    "> [spoiler:hidden] did it.\n> Mara knows.",
  );
  // A few words from within a line go without a sign.
  expect(copied("> [spoiler:hidden] Odo did it.\n> Mara ¦knows¦.")).toBe("knows");
  // Half a sign would be printed.
  expect(copied("R¦ain.\n\n!> [spoiler:hid¦den] Odo did it.")).toBe("ain.\n");
});

test.each([
  ["behind", 6, "Rain.", ""],
  ["into", 4, "Rai", "n.\n\n"],
])(
  "a speech that is hidden in part and pasted %s other words stays as it is",
  (_where, place, above, below) => {
    const editor = open("Rain.\n\nSAM\n> [spoiler:hidden] Odo.\n(beat)\nMara");
    // "Rain." has its letters from 1 to 6 and its block ends at 7, so 8 stands in front of "SAM".
    // Of the two places in the table, 6 is behind the full stop and 4 is between "Rai" and "n.".
    editor.commands.setTextSelection({ from: 8, to: editor.state.doc.content.size });
    const { dom } = editor.view.serializeForClipboard(editor.state.selection.content());
    editor.commands.setTextSelection(place);
    editor.view.pasteHTML(dom.innerHTML);
    const speech = "SAM\n> [spoiler:hidden] Odo.\n(beat)\nMara\n";
    // The speech is there twice, as pasted and as it stood before. The words that the paste
    // divided follow the first one as an element of their own.
    expect(written(editor)).toBe(`${above}\n\n${speech}\n${below}${speech}`);
  },
);

test("what is for the game master alone stays so where it is pasted into a spoiler", () => {
  const editor = open("¦> [audience:dm] Odo.¦\n\n> [spoiler:teased] Sam.\n> Mara.");
  const { dom } = editor.view.serializeForClipboard(editor.state.selection.content());
  // Right behind "Sam.": the first block takes up 22 positions, 20 characters and its two ends, so
  // the second begins its text at 23, and its first line has 23 characters.
  editor.commands.setTextSelection(46);
  editor.view.pasteHTML(dom.innerHTML);
  // The pasted words end up under the stricter marker, not under "teased", and "Mara.", now cut
  // off from its passage, gets the sign anew.
  expect(written(editor)).toContain("Sam.\n\n!> [spoiler:hidden] Odo.\n\n!> [spoiler:teased] Mara.");
});

test("a speech that is hidden stays so below an empty line in it", () => {
  const editor = open("SAM\n> [spoiler:hidden] Odo.\n(beat)¦\nMara");
  press(editor, "Enter");
  press(editor, "Enter");
  // Within the hidden line: "SAM" and its ends take up 0 to 5, and the next text begins at 6. Once
  // that line is action, the lines below no longer belong to its speech and need signs of their
  // own.
  editor.commands.setTextSelection(7);
  press(editor, "Alt-2");
  expect(stripSpoilerBlocks(written(editor), "public")).not.toMatch(/beat|Mara/);
});

test("a hidden speech of hundreds of parts becomes action in a moment", { timeout: 60_000 }, () => {
  // About 1,600 blocks. Work that reads the whole speech again for each of them would show in the
  // time.
  const editor = open(`SAM\n> [spoiler:hidden] Odo.\n${"(beat)\nMara.\n".repeat(800)}`);
  editor.commands.selectAll();
  // Only the key is timed. Opening the editor and writing the text stay outside the measure.
  const start = performance.now();
  press(editor, "Alt-2");
  expect(performance.now() - start).toBeLessThan(10_000);
  expect(stripSpoilerBlocks(written(editor), "public")).not.toMatch(/beat|Mara/);
});

/**
 * The last three are typed as characters. ">" can touch a sign, and "x" and "1" both count where
 * letters are matched to their lines.
 */
const KEYS = ["Enter", "Shift-Enter", "Tab", "Shift-Tab", "Alt-2", "Alt-4", "Backspace", "x", ">", "1"];

// The letter "ъ" stands in hidden passages alone, so a single one in the public text is a leak.
// Each of the 240 edits is checked, not just the last state of a run.
test("random edits publish no letter of what was hidden", () => {
  for (let seed = 0; seed < 60; seed += 1) {
    const random = randomNumbers(seed);
    const text = [
      "Rain.\n\n> [spoiler:hidden] ъъ ъъ ъъ.\n> ъъ ъъ.\n\nSAM\nHo.\nHi.\n\nBO\nAh.\n",
      "SAM\nHi\n> [spoiler:hidden] ъъъ ъъ\n(ъъ)\nъъ ъъ\nъъ.\n\nRain.\n\nBO\nHi.\n",
      "Rain.\n> [spoiler:hidden] ъъъ ъъ\n> ъъ\n\n1999\n\n> [spoiler:known] ъъъ\n\n!> [spoiler:hidden] ъъъ ъъ\n",
    ][random(3)]!;
    const editor = open(text);
    const edits: string[] = [];
    for (let edit = 0; edit < 4; edit += 1) {
      const { doc, tr } = editor.state;
      const from = random(doc.content.size);
      // Either a cursor, a short range or a longer one, cut off at the end of the document.
      const to = Math.min(doc.content.size, from + [0, random(12), random(60)][random(3)]!);
      // A random position may fall between two blocks. `between` moves it to the nearest place
      // where text can be selected.
      editor.view.dispatch(tr.setSelection(TextSelection.between(doc.resolve(from), doc.resolve(to))));
      const key = KEYS[random(KEYS.length)]!;
      press(editor, key);
      edits.push(`${from}-${to} ${key}`);
      const now = written(editor);
      // Only `shown` is compared. The rest is there so that a failure prints the text and the
      // edits that led to it. Capitals count too, since some elements are written in them.
      expect({ text, edits, now, shown: stripSpoilerBlocks(now, "public") }).toMatchObject({
        shown: expect.not.stringMatching(/ъ/i),
      });
    }
  }
});
