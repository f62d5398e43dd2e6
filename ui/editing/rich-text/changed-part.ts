import { Fragment, type Node } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";
import { changesBetween } from "../../../common/list-changes.ts";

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
 * More differences than this are another text, and would take too long to find. Each replacement goes through all blocks, so
 * there only the one with the caret gets its own.
 */
const MOST_DIFFERENCES = 400;
/** So many blocks are looked through for the one that another has become. */
const NEAR = 10;

/**
 * Makes `after` of a document. Only what differs is replaced, each word for itself, so that the caret and the way back stay.
 * So does the space behind which somebody is about to write on, which no text keeps.
 */
export function replaceChanged(tr: Transaction, after: Node, before = tr.doc, place = 0): void {
  const [old, fresh] = [partsOf(before), partsOf(after)];
  const places = [place];
  for (const { nodeSize } of old) places.push(places.at(-1)! + nodeSize);
  const replace = (start: number, end: number, freshStart: number, freshEnd: number) => {
    const part = after.copy(Fragment.from(fresh.slice(freshStart, freshEnd)));
    const changed = changedPart(before.copy(Fragment.from(old.slice(start, end))), part);
    if (!changed) return;
    const [from, to] = [places[start]! + changed.start, places[start]! + changed.endBefore];
    // The editor's own way would make the part fit, and there is nothing to fit.
    tr.step(new ReplaceStep(from, to, part.slice(changed.start, changed.endAfter)));
  };

  const [was, is] = [old.map(asText), fresh.map(asText)];
  const changes = changesBetween(was, is, MOST_DIFFERENCES);
  const isAnotherText = changes === null;
  // From the end, so that the places before it stay true.
  let [oldRest, freshRest] = [old.length, fresh.length];
  for (const { start, end, items } of changes?.toReversed() ?? [{ start: 0, end: old.length, items: is }]) {
    freshRest -= oldRest - end;
    oldRest = end;
    const freshStart = freshRest - items.length;
    const more = items.length - (end - start);
    for (let at = end - 1; at >= start && !before.inlineContent; at -= 1) {
      const block = old[at]!;
      const { head } = tr.selection;
      if (isAnotherText && (head <= places[at]! || head >= places[at + 1]!)) continue;
      const same = freshStart + at - start;
      const [first, last] =
        isAnotherText || more === 0
          ? [Math.max(freshStart, same + Math.min(0, more)), same + Math.max(0, more)]
          : [Math.max(freshStart, freshRest - NEAR), freshRest - 1];
      const became =
        first +
        fresh
          .slice(first, last + 1)
          .findLastIndex((other) => block.sameMarkup(other) && (more === 0 || isAlike(block, other)));
      if (became < first) continue;
      replace(at + 1, oldRest, became + 1, freshRest);
      replaceChanged(tr, fresh[became]!, block, places[at]! + 1);
      [oldRest, freshRest] = [at, became];
    }
    replace(start, oldRest, freshStart, freshRest);
    [oldRest, freshRest] = [start, freshStart];
  }
}

/** Whether half of its words are there still. */
function isAlike(before: Node, after: Node): boolean {
  const words = before.textContent.split(" ");
  const left = new Set(after.textContent.split(" "));
  return words.filter((word) => left.has(word)).length * 2 >= words.length;
}

const asText = (part: Node): string => JSON.stringify(withoutLastSpace(part));

/** The words of a paragraph, or the blocks of what holds some. */
function partsOf(node: Node): readonly Node[] {
  if (!node.inlineContent) return node.children;
  return withoutLastSpace(node).children.flatMap((child) =>
    child.isText
      ? child.text!.match(/\s+|\S+/g)!.map((word) => child.type.schema.text(word, child.marks))
      : child,
  );
}

function withoutLastSpace(node: Node): Node {
  const { text = "" } = node.lastChild ?? {};
  if (!node.isTextblock || node.type.spec.code || !/[ \t]$/.test(text)) return node;
  return node.cut(0, node.content.size - (text.length - text.replace(/(?<![ \t])[ \t]+$/, "").length));
}
