/**
 * Passages that players must not read yet: a quote whose first words are `[spoiler:hidden]`. The same form is cut out of
 * every text that players get.
 */
import { Extension } from "@tiptap/core";
import { isHistoryTransaction } from "@tiptap/pm/history";
import { Fragment, NodeRange, Slice, type Node } from "@tiptap/pm/model";
import { Plugin, TextSelection, type EditorState, type Selection, type Transaction } from "@tiptap/pm/state";
import { Mapping } from "@tiptap/pm/transform";
import { Decoration, DecorationSet, type EditorView } from "@tiptap/pm/view";
import { HIDDEN_BLOCK_MARKER, SPOILER_LEVELS, type SpoilerLevel } from "../../store/rules/spoilers.ts";
import { keptLineAt, type Line, linesOf } from "./kept-passages.ts";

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
function markerOf(quote: Node | null | undefined, form = MARKER): string {
  // Asked of every block at every key.
  if (quote?.type.name !== "blockquote") return "";
  const words = quote.firstChild?.firstChild;
  if (quote.firstChild?.type.name !== "paragraph" || !words?.isText || words.marks.length > 0) return "";
  return form.exec(words.text ?? "")?.[0] ?? "";
}

const keptBackBy = (quote: Node | null) => markerOf(quote, MARKER_OR_AUDIENCE);

interface Passage {
  from: number;
  quote: Node;
}

/** The innermost quote with a marker around the whole selection. */
function markedQuoteAround({ $from, $to }: Selection, form: RegExp): Passage | null {
  for (let depth = $from.sharedDepth($to.pos); depth > 0; depth -= 1) {
    if (markerOf($from.node(depth), form) !== "")
      return { from: $from.before(depth), quote: $from.node(depth) };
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
  const opening = lines.findLast(({ from, markerLength }) => block + from <= $from.pos && markerLength > 0);
  if (!opening || !touched.every(({ marker }) => isSpoiler(marker))) return null;
  return { from: block + opening.from, to: block + opening.from + opening.markerLength };
}

export const isHiddenPassageAround = ({ selection }: EditorState): boolean =>
  markedQuoteAround(selection, MARKER) !== null || markerAbove(selection) !== null;

/** How secret the passage is that the selection ends in. */
export function levelAtCaret({ selection: { $to } }: EditorState): SpoilerLevel {
  const marker = keptLineAt($to.doc, $to.pos)?.marker;
  if (marker === undefined) return "public";
  return SPOILER_LEVELS.find((level) => marker === `[spoiler:${level}]`) ?? "hidden";
}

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
  markQuote(tr, range.start, HIDDEN_BLOCK_MARKER);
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

function markQuote(tr: Transaction, at: number, marker: string): void {
  const { schema } = tr.doc.type;
  const inside = at + 1;
  if (tr.doc.nodeAt(inside)?.type.name === "paragraph") tr.insert(inside + 1, schema.text(`${marker} `));
  else tr.insert(inside, schema.node("paragraph", null, schema.text(marker)));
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
  tr.setMeta("shown", true);
  const passage = markedQuoteAround(state.selection, MARKER);
  if (!passage) {
    const marker = markerAbove(state.selection);
    if (marker) tr.delete(marker.from, marker.to);
    return marker !== null;
  }
  const { from, quote } = passage;
  const first = quote.firstChild!;
  const uncovered = first.cut(markerOf(quote).length);
  const blocks = [...(uncovered.childCount > 0 ? [uncovered] : []), ...quote.children.slice(1)];
  tr.replaceWith(from, from + quote.nodeSize, blocks.length > 0 ? blocks : uncovered);
  return true;
}

/**
 * What was hidden stays so until somebody shows it: through Enter twice in its middle, which makes two quotes of it, words
 * typed in front of the marker, the marker made bold, a heading or a list, and sentences written anew with the marker among
 * them.
 */
function keepHidden(
  changes: readonly Transaction[],
  before: EditorState,
  { doc, tr }: EditorState,
): Transaction | null {
  const isTaken = (change: Transaction) =>
    change.getMeta("loaded") || change.getMeta("shown") || isHistoryTransaction(change);
  if (!changes.some((change) => change.docChanged) || changes.some(isTaken)) return null;
  const firstChange = before.doc.content.findDiffStart(doc.content);
  if (firstChange === null) return null;
  const lastChange = before.doc.content.findDiffEnd(doc.content)!.a;
  const now = new Mapping(changes.flatMap((change) => change.mapping.maps));
  /** The markers that blocks need, by their places. */
  const uncovered = new Map<number, string>();
  /** The quotes that lost their markers where they stand. */
  const unmarked = new Set<number>();
  before.doc.forEach((passage, at) => {
    // A long text has many passages, and a key press changes one at most.
    const end = at + passage.nodeSize;
    if (end < Math.min(firstChange, lastChange) || at > Math.max(firstChange, lastChange)) return;
    const written = keptBackBy(passage);
    if (written === "") return;
    const marker = written.trimEnd();
    /** What is left of it. */
    const letters = Array.from(written, (_letter, index) => now.mapResult(at + 2 + index)).filter(
      (letter) => !letter.deletedAfter,
    );
    const start = letters[0]?.pos ?? 0;
    const isWhole = textAt(doc, start, Math.min(start + marker.length, doc.content.size)) === marker;
    const quote = now.mapResult(at);
    if (!isWhole && !quote.deletedAfter) unmarked.add(quote.pos);
    const words = quote.deletedAfter ? now.map(at + 2 + marker.length) : quote.pos + 1;
    const from = isWhole ? start : words;
    const to = Math.max(from, now.map(end - 1, -1));
    doc.nodesBetween(from, to, (block, place) => {
      if (block.content.size === 0 || keptBackBy(block) !== "") return false;
      const last = Math.min(to, place + block.nodeSize - 1);
      // What only touches the passage holds none of it.
      if (!unmarked.has(place) && textAt(doc, Math.max(from, place + 1), last) === "") return false;
      // Passages that became one block are as secret as can be, unless they agree.
      uncovered.set(place, (uncovered.get(place) ?? marker) === marker ? marker : HIDDEN_BLOCK_MARKER);
      for (const { pos } of letters) {
        if (pos > place && pos < last) tr.delete(tr.mapping.map(pos), tr.mapping.map(pos + 1));
      }
      return false;
    });
  });
  // From the end, so that the earlier places stay true.
  for (const [place, marker] of [...uncovered].toSorted(([a], [b]) => b - a)) {
    const at = tr.mapping.map(place);
    if (unmarked.has(place)) markQuote(tr, at, marker);
    else hideBlock(tr, at, marker);
  }
  const edited = { start: Math.min(firstChange, lastChange), end: Math.max(firstChange, lastChange) };
  keepInside(before.doc, edited, now, tr);
  return tr.docChanged ? tr : null;
}

/** The same for a passage in an item, or one that begins in the midst of a quote: it is marked anew where it stands. */
function keepInside(
  before: Node,
  edited: { start: number; end: number },
  now: Mapping,
  tr: Transaction,
): void {
  before.forEach((block, at, index) => {
    if (at + block.nodeSize < edited.start || at > edited.end) return;
    const lines = linesOf(block);
    // Most keys only change words, and a hidden chapter has thousands of lines.
    const inPlace = tr.doc.maybeChild(index);
    if (inPlace && areMarkedAlike(lines, linesOf(inPlace))) return;
    for (const { from, to, marker, markerLength } of lines) {
      if (marker === null) continue;
      const place = (position: number, side: number) => {
        const { pos, deletedAfter } = now.mapResult(at + position, side);
        return { pos: tr.mapping.map(pos, side), isGone: deletedAfter };
      };
      const paragraph = place(from - 1, 1);
      const start = place(from + markerLength, 1).pos;
      const end = place(to, -1).pos;
      const isLeft = start < end && textAt(tr.doc, start, end).trim() !== "";
      // A paragraph that had the marker stays hidden, also while it is written anew.
      const isOpening = markerLength > 0 && !paragraph.isGone;
      if (!isLeft && !isOpening) continue;
      const words = isLeft ? start : paragraph.pos + 1;
      if (keptLineAt(tr.doc, words)) continue;
      const done = tr.steps.length;
      for (let letter = from + markerLength - 1; letter >= from; letter -= 1) {
        const { pos, isGone } = place(letter, 1);
        if (!isGone) tr.delete(pos, pos + 1);
      }
      hideInside(tr, tr.mapping.slice(done).map(words), marker);
    }
  });
}

const areMarkedAlike = (lines: readonly Line[], others: readonly Line[]): boolean =>
  lines.length === others.length &&
  lines.every(({ marker, markerLength }, index) => {
    const other = others[index]!;
    return other.marker === marker && other.markerLength === markerLength;
  });

/** What follows in the same quote is hidden with it. */
function hideInside(tr: Transaction, words: number, marker: string): void {
  const $words = tr.doc.resolve(words);
  const place = $words.before();
  const around = $words.node(-1);
  if (around.type.name === "blockquote") return markQuote(tr, place - 1, marker);
  // An item begins with a paragraph, be it an empty one.
  const isFirstOfItem = around.type.name === "listItem" && $words.index(-1) === 0;
  if (isFirstOfItem) tr.insert(place, $words.parent.type.schema.node("paragraph"));
  hideBlock(tr, isFirstOfItem ? place + 2 : place, marker);
}

function hideBlock(tr: Transaction, at: number, marker: string): void {
  const { blockquote } = tr.doc.type.schema.nodes;
  const block = tr.doc.nodeAt(at)!;
  let quoteAt = at;
  if (block.type !== blockquote) {
    const { depth } = tr.doc.resolve(at);
    const range = new NodeRange(tr.doc.resolve(at + 1), tr.doc.resolve(at + block.nodeSize - 1), depth);
    tr.wrap(range, [{ type: blockquote! }]);
  } else if (block.childCount > 1 && block.firstChild!.isTextblock && block.firstChild!.content.size === 0) {
    // An empty line at the start is where somebody goes on outside of the passage.
    tr.lift(tr.doc.resolve(at + 2).blockRange()!, 0);
    quoteAt += block.firstChild!.nodeSize;
  }
  markQuote(tr, quoteAt, marker);
}

/** A hidden passage is pasted as one, not as words in the middle of others. So are lines, as of code or a table. */
function withClosedPassages({ content, openStart, openEnd }: Slice): Slice {
  const isWhole = (block: Node | null) =>
    keptBackBy(block) !== "" || (block?.type.spec.code === true && block.textContent.includes("\n"));
  return new Slice(
    content,
    isWhole(content.firstChild) ? 0 : openStart,
    isWhole(content.lastChild) ? 0 : openEnd,
  );
}

/** Whoever takes whole lines of a hidden passage elsewhere does not think of its marker. */
function withMarkerOfLines(slice: Slice, { state }: EditorView): Slice {
  const { $from, $to } = state.selection;
  const passage = markedQuoteAround(state.selection, MARKER_OR_AUDIENCE);
  if (!passage) return withMarkerAbove(slice, state);
  const { from, quote } = passage;
  const marker = keptBackBy(quote);
  const words = from + 2 + marker.length;
  const start = Math.max($from.pos, words);
  const isWithinLine =
    $from.sameParent($to) &&
    $from.parent.isTextblock &&
    (start > Math.max($from.start(), words) || $to.pos < $to.end());
  if (isWithinLine || start > $to.pos) return slice;
  const lines = quote.cut(start - from - 1, $to.pos - from - 1);
  return new Slice(Fragment.from(withMarker(lines, marker)), 0, 0);
}

/** The same where the selection goes on below the passage. */
function withMarkerAbove(slice: Slice, { doc, selection: { $from, $to } }: EditorState): Slice {
  for (let depth = $from.sharedDepth($to.pos) + 1; depth <= $from.depth; depth += 1) {
    const quote = $from.node(depth);
    const marker = keptBackBy(quote);
    if (marker === "") continue;
    const from = $from.before(depth);
    const start = Math.max($from.pos, from + 2 + marker.length);
    if (textAt(doc, start, $from.end(depth)).trim() === "") return slice;
    const lines = withMarker(quote.cut(start - from - 1), marker);
    return new Slice(withFirst(slice.content, lines, depth), depth - 1, slice.openEnd);
  }
  return slice;
}

/** `depth`: how far in the first block stands that gives way, from 1. */
function withFirst(content: Fragment, block: Node, depth: number): Fragment {
  const first = content.firstChild!;
  return content.replaceChild(
    0,
    depth === 1 ? block : first.copy(withFirst(first.content, block, depth - 1)),
  );
}

function withMarker(quote: Node, marker: string): Node {
  const text = Fragment.from(quote.type.schema.text(marker));
  const first = quote.firstChild!;
  const { paragraph } = quote.type.schema.nodes;
  return quote.copy(
    first.type === paragraph
      ? quote.content.replaceChild(0, first.copy(text.append(first.content)))
      : Fragment.from(paragraph!.create(null, text)).append(quote.content),
  );
}

/**
 * Inside a list or a quote, a passage goes below that, to stand on its own. One whose words were cut gives way to it, and one
 * that is as secret takes it in.
 */
function pasteBelow(
  { selection, tr }: Pick<EditorState, "selection" | "tr">,
  { content }: Slice,
): Transaction | null {
  if (selection.$from.depth < 2 || !content.content.some((block) => keptBackBy(block) !== "")) return null;
  const { $from } = tr.deleteSelection().selection;
  const marker = keptBackBy($from.node(1));
  const isSpent = marker !== "" && $from.node(1).content.size === marker.length + 2;
  const pasted = content.firstChild!;
  if (!isSpent && content.childCount === 1 && keptBackBy(pasted).trimEnd() === marker.trimEnd()) {
    const lines = pasted.content.cut(1 + keptBackBy(pasted).length);
    return tr.replaceSelection(Slice.maxOpen(lines)).scrollIntoView();
  }
  const place = isSpent ? $from.before(1) : $from.after(1);
  tr.replaceWith(place, $from.after(1), content);
  return tr.setSelection(TextSelection.near(tr.doc.resolve(place + content.size), -1)).scrollIntoView();
}

function dropBelow(view: EditorView, event: DragEvent, slice: Slice, isMoved: boolean): Transaction | null {
  const place = view.posAtCoords({ left: event.clientX, top: event.clientY });
  if (!place) return null;
  const { tr } = view.state;
  if (isMoved) tr.deleteSelection();
  tr.setSelection(TextSelection.near(tr.doc.resolve(tr.mapping.map(place.pos))));
  return pasteBelow({ selection: tr.selection, tr }, slice);
}

/**
 * At either end of a marker, neither Backspace nor Delete breaks it; inside, one can change it. Between two passages that are
 * alike, Backspace joins them.
 */
function eraseAtMarker({ selection, doc, tr }: EditorState, isForwards: boolean): Transaction | null {
  const { $from, empty } = selection;
  const depth = $from.depth - 1;
  if (!empty || depth < 1) return null;
  const quote = $from.node(depth);
  const marker = keptBackBy(quote);
  const at = $from.before(depth);
  const start = at + 2;
  const words = start + marker.length;
  const isAtEnd = !isForwards && $from.pos >= start + marker.trimEnd().length && $from.pos <= words;
  if (marker === "" || ($from.pos !== start && !isAtEnd))
    return !isForwards && isAtMarkerInside(doc, $from.pos) ? tr : null;
  if (quote.content.size === marker.length + 2) {
    tr.delete(start, words).setMeta("shown", true);
    return tr.lift(tr.selection.$from.blockRange()!, depth - 1);
  }
  if (isForwards) return tr.setSelection(TextSelection.create(doc, words));
  const above = doc.resolve(at).nodeBefore;
  const isAlike = keptBackBy(above).trimEnd() === marker.trimEnd();
  return isAlike && above!.lastChild!.type.name === "paragraph" ? tr.delete(at - 2, words) : tr;
}

/** At the marker of a passage that begins in the midst of a quote, and that has words. */
function isAtMarkerInside(document: Node, caret: number): boolean {
  const { from, to, marker, markerLength } = keptLineAt(document, caret) ?? { marker: null };
  if (marker === null || markerLength === 0 || to === from + markerLength) return false;
  const place = caret - document.resolve(caret).before(1);
  return place === from || (place >= from + marker.length && place <= from + markerLength);
}

function dispatchIfAny(view: EditorView, tr: Transaction | null): boolean {
  if (tr) view.dispatch(tr);
  return tr !== null;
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

const isSpoiler = (marker: string | null): boolean => marker?.startsWith("[spoiler:") === true;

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
  addKeyboardShortcuts() {
    const erase = (isForwards: boolean) => () => {
      const { state, view } = this.editor;
      return dispatchIfAny(view, eraseAtMarker(state, isForwards));
    };
    return {
      Backspace: erase(false),
      "Mod-Backspace": erase(false),
      Delete: erase(true),
      "Mod-Delete": erase(true),
    };
  },
  addProseMirrorPlugins: () => [
    new Plugin({
      appendTransaction: keepHidden,
      props: {
        transformCopied: withMarkerOfLines,
        transformPasted: withClosedPassages,
        handlePaste: (view, _event, slice) => dispatchIfAny(view, pasteBelow(view.state, slice)),
        handleDrop: (view, event, slice, isMoved) =>
          dispatchIfAny(view, dropBelow(view, event, slice, isMoved)),
        decorations: ({ doc }) => {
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
  ],
});
