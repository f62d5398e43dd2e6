// The owner's side of a review, from their own files.

import { identityOfEntry } from "../../../common/collab/entry-identity.ts";
import type { ObjectState, ProposedChangeSet } from "../../../common/collab/proposals.ts";
import type { ParsedEntry } from "../../../common/entries.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import type { Schema } from "../../../common/schemas.ts";
import { OBJECT_UID_FIELD } from "../../disk/object-uid.ts";
import { fileIdOf } from "../../formats/entry-file-format.ts";
import type { JournalSet } from "../../history/journal/journal-records.ts";

/** One of the owner's entries as it was read for a listing. No save reads it again. */
export interface OwnerSnapshot {
  entryType: string;
  /** Its file's name. The id written inside may be another one. */
  entryId: string;
  state: ObjectState;
  byteHash: ByteToken;
  /** Its entry type has an ordinary field called `type`. */
  hasTypeField: boolean;
  /** Why its front matter could not be read. */
  problem?: string;
}

/**
 * Of the entries that these proposals name. A copy that another program left has the identity of its original: the one
 * that still has the id that the collaborator knows is reviewed, and else the later.
 */
export function snapshotsOf(
  entries: readonly ParsedEntry[],
  sets: readonly ProposedChangeSet[],
  schemas: readonly Schema[],
): Map<string, OwnerSnapshot> {
  const objects = sets.flatMap((set) => set.objects);
  const knownIds = new Map(objects.map(({ objectUid, base }) => [objectUid, base?.frontmatter["id"]]));
  const isKnown = (entry: ParsedEntry) => Number(knownIds.get(identityOfEntry(entry)) === entry.id);
  const named = entries.filter((entry) => knownIds.has(identityOfEntry(entry)));
  const typed = new Set(
    schemas.filter(({ fields }) => fields.some(({ id }) => id === "type")).map(({ id }) => id),
  );
  const snapshots = new Map<string, OwnerSnapshot>();
  for (const entry of named.toSorted((a, b) => isKnown(a) - isKnown(b))) {
    const { type, frontmatter, body, byteHash, parseErrors } = entry;
    snapshots.set(identityOfEntry(entry), {
      entryType: type,
      entryId: fileIdOf(entry),
      state: { frontmatter, body },
      byteHash,
      hasTypeField: typed.has(type),
      // The lines below the first quote the file.
      ...(parseErrors[0] && { problem: parseErrors[0].split("\n")[0] }),
    });
  }
  return snapshots;
}

/**
 * The identities in these proposals that no entry here has, though one has the name. It may be another entry, or the same
 * one where each computer gave the file of another program an identity of its own.
 */
export function identitiesOfNamesakes(
  entries: readonly ParsedEntry[],
  sets: readonly ProposedChangeSet[],
): ReadonlySet<string> {
  const identities = new Set(entries.map(identityOfEntry));
  const names = new Set<unknown>(entries.map(({ id }) => id));
  const objects = sets.flatMap((set) => set.objects);
  return new Set(
    objects.flatMap(({ objectUid, base }) =>
      !identities.has(objectUid) && names.has(base?.frontmatter["id"]) ? objectUid : [],
    ),
  );
}

/** The identities in these proposals that this world has never had. Only a history tells, and every hosted world keeps one. */
export function identitiesNeverHad(
  history: readonly JournalSet[] | null,
  entries: readonly ParsedEntry[],
  sets: readonly ProposedChangeSet[],
): ReadonlySet<string> {
  if (!history) return new Set();
  const everHad = new Set(entries.map(identityOfEntry));
  for (const { target } of history.flatMap(({ operations }) => operations))
    if (target.target_class === "object") everHad.add(target.object_uid);
  const named = sets.flatMap(({ objects }) => objects);
  return new Set(
    // An entry without an identity goes by its name, which the history does not know.
    named.flatMap(({ objectUid, base }) =>
      base?.frontmatter[OBJECT_UID_FIELD] === objectUid && !everHad.has(objectUid) ? objectUid : [],
    ),
  );
}
