import { readCommittedWorldHistory } from "../../saving/persistence-dispatcher.ts";
import { PERSONAL_SYNC_SUBSYSTEM } from "../../history/activity/activity-words.ts";
import type { JournalSet } from "../../history/journal/journal-records.ts";
import { OUTSIDE_SUBSYSTEM } from "../../history/saves/outside-changes.ts";
import { authorOfSetsIn, OWNER } from "../../history/set-authors.ts";

/** These bring entries along that may well be the owner's. */
const CARRIERS = [OUTSIDE_SUBSYSTEM, PERSONAL_SYNC_SUBSYSTEM];

/**
 * The identities of what was made in this collaborator's copy, which the owner's world does not have. Whoever forgets to
 * say so would propose to change an entry that to the owner seems to be gone.
 */
export async function entriesMadeHere(root: string): Promise<ReadonlySet<string>> {
  const history = await readCommittedWorldHistory(root).catch(() => null);
  const sets = history?.kind === "tracked" ? (history.sets as JournalSet[]) : [];
  const collaborator = await authorOfSetsIn(root);
  if (collaborator === OWNER) return new Set();
  const own = sets.filter(
    ({ header: { author, source } }) =>
      author === collaborator && source.class === "user" && !CARRIERS.includes(source.subsystem),
  );
  return new Set(
    own.flatMap(({ operations }) =>
      operations.flatMap(({ type, target }) =>
        type === "create" && target.target_class === "object" ? target.object_uid : [],
      ),
    ),
  );
}
