// @vitest-environment happy-dom
import { Editor } from "@tiptap/core";
import type { Command } from "@tiptap/pm/state";
import { describe, expect, onTestFinished, test } from "vitest";

import {
  ELEMENT_NODES,
  editorDocumentToScript,
  scriptInlineNodes,
  type ScriptNode,
} from "../editor-document.ts";
import { MarkdownSession } from "../../../editing/rich-text/markdown-session.ts";
import { paginateScript } from "../layout.ts";
import { exportScriptElements } from "../script-export.ts";
import { awkwardElements, randomNumbers } from "../script-testing.ts";
import { screenplayKeymap, toggleDualDialogue } from "./script-commands.ts";
import { cueButtons, pageBreakMarkers } from "./script-decorations.ts";
import { positionedScriptElements } from "./script-nodes.ts";
import { ScriptSession } from "./script-session.ts";
import { scriptSuggestions } from "./script-suggestions.ts";

/** An editor on the text, with the cursor where the text has a "¦". */
function open(text: string): Editor {
  const editor = new Editor(new ScriptSession(text).editorOptions);
  onTestFinished(() => editor.destroy());
  editor.state.doc.descendants((node, at) => {
    // A text without the mark, like a node that has no text, gives `at - 1` and fails the test
    // below. A mark at the very start gives `at` itself and passes.
    const cursor = at + (node.text?.indexOf("¦") ?? -1);
    if (cursor >= at)
      editor
        .chain()
        .deleteRange({ from: cursor, to: cursor + 1 })
        .setTextSelection(cursor)
        .run();
  });
  return editor;
}

/** `character:SAM¦`, with `L` or `R` before the elements of a column. */
function shown(editor: Editor): string {
  // The mark goes into a transaction that is not dispatched, so the editor stays as it was. It
  // would take the place of selected text, so the selection should be empty here.
  const elements = positionedScriptElements(editor.state.tr.insertText("¦").doc);
  return elements
    .map(({ type, text, dual }) => `${dual ? `${"LR"[dual.column]} ` : ""}${type}:${text}`)
    .join(" / ");
}

/**
 * Putting speeches side by side has no key in the map, so the table calls it by a word of its own.
 */
const COMMANDS: Readonly<Record<string, Command>> = { ...screenplayKeymap, Dual: toggleDualDialogue };

describe("the keyboard", () => {
  test.each([
    ["INT. HA¦LL", "Enter", "scene_heading:INT. HALL / action:¦"],
    ["@SAM¦", "Enter", "character:SAM / dialogue:¦"],
    ["SAM\nHi¦", "Enter", "character:SAM / dialogue:Hi / character:¦"],
    ["SAM\nHi¦", "Enter Enter", "character:SAM / dialogue:Hi / action:¦"],
    ["SAM\nHi¦ho", "Enter", "character:SAM / dialogue:Hi / dialogue:¦ho"],
    ["Dark¦", "Shift-Enter Tab", "character:Dark\n¦"],
    ["Dark¦", "Shift-Tab Shift-Tab", "transition:Dark¦"],
    ["Dark¦", "Alt-5", "parenthetical:Dark¦"],
    ["A\nHi\n\nB\nHo¦", "Dual", "L character:A / L dialogue:Hi / R character:B¦ ^ / R dialogue:Ho"],
    [
      "Dark\n\nA\nHi¦\n\nB\nHo",
      "Dual",
      "action:Dark / L character:A¦ / L dialogue:Hi / R character:B ^ / R dialogue:Ho",
    ],
    ["A\nHi¦\n\nDark", "Dual", "character:A / dialogue:Hi¦ / action:Dark"],
    ["A\nHi¦\n\nB ^\nHo", "Dual", "character:A / dialogue:Hi / character:B¦ / dialogue:Ho"],
    ["A\nHi¦\n\nB ^\nHo", "Enter", "L character:A / L dialogue:Hi / R character:B ^ / R dialogue:Ho¦"],
    [
      "A\nHi¦\n\nB ^\nHo",
      "Alt-1 Tab",
      "L character:A / L parenthetical:Hi¦ / R character:B ^ / R dialogue:Ho",
    ],
    [
      "A\nHi\n\nB ^\n(lo¦w)",
      "Enter Enter",
      "L character:A / L dialogue:Hi / R character:B ^ / R parenthetical:(low) / action:¦",
    ],
  ])("%j and %s", (text, keys, after) => {
    const editor = open(text);
    // The state is read anew for each key, so in "Enter Enter" the second works on what the first
    // left behind. The commands are called directly, past the editor's other key handlers.
    for (const key of keys.split(" ")) COMMANDS[key]!(editor.state, editor.view.dispatch);
    expect(shown(editor)).toBe(after);
  });
});

test("Enter in place of a heading and the first words beside another speech keeps the rest", () => {
  const editor = open("INT. A\n\nSAM\nHi\n\nBO ^\nHo");
  // The heading fills 0 to 8, the dual block opens at 8, its left column at 9, and SAM's block
  // runs from 10 to 15. The text of the dialogue starts at 16, so 17 lies between H and i.
  editor.commands.setTextSelection({ from: 1, to: 17 });
  const event = new KeyboardEvent("keydown", { key: "Enter" });
  // Goes through the handlers of the view, not straight to the command, so this also covers which
  // of them takes the key first.
  editor.view.someProp("handleKeyDown", (handle) => handle(editor.view, event));
  expect(shown(editor)).toBe("L character: / L dialogue: / L dialogue:¦i / R character:BO ^ / R dialogue:Ho");
});

test.each([
  ["@cut to¦", ":", "transition:CUT TO:¦"],
  ["FADE OUT¦", ".", "transition:FADE OUT.¦"],
  ["He nods to¦", ":", "action:He nods to:¦"],
])("%j and then %j", (text, key, after) => {
  const { view, state } = open(text);
  const at = state.selection.from;
  const insert = () => state.tr.insertText(key, at);
  // A handler that takes the character makes its own change and returns true. Otherwise the test
  // inserts it, as plain typing would.
  if (!view.someProp("handleTextInput", (handle) => handle(view, at, at, key, insert)))
    view.dispatch(insert());
  // The state taken at the start is out of date by now. `shown` reads nothing but the state, so an
  // object with the current one will do.
  expect(shown({ state: view.state } as Editor)).toBe(after);
});

// Links are nodes and not text, so plain text contains them only if they are written out again,
// with their label where they have one.
test("a copied line keeps the words of its links", () => {
  const { state, view } = open("He sees [[odo|the clerk]] and [[mara]].");
  const { text } = view.serializeForClipboard(state.doc.slice(0, state.doc.content.size));
  expect(text).toBe("He sees [[odo|the clerk]] and [[mara]].");
});

describe("what is drawn into the script", () => {
  // Far longer than the ids it stands for, so lines can break elsewhere if a link is measured by
  // its source and not by its name.
  const nameOf = () => "Odo Pell of the Chalk Office, Keeper of Tokens";

  test("the pages are those of the export, also with empty blocks, stray dialogue and links", () => {
    const { schema } = open("");
    for (let seed = 0; seed < 60; seed += 1) {
      // A caret at the end of a cue puts the speech beside the one before. This document is flat
      // and has no dual blocks, so the carets are taken out before both sides count.
      const content = awkwardElements(randomNumbers(seed), 200).map(({ type, text }) => ({
        type: ELEMENT_NODES[type],
        content: scriptInlineNodes(text.replaceAll("^", "")),
      }));
      const doc: ScriptNode = { type: "doc", content };
      const { breaks } = paginateScript(
        exportScriptElements(editorDocumentToScript(doc, null), nameOf),
        "letter",
      );
      // The seed stands in both lists so that a failure says which script caused it. Just the
      // number of breaks is compared; where a mark stands is tested below.
      expect([seed, pageBreakMarkers(schema.nodeFromJSON(doc), "letter", nameOf).length]).toEqual([
        seed,
        breaks.length,
      ]);
    }
  });

  test("a page that begins inside a speech is marked after the whole speech", () => {
    const { doc } = open(`SAM\n${"line\n".repeat(60)}(beat)\nlast\n\nDark.`).state;
    const [marker] = pageBreakMarkers(doc, "letter", nameOf);
    expect(marker!.spec).toMatchObject({ key: "Page 2, which starts inside the lines above" });
    // The speech is several blocks, with the long dialogue first. The mark must come after "last"
    // and not after the block in which the page ends.
    expect(doc.resolve(marker!.from).nodeAfter?.textContent).toBe("Dark.");
  });

  test("only a cue that names a character has a button, at its end", () => {
    const { doc } = open("BO\nHi\n\nSAM (V.O.) ^\nHo").state;
    const buttons = cueButtons(doc, new Map([["SAM", "sam"]]));
    // The key is SAM although the cue reads SAM (V.O.). The button sits before the closing edge of
    // the block, so the node before it is the cue's text. BO has no entry in the map and gets
    // none.
    expect(buttons.map(({ from }) => doc.resolve(from).nodeBefore?.text)).toEqual(["SAM (V.O.)"]);
  });
});

// A name is found by the start of any of its words, as "pe" finds ODO PELL. Text that is already a
// full name or a full opening is offered nothing, even where a longer name begins with it. An open
// link in a cue is offered no names.
test.each([
  ["character", "od", ["ODO", "ODO PELL"]],
  ["character", "pe", ["ODO PELL"]],
  ["character", "odo", []],
  ["character", "[[od", []],
  ["action", "od", []],
  ["scene_heading", "in", ["INT. ", "INT./EXT. "]],
  ["scene_heading", "int.", []],
  ["scene_heading", "ext. be", ["EXT. BELL HOUSE - "]],
  ["scene_heading", "ext. a - b - ni", ["EXT. A - B - NIGHT"]],
] as const)("a %s that reads %j is offered %j", (type, typed, texts) => {
  const names = { characters: ["ODO", "ODO PELL"], places: ["BELL HOUSE"] };
  expect(scriptSuggestions(type, typed, names).map(({ text }) => text)).toEqual(texts);
});

test.each([
  ["a text", new MarkdownSession("She ran.\n\nIt rained.", {})],
  ["a screenplay", new ScriptSession("She ran.\n\nIt rained.")],
])("Undo fills an emptied paragraph of %s again, also after a change on another computer", (_, session) => {
  const editor = new Editor(session.editorOptions);
  onTestFinished(() => editor.destroy());
  // From 1 to 9 are the eight characters of "She ran.", so the paragraph stays behind empty.
  editor.commands.deleteRange({ from: 1, to: 9 });
  session.flush();
  // The new text has no trace of the emptied paragraph. Undo must bring back the deleted words and
  // leave the received ones, which are not a step of this person's.
  session.receive(editor, "It rained and rained.", true);
  editor.commands.undo();
  expect(editor.getText()).toBe("She ran.\n\nIt rained and rained.");
});
