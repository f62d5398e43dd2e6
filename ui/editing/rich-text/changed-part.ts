import type { Editor } from "@tiptap/core";
import { Fragment, type Node } from "@tiptap/pm/model";
import type { Selection, Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";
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
 * Shows a text that was not typed here. `typed` is what the person had written until then, where the rest was saved elsewhere:
 * that stays when they take back their own words.
 */
export function showDocument(editor: Editor, document: Node, typed: (() => Node) | null): void {
  const show = (shown: Node, isOwn: boolean) => {
    const { tr } = editor.state;
    replaceChanged(tr, withCaretLine(shown, tr.selection));
    if (tr.docChanged) editor.view.dispatch(tr.setMeta("loaded", true).setMeta("addToHistory", isOwn));
  };
  // What no text keeps, such as a paragraph that was emptied, goes as their own change, or Undo could not fill it again.
  if (typed && editor.can().undo()) show(typed(), true);
  show(document, !typed);
}

/** More differences than this are another text, and take too long to find and to replace one by one. */
const MOST_DIFFERENCES = 200;

/**
 * Makes `after` of a document. Only what differs is replaced, each word for itself, so that the caret and the way back stay.
 * So does the space behind which somebody is about to write on, which no text keeps.
 */
export function replaceChanged(tr: Transaction, after: Node): void {
  const before = tr.doc;
  const caret = tr.selection.$head.index(0);
  // Where "One." and "Two." became "One!", "New." and "Two!", the blocks from 0 to 2 become those from 0 to 3.
  const replaceBlocks = (start: number, end: number, freshStart: number, freshEnd: number): void => {
    const [old, fresh] = [piecesOf(before, start, end), piecesOf(after, freshStart, freshEnd)];
    const isReplaced = (from: number, to: number, freshFrom: number, freshTo: number) => {
      const slice = after.slice(fresh.places[freshFrom]!, fresh.places[freshTo]);
      try {
        return tr.step(new ReplaceStep(old.places[from]!, old.places[to]!, slice));
      } catch {
        return null;
      }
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
        return void isReplaced(0, old.keys.length, 0, fresh.keys.length);
      replaceBlocks(caret + 1, end, became + 1, freshEnd);
      replaceBlocks(caret, caret + 1, became, became + 1);
      return replaceBlocks(start, caret, freshStart, became);
    }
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
      if (isReplaced(from, to, place, place + length)) continue;
      // "> one" becomes "one" only when both ends of the quote go together, and so does all between them.
      isReplaced(0, to, 0, place + length);
      break;
    }
  };
  // From the end, so that the places before it stay true.
  for (const { start, end, place, items } of changedBlocks(before, after).toReversed())
    replaceBlocks(start, end, place, place + items.length);
}

function changedBlocks(before: Node, after: Node): ListChange[] {
  const [was, items] = [before.children.map(asText), after.children.map(asText)];
  return changesBetween(was, items, MOST_DIFFERENCES) ?? [{ start: 0, end: was.length, items, place: 0 }];
}

/** Somebody is about to write in an empty line. No text keeps it, but their next words are not to end up in another. */
function withCaretLine(document: Node, { $head }: Selection): Node {
  const index = $head.index(0);
  if ($head.depth !== 1 || $head.parent.content.size > 0) return document;
  const gone = changedBlocks($head.doc, document).find(({ start, end }) => start <= index && index < end);
  if (!gone) return document;
  const place = gone.place + Math.min(index - gone.start, gone.items.length);
  return document.copy(Fragment.from(document.children.toSpliced(place, 0, $head.parent)));
}

const asText = (block: Node): string => JSON.stringify(withoutLastSpace(block));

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
      const { children, nodeSize } = withoutLastSpace(node);
      add({ [node.type.name]: node.attrs }, 1);
      children.forEach(addNode);
      // A heading can become a paragraph, but no list can.
      add(node.isTextblock ? "" : node.type.name, 1 + node.nodeSize - nodeSize);
    }
  };
  document.children.slice(start, end).forEach(addNode);
  return { keys, places };
}

function withoutLastSpace(node: Node): Node {
  const { text = "" } = node.lastChild ?? {};
  if (!node.isTextblock || node.type.spec.code || !/[ \t]$/.test(text)) return node;
  return node.cut(0, node.content.size - (text.length - text.replace(/(?<![ \t])[ \t]+$/, "").length));
}
