/** An entry as a new proposal finds it: the copy on this computer, with what was proposed before. */
import { BODY_FIELD, fieldKeyOf } from "../../../common/collab/change-review.ts";
import { holdsWordsOf } from "../../../common/collab/held-words.ts";
import type { EarlierEdit } from "../../../common/collab/submission.ts";
import { isText, ownValue, textOrEmpty } from "../../../common/unknown-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";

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
  const about = edits.filter(({ objectUid }) => objectUid === uidOfRow(onDisk));
  const versions = new Map<string, unknown[]>();
  const versionsOf = (field: string) => versions.get(field) ?? [valueOf(onDisk, field)];
  // Otherwise this copy holds something newer.
  const beganHere = ({ field, before }: EarlierEdit) => versionsOf(field).some((one) => isSame(one, before));
  let owners = onDisk;
  for (const edit of about.filter(({ isTaken }) => isTaken)) {
    const { field, after } = edit;
    if (!beganHere(edit)) continue;
    owners = withValue(owners, field, after);
    versions.set(field, [...versionsOf(field), after]);
  }
  let authors = owners;
  for (const edit of about.filter(({ isTaken }) => !isTaken)) {
    const { field, before, after } = edit;
    const taken = valueOf(owners, field);
    const keepsAll = isSame(taken, before) || (isText(taken) && holdsWordsOf(textOrEmpty(after), taken));
    if (beganHere(edit) && keepsAll) authors = withValue(authors, field, after);
  }
  return { owners, authors };
}

export function uidOfRow({ rawFrontmatter: { object_uid: uid }, entry }: LoadedEntry): string {
  return isText(uid) ? uid : entry.id;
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
