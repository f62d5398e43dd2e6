import type { Editor } from "@tiptap/core";
import { Fragment, type Node } from "@tiptap/pm/model";
import type { Selection, Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";
import { areAlike, changesBetween } from "../../../common/list-changes.ts";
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

/** A stretch of one list, and what stands in its place in another. */
interface Change {
  start: number;
  end: number;
  freshStart: number;
  freshEnd: number;
}

/**
 * Makes `after` of a document. Only what differs is replaced, each word for itself, so that the caret and the way back stay.
 * So does the space behind which somebody is about to write on, which no text keeps.
 */
export function replaceChanged(tr: Transaction, after: Node): void {
  const before = tr.doc;
  const caretBlock = tr.selection.$head.index(0);
  const replaceBlocks = (blocks: Change): void => {
    const old = piecesOf(before, blocks.start, blocks.end);
    const fresh = piecesOf(after, blocks.freshStart, blocks.freshEnd);
    const changes = changesOf(old.keys, fresh.keys);
    const parts = changes ? [] : dividedAt(caretBlock, blocks, before, after);
    if (parts.length > 0) return parts.forEach(replaceBlocks);

    const isReplaced = ({ start, end, freshStart, freshEnd }: Change) => {
      const slice = after.slice(fresh.places[freshStart]!, fresh.places[freshEnd]);
      try {
        return !tr.maybeStep(new ReplaceStep(old.places[start]!, old.places[end]!, slice)).failed;
      } catch {
        // A list cannot be left without an item, for instance.
        return false;
      }
    };
    // "> one" becomes "one" only when both ends of the quote go together, and so does all between them.
    let rest: Change | null = null;
    for (const { start, end, freshStart, freshEnd } of changes ?? [allOf(old.keys, fresh.keys)]) {
      // A new word comes with the spaces around it: the one that is there may go with an Undo.
      const space = start === end && old.keys[start - 1]?.startsWith('[" ",') ? 1 : 0;
      const last: Pick<Change, "end" | "freshEnd"> = rest ?? { end, freshEnd };
      const whole = { ...last, start: start - space, freshStart: freshStart - space };
      rest = isReplaced(whole) ? null : whole;
    }
    if (rest) isReplaced({ ...rest, start: 0, freshStart: 0 });
  };
  for (const blocks of changedBlocks(before, after)) replaceBlocks(blocks);
}

function changedBlocks(before: Node, after: Node): Change[] {
  const [was, is] = [before.children.map(asText), after.children.map(asText)];
  return changesOf(was, is) ?? [allOf(was, is)];
}

/** Somebody is about to write in an empty line. No text keeps it, but their next words are not to end up in another. */
function withCaretLine(document: Node, { $head }: Selection): Node {
  const index = $head.index(0);
  if ($head.depth !== 1 || $head.parent.content.size > 0) return document;
  const gone = changedBlocks($head.doc, document).find(({ start, end }) => start <= index && index < end);
  if (!gone) return document;
  const place = Math.min(gone.freshStart + index - gone.start, gone.freshEnd);
  return document.copy(Fragment.from(document.children.toSpliced(place, 0, $head.parent)));
}

const allOf = (was: readonly string[], is: readonly string[]): Change => ({
  start: 0,
  end: was.length,
  freshStart: 0,
  freshEnd: is.length,
});

/** The last comes first, so that the places before each stay true. Null when there are too many. */
function changesOf(was: readonly string[], is: readonly string[]): Change[] | null {
  let [done, more] = [0, 0];
  const changes = changesBetween(was, is, MOST_DIFFERENCES)?.map(({ start, end, items }) => {
    // A paragraph comes and goes whole, not as its words with the end of the one above: whose the two are, Undo minds.
    const moved = start === end ? items : items.length === 0 ? was.slice(start, end) : [];
    let back = 0;
    while (moved.at(-1 - back)?.startsWith(BEGINS) && moved.at(-1 - back) === was[start - 1 - back])
      back += 1;
    back = Math.min(back, start - done);
    done = end;
    const freshStart = start + more;
    more += items.length - (end - start);
    return {
      start: start - back,
      end: end - back,
      freshStart: freshStart - back,
      freshEnd: freshStart + items.length - back,
    };
  });
  return changes?.toReversed() ?? null;
}

/** What is behind the block with the caret, that block, and what is before it, if it can be told what has become of it. */
function dividedAt(caretBlock: number, blocks: Change, before: Node, after: Node): Change[] {
  const { start, end, freshStart, freshEnd } = blocks;
  if (caretBlock < start || caretBlock >= end || end - start === 1) return [];
  const words = before.child(caretBlock).textContent;
  const same = freshStart + caretBlock - start;
  const more = freshEnd - freshStart - (end - start);
  const first = Math.max(freshStart, same + Math.min(0, more));
  const near = after.children.slice(first, freshEnd).slice(0, Math.abs(more) + 1);
  const became = first + near.findLastIndex(({ textContent }) => areAlike(words, textContent));
  if (became < first) return [];
  return [
    { start: caretBlock + 1, end, freshStart: became + 1, freshEnd },
    { start: caretBlock, end: caretBlock + 1, freshStart: became, freshEnd: became + 1 },
    { start, end: caretBlock, freshStart, freshEnd: became },
  ];
}

const BEGINS = "<";
const asText = (block: Node): string => JSON.stringify(withoutLastSpace(block));

/**
 * The words of some blocks, and the places between them. Whatever holds words has a piece before and one behind them: those
 * of "- one two" are a list, an item, a paragraph, "one", " ", "two", and the ends of the three.
 */
function piecesOf(document: Node, start: number, end: number): { keys: string[]; places: number[] } {
  const top = document.resolve(0);
  const keys: string[] = [];
  const places = [top.posAtIndex(start)];
  const add = (key: string, place: number) => {
    keys.push(key);
    places.push(place);
  };
  const addNode = (node: Node, place: number): void => {
    if (node.isText) {
      for (const { 0: word, index } of node.text!.matchAll(/\s+|\S+/g))
        add(JSON.stringify([word, node.marks]), place + index + word.length);
    } else if (node.isLeaf) add(JSON.stringify(node), place + node.nodeSize);
    else {
      add(BEGINS + JSON.stringify([node.type.name, node.attrs]), place + 1);
      withoutLastSpace(node).forEach((child, offset) => addNode(child, place + 1 + offset));
      // A heading can become a paragraph, but no list can.
      add(node.isTextblock ? "" : node.type.name, place + node.nodeSize);
    }
  };
  for (let index = start; index < end; index += 1) addNode(document.child(index), top.posAtIndex(index));
  return { keys, places };
}

function withoutLastSpace(node: Node): Node {
  const { text = "" } = node.lastChild ?? {};
  if (!node.isTextblock || node.type.spec.code || !/[ \t]$/.test(text)) return node;
  return node.cut(0, node.content.size - (text.length - text.replace(/(?<![ \t])[ \t]+$/, "").length));
}
