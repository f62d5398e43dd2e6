/**
 * Passages that players must not read yet: a quote whose first words are `[spoiler:hidden]`. The same form is cut out of
 * every text that players get.
 */
import { Extension } from "@tiptap/core";
import { NodeRange, Slice, type Node } from "@tiptap/pm/model";
import { Plugin, TextSelection, type EditorState, type Selection, type Transaction } from "@tiptap/pm/state";
import { dropPoint, type Transform } from "@tiptap/pm/transform";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import { isAsSecret, isSpoiler, markerInPlaceOf } from "../../../common/kept-passages.ts";
import { HIDDEN_BLOCK_MARKER } from "../../store/rules/spoilers.ts";
import { type Caret, dispatchIfAny, dropAs, sliceFromMarkdown } from "./clipboard.ts";
import {
  behindPasted,
  keepHidden,
  keepHiddenAtUndo,
  type MarkerForm,
  pasteWhole,
  textAt,
  withMarkers,
  withWhole,
} from "./hide-again.ts";
import { keptLineAt, type Line, linesIn, linesOf, MAY_KEEP } from "./kept-passages.ts";

const MARKER = /^\[spoiler:\w+\]\s*/;
/** A quote can also be for one audience only. */
const MARKER_OR_AUDIENCE = /^\[(?:spoiler:\w+|audience:[^\]]+)\]\s*/i;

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
const markerOf = (quote: Node | null | undefined, form = MARKER): string =>
  quote?.type.name === "blockquote" ? markerBefore(quote.firstChild, form) : "";

function markerBefore(block: Node | null, form = MARKER_OR_AUDIENCE): string {
  const words = block?.firstChild;
  if (!block?.isTextblock || block.type.spec.code || !words?.isText || words.marks.length > 0) return "";
  return form.exec(words.text ?? "")?.[0] ?? "";
}

const keptBackBy = (quote: Node | null) => markerOf(quote, MARKER_OR_AUDIENCE);

interface MarkedQuote {
  from: number;
  quote: Node;
}

/** The innermost quote with a marker around the whole selection. */
function markedQuoteAround({ $from, $to }: Selection): MarkedQuote | null {
  for (let depth = $from.sharedDepth($to.pos); depth > 0; depth -= 1) {
    if (markerOf($from.node(depth)) !== "") return { from: $from.before(depth), quote: $from.node(depth) };
  }
  return null;
}

/** The marker in the midst of a quote that hides the whole selection. */
function markerAbove({ $from, $to }: Selection): { from: number; to: number } | null {
  if ($from.sharedDepth($to.pos) === 0) return null;
  const block = $from.before(1);
  const lines = linesOf($from.node(1));
  const last = lines.findLastIndex(({ from }) => block + from <= $to.pos);
  const touched = lines.filter(({ to }, index) => block + to >= $from.pos && index <= last);
  // A part of it can be for one audience, and stays so.
  const isSpoilerSign = ({ from, markerLength }: Line) =>
    textAt($from.node(1), from - 1, from - 1 + markerLength).includes("[spoiler:");
  const opening = lines.findLast((line) => block + line.from <= $from.pos && isSpoilerSign(line));
  if (!opening || !touched.every(({ marker }) => isSpoiler(marker))) return null;
  return { from: block + opening.from, to: block + opening.from + opening.markerLength };
}

export const isHiddenPassageAround = ({ selection }: EditorState): boolean =>
  markedQuoteAround(selection) !== null || markerAbove(selection) !== null;

export function hidePassage(state: EditorState, tr: Transaction): boolean {
  const { blockquote, paragraph } = state.schema.nodes;
  if (!blockquote || !paragraph || isHiddenPassageAround(state)) return false;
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
  markBlock(tr, range.start + 1, HIDDEN_BLOCK_MARKER);
  // Selected words stay selected. Whoever was only writing there writes on, and replaces nothing.
  if (!selection.empty) {
    const quote = tr.doc.nodeAt(range.start)!;
    const words = range.start + 2 + markerOf(quote).length;
    const last = range.start + quote.nodeSize - 1;
    tr.setSelection(TextSelection.between(tr.doc.resolve(words), tr.doc.resolve(last)));
  }
  tr.setStoredMarks([]).scrollIntoView();
  return true;
}

/** Puts a marker in front of a block in a quote. It hides what follows there, too. */
function markBlock(tr: Transform, at: number, marker: string): void {
  const { schema } = tr.doc.type;
  const block = tr.doc.nodeAt(at);
  const before = markerBefore(block);
  if (block?.type.name === "paragraph" || before !== "")
    tr.replaceWith(
      at + 1,
      at + 1 + before.length,
      schema.text(`${markerInPlaceOf(before.trimEnd(), marker)} `),
    );
  else tr.insert(at, schema.node("paragraph", null, schema.text(marker)));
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

export function showPassage(state: EditorState, tr: Transaction): boolean {
  tr.setMeta("shown", true);
  const passage = markedQuoteAround(state.selection);
  if (!passage) {
    const marker = markerAbove(state.selection);
    if (marker) tr.delete(marker.from, marker.to);
    return marker !== null;
  }
  const { from, quote } = passage;
  const first = quote.firstChild!;
  const marker = markerOf(quote).length;
  const isMarkerAlone = first.content.size === marker && quote.childCount > 1;
  if (isMarkerAlone) tr.delete(from + 1, from + 1 + first.nodeSize);
  else tr.delete(from + 2, from + 2 + marker);
  // Lifted and not replaced, so that the caret stays on its word.
  const $start = tr.doc.resolve(from + 1);
  tr.lift(new NodeRange($start, tr.doc.resolve($start.end()), $start.depth), $start.depth - 1);
  return true;
}

const FORM: MarkerForm = { linesIn, hide: hideLine };

/** Hides a whole block, with all around it that holds nothing else than the passage. */
function hideLine(tr: Transform, { from }: Line, start: number, end: number, marker: string): void {
  const $words = tr.doc.resolve(from);
  const { blockquote, listItem, paragraph } = tr.doc.type.schema.nodes;
  const isAlone = (depth: number) =>
    textAt(tr.doc, $words.start(depth), start).trim() === "" &&
    textAt(tr.doc, end, $words.end(depth)).trim() === "";
  let { depth } = $words;
  while (depth > 1 && $words.node(depth - 1).type !== blockquote && isAlone(depth - 1)) depth -= 1;
  if ($words.node(depth).type === listItem) depth += 1;
  const place = $words.before(depth);
  const around = $words.node(depth - 1);
  if (around.type === blockquote) {
    markBlock(tr, place, marker);
    // An empty line at the start is where somebody goes on outside of the passage.
    const first = around.firstChild!;
    if ($words.index(depth - 1) === 1 && first.type === paragraph && first.content.size === 0)
      tr.lift(tr.doc.resolve($words.start(depth - 1) + 1).blockRange()!, depth - 2);
    return;
  }
  // An item begins with a paragraph, be it an empty one.
  const isFirstOfItem = around.type === listItem && $words.index(depth - 1) === 0;
  if (isFirstOfItem) tr.insert(place, paragraph!.create());
  const at = isFirstOfItem ? place + 2 : place;
  const $at = tr.doc.resolve(at);
  tr.wrap(new NodeRange($at, tr.doc.resolve(at + $at.nodeAfter!.nodeSize), $at.depth), [
    { type: blockquote! },
  ]);
  markBlock(tr, at + 1, marker);
}

const holdsPassage = (block: Node) => linesOf(block).some(({ marker }) => marker !== null);

/** Lines of code, or of a table, are pasted whole too, and so is a screenplay's hidden line, which is no quote. */
const isWhole = (block: Node): boolean =>
  block.type.spec.code
    ? block.textContent.includes("\n")
    : (block.isTextblock || block.type.name === "blockquote") && holdsPassage(block);

/** The library would take a quote that comes first for the one around the passage, and go on below that. */
function withFirstQuote(slice: Slice): Slice {
  if (slice.content.childCount === 1) return slice;
  const { content, openStart } = withWhole(slice, ({ type }) => type.name === "blockquote");
  return new Slice(content, openStart, slice.openEnd);
}

/** Anything but words for a line, or a rule. */
const holdsBlocks = ({ content: { childCount, firstChild }, openStart }: Slice): boolean =>
  childCount > 1 ||
  (firstChild?.isLeaf === false && (openStart === 0 || firstChild.type.name !== "paragraph"));

/** Into code, a text is pasted letter by letter, unless it hides some. */
function readPassages(slice: Slice, { state: { schema } }: EditorView): Slice {
  const code = slice.content.firstChild?.text ?? "";
  const read = MAY_KEEP.test(code) ? sliceFromMarkdown(schema, code) : null;
  return withWhole(read?.content.content.some(holdsPassage) ? read : slice, isWhole);
}

/** Where the words behind the marker of a line begin; 0 for a line without one. */
function wordsAt(document: Node, place: number): number {
  const line = keptLineAt(document, place);
  return line?.markerLength ? document.resolve(place).before(1) + line.from + line.markerLength : 0;
}

/**
 * Inside a list or a quote, a passage goes below that, to stand on its own. One whose words were cut gives way to it, and one
 * that is as secret takes it in, with whatever else comes along and would be read below. So it does with notes that hide
 * nothing themselves.
 */
function pasteBelow({ selection, tr }: Caret, pasted: Slice): Transaction | null {
  const isAmongBlocks = selection.$from.depth < 2 && !selection.$from.parent.type.spec.code;
  const passage = keptLineAt(tr.doc, selection.from);
  const isHiding = pasted.content.content.some(holdsPassage);
  if (isAmongBlocks || !(isHiding || (passage && holdsBlocks(pasted)))) return null;
  const slice = passage ? withFirstQuote(pasted) : pasted;
  const { content } = slice;
  const words = wordsAt(tr.doc, selection.from);
  // Who selects a passage selects its marker, too, and means the words.
  if (selection.from < words)
    tr.setSelection(TextSelection.create(tr.doc, words, Math.max(words, selection.to)));
  if (!isHiding) return behindPasted(tr.replaceSelection(slice));
  const { $from } = tr.deleteSelection().selection;
  const marker = keptBackBy($from.node(1));
  const isSpent = marker !== "" && $from.node(1).content.size === marker.length + 2;
  const first = content.firstChild!;
  const isAlike = marker !== "" && keptBackBy(first).trimEnd() === marker.trimEnd();
  if (isAlike && !isSpent && content.childCount === 1) {
    const lines = first.content.cut(1 + keptBackBy(first).length);
    return tr.replaceSelection(Slice.maxOpen(lines)).scrollIntoView();
  }
  const end = $from.after(1);
  const lines = linesIn(tr.doc.copy(content), 0, content.size);
  if (!passage || lines.every((line) => isAsSecret(line.marker, passage.marker!)))
    return behindPasted(tr.replace(isSpent ? $from.before(1) : end, end, slice));
  // Code and tables stay whole.
  const place = $from.parent.type.spec.code ? $from.after() : $from.pos;
  return behindPasted(tr.replace(place, place, slice));
}

/** The library puts blocks above the one on whose first half they are dropped, and so above its marker. */
function dropBelow(caret: Caret, slice: Slice): Transaction | null {
  const { doc } = caret.tr;
  const place = caret.selection.from;
  const isAboveMarker = (dropPoint(doc, place, slice) ?? place) < wordsAt(doc, place);
  return isAboveMarker || slice.content.content.some(holdsPassage) ? pasteBelow(caret, slice) : null;
}

/**
 * At either end of a marker, neither Backspace nor Delete breaks it; inside, one can change it. Between two passages that are
 * alike, Backspace joins them.
 */
function eraseAtMarker({ selection, doc, tr }: EditorState, isForwards: boolean): Transaction | null {
  const { $from, empty } = selection;
  if (!empty || $from.depth === 0) return null;
  // The words of a passage cannot come up into an open line, and taking them out of it would part it.
  const isBehindWords = $from.parentOffset > 0 && $from.parentOffset === $from.parent.content.size;
  if (isForwards && isBehindWords && keptBackBy(doc.resolve($from.after()).nodeAfter) !== "") return tr;
  if ($from.depth < 2) return null;
  const block = $from.before(1);
  const caret = $from.pos - block;
  const lines = linesOf($from.node(1));
  const index = lines.findIndex(({ from, to }) => from <= caret && caret <= to);
  const { from, to, marker, markerLength } = lines[index] ?? { marker: null };
  if (marker === null || markerLength === 0) return null;
  const words = from + markerLength;
  const isAtEnd = !isForwards && caret >= from + marker.length && caret <= words;
  if (caret !== from && !isAtEnd) return null;
  if (to === words && !lines[index + 1]?.marker) {
    tr.delete(block + from, block + words).setMeta("shown", true);
    return tr.lift(tr.selection.$from.blockRange()!, $from.depth - 2);
  }
  if (isForwards) return tr.setSelection(TextSelection.create(doc, block + words));
  const quote = doc.resolve($from.before($from.depth - 1));
  const isAlike = keptBackBy(quote.nodeBefore).trimEnd() === keptBackBy(quote.nodeAfter).trimEnd();
  const isJoined = isAlike && $from.index(-1) === 0 && quote.nodeBefore?.lastChild?.type.name === "paragraph";
  return isJoined ? tr.delete(quote.pos - 2, block + words) : tr;
}

/** The library would take the block out of its quote, where it needs a marker of its own. */
function isBelowHidden({ $from, empty }: Selection): boolean {
  if (!empty || $from.parentOffset > 0 || $from.depth < 2 || $from.node(-1).type.name !== "blockquote")
    return false;
  const above = $from.node(-1).maybeChild($from.index(-1) - 1);
  if (!above || above.type.spec.code) return false;
  return keptLineAt($from.doc, $from.pos)?.markerLength === 0;
}

interface Shade {
  from: number;
  to: number;
  look: "hvk-editor__hidden" | "hvk-editor__marker";
  isBlock: boolean;
}

const shadesBefore = new WeakMap<Node, readonly Shade[]>();

/** By their places in the block. */
function shadesOf(block: Node): readonly Shade[] {
  let shades = shadesBefore.get(block);
  if (!shades) {
    const lines = linesOf(block);
    const markers = lines.filter(({ marker, markerLength }) => isSpoiler(marker) && markerLength > 0);
    shades = [
      ...shadesIn(block, 0, lines),
      ...markers.map(({ from, markerLength }): Shade => {
        const marker = textAt(block, from - 1, from - 1 + markerLength).trimEnd();
        return { from, to: from + marker.length, look: "hvk-editor__marker", isBlock: false };
      }),
    ];
    shadesBefore.set(block, shades);
  }
  return shades;
}

/** What is hidden altogether is shaded as one block. */
function shadesIn(block: Node, at: number, lines: readonly Line[]): Shade[] {
  const end = at + block.nodeSize;
  const inside = lines.filter(({ from, to }) => from > at && to < end);
  const hidden = inside.filter(({ marker }) => isSpoiler(marker));
  const look = "hvk-editor__hidden";
  if (hidden.length === 0) return [];
  if (hidden.length === inside.length) return [{ from: at, to: end, look, isBlock: true }];
  if (block.isTextblock) return hidden.map(({ from, to }) => ({ from, to, look, isBlock: false }));
  const shades: Shade[] = [];
  block.forEach((child, offset) => void shades.push(...shadesIn(child, at + 1 + offset, inside)));
  return shades;
}

export const hiddenPassages = Extension.create({
  name: "hiddenPassages",
  // Its keys come before those that join and lift blocks.
  priority: 1000,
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
  onTransaction: keepHiddenAtUndo(FORM),
  addKeyboardShortcuts() {
    const erase = (isForwards: boolean) => () => {
      const { state, view, commands } = this.editor;
      if (dispatchIfAny(view, eraseAtMarker(state, isForwards))) return true;
      if (isForwards || !isBelowHidden(state.selection)) return false;
      // Signs that have just become a heading, or code, are taken back first.
      return commands.undoInputRule() || commands.joinBackward();
    };
    return {
      Backspace: erase(false),
      "Mod-Backspace": erase(false),
      Delete: erase(true),
      "Mod-Delete": erase(true),
    };
  },
  addProseMirrorPlugins() {
    // One key changes one of thousands of blocks, and most texts hide nothing.
    let open: readonly Node[] = [];
    const hidesNothing = ({ children }: Node) => {
      const isOpen = children.every((block, index) => block === open[index] || shadesOf(block).length === 0);
      open = isOpen ? children : [];
      return isOpen;
    };
    return [
      new Plugin({
        appendTransaction: keepHidden(FORM),
        props: {
          transformCopied: withMarkers(FORM),
          transformPasted: readPassages,
          handlePaste: (view, _event, slice) =>
            dispatchIfAny(view, pasteBelow(view.state, slice)) || pasteWhole(view, slice, holdsPassage),
          handleDrop: dropAs(dropBelow),
          decorations: ({ doc }) => {
            if (hidesNothing(doc)) return null;
            const marks: Decoration[] = [];
            doc.forEach((block, at) => {
              for (const { from, to, look, isBlock } of shadesOf(block)) {
                const draw = isBlock ? Decoration.node : Decoration.inline;
                marks.push(draw(at + from, at + to, { class: look }));
              }
            });
            return DecorationSet.create(doc, marks);
          },
        },
      }),
    ];
  },
});
