/*
 * What the disk shows and history has missed: a file that another program changed, or an object that went to the Bin before
 * the history began. History takes it in as a change set of its own, and only then what the person does next. So a file
 * that was once opened elsewhere can still be written to, and its revisions follow each other without a gap.
 *
 * No file is written here. The caller holds the world's lock, and its save was based on the files as they are now.
 */
import { inPortions } from "../../base/in-portions.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { type ChangeSetHeader, mintOperationUid, toJournalOperationRecord } from "../change-set-contract.ts";
import { abandonChangeSet, commitChangeSet, provingFramesOnce } from "../journal/change-journal.ts";
import { enrol, newHeader, openWithOperations } from "./change-set-steps.ts";
import { earlierReturn } from "./object-facts.ts";
import { standingOnDisk } from "./tracked-recovery.ts";
import type { OutsideChange, ReturnedObject } from "./tracked-save-types.ts";
import { settledState } from "./tracked-state.ts";

/** The activity knows them by this name. */
export const OUTSIDE_SUBSYSTEM = "outside-change";

type Told = Pick<ChangeSetHeader, "intent" | "source">;

const BY_ANOTHER_PROGRAM: Told = {
  intent: "Changed by another program",
  source: { class: "user", subsystem: OUTSIDE_SUBSYSTEM },
};
/** The person did that, and only history was not there yet. */
const EARLIER_REMOVAL: Told = {
  intent: "Moved to the Bin earlier",
  source: { class: "user", subsystem: "earlier-removal" },
};

const RETURN: Told = {
  intent: "Restored from the Bin",
  source: { class: "user", subsystem: "return-without-identity" },
};

/** They came back from the Bin without an identity, and have one now. */
export async function recordReturns(root: string, objects: readonly ReturnedObject[]): Promise<void> {
  const state = await settledState(root);
  if ("status" in state) return;
  const changesOf = async (returned: ReturnedObject) => {
    const text = await readEntryFile(root, returned.path);
    return text === null ? null : earlierReturn(returned, text, state);
  };
  // History can say nothing of what cannot be read.
  const found = await inPortions(objects, (returned) => changesOf(returned).catch(() => null));
  const changes = found.filter((one) => one !== null);
  if (changes.length === 0) return;
  const areGone = await recordOutsideChanges(
    root,
    changes.map(([removal]) => removal),
  );
  if (areGone)
    await recordOutsideChanges(
      root,
      changes.map(([, restore]) => restore),
      RETURN,
    );
}

/** Whether they are recorded. The revision state is then one set behind, and the next save catches it up. */
export function recordOutsideChanges(
  root: string,
  changes: readonly OutsideChange[],
  told = changes.every(({ draft }) => draft.type === "trash") ? EARLIER_REMOVAL : BY_ANOTHER_PROGRAM,
): Promise<boolean> {
  return provingFramesOnce(root, async () => {
    const state = await settledState(root);
    if ("status" in state) return false;
    const header = await newHeader(root, state, told);
    const operations = changes.map(({ draft }) => ({
      operation_uid: mintOperationUid(),
      derivation: "authored" as const,
      produced_by: "human" as const,
      ...draft,
    }));
    // Files that are no UTF-8 text do not hold what was read of them, and no set could say what they hold.
    const isSo = async () =>
      (await standingOnDisk(root, operations.map(toJournalOperationRecord))) === "after";
    if (!(await isSo())) return false;
    const { world_uid: worldUid, changeset_uid: changesetUid } = header;
    const newcomers = changes.flatMap(({ enrolment }) => enrolment ?? []);
    if (await enrol(root, worldUid, newcomers)) return false;
    if (await openWithOperations(root, header, operations)) return false;

    const isStillSo = await isSo();
    if (isStillSo) await commitChangeSet(root, worldUid, changesetUid);
    else await abandonChangeSet(root, worldUid, changesetUid, "the files changed once more");
    return isStillSo;
  });
}
