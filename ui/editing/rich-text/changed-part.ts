import type { Node } from "@tiptap/pm/model";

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
