import type { Editor } from "@tiptap/core";
import type { Node, Slice } from "@tiptap/pm/model";
import { Transaction } from "@tiptap/pm/state";
import { ReplaceStep, Transform, type Step } from "@tiptap/pm/transform";
import { areAlike, changesBetween, type ListChange } from "../../../common/list-changes.ts";
import "./own-letters.ts";

export interface ChangedPart {
  /** The same place in both. */
  start: number;
  endBefore: number;
  endAfter: number;
}

/** Null for equal documents. */
export function changedPart(before: Node, after: Node): ChangedPart | null {
  const start = before.content.findDiffStart(after.content);
  if (start === null) return null;
  const { a, b } = before.content.findDiffEnd(after.content)!;
  // Equal letters on both sides of a change can be counted twice.
  const overlap = Math.max(0, start - Math.min(a, b));
  return { start, endBefore: a + overlap, endAfter: b + overlap };
}

/**
 * Shows a text that was not typed here. `typed` is what the text until then reads as. Only what differs from that is changed:
 * what no text keeps stays, such as an empty line in which somebody is about to write.
 */
export function showDocument(editor: Editor, document: Node, typed: Node, isOwn: boolean): void {
  const reading = new Transform(editor.state.doc);
  const isRead = replaceChanged(reading, typed) && !reading.steps.some(bringsWords);
  let { tr } = editor.state;
  if (!isRead || !replaceChanged(tr, document, reading)) replaceChanged((tr = editor.state.tr), document);
  if (tr.docChanged) editor.view.dispatch(tr.setMeta("loaded", true).setMeta("addToHistory", isOwn));
}

/** Where the text has a word in another place than the editor, the two cannot be laid side by side. */
function bringsWords(step: Step): boolean {
  const { content } = (step as ReplaceStep).slice;
  const words = content.textBetween(0, content.size, "", ({ type }) =>
    type.name === "hardBreak" ? "" : type.name,
  );
  return words.trim() !== "";
}

/** More differences than this are another text, and take too long to find and to replace one by one. */
const MOST_DIFFERENCES = 200;

/**
 * Makes `after` of a document. Only what differs is replaced, each word for itself, so that the caret and the way back stay.
 * With a `reading` of the document, only what differs from that; answers whether it could be done.
 */
export function replaceChanged(tr: Transform, after: Node, reading = new Transform(tr.doc)): boolean {
  const before = reading.doc;
  const back = reading.mapping.invert();
  const head = tr instanceof Transaction ? tr.selection.head : 0;
  const caret = before.resolve(reading.mapping.map(head)).index(0);
  const isStep = (from: number, to: number, slice: Slice) => {
    try {
      return from <= to && !!tr.step(new ReplaceStep(from, to, slice));
    } catch {
      return false;
    }
  };
  // Where "One." and "Two." became "One!", "New." and "Two!", the blocks from 0 to 2 become those from 0 to 3.
  const replaceBlocks = (start: number, end: number, freshStart: number, freshEnd: number): boolean => {
    const [old, fresh] = [piecesOf(before, start, end), piecesOf(after, freshStart, freshEnd)];
    const isReplaced = (from: number, to: number, freshFrom: number, freshTo: number) => {
      const sliceOf = (ends: number) =>
        after.slice(fresh.places[freshFrom + ends]!, fresh.places[freshTo - ends]);
      const [first, last] = [old.places[from]!, old.places[to]!];
      if (back.mapResult(first).deletedAcross || back.mapResult(last).deletedAcross) return false;
      // What no text keeps stands behind new words, and before those at the start of a line.
      const side = first < last || before.resolve(first).parentOffset === 0 ? 1 : -1;
      const [start, end] = [back.map(first, -1), back.map(last, 1)];
      // What parts two lists comes between them where an empty line has parted them already.
      let ends = 0;
      while (isEnd(fresh.keys[freshFrom + ends]) && fresh.keys[freshTo - 1 - ends]!.startsWith("{"))
        ends += 1;
      const isParted = ends > 0 && start < end && back.map(first, 1) >= back.map(last, -1);
      return (
        isStep(back.map(first, side), back.map(last, first < last ? -1 : side), sliceOf(0)) ||
        (isParted && isStep(start + ends, start + ends, sliceOf(ends))) ||
        isStep(start, end, sliceOf(0))
      );
    };
    const changes = changesBetween(old.keys, fresh.keys, MOST_DIFFERENCES);
    if (!changes) {
      // The block with the caret is no further down than it was, counted from the start or from the end.
      const last = Math.max(freshStart + caret - start, freshEnd + caret - end);
      const words = before.child(caret).textContent;
      const near = after.children.slice(0, Math.min(last + 1, freshEnd));
      const became = near.findLastIndex(({ textContent }) => areAlike(words, textContent));
      const isFound = start <= caret && caret < end && became >= freshStart;
      if (!isFound || end - start + freshEnd - freshStart === 2)
        return isReplaced(0, old.keys.length, 0, fresh.keys.length);
      return (
        replaceBlocks(caret + 1, end, became + 1, freshEnd) &&
        replaceBlocks(caret, caret + 1, became, became + 1) &&
        replaceBlocks(start, caret, freshStart, became)
      );
    }
    let limit = old.keys.length;
    for (let change = changes.pop(); change; change = changes.pop()) {
      let { start: from, end: to, place } = change;
      const { length } = change.items;
      const done = changes.at(-1)?.end ?? 0;
      // A paragraph comes and goes whole, and a word with the space before it: whose these are, Undo minds.
      while (
        from > done &&
        /^(\{|\[" ",)/.test(old.keys[to - 1]!) &&
        old.keys[to - 1] === fresh.keys[place + length - 1]
      )
        [from, to, place] = [from - 1, to - 1, place - 1];
      // What comes between two paragraphs parts neither.
      while (isEnd(old.keys[from]) && old.keys[from] === fresh.keys[place] && to < limit)
        [from, to, place] = [from + 1, to + 1, place + 1];
      limit = from;
      // "> one" becomes "one" only when both ends of the quote go together, and so does all between them.
      if (!isReplaced(from, to, place, place + length)) return isReplaced(0, to, 0, place + length);
    }
    return true;
  };
  // From the end, so that the places before it stay true.
  return changedBlocks(before, after)
    .toReversed()
    .every(({ start, end, place, items }) => replaceBlocks(start, end, place, place + items.length));
}

export function changedBlocks(before: Node, after: Node): ListChange[] {
  const [was, items] = [before.children.map(asText), after.children.map(asText)];
  return changesBetween(was, items, MOST_DIFFERENCES) ?? [{ start: 0, end: was.length, items, place: 0 }];
}

const texts = new WeakMap<Node, string>();

function asText(block: Node): string {
  const text = texts.get(block) ?? JSON.stringify(block);
  texts.set(block, text);
  return text;
}

/**
 * The words of some blocks, and the places between them. Whatever holds words has a piece before and one behind them: those
 * of "- one two" are a list, an item, a paragraph, "one", " ", "two", and the ends of the three.
 */
function piecesOf(document: Node, start: number, end: number): { keys: string[]; places: number[] } {
  const keys: string[] = [];
  const places = [document.resolve(0).posAtIndex(start)];
  const add = (key: unknown, size: number) => {
    keys.push(JSON.stringify(key));
    places.push(places.at(-1)! + size);
  };
  const addNode = (node: Node): void => {
    if (node.isText) for (const word of node.text!.match(/\s+|\S+/g)!) add([word, node.marks], word.length);
    else if (node.isLeaf) add(node, node.nodeSize);
    else {
      add({ [node.type.name]: node.attrs }, 1);
      node.children.forEach(addNode);
      // A heading can become a paragraph, but no list can.
      add(node.isTextblock ? "" : node.type.name, 1);
    }
  };
  document.children.slice(start, end).forEach(addNode);
  return { keys, places };
}

/** Whether a piece is the end of something that holds words. */
const isEnd = (key = "") => key.startsWith('"');
