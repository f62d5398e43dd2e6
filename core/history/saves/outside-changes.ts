/*
 * A file that another program changed. History takes that change in as a change set of its own, from the bytes it knows
 * to those on the disk, and only then what the person saves over it. So a file that was once opened elsewhere can still
 * be written to, and its revisions follow each other without a gap.
 *
 * No file is written here. The caller holds the world's lock, and its save was based on the files as they are now.
 */
import { type ChangeSetHeader, mintOperationUid } from "../change-set-contract.ts";
import { abandonChangeSet, commitChangeSet, provingFramesOnce } from "../journal/change-journal.ts";
import { newHeader, openWithOperations } from "./change-set-steps.ts";
import { attestRecordedOperations, claimOf } from "./recorded-operations-check.ts";
import type { OutsideChange } from "./tracked-save-types.ts";
import { settledState } from "./tracked-singleton-save.ts";

/** The activity knows them by this name. */
export const OUTSIDE_SUBSYSTEM = "outside-change";

const SOURCE: ChangeSetHeader["source"] = { class: "user", subsystem: OUTSIDE_SUBSYSTEM };

/** Whether they are recorded. The revision state is then one set behind, and the next save catches it up. */
export function recordOutsideChanges(root: string, changes: readonly OutsideChange[]): Promise<boolean> {
  return provingFramesOnce(root, async () => {
    const state = await settledState(root);
    if ("status" in state) return false;
    const header = newHeader(state, { intent: "Changed by another program", source: SOURCE });
    const operations = changes.map((change) => ({
      operation_uid: mintOperationUid(),
      derivation: "authored" as const,
      produced_by: "human" as const,
      ...change,
    }));
    // Files that are no UTF-8 text do not hold what was read of them, and no set could say what they hold.
    const areAsRead = async () =>
      (await attestRecordedOperations(root, operations.map(claimOf))).status === "attested";
    if (!(await areAsRead()) || (await openWithOperations(root, header, operations))) return false;

    const { world_uid: worldUid, changeset_uid: changesetUid } = header;
    const isStillSo = await areAsRead();
    if (isStillSo) await commitChangeSet(root, worldUid, changesetUid);
    else await abandonChangeSet(root, worldUid, changesetUid, "the files changed once more");
    return isStillSo;
  });
}
