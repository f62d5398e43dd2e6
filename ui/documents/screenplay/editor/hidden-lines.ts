/**
 * In a screenplay, the sign that hides a passage is a part of its text. What it hides stays hidden however the text is
 * written anew, divided or joined, until somebody removes the sign alone.
 */
import { Extension } from "@tiptap/core";
import { isHistoryTransaction } from "@tiptap/pm/history";
import { keymap } from "@tiptap/pm/keymap";
import { Fragment, Slice, type Node } from "@tiptap/pm/model";
import { Plugin, TextSelection, type Command, type EditorState, type Transaction } from "@tiptap/pm/state";
import { Mapping } from "@tiptap/pm/transform";
import type { EditorView } from "@tiptap/pm/view";

import {
  judgeLines,
  MAY_KEEP,
  writtenLines,
  type Line,
  type WrittenLine,
} from "../../../editing/rich-text/kept-passages.ts";
import { elementTypeOf } from "../editor-document.ts";
import { isSpoken } from "../elements.ts";

/** What opens a passage, with the white space after it. */
const SIGN = /^[^\p{L}[]*\[(?:spoiler:\w+|audience:[^\]]+)\\?\][ \t]*/iu;

/** Every piece that is not text, such as a link, counts as one letter. */
const textAt = (doc: Node, from: number, to: number) => doc.textBetween(from, to, "\ufffc", "\ufffc");

interface Passage extends Line {
  sign: string;
}

function passagesOf(doc: Node, lines: readonly Line[]): Passage[] {
  const passages: Passage[] = [];
  for (const line of lines) {
    if (line.marker === null) continue;
    const sign = SIGN.exec(textAt(doc, line.from, line.to))?.[0] ?? "";
    const last = passages.at(-1);
    if (last && sign === "") last.to = line.to;
    else passages.push({ ...line, sign });
  }
  return passages;
}

const BLANK: WrittenLine = { sign: "", words: "", from: null };

/** The lines of the blocks that a range touches, with the whole speeches, for a passage goes on through a speech. */
function linesAround(doc: Node, start: number, end: number): Line[] {
  // Nothing is written of an empty block, so it ends no speech.
  const isSpeech = (index: number) => {
    const block = doc.maybeChild(index);
    return block !== null && (block.content.size === 0 || isSpoken(elementTypeOf(block.type.name)));
  };
  let first = doc.resolve(start).index(0);
  let last = doc.resolve(end).index(0);
  while (isSpeech(first)) first -= 1;
  while (isSpeech(last + 1)) last += 1;
  const top = doc.resolve(0);
  const from = top.posAtIndex(Math.max(first, 0));
  const to = top.posAtIndex(Math.min(last + 1, doc.childCount));

  const written: WrittenLine[] = [];
  const empty: WrittenLine[] = [];
  let isInSpeech = false;
  doc.nodesBetween(from, to, (node, at) => {
    if (!node.isTextblock) return true;
    const type = elementTypeOf(node.type.name);
    const lines = [...writtenLines(node, at, "")];
    const goesOn = isInSpeech && isSpoken(type);
    if (lines.every(({ words }) => words.trim() === "")) empty.push(...lines);
    else if (goesOn) written.push(...lines.filter(({ words }) => words.trim() !== ""));
    else written.push(BLANK, ...lines);
    if (node.content.size > 0)
      isInSpeech = goesOn || (type === "character" && !MAY_KEEP.test(node.textContent));
    return false;
  });
  written.push(BLANK, ...empty);
  return judgeLines(written);
}

function keepHidden(
  changes: readonly Transaction[],
  before: EditorState,
  { doc, tr }: EditorState,
): Transaction | null {
  const isTaken = (change: Transaction) =>
    change.getMeta("loaded") || change.getMeta("shown") || isHistoryTransaction(change);
  if (!changes.some((change) => change.docChanged) || changes.some(isTaken)) return null;
  const start = before.doc.content.findDiffStart(doc.content);
  if (start === null) return null;
  const end = before.doc.content.findDiffEnd(doc.content)!;
  const lines = linesAround(before.doc, Math.min(start, end.a), Math.max(start, end.a));
  if (lines.every(({ marker }) => marker === null)) return null;
  // Most keys only change words.
  const edited = linesAround(doc, Math.min(start, end.b), Math.max(start, end.b));
  if (edited.length === lines.length && edited.every(({ marker }, index) => marker === lines[index]!.marker))
    return null;

  const now = new Mapping(changes.flatMap((change) => change.mapping.maps));
  const placeOf = (position: number, side: -1 | 1) => tr.mapping.map(now.map(position, side), side);
  for (const { from, to, marker, sign } of passagesOf(before.doc, lines)) {
    const letters = Array.from(sign, (_letter, index) => now.mapResult(from + index));
    const whole = sign.trimEnd().length;
    const isWhole = letters.every(
      ({ pos, deletedAfter }, index) => index >= whole || (!deletedAfter && pos === letters[0]!.pos + index),
    );
    // A line that had the sign stays hidden, also while it is written anew.
    const isRewritten = !isWhole && !now.mapResult(from - 1).deletedAfter;
    const startNow = () => {
      if (isRewritten) return placeOf(from, -1);
      return placeOf(isWhole ? from : from + sign.length, 1);
    };
    for (let done = -1; ;) {
      const start = startNow();
      const end = Math.max(start, placeOf(to, -1));
      const bare = linesAround(tr.doc, start, end).find(
        (line) =>
          line.marker === null &&
          line.from > done &&
          ((isRewritten && line.from <= start && start <= line.to) ||
            textAt(tr.doc, Math.max(start, line.from), Math.min(end, line.to)).trim() !== ""),
      );
      if (!bare) break;
      const steps = tr.steps.length;
      const caret = tr.selection;
      for (const { pos, deletedAfter } of letters) {
        const place = tr.mapping.map(pos);
        const isThere = place >= bare.from && place < tr.mapping.slice(steps).map(bare.to);
        if (!deletedAfter && isThere) tr.delete(place, place + 1);
      }
      done = bare.from;
      const place = Math.max(startNow(), done);
      // Whoever writes in front of a passage goes on there.
      const isInFront = isWhole && tr.steps.length > steps && caret.empty && caret.from === place;
      hideFrom(tr, place, marker!);
      if (isInFront) tr.setSelection(TextSelection.create(tr.doc, place));
    }
  }
  return tr.docChanged ? tr : null;
}

/** Hides the rest of a line, and what goes on below it. Words in front of it stay as they are. */
function hideFrom(tr: Transaction, place: number, marker: string): void {
  const $place = tr.doc.resolve(place);
  const { schema } = tr.doc.type;
  const quote = /^[ \t]*\\?>[ \t]*/.exec(textAt(tr.doc, place, $place.end()))?.[0].length ?? 0;
  tr.replaceWith(place, place + quote, schema.text(`> ${marker} `));
  if ($place.parentOffset > 0 && $place.nodeBefore?.type.name !== "hardBreak")
    tr.insert(place, schema.node("hardBreak"));
}

/** The sign goes by itself, and is chosen first, so that nobody shows a passage in passing. */
const eraseSign =
  (isForwards: boolean): Command =>
  ({ doc, selection, tr }, dispatch) => {
    const { from, to, empty } = selection;
    const passage = passagesOf(doc, linesAround(doc, from, to)).findLast((line) => line.from <= from);
    if (!passage || passage.sign === "") return false;
    const { from: start, sign } = passage;
    const end = start + sign.length;
    const isBehind = to >= start + sign.trimEnd().length && to <= end;
    if (empty ? (isForwards ? from !== start : !isBehind) : from !== start || !isBehind) return false;
    const hidesNothing = textAt(doc, end, passage.to).trim() === "";
    if (empty && !hidesNothing) tr.setSelection(TextSelection.create(doc, start, end));
    else tr.delete(start, end).setMeta("shown", true);
    dispatch?.(tr);
    return true;
  };

/** Whoever takes whole lines of a hidden passage elsewhere does not think of its sign. */
function withSign(slice: Slice, { state: { doc, selection } }: EditorView): Slice {
  const { from, to } = selection;
  const line = linesAround(doc, from, to).find((other) => other.to > from);
  const first = slice.content.firstChild;
  if (!line?.marker || !first?.isTextblock || to < line.to) return slice;
  const sign = SIGN.exec(textAt(doc, line.from, line.to))?.[0] ?? "";
  const start = line.from + sign.length;
  if ((to === line.to && from > start) || (from <= line.from && sign !== "")) return slice;
  const quote = /^\s*>\s*/.exec(first.textContent)?.[0].length ?? 0;
  // A part of the sign may be selected.
  const words = first.content.cut(sign === "" ? quote : Math.max(0, start - from));
  const marked = first.copy(Fragment.from(doc.type.schema.text(`> ${line.marker} `)).append(words));
  return new Slice(slice.content.replaceChild(0, marked), slice.openStart, slice.openEnd);
}

export const hiddenLines = Extension.create({
  name: "hiddenLines",
  // Its keys come before those that join blocks.
  priority: 1000,
  addProseMirrorPlugins: () => [
    keymap({
      Backspace: eraseSign(false),
      "Mod-Backspace": eraseSign(false),
      Delete: eraseSign(true),
      "Mod-Delete": eraseSign(true),
    }),
    new Plugin({ appendTransaction: keepHidden, props: { transformCopied: withSign } }),
  ],
});
