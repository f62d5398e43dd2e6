/** An entry as a new proposal finds it: the copy on this computer, with what was proposed before. */
import { BODY_FIELD, fieldKeyOf } from "../../../common/collab/change-review.ts";
import type { EarlierEdit } from "../../../common/collab/submission.ts";
import { ownValue, textOrEmpty } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { joinTexts } from "./joined-texts.ts";
import { uidOfRow } from "./uid-of-row.ts";

export interface KnownEntry {
  /** With what the owner has taken. The proposal says that it started from there. */
  owners: LoadedEntry;
  /**
   * With what still waits, too. The owner may take that first, and this proposal over it: whatever the draft says of a field
   * goes on from here, so that it loses nothing.
   */
  authors: LoadedEntry;
}

export function withEarlierEdits(onDisk: LoadedEntry, edits: readonly EarlierEdit[]): KnownEntry {
  const versions = new Map<string, unknown[]>();
  const takenSince = new Map<string, unknown>();
  const newestTaken = new Map<string, EarlierEdit>();
  const waiting = new Map<string, EarlierEdit>();
  for (const edit of edits) {
    const { objectUid, field, before, after, isTaken, isInCopy } = edit;
    if (objectUid !== uidOfRow(onDisk)) continue;
    // Each went on from all before it, so what an older one says is in the newest, or was taken out there.
    waiting.delete(field);
    if (!isTaken) {
      waiting.set(field, edit);
      continue;
    }
    const known = versions.get(field) ?? [valueOf(onDisk, field)];
    if (isInCopy) takenSince.delete(field);
    // Otherwise this copy holds something newer.
    else if (known.some((one) => isSame(one, before))) takenSince.set(field, after);
    else continue;
    versions.set(field, [...known, before, after]);
    newestTaken.set(field, edit);
  }
  let owners = onDisk;
  for (const [field, value] of takenSince) owners = withValue(owners, field, value);
  let authors = owners;
  for (const { field, before, after } of waiting.values()) {
    const taken = newestTaken.get(field);
    const now = valueOf(owners, field);
    if (isSame(now, before) || (field !== BODY_FIELD && taken && isSame(now, taken.after)))
      authors = withValue(authors, field, after);
    else if (field === BODY_FIELD) {
      // With what the owner has taken: only the changes of this one are still to be laid over their text.
      const [start, end] = [textOrEmpty(before), textOrEmpty(after)];
      const writtenOn = taken ? joinTexts(textOrEmpty(taken.before), start, textOrEmpty(taken.after)) : start;
      authors = withValue(authors, field, joinTexts(writtenOn, owners.body, end));
    }
  }
  return { owners, authors };
}

function valueOf({ rawFrontmatter, body }: LoadedEntry, field: string): unknown {
  return field === BODY_FIELD ? body : ownValue(rawFrontmatter, fieldKeyOf(field));
}

function withValue(row: LoadedEntry, field: string, value: unknown): LoadedEntry {
  if (field === BODY_FIELD) return { ...row, body: textOrEmpty(value) };
  const { [fieldKeyOf(field)]: _before, ...others } = row.rawFrontmatter;
  return {
    ...row,
    rawFrontmatter: value === undefined ? others : { ...row.rawFrontmatter, [fieldKeyOf(field)]: value },
  };
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);
