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
  const newest = new Map<string, EarlierEdit & { beganHere: boolean }>();
  let owners = onDisk;
  for (const edit of edits) {
    const { objectUid, field, before, after, isTaken } = edit;
    if (objectUid !== uidOfRow(onDisk)) continue;
    const known = versions.get(field) ?? [valueOf(onDisk, field)];
    // Otherwise this copy holds something newer.
    const beganHere = known.some((one) => isSame(one, before));
    newest.set(field, { ...edit, beganHere });
    if (!isTaken || !beganHere) continue;
    owners = withValue(owners, field, after);
    versions.set(field, [...known, after]);
  }
  let authors = owners;
  // Each went on from all before it, so what an older one says is in the newest, or was taken out there.
  for (const { field, before, after, isTaken, beganHere } of newest.values()) {
    if (isTaken) continue;
    if (beganHere) authors = withValue(authors, field, after);
    else if (field === BODY_FIELD) {
      const body = joinTexts(textOrEmpty(before), owners.body, textOrEmpty(after));
      authors = withValue(authors, field, body);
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
