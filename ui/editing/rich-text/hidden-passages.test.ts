// @vitest-environment happy-dom
import { getSchema } from "@tiptap/core";
import { EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import { expect, test } from "vitest";

import { documentNodes } from "./document-nodes.ts";
import { parseEditorHtml } from "./editor-document.ts";
import { hidePassage, showPassage } from "./hidden-passages.ts";
import { markdownToEditorHtml } from "./markdown-in.ts";
import { blocksToMarkdown } from "./markdown-out.ts";

const schema = getSchema(documentNodes);

/** Runs a command on a text whose selection stands between `‹` and `›`; null when it refuses. */
function run(command: (state: EditorState, tr: Transaction) => boolean, marked: string): string | null {
  let doc = parseEditorHtml(schema, markdownToEditorHtml(marked));
  const places: number[] = [];
  for (const sign of ["‹", "›"]) {
    doc.descendants((node, position) => {
      const at = node.text?.indexOf(sign) ?? -1;
      if (at >= 0) places.push(position + at);
    });
    const state = EditorState.create({ doc });
    doc = state.tr.delete(places.at(-1)!, places.at(-1)! + 1).doc;
  }
  const state = EditorState.create({ doc, selection: TextSelection.create(doc, places[0]!, places[1]) });
  const { tr } = state;
  return command(state, tr) ? blocksToMarkdown(tr.doc.children) : null;
}

test.each([
  ["words in the middle", "He is‹ the spy ›of them", "He is\n\n> [spoiler:hidden] the spy\n\nof them"],
  ["words at the start", "‹He› is", "> [spoiler:hidden] He\n\nis"],
  ["words at the end", "He ‹is [[a]]›", "He\n\n> [spoiler:hidden] is [[a]]"],
  ["the block of the caret", "One\n\nT‹›wo\n\nThree", "One\n\n> [spoiler:hidden] Two\n\nThree"],
  ["all blocks that are touched", "O‹ne\n\nTw›o", "> [spoiler:hidden] One\n>\n> Two"],
  ["a list", "- a‹›", "> [spoiler:hidden]\n>\n> - a"],
])("hides %s, and shows it again", (_what, marked, hidden) => {
  expect(run(hidePassage, marked)).toBe(hidden);
  const selected = hidden.replace(/\[spoiler:hidden\] ?/, "$&‹›");
  const shown = run(showPassage, selected)!;
  expect(shown).not.toContain("spoiler");
  expect(shown.replace(/\s+/g, " ")).toBe(marked.replace(/[‹›]/g, "").replace(/\s+/g, " "));
});

test("hides nothing twice, and no mere spaces", () => {
  expect(run(hidePassage, "> [spoiler:hidden] a‹ ›b")).toBeNull();
  expect(run(hidePassage, "a‹ ›b")).toBeNull();
  expect(run(showPassage, "> a‹›")).toBeNull();
});
