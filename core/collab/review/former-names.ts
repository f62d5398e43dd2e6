// A collaborator's copy knows an entry by the name that its file had when they got it. Written into the owner's world as it
// is, their link to a renamed one would lead nowhere, and every text that the renaming touched would be a conflict.

import { identityOfEntry } from "../../../common/collab/entry-identity.ts";
import type { ObjectState, ProposedChangeSet } from "../../../common/collab/proposals.ts";
import type { ParsedEntry } from "../../../common/entries.ts";
import type { Schema } from "../../../common/schemas.ts";
import { shown } from "../../../common/unknown-values.ts";
import { splitRelativePath } from "../../formats/entry-file-format.ts";
import { isRename } from "../../history/activity/activity-words.ts";
import type { JournalSet } from "../../history/journal/journal-records.ts";
import { type NamedEntry, readerOfNames } from "../../packs/landing/names-in-world.ts";

export type ReadProposal = (set: ProposedChangeSet) => ProposedChangeSet;

/** Answers how a proposal reads with the names that the entries have now. Only the history tells which had another one. */
export function readerOfFormerNames(
  history: readonly JournalSet[],
  entries: readonly ParsedEntry[],
  schemas: readonly Schema[],
): ReadProposal {
  const renamed = renamedEntries(history, entries);
  if (renamed.length === 0) return (set) => set;
  const typeOf = new Map(entries.map((entry) => [identityOfEntry(entry), entry.type]));
  return (set) => {
    // Its links may lead to an entry that it brings along.
    const created = new Set(
      set.objects.map(({ base, proposed }) => (base === null ? proposed?.frontmatter["id"] : undefined)),
    );
    const meant = renamed.filter(({ entry_id }) => !created.has(entry_id));
    const read = readerOfNames({ types: [...schemas] }, meant, new Map());
    const objects = set.objects.map((object) => {
      const readState = (state: ObjectState | null) => {
        if (state === null) return null;
        const entry_type = typeOf.get(object.objectUid) ?? shown(state.frontmatter["entry_type"] ?? "");
        const { frontmatter, body } = read({ ...state, entry_type, type_folder: "" });
        return { frontmatter, body };
      };
      return { ...object, base: readState(object.base), proposed: readState(object.proposed) };
    });
    return { ...set, objects };
  };
}

/** A name that some entry has now means that one. */
function renamedEntries(sets: readonly JournalSet[], entries: readonly ParsedEntry[]): NamedEntry[] {
  const taken = new Set(entries.map(({ id }) => id));
  const formerNames = new Map<string, Set<string>>();
  for (const operation of sets.flatMap(({ operations }) => operations)) {
    if (!isRename(operation) || operation.target.target_class !== "object") continue;
    const { object_uid: uid } = operation.target;
    const name = splitRelativePath(operation.paths[0]!)?.id;
    if (name === undefined || taken.has(name)) continue;
    formerNames.set(uid, (formerNames.get(uid) ?? new Set()).add(name));
  }
  return entries.flatMap((entry) =>
    Array.from(formerNames.get(identityOfEntry(entry)) ?? [], (name) => ({
      entry_type: entry.type,
      entry_id: name,
      id: entry.id,
    })),
  );
}
