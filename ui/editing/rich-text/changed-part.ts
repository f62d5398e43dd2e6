import { Fragment, type Node } from "@tiptap/pm/model";
import type { Transaction } from "@tiptap/pm/state";
import { ReplaceStep } from "@tiptap/pm/transform";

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
 * Makes `after` of a document. Only what differs is replaced, in each block for itself, so that the caret and the way back
 * stay. So does the space behind which somebody is about to write on, which no text keeps.
 */
export function replaceChanged(tr: Transaction, after: Node): void {
  const before = tr.doc;
  const isBlockByBlock = before.childCount === after.childCount;
  const old = isBlockByBlock ? before.children.map((block) => before.copy(Fragment.from(block))) : [before];
  const fresh = isBlockByBlock ? after.children.map((block) => after.copy(Fragment.from(block))) : [after];
  let place = before.content.size;
  for (let index = old.length - 1; index >= 0; index -= 1) {
    place -= old[index]!.content.size;
    const changed = changedPart(old[index]!, fresh[index]!);
    if (!changed) continue;
    const { start, endBefore, endAfter } = changed;
    const { parent, parentOffset } = old[index]!.resolve(endBefore);
    const isEnd = parent.isTextblock && !parent.type.spec.code && parentOffset === parent.content.size;
    const space = isEnd ? /(?<![ \t])[ \t]*$/.exec(parent.lastChild?.text ?? "")![0].length : 0;
    const end = place + Math.max(start, endBefore - space);
    // The editor's own way would make the part fit, and there is nothing to fit.
    tr.step(new ReplaceStep(place + start, end, fresh[index]!.slice(start, endAfter)));
  }
}
