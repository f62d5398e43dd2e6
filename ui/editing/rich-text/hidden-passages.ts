/**
 * Passages that players must not read yet: a quote whose first words are `[spoiler:hidden]`. The same form is cut out of
 * every text that players get.
 */
import { Extension } from "@tiptap/core";
import type { Node } from "@tiptap/pm/model";
import { Plugin, TextSelection, type EditorState, type Transaction } from "@tiptap/pm/state";
import { Decoration, DecorationSet } from "@tiptap/pm/view";
import { HIDDEN_BLOCK_MARKER } from "../../store/rules/spoilers.ts";

const MARKER = /^\[spoiler:\w+\]\s*/i;

declare module "@tiptap/core" {
  interface Commands<ReturnType> {
    hiddenPassages: {
      /** Hides the selected words, or the whole blocks that the selection touches. */
      hidePassage: () => ReturnType;
      showPassage: () => ReturnType;
    };
  }
}

/** The marker at the start of a quote, with the white space after it; empty when the quote hides nothing. */
function markerOf(quote: Node | null | undefined): string {
  const words = quote?.type.name === "blockquote" ? quote.firstChild?.firstChild : null;
  if (quote?.firstChild?.type.name !== "paragraph" || !words?.isText || words.marks.length > 0) return "";
  return MARKER.exec(words.text ?? "")?.[0] ?? "";
}

/** The hidden passage around the whole selection. */
export function hiddenPassageAround({ selection }: EditorState): { from: number; quote: Node } | null {
  const { $from, $to } = selection;
  for (let depth = $from.sharedDepth($to.pos); depth > 0; depth -= 1) {
    if (markerOf($from.node(depth)) !== "") return { from: $from.before(depth), quote: $from.node(depth) };
  }
  return null;
}

export function hidePassage(state: EditorState, tr: Transaction): boolean {
  const { blockquote, paragraph } = state.schema.nodes;
  if (!blockquote || !paragraph || hiddenPassageAround(state)) return false;
  const { selection } = state;
  const { $from, $to } = selection;
  if (!selection.empty && $from.depth === 1 && $from.sameParent($to) && $from.parent.type === paragraph) {
    if (!setApart(tr, selection.from, selection.to)) return false;
  }

  const start = tr.mapping.map(selection.from, 1);
  const end = Math.max(start, tr.mapping.map(selection.to, -1));
  const range = tr.doc.resolve(start).blockRange(tr.doc.resolve(end), (node) => node === tr.doc);
  if (!range) return false;
  tr.wrap(range, [{ type: blockquote }]);
  const inside = range.start + 1;
  if (tr.doc.nodeAt(inside)?.type === paragraph) {
    tr.insert(inside + 1, state.schema.text(`${HIDDEN_BLOCK_MARKER} `));
  } else {
    tr.insert(inside, paragraph.create(null, state.schema.text(HIDDEN_BLOCK_MARKER)));
  }
  // The words stay selected, so that the same button shows them again.
  const quote = tr.doc.nodeAt(range.start)!;
  const words = inside + 1 + markerOf(quote).length;
  const last = range.start + quote.nodeSize - 1;
  tr.setSelection(TextSelection.between(tr.doc.resolve(words), tr.doc.resolve(last)));
  tr.setStoredMarks([]).scrollIntoView();
  return true;
}

/** Makes the selected words of a paragraph a paragraph of their own, without the spaces around them. */
function setApart(tr: Transaction, selectedFrom: number, selectedTo: number): boolean {
  const selected = textAt(tr.doc, selectedFrom, selectedTo);
  if (selected.trim() === "") return false;
  const from = selectedFrom + selected.length - selected.trimStart().length;
  const to = selectedTo - (selected.length - selected.trimEnd().length);
  const $from = tr.doc.resolve(from);
  const before = textAt(tr.doc, $from.start(), from);
  const after = textAt(tr.doc, to, $from.end());
  // From the end, so that the earlier places stay true.
  if (after.trim() !== "") tr.delete(to, to + after.length - after.trimStart().length).split(to);
  else if (after !== "") tr.delete(to, $from.end());
  const spaces = before.length - before.trimEnd().length;
  if (before.trim() !== "") tr.delete(from - spaces, from).split(from - spaces);
  else if (before !== "") tr.delete($from.start(), from);
  return true;
}

/** Every piece that is not text, such as a link, counts as one letter. */
function textAt(document: Node, from: number, to: number): string {
  return document.textBetween(from, to, "\ufffc", "\ufffc");
}

export function showPassage(state: EditorState, tr: Transaction): boolean {
  const passage = hiddenPassageAround(state);
  if (!passage) return false;
  const { from, quote } = passage;
  const first = quote.firstChild!;
  const uncovered = first.cut(markerOf(quote).length);
  const blocks = [...(uncovered.childCount > 0 ? [uncovered] : []), ...quote.children.slice(1)];
  tr.replaceWith(from, from + quote.nodeSize, blocks.length > 0 ? blocks : uncovered);
  return true;
}

export const hiddenPassages = Extension.create({
  name: "hiddenPassages",
  addCommands: () => ({
    hidePassage:
      () =>
      ({ state, tr }) =>
        hidePassage(state, tr),
    showPassage:
      () =>
      ({ state, tr }) =>
        showPassage(state, tr),
  }),
  addProseMirrorPlugins: () => [
    new Plugin({
      props: {
        decorations: ({ doc }) => {
          const marks: Decoration[] = [];
          doc.forEach((block, at) => {
            const marker = markerOf(block);
            if (marker === "") return;
            marks.push(
              Decoration.node(at, at + block.nodeSize, { class: "hvk-editor__hidden" }),
              Decoration.inline(at + 2, at + 2 + marker.trimEnd().length, { class: "hvk-editor__marker" }),
            );
          });
          return DecorationSet.create(doc, marks);
        },
      },
    }),
  ],
});
