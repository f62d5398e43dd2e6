// The owner's side of a review, from their own files.

import type { ProposedChangeSet } from "../../../common/collab/proposals.ts";
import type { ParsedEntry } from "../../../common/entries.ts";
import { isText } from "../../../common/unknown-values.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { fileIdOf } from "../../formats/entry-file-format.ts";
import type { OwnerSnapshot } from "./served-proposals.ts";

/** What a proposal calls the entry. One that has no identity yet goes by its id. */
export function identityOfEntry({ frontmatter, id }: ParsedEntry): string {
  const uid = frontmatter[OBJECT_UID_FIELD];
  return isText(uid) ? uid : id;
}

/** Of the entries that these proposals name. Of two with one identity the later is reviewed. */
export function snapshotsOf(
  entries: readonly ParsedEntry[],
  sets: readonly ProposedChangeSet[],
): Map<string, OwnerSnapshot> {
  const named = new Set(sets.flatMap(({ objects }) => objects.map(({ objectUid }) => objectUid)));
  const snapshots = new Map<string, OwnerSnapshot>();
  for (const entry of entries.filter((each) => named.has(identityOfEntry(each)))) {
    const { type, frontmatter, body, byteHash, parseErrors } = entry;
    snapshots.set(identityOfEntry(entry), {
      entryType: type,
      entryId: fileIdOf(entry),
      state: { frontmatter, body },
      byteHash,
      ...(parseErrors.length > 0 && { problem: parseErrors.join("; ") }),
    });
  }
  return snapshots;
}
