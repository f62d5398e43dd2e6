/**
 * Whoever proposes again before the owner has decided goes on from their own text. What the owner turned down of the earlier
 * one would then come in with the later one.
 */
import type { FieldChange, ReviewableChangeSet } from "../../../common/collab/change-review.ts";
import { addTo } from "../../../common/groups.ts";
import { isText } from "../../../common/unknown-values.ts";
import type { EntryRow } from "./inbox-rows.ts";

interface Reviewed {
  readonly set: ReviewableChangeSet;
  readonly entries: readonly EntryRow[];
}

/** Answers whether an entry's change has words that the owner declined in an earlier one of its author. */
export function declinedWordsIn(reviewed: readonly Reviewed[]) {
  const declined = new Map<string, { timestamp: string; part: string }[]>();
  const placeOf = ({ author }: ReviewableChangeSet, { change }: EntryRow, { field }: FieldChange) =>
    JSON.stringify([author, change.objectUid, field]);
  for (const { set, entries } of reviewed)
    for (const entry of entries.filter(({ isRuled }) => isRuled))
      for (const field of entry.change.fields.filter((one) => !entry.taken.includes(one.field)))
        for (const part of meantBy(changedParts(field)))
          addTo(declined, placeOf(set, entry, field), { timestamp: set.timestamp, part });
  return (set: ReviewableChangeSet, entry: EntryRow): boolean =>
    declined.size > 0 &&
    entry.change.fields.some((field) => {
      const before = declined.get(placeOf(set, entry, field))?.filter((one) => one.timestamp < set.timestamp);
      const parts = before && new Set(changedParts(field));
      return before?.some(({ part }) => parts?.has(part)) ?? false;
    });
}

const BROUGHT = "+";
const DROPPED = "-";

/** What gives way to a mended sentence also gives way to one that is mended otherwise. */
function meantBy(parts: readonly string[]): readonly string[] {
  const brought = parts.filter((part) => part.startsWith(BROUGHT));
  return brought.length > 0 ? brought : parts;
}

/** Each decision asks about the whole inbox anew. */
const known = new WeakMap<FieldChange, readonly string[]>();

function changedParts(field: FieldChange): readonly string[] {
  const before = known.get(field);
  if (before) return before;
  const [base, local, proposed] = [field.base, field.local, field.proposed].map(
    (value) => new Set(partsOf(value)),
  );
  const changed = [
    ...[...proposed!].flatMap((part) => (base!.has(part) || local!.has(part) ? [] : BROUGHT + part)),
    ...[...base!].flatMap((part) => (local!.has(part) && !proposed!.has(part) ? DROPPED + part : [])),
  ];
  known.set(field, changed);
  return changed;
}

/** The sentences of a text, the items of a list. */
function partsOf(value: unknown): string[] {
  if (isText(value)) return value.split(/\n|(?<=[.!?…])\s+/).flatMap((sentence) => sentence.trim() || []);
  return (Array.isArray(value) ? value : [value]).map((item) => JSON.stringify(item) ?? "");
}
