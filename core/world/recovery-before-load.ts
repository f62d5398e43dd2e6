// Before a world is shown, an interrupted save in it is finished, or the load is refused with the reason.
// A record that cannot be finished stays where it is for a person to look at, and keeps the world unwritten.

import path from "node:path";

import type { RecoveryRecordCounts, SetAside, WorldLease, WorldRecoveryOutcome } from "../../common/world.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { recoverInterruptedTransactions, recoverTransaction } from "../disk/landing-recovery.ts";
import {
  classifyPendingRecovery,
  listRecoveryIntentPaths,
  unresolvedRecoveryState,
} from "../disk/recovery-records.ts";
import { setLandingAside } from "../disk/set-landing-aside.ts";
import { requireWorldThere } from "../disk/world-file-access.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { readLineageActivation, worldOpenCompatibility } from "../disk/lineage-fence.ts";
import { currentTrackedPersistence } from "../saving/tracked-persistence.ts";

/** `tracked-only`: the tracked engine asks, and no record of another engine may be finished in its name. */
export type RecoveryAdmission = "ordinary-load" | "tracked-only";

export type TrackedRecoveryOutcome =
  | { kind: "not-tracked" }
  | { kind: "recovered"; detail: string }
  | { kind: "blocked"; detail: string }
  /** Nothing was interrupted, but no save could be recorded. `detail` is the whole sentence. */
  | { kind: "unusable"; detail: string };

export type ActivationRecoveryOutcome =
  | { kind: "none" }
  | { kind: "rolled-back"; worldUid: string }
  | { kind: "kept"; detail: string };

export interface WorldLoadSteps {
  /** Reads the open world's root anew each time; throws when none is open. */
  currentRoot: () => string;
  issueLease: () => WorldLease;
  /** Finishes what the engine of worlds with a history left behind. */
  trackedRecovery?: (root: string) => Promise<TrackedRecoveryOutcome>;
  /** Undoes a switch-on of history that never finished. */
  activationResume?: (root: string) => Promise<ActivationRecoveryOutcome>;
}

const NO_RECORD: RecoveryRecordCounts = { ordinary: 0, legacy: 0, tracked: 0, unreadable: 0 };
const ONE_TRACKED_RECORD: RecoveryRecordCounts = { ...NO_RECORD, tracked: 1 };

/**
 * The path is only a guard: what is recovered is always the core's own open world, so a request that comes
 * after a switch cannot act on the new world in the old one's name.
 */
export async function recoverWorldForLoad(
  expectedPath: string,
  { currentRoot, issueLease, trackedRecovery, activationResume }: WorldLoadSteps,
): Promise<WorldRecoveryOutcome> {
  const expected = path.resolve(expectedPath);
  const root = currentRoot();
  if (path.resolve(root) !== expected) {
    return { state: "wrong-world", detail: "this world is no longer the one Tavro has open" };
  }
  // Whatever is read after this would only seem to be gone.
  await requireWorldThere(root);

  const compatibility = await worldOpenCompatibility(root);
  if (!compatibility.ok) {
    return { state: "incompatible-world", reason: compatibility.reason, detail: compatibility.message };
  }

  const activation = await activationResume?.(root);
  if (activation?.kind === "kept") {
    return {
      state: "recovery-required",
      records: { ...ONE_TRACKED_RECORD },
      detail: `Turning on world history for this world was interrupted, and it could not be undone safely (${activation.detail}). Nothing was changed. This needs attention before the world can be edited.`,
    };
  }

  const tracked = await trackedRecovery?.(root);
  if (tracked?.kind === "blocked") {
    return {
      state: "recovery-required",
      records: { ...ONE_TRACKED_RECORD },
      detail: `An interrupted change to this world's revision history could not be finished safely (${tracked.detail}). Nothing was changed. This needs attention before the world can be edited.`,
    };
  }

  if (tracked?.kind === "unusable") {
    return { state: "recovery-required", records: { ...NO_RECORD }, detail: tracked.detail };
  }

  const outcome = await recoverWorldBeforeLoad(root);
  const rootNow = path.resolve(currentRoot());
  if (rootNow !== path.resolve(root)) {
    return {
      state: "wrong-world",
      detail: "Tavro moved to a different world while this one was being checked",
    };
  }
  if (outcome.state !== "nothing-to-do" && outcome.state !== "recovered") return outcome;
  // No await since the root was read: the lease is for the very world that was just verified.
  return { ...outcome, lease: issueLease() };
}

/** Takes the world's transaction itself. A rename or removal that fails on the way is thrown. */
export function recoverWorldBeforeLoad(
  root: string,
  admission: RecoveryAdmission = "ordinary-load",
): Promise<WorldRecoveryOutcome> {
  return withWorldTransaction(root, async () => {
    const pending = await unresolvedRecoveryState(root);
    if (pending.state === "none") return { state: "nothing-to-do" };
    if (pending.state === "unknown") {
      const detail = `Tavro could not check whether a previous save was left unfinished (${pending.detail}).`;
      return { state: "unknown", detail };
    }
    const classified = await classifyPendingRecovery(root);
    if (classified.state === "unknown") {
      const detail = `Tavro could not read its record of an interrupted save (${classified.detail}).`;
      return { state: "unknown", detail };
    }
    return (await admissionRefusal(root, admission, classified.counts)) ?? finishInterruptedSaves(root);
  });
}

/** Decides who may finish these records, before any byte moves. */
async function admissionRefusal(
  root: string,
  admission: RecoveryAdmission,
  records: RecoveryRecordCounts,
): Promise<WorldRecoveryOutcome | null> {
  if (admission === "tracked-only") {
    const foreign = records.ordinary + records.legacy + records.unreadable;
    if (foreign === 0) return null;
    const detail = `an interrupted save that the tracked engine did not write is waiting (${foreign}); it is kept exactly as it is for a person to look at`;
    return { state: "blocked", detail };
  }
  const history = await readLineageActivation(root);
  if (history.state === "not-activated") return null;
  const why =
    history.state === "activated"
      ? "this world keeps a revision history"
      : `Tavro could not confirm whether this world keeps a revision history (${history.detail})`;
  const detail = `An interrupted save is waiting, and ${why}, so Tavro will not finish it here: that would change the world outside its history. Nothing was changed and the save's records are kept. This needs attention before the world can be edited.`;
  return { state: "recovery-required", records, detail };
}

/** One record that cannot be finished refuses the load, as that world goes on refusing every save. */
async function finishInterruptedSaves(root: string): Promise<WorldRecoveryOutcome> {
  const rolledForward: string[] = [];
  const alreadyLanded: string[] = [];
  let refusal: WorldRecoveryOutcome | undefined;
  const outcomes = await recoverInterruptedTransactions(root);
  for (const outcome of outcomes) {
    switch (outcome.status) {
      case "completed":
        rolledForward.push(...outcome.rolledForward);
        alreadyLanded.push(...outcome.alreadyLanded);
        break;
      case "completed-cleanup-failed":
        refusal ??= { state: "cleanup-pending", detail: outcome.detail };
        break;
      case "unreadable": {
        const detail = `Tavro found a record of an interrupted save that it cannot read or trust: ${outcome.detail}.`;
        refusal ??= { state: "blocked", detail };
        break;
      }
      case "blocked": {
        const detail = `Tavro found an interrupted save it cannot safely finish: ${outcome.detail}.`;
        refusal ??= { state: "blocked", detail };
        break;
      }
    }
  }
  return refusal ?? { state: "recovered", transactions: outcomes.length, rolledForward, alreadyLanded };
}

/**
 * A person decided to go on without what keeps the world shut. A save that can be finished by now still is; of the others
 * nothing is lost, and no file of the world changes. A history that had begun to record them is settled after them.
 */
export async function setInterruptedSavesAside(
  expectedPath: string,
  currentRoot: () => string,
): Promise<SetAside> {
  const root = path.resolve(currentRoot());
  if (root !== path.resolve(expectedPath)) {
    return { ok: false, reason: "This world is no longer the one Tavro has open." };
  }
  return withWorldTransaction(root, async () => {
    const compatibility = await worldOpenCompatibility(root);
    if (!compatibility.ok) return { ok: false, reason: compatibility.message };
    const keptFiles: string[] = [];
    for (const record of await listRecoveryIntentPaths(root)) {
      // A file that cannot be moved is as good a reason to go on without the save as one that somebody changed.
      const outcome = await recoverTransaction(root, record).catch(() => null);
      if (outcome?.status === "completed" || outcome?.status === "completed-cleanup-failed") continue;
      keptFiles.push(...(await setLandingAside(root, record)));
    }
    signalIdentityFilesWritten(root, "interrupted saves were set aside");
    if ((await readLineageActivation(root)).state === "not-activated") return { ok: true, keptFiles };
    const history = await currentTrackedPersistence()!.settleByHandLocked(root);
    return history.ok ? { ok: true, keptFiles: [...keptFiles, ...history.keptFiles] } : history;
  });
}
