/**
 * In a screenplay, the sign that hides a passage is a part of its text. What it hides stays hidden however the text is
 * written anew, divided or joined, until somebody removes the sign alone.
 */
import { Extension } from "@tiptap/core";
import { keymap } from "@tiptap/pm/keymap";
import type { Node, Slice } from "@tiptap/pm/model";
import { Plugin, TextSelection, Transaction, type Command } from "@tiptap/pm/state";
import type { Transform } from "@tiptap/pm/transform";

import { judge, markerInPlaceOf, type Verdict } from "../../../../common/kept-passages.ts";
import {
  keepHidden,
  keepHiddenAtUndo,
  passagesIn,
  pasteWhole,
  textAt,
  withMarkers,
  withWhole,
  type MarkerForm,
} from "../../../editing/rich-text/hide-again.ts";
import { judgedLine, MAY_KEEP, type Line } from "../../../editing/rich-text/kept-passages.ts";
import { editorDocumentToScript, elementsOfBlock, elementTypeOf } from "../editor-document.ts";
import { isSpoken } from "../elements.ts";
import { plainBlock } from "./script-nodes.ts";

/** Whatever signs and capitals the writer of a script needs, it keeps all letters in their order. */
const lettersIn = (text: string): number => text.toUpperCase().match(/[\p{L}\p{N}]/gu)?.length ?? 0;

const OPEN: Verdict = { marker: null, opens: false };

/** The lines of the blocks that a range touches, with the whole speeches, for a passage goes on through a speech. */
function linesAround(doc: Node, start: number, end: number): Line[] {
  // Nothing is written of an empty block, so it ends no speech. Nor do two columns that begin without a name.
  const isSpeech = (index: number) => {
    let block = doc.maybeChild(index);
    while (block && !block.isTextblock) block = block.firstChild;
    return block !== null && (block.textContent.trim() === "" || isSpoken(elementTypeOf(block.type.name)));
  };
  let first = doc.resolve(start).index(0);
  let last = doc.resolve(end).index(0);
  while (isSpeech(first)) first -= 1;
  while (isSpeech(last + 1)) last += 1;
  first = Math.max(first, 0);
  const content = doc.children.slice(first, last + 1).map(plainBlock);
  const text = editorDocumentToScript({ type: "doc", content }, null);
  const verdictAt = judge(text);
  let lineStart = 0;
  const verdicts = text.split("\n").flatMap((words) => {
    const verdict = verdictAt(lineStart);
    lineStart += words.length + 1;
    return Array<Verdict>(lettersIn(words)).fill(verdict);
  });

  const top = doc.resolve(0);
  const lines: Line[] = [];
  let letters = 0;
  doc.nodesBetween(top.posAtIndex(first), top.posAtIndex(Math.min(last + 1, doc.childCount)), (node, at) => {
    if (!node.isTextblock) return true;
    let from = at + 1;
    const written = elementsOfBlock(plainBlock(node))[0]!.text.split("\n");
    const words = node.textBetween(0, node.content.size, "", ({ type }) =>
      type.name === "hardBreak" ? "\n" : "\ufffc",
    );
    for (const [index, line] of words.split("\n").entries()) {
      const count = lettersIn(written[index]!);
      lines.push(judgedLine(line, from, (count > 0 && verdicts[letters]) || OPEN));
      letters += count;
      from += line.length + 1;
    }
    return false;
  });
  return lines;
}

/** One that lost its ">" hides nothing, and would be printed behind a new one. */
const SIGN = /^[ \t]*(?:\\?>[ \t]*)?(?:(\[(?:spoiler:\w+|audience:[^\]]+)\])[ \t]*)?/i;

/**
 * Hides the rest of a line, and what goes on below it. Words in front of it stay as they are. The space behind them is hidden
 * too: Undo can bring back words in its place.
 */
function hideRest(tr: Transform, line: Line, start: number, _end: number, marker: string): void {
  const place = line.from + textAt(tr.doc, line.from, start).trimEnd().length;
  const isInFront = place > line.from;
  const [sign, own] = SIGN.exec(textAt(tr.doc, place, line.to))!;
  const caret = tr instanceof Transaction && tr.selection.empty ? tr.selection.from : null;
  const { schema } = tr.doc.type;
  const markerLength = isInFront ? 0 : line.markerLength;
  const before = markerLength > 0 ? line.marker : (own ?? null);
  tr.replaceWith(
    place,
    place + Math.max(sign.length, markerLength),
    schema.text(`> ${markerInPlaceOf(before, marker)} `),
  );
  if (!isInFront) return;
  tr.insert(place, schema.node("hardBreak"));
  // Whoever writes in front of a passage goes on there.
  if (tr instanceof Transaction && caret === place) tr.setSelection(TextSelection.create(tr.doc, place));
}

const FORM: MarkerForm = { linesIn: linesAround, hide: hideRest, goesOn: true };

/** The sign goes by itself, and is chosen first, so that nobody shows a passage in passing. */
const eraseSign =
  (isForwards: boolean): Command =>
  ({ doc, selection, tr }, dispatch) => {
    const { from, to, empty } = selection;
    const passage = passagesIn(linesAround(doc, from, to)).findLast((line) => line.from <= from);
    if (!passage || passage.markerLength === 0) return false;
    const { from: start, markerLength } = passage;
    const end = start + markerLength;
    const isBehind = to >= start + textAt(doc, start, end).trimEnd().length && to <= end;
    if (empty ? (isForwards ? from !== start : !isBehind) : from !== start || !isBehind) return false;
    const hidesNothing = textAt(doc, end, passage.to).trim() === "";
    if (empty && !hidesNothing) tr.setSelection(TextSelection.create(doc, start, end));
    else tr.delete(start, end).setMeta("shown", true);
    dispatch?.(tr);
    return true;
  };

const mayKeep = (block: Node): boolean => MAY_KEEP.test(block.textContent);

/**
 * A passage goes on through a speech only below the speaker's name, which must not end up in another line. Nor must the words
 * behind it end up in the speech.
 */
function withSpeaker(slice: Slice): Slice {
  const { lastChild } = slice.content;
  const isName = ({ type }: Node) => elementTypeOf(type.name) === "character";
  const isLastSpoken = (block: Node) => block === lastChild && isSpoken(elementTypeOf(block.type.name));
  const isSpeech = slice.content.content.some(mayKeep);
  return withWhole(
    slice,
    (block) => block.isTextblock && (mayKeep(block) || (isSpeech && (isName(block) || isLastSpoken(block)))),
  );
}

export const hiddenLines = Extension.create({
  name: "hiddenLines",
  // Its keys come before those that join blocks.
  priority: 1000,
  onTransaction: keepHiddenAtUndo(FORM),
  addProseMirrorPlugins: () => [
    keymap({
      Backspace: eraseSign(false),
      "Mod-Backspace": eraseSign(false),
      Delete: eraseSign(true),
      "Mod-Delete": eraseSign(true),
    }),
    new Plugin({
      appendTransaction: keepHidden(FORM),
      props: {
        transformCopied: withMarkers(FORM),
        transformPasted: withSpeaker,
        handlePaste: (view, _event, slice) => pasteWhole(view, slice, mayKeep),
      },
    }),
  ],
});
