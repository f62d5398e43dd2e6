// The steps that the two executors take alike between their proofs and their landing.

import { diskProblemOf } from "../../base/disk-problem.ts";
import {
  type ChangeSetHeader,
  mintChangesetUid,
  type Operation,
  REVISION_CONTRACT_VERSION,
} from "../change-set-contract.ts";
import { abandonChangeSet, appendOperations, openChangeSet } from "../journal/change-journal.ts";
import { type Baseline, ensureObjectBaselines } from "../journal/revision-catch-up.ts";
import { RevisionStateError } from "../journal/revision-state-error.ts";
import type { RevisionState } from "../journal/revision-state.ts";
import { authorOfSetsIn } from "../set-authors.ts";

export async function newHeader(
  root: string,
  { world_uid, canonicalRevision }: RevisionState,
  { intent, source, proposal }: Pick<ChangeSetHeader, "intent" | "source" | "proposal">,
): Promise<ChangeSetHeader> {
  return {
    changeset_uid: mintChangesetUid(),
    schema_version: REVISION_CONTRACT_VERSION,
    world_uid,
    intent,
    source,
    author: await authorOfSetsIn(root),
    timestamp: new Date().toISOString(),
    baseCanonicalRevision: canonicalRevision,
    ...(proposal && { proposal }),
  };
}

/** Null when each target now stands at revision 0 over these very bytes; else which does not, and why. */
export async function enrol(
  root: string,
  worldUid: string,
  baselines: readonly Baseline[],
): Promise<{ position: number; problem: string } | null> {
  try {
    const revisions = await ensureObjectBaselines(root, worldUid, baselines);
    const position = revisions.findIndex(
      ({ counter, byteHash }, index) => counter !== 0 || byteHash !== baselines[index]!.byteHash,
    );
    if (position === -1) return null;
    return { position, problem: "the baseline enrolled differently from what was read; nothing was written" };
  } catch (error) {
    if (error instanceof RevisionStateError) return { position: 0, problem: error.message };
    throw error;
  }
}

/** Null when the set is open and holds all its operations. After a refusal no set is left open that could be closed. */
export async function openWithOperations(
  root: string,
  header: ChangeSetHeader,
  operations: readonly Operation[],
): Promise<{ status: "lineage-unhealthy" | "invalid-intent"; detail: string } | null> {
  const { world_uid: worldUid, changeset_uid: uid } = header;
  try {
    await openChangeSet(root, header);
  } catch (error) {
    const detail = `the ChangeSet could not be opened (${diskProblemOf(error)}); no file was replaced`;
    return { status: "lineage-unhealthy", detail };
  }
  try {
    await appendOperations(root, worldUid, uid, operations);
    return null;
  } catch (error) {
    const why = diskProblemOf(error);
    // Should this fail as well, the next opening finds every file as it was and abandons the set then.
    await abandonChangeSet(
      root,
      worldUid,
      uid,
      `an operation could not be recorded (${why}); no file was replaced`,
    ).catch(() => {});
    const detail = `an operation could not be recorded: ${why}. The set was abandoned and nothing was replaced`;
    return { status: "invalid-intent", detail };
  }
}
