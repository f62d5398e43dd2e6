/**
 * What was hidden stays so until somebody shows it, wherever an edit leaves it and whatever becomes of its marker. Prose and
 * screenplays write their markers differently, so each brings its own form.
 */
import type { Editor } from "@tiptap/core";
import { isHistoryTransaction } from "@tiptap/pm/history";
import { Fragment, Slice, type Node } from "@tiptap/pm/model";
import { type EditorState, TextSelection, type Transaction } from "@tiptap/pm/state";
import { Mapping, Transform } from "@tiptap/pm/transform";
import type { EditorView } from "@tiptap/pm/view";

import { isAsSecret } from "../../../common/kept-passages.ts";
import type { Line } from "./kept-passages.ts";
import { wentPastOthers } from "./own-letters.ts";

export interface MarkerForm {
  /** The lines of all blocks that a range touches, by their places in the document. */
  linesIn: (document: Node, from: number, to: number) => readonly Line[];
  /** Marks a line that holds words of a passage. What is left of that reaches from `start` to `end`. */
  hide: (tr: Transform, line: Line, start: number, end: number, marker: string) => void;
  /** What is hidden may have its marker further up, so that whatever arrives between them parts the two. */
  goesOn?: boolean;
}

/** Where a place was taken to, and whether what stood behind it is gone. */
type Way = (place: number, side: -1 | 1) => { pos: number; deletedAfter: boolean };

export const keepHidden =
  (form: MarkerForm, { atUndo = false } = {}) =>
  (
    changes: readonly Transaction[],
    { doc: before }: Pick<EditorState, "doc">,
    { doc, tr }: EditorState,
  ): Transaction | null => {
    const isTaken = (change: Transaction) =>
      change.getMeta("loaded") || change.getMeta("shown") || isHistoryTransaction(change) !== atUndo;
    if (!changes.some((change) => change.docChanged) || changes.some(isTaken)) return null;
    const start = before.content.findDiffStart(doc.content);
    if (start === null) return null;
    const end = before.content.findDiffEnd(doc.content)!;
    const lines = form.linesIn(before, Math.min(start, end.a), Math.max(start, end.a));
    if (lines.every(({ marker }) => marker === null)) return null;
    const now = new Mapping(changes.flatMap(({ mapping }) => mapping.maps));
    // Most keys only change words.
    const edited = form.linesIn(doc, Math.min(start, end.b), Math.max(start, end.b));
    if (lines.length === edited.length && lines.every((line, index) => isSame(line, edited[index]!, now)))
      return null;
    hideAgain(tr, form, passagesIn(lines), (place, side) => now.mapResult(place, side));
    if (!tr.docChanged) return null;
    // The new markers can part a passage that has just come in.
    const old = now.invert();
    const isNew = ({ from, markerLength }: Line) =>
      markerLength > 0 &&
      old.mapResult(from).deletedAfter &&
      old.mapResult(from + markerLength).deletedBefore;
    hideAgain(tr, form, passagesIn(edited).filter(isNew), (pos) => ({ pos, deletedAfter: false }));
    return tr;
  };

/**
 * Undo shows what was hidden by the step that it takes back. But once something has arrived in a passage, its parts no longer
 * come together again, and without its own marker the second would be for everybody.
 */
export const keepHiddenAtUndo =
  (form: MarkerForm) =>
  ({ editor, transaction }: { editor: Editor; transaction: Transaction }): void => {
    const past = wentPastOthers();
    if (past === null || (past === "whole" && !form.goesOn)) return;
    const before = { doc: transaction.before };
    const tr = keepHidden(form, { atUndo: true })([transaction], before, editor.state);
    // The history does not count what is appended to an Undo, and would then miss the words that it takes back next.
    if (tr) editor.view.dispatch(tr.setMeta("addToHistory", false));
  };

const isSame = ({ from, to, marker, markerLength }: Line, other: Line, now: Mapping): boolean =>
  marker === other.marker &&
  markerLength === other.markerLength &&
  (marker === null || (now.map(from, -1) >= other.from && now.map(to) <= other.to));

/** Whoever takes whole lines of a hidden passage elsewhere does not think of its marker. Words of one line are mere words. */
export const withMarkers =
  (form: MarkerForm) =>
  (slice: Slice, { state: { doc, selection } }: Pick<EditorView, "state">): Slice => {
    const { $from, $to, from } = selection;
    // Half a marker would hide nothing, and be words for everybody.
    const half = form
      .linesIn(doc, selection.to, selection.to)
      .findLast((other) => from < other.from && other.from < selection.to);
    const isHalf = half && selection.to <= half.from + half.markerLength;
    const to = isHalf ? half.from : selection.to;
    // A passage that begins further down takes its marker along.
    const lines = form.linesIn(doc, from, from);
    const line = lines.find((other) => other.from <= from && to <= other.to);
    if (line && (from > line.from + line.markerLength || to < line.to)) return slice;
    const cut = new Transform(doc.cut(from, to));
    hideAgain(cut, form, passagesIn(lines), (place) => ({
      pos: Math.min(Math.max(place, from), to) - from + $from.depth,
      deletedAfter: place < from || place >= to,
    }));
    return cut.docChanged || isHalf ? new Slice(cut.doc.content, $from.depth, $to.depth) : slice;
  };

/** Whoever pastes a hidden passage gets it whole, not as words in the middle of others. */
export function withWhole({ content, openStart, openEnd }: Slice, isWhole: (block: Node) => boolean): Slice {
  const openUntilWhole = (side: "firstChild" | "lastChild", most: number) => {
    let depth = 0;
    for (let block = content[side]; block && depth < most && !isWhole(block); block = block[side]) depth += 1;
    return depth;
  };
  const start = openUntilWhole("firstChild", openStart);
  const blocks = start === openStart ? content : filled(content, start);
  return new Slice(blocks, start, openUntilWhole("lastChild", openEnd));
}

/** Answers whether the slice holds a passage. */
export function pasteWhole(
  { state: { tr }, dispatch }: EditorView,
  slice: Slice,
  holdsPassage: (block: Node) => boolean,
): boolean {
  if (!slice.content.content.some(holdsPassage)) return false;
  dispatch(behindPasted(tr.replaceSelection(slice)));
  return true;
}

/** The library would take the caret on behind a passage, into the words below. */
export function behindPasted(tr: Transaction): Transaction {
  let end: number | undefined;
  // Behind the first part that changed can stand words that were there before.
  tr.mapping.maps.at(-1)?.forEach((_from, _to, _start, pastedTo) => (end ??= pastedTo));
  const $end = tr.doc.resolve(end ?? tr.selection.to);
  // What one types would replace a rule that is selected.
  return tr
    .setSelection(TextSelection.findFrom($end, -1, true) ?? TextSelection.near($end, -1))
    .scrollIntoView();
}

/** An item whose first words were left behind begins with an empty line, unless it is one of the blocks that are `open`. */
export function filled(content: Fragment, open = 0): Fragment {
  const blocks = content.content.map((block, index) => {
    if (block.isTextblock || block.isLeaf) return block;
    const isOpen = index === 0 && open > 0;
    const inner = filled(block.content, isOpen ? open - 1 : 0);
    return isOpen ? block.copy(inner) : (block.type.createAndFill(block.attrs, inner) ?? block);
  });
  return Fragment.from(blocks);
}

/** Marks anew what is left of some passages, as far as it is not hidden there. */
function hideAgain(tr: Transform, form: MarkerForm, passages: readonly Passage[], way: Way): void {
  const placeOf = (place: number, side: -1 | 1) => tr.mapping.map(way(place, side).pos, side);
  for (const { from, to, marker: before, markerLength } of passages) {
    const letters = Array.from({ length: markerLength }, (_, index) => from + index);
    const left = letters.filter((letter) => {
      const { pos, deletedAfter } = way(letter, 1);
      return !deletedAfter && !tr.mapping.mapResult(pos).deletedAfter;
    });
    const words = placeOf(from + markerLength, 1);
    const now = left.length > 0 ? markerAt(tr.doc, form, placeOf(left[0]!, 1), words) : null;
    // Where it hides nothing, it is no marker.
    if (now === null) for (const letter of left) tr.delete(placeOf(letter, 1), placeOf(letter, 1) + 1);

    const last = from + markerLength - 1;
    const isInPlace = now !== null && left[0] === from && left.at(-1) === last;
    const isUntouched = left.length === markerLength && placeOf(last, 1) - placeOf(from, 1) === last - from;
    // Within a marker, one can write another level. One that nobody touched may have lost another that hid its words too.
    const marker = isInPlace && !isUntouched ? now : before;
    // Who writes its first words anew leaves the line, and means the same passage.
    const isLineLeft = markerLength > 0 && !isInPlace && !way(from - 1, 1).deletedAfter;
    const isRewritten = isLineLeft && left.length < markerLength;
    for (let done = -1; ;) {
      const start = isRewritten ? placeOf(from, -1) : placeOf(from + markerLength, 1);
      const end = Math.max(start, placeOf(to, -1));
      const opening = isLineLeft ? placeOf(from - 1, 1) + 1 : start;
      const isLeftIn = (line: Line) =>
        (isLineLeft && line.from <= opening && opening <= line.to) ||
        textAt(tr.doc, Math.max(start, line.from), Math.min(end, line.to)).trim() !== "";
      const isBare = (line: Line) => line.from > done && !isAsSecret(line.marker, marker) && isLeftIn(line);
      const bare = firstLine(tr.doc, form, Math.max(opening, done), end, isBare);
      if (!bare) break;
      const steps = tr.steps.length;
      form.hide(tr, bare, start, end, marker);
      done = tr.mapping.slice(steps).map(bare.to);
    }
  }
}

/** Looks at a few blocks first: where each of thousands needs a marker, all of them would be read as often. */
function firstLine(
  document: Node,
  form: MarkerForm,
  from: number,
  to: number,
  isWanted: (line: Line) => boolean,
): Line | undefined {
  for (let reach = from + 60; ; reach += reach - from) {
    const line = form.linesIn(document, from, Math.min(reach, to)).find(isWanted);
    if (line || reach >= to) return line;
  }
}

/** The marker that a place is in. One that lost its end can find another "]" among the words behind it, and is none. */
function markerAt(document: Node, form: MarkerForm, place: number, words: number): string | null {
  const lines = form.linesIn(document, place, place);
  const line = lines.find(({ from, markerLength }) => from <= place && place < from + markerLength);
  if (!line) return null;
  const sign = textAt(document, line.from, line.from + line.markerLength).trimEnd();
  const end = line.from + sign.length;
  return place < end && end <= words ? line.marker : null;
}

interface Passage extends Line {
  marker: string;
}

/** Lines that one marker hides. */
export function passagesIn(lines: readonly Line[]): Passage[] {
  const passages: Passage[] = [];
  let isOpen = false;
  for (const line of lines) {
    const { marker, markerLength, to } = line;
    const last = passages.at(-1);
    if (marker === null) isOpen = false;
    else if (isOpen && markerLength === 0 && last!.marker === marker) last!.to = to;
    else isOpen = passages.push({ ...line, marker }) > 0;
  }
  return passages;
}

/** Every piece that is not text, such as a link, counts as one letter. */
export const textAt = (document: Node, from: number, to: number): string =>
  from < to ? document.textBetween(from, to, "\ufffc", "\ufffc") : "";
