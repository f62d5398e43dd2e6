/*
 * Switches a world's revision history on. Nothing switches it off.
 *
 * What the disk holds if the process dies after each step:
 *
 *   1. The world is brought forward, the automatic writers are     The world without history.
 *      stopped, and everything is proved again under its lock.
 *   2. The record is written as `activating`.                      Every save is refused; the next opening removes the
 *                                                                  record, and the world is without history again.
 *   3. The record is replaced by `activated`.                      The world keeps a history, for good.
 */
import { randomUUID } from "node:crypto";
import { lstat, stat } from "node:fs/promises";

import type { ActivationRefusal, ActivationResult } from "../../../common/history/history.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import type { HistoryStatus } from "../../../common/world.ts";
import { singleFlightPerWorld } from "../../base/single-flight.ts";
import {
  LINEAGE_ACTIVATION_RECORD,
  persistenceRouteOf,
  readLineageActivation,
  worldOpenCompatibility,
} from "../../disk/lineage-fence.ts";
import { unresolvedRecoveryState } from "../../disk/recovery-records.ts";
import {
  beginSystemWriteQuiesce,
  drainSystemWrites,
  endSystemWriteQuiesce,
} from "../../disk/system-write-quiesce.ts";
import { withWorldTransaction } from "../../disk/world-transaction.ts";
import { attestIdentityMigrationLocked } from "../../identity/identity-attestation.ts";
import type { ActivationRecoveryOutcome } from "../../world/recovery-before-load.ts";
import { isValidWorldUid, loadManifest } from "../../world/world-manifest.ts";
import {
  ACTIVATION_MINIMUM_READER,
  ACTIVATION_RECORD_FORMAT_VERSION,
  type ActivationRecord,
  ensureRecordDirLocked,
  lineageInventory,
  readActivationRecord,
  recordFolderOf,
  removeRecordLocked,
  sweepRecordTemps,
  writeRecordLocked,
} from "./activation-record.ts";
import {
  type PreActivationServices,
  preActivationStatus,
  type PreActivationStatus,
  prepareWorldForLineageActivation,
} from "./pre-activation.ts";

/**
 * One object serves the whole run: the preparation before the lock and the second check of the
 * requirements under it both receive it. `copyRefusal` is asked once, before the lock.
 */
export interface ActivationServices extends PreActivationServices {
  /** The sentence that refuses a collaborator's copy; null for the owner's own. */
  copyRefusal: (root: string) => Promise<string | null>;
}

/**
 * Answers from the disk on each call. The run relies on it three times: to find an interrupted
 * record, to make sure that history is still off, and to read back what was just written.
 */
export async function lineageActivationStatus(root: string): Promise<HistoryStatus> {
  const activation = await readLineageActivation(root);
  // Only the reason `activating` becomes `interrupted`, the one state in which recovery looks for
  // a record to remove. Under any other reason recovery does nothing and the world is reported as
  // unavailable.
  if (activation.state === "indeterminate") {
    const { reason, detail } = activation;
    return { state: reason === "activating" ? "interrupted" : "unavailable", detail };
  }
  const route = persistenceRouteOf(activation);
  if (route.route === "ordinary") return { state: "off" };
  if (route.route === "refused") return { state: "unavailable", detail: route.message };
  // The route has already settled that history is on. The record adds only its origin and date, so
  // a null record leaves those two null and does not change the state.
  const record = await readActivationRecord(recordFolderOf(root, route.historyUid));
  return {
    state: "on",
    worldUid: route.historyUid,
    origin: record?.origin ?? null,
    activatedAt: record?.activated_at ?? null,
  };
}

// ---- Switching on ------------------------------------------------------------------------------------------

/** Calls that meet share one run. A refusal is an answer. */
export function activateWorldLineage(root: string, services: ActivationServices): Promise<ActivationResult> {
  return singleFlightPerWorld("lineage-activation", root, () => activateOnce(root, services));
}

/**
 * Runs every check up to the quiesce without the world's lock, so an answer can be out of date
 * once the lock is held. That is why `activateLocked` asks again whether history is off, whether
 * saves are waiting and whether the requirements are met.
 */
async function activateOnce(root: string, services: ActivationServices): Promise<ActivationResult> {
  const unavailable = await folderProblem(root);
  if (unavailable !== null) return refused("world-unavailable", unavailable);
  const compatibility = await worldOpenCompatibility(root);
  if (!compatibility.ok) return refused("requires-newer-reader", compatibility.message);
  // Has to come before `answerUnlessOff`, which would refuse a leftover `activating` record as
  // unavailable history. Once the record is rolled back the world reads as off, and this same call
  // goes on to switch history on.
  const earlier = await recoverInterruptedLineageActivation(root);
  if (earlier.kind === "kept") return refused("interrupted-activation", earlier.detail);
  const settled = await answerUnlessOff(root);
  if (settled) return settled;

  const copy = await services.copyRefusal(root);
  if (copy !== null) return refused("collaborator-copy", copy);
  // The right side of `??` runs only when the left gave null, so the world is not prepared while
  // interrupted saves are waiting.
  const obstacle =
    (await waitingSavesRefusal(root)) ??
    requirementsRefusal(await prepareWorldForLineageActivation(root, services));
  if (obstacle) return obstacle;

  // The writers' permits come before the world's lock, so they are drained before it is taken.
  beginSystemWriteQuiesce(root);
  // The quiesce has begun by now, so every way out from here passes through `finally`.
  try {
    if ((await drainSystemWrites(root)) === "timeout") {
      return refused(
        "system-writers-busy",
        "Tavro was still finishing background work on this world. Try again in a moment.",
      );
    }
    // The `await` is needed: with a bare `return` of the promise, `finally` would end the quiesce
    // while the transaction was still running.
    return await withWorldTransaction(root, () => activateLocked(root, services));
  } finally {
    // Reached after a timeout, a refusal and a throw as well as after success, so that the quiesce
    // does not outlast the run.
    endSystemWriteQuiesce(root);
  }
}

async function activateLocked(root: string, services: ActivationServices): Promise<ActivationResult> {
  // Uses `preActivationStatus` here, where the earlier pass called
  // `prepareWorldForLineageActivation`. Whatever changed between that pass and the lock shows up
  // now, before the first record is written.
  const obstacle =
    (await answerUnlessOff(root)) ??
    (await waitingSavesRefusal(root)) ??
    requirementsRefusal(await preActivationStatus(root, services));
  if (obstacle) return obstacle;

  const attestation = await attestIdentityMigrationLocked(root);
  if (attestation.status !== "attested") return refused("identity-not-attested", attestation.detail);
  const { worldUid } = attestation;
  // The uid becomes part of a path in `recordFolderOf`, so it is checked before a folder is made
  // from it.
  if (!isValidWorldUid(worldUid)) {
    return refused("identity-not-attested", "the world identity is not a safe folder name");
  }
  // Any entry refuses, even one under this world's own uid. Starting from an empty inventory is
  // also what lets `rollBackLocked` later show that an unfinished record is all the history there
  // is.
  const inventory = await lineageInventory(root);
  if ("problem" in inventory) return refused("history-unavailable", inventory.problem);
  if (inventory.size > 0) return refused("history-exists", "this world already holds history files");
  const unsafe = await ensureRecordDirLocked(root, worldUid);
  if (unsafe !== null) return refused("record-folder-unsafe", unsafe);

  const activationUid = randomUUID();
  // `activated_at` stays null until the second write. Both records carry the same
  // `activation_uid`, because the second is a copy of this one.
  const failure = await writeBothRecords(recordFolderOf(root, worldUid), {
    format_version: ACTIVATION_RECORD_FORMAT_VERSION,
    world_uid: worldUid,
    activation_uid: activationUid,
    state: "activating",
    minimum_reader: ACTIVATION_MINIMUM_READER,
    origin: "owner",
    started_at: new Date().toISOString(),
    activated_at: null,
  });
  if (failure !== null) return refused("world-unavailable", failure);

  // Success is claimed only after the disk has been read again and gives both the state `on` and
  // the uid just written.
  const status = await lineageActivationStatus(root);
  if (status.state === "on" && status.worldUid === worldUid) {
    return { status: "activated", worldUid, activationUid, origin: "owner" };
  }
  return refused(
    "history-unavailable",
    "history was written but this version of Tavro does not read it back as on. Nothing else was changed.",
  );
}

/** What went wrong; null when the second one stands. */
async function writeBothRecords(folder: string, begun: ActivationRecord): Promise<string | null> {
  await sweepRecordTemps(folder);
  try {
    await writeRecordLocked(folder, begun);
  } catch (error) {
    return `the activation record could not be written (${messageOf(error)}). History was not turned on.`;
  }
  try {
    await writeRecordLocked(folder, { ...begun, state: "activated", activated_at: new Date().toISOString() });
    return null;
  } catch (error) {
    // Either outcome of the removal becomes the end of the sentence, so a failed removal does not
    // hide the error that stopped the second write. The text ends in "History is not on." or in
    // "History is not on; reopening the world tidies this up."
    const ending = await removeRecordLocked(folder).then(
      () => ".",
      () => "; reopening the world tidies this up.",
    );
    return `history could not be finished turning on (${messageOf(error)}). History is not on${ending}`;
  }
}

async function folderProblem(root: string): Promise<string | null> {
  try {
    // `stat` follows links, so a link that leads to a folder passes here. The record folder is
    // held to a stricter test with `lstat`.
    return (await stat(root)).isDirectory() ? null : "the world folder is not a folder";
  } catch (error) {
    return `the world folder could not be read (${messageOf(error)})`;
  }
}

/**
 * Null means that the caller may go on. History that is already on is an answer of its own, not a
 * refusal, and every remaining state refuses with its detail.
 */
async function answerUnlessOff(root: string): Promise<ActivationResult | null> {
  const status = await lineageActivationStatus(root);
  if (status.state === "off") return null;
  if (status.state === "on") return { status: "already-activated", worldUid: status.worldUid };
  return refused("history-unavailable", status.detail);
}

async function waitingSavesRefusal(root: string): Promise<ActivationRefusal | null> {
  // Any state but `none` blocks, including one that could not be settled, which brings its own
  // detail. The rollback uses this check too but keeps only the text.
  const recovery = await unresolvedRecoveryState(root);
  if (recovery.state === "none") return null;
  return refused(
    "recovery-pending",
    recovery.state === "pending"
      ? `${recovery.count} interrupted save(s) must be finished first`
      : recovery.detail,
  );
}

function requirementsRefusal({ ready, requirements }: PreActivationStatus): ActivationRefusal | null {
  if (ready) return null;
  // Complete requirements drop out of the sentence: open ones `a` and `b` with details `x` and `y`
  // read "a: x; b: y". The refusal still carries the full list.
  const open = requirements.flatMap((one) => (one.state === "complete" ? [] : [`${one.id}: ${one.detail}`]));
  return { ...refused("requirements-incomplete", open.join("; ")), requirements };
}

function refused(reason: ActivationRefusal["reason"], detail: string): ActivationRefusal {
  return { status: "refused", reason, detail };
}

// ---- Undoing an interrupted switch-on ----------------------------------------------------------------------

/** Removes an unfinished record, but only one that provably is all the history there is. A finished one is never touched. */
export async function recoverInterruptedLineageActivation(root: string): Promise<ActivationRecoveryOutcome> {
  const isInterrupted = async () => (await lineageActivationStatus(root)).state === "interrupted";
  // Asked first without the lock, so that the opening of every other world does not wait for it.
  if (!(await isInterrupted())) return { kind: "none" };
  // The state is asked again under the lock, because another run may have finished or removed the
  // record during the wait. In that case there is nothing to roll back.
  return withWorldTransaction(root, async () =>
    (await isInterrupted()) ? rollBackLocked(root) : { kind: "none" },
  );
}

/**
 * Expects the world's lock to be held. Nothing is removed until every check has passed, and a
 * failed check returns `kept` with its reason and leaves the record where it is.
 */
async function rollBackLocked(root: string): Promise<ActivationRecoveryOutcome> {
  const kept = (detail: string) => ({ kind: "kept", detail }) as const;
  const inventory = await lineageInventory(root);
  if ("problem" in inventory) return kept(inventory.problem);
  // Iterating the inventory gives pairs of a folder's uid and the file names in it. Exactly one
  // pair must be there.
  const [only, ...others] = inventory;
  if (!only || others.length > 0) return kept("history files exist in more than one world identity folder");
  const [worldUid, evidence] = only;
  if (evidence.some((name) => name !== LINEAGE_ACTIVATION_RECORD)) {
    return kept("revision history exists beside the unfinished activation record");
  }
  const load = await loadManifest(root);
  if (load.state !== "valid" || load.manifest.world_uid !== worldUid) {
    return kept("the unfinished activation record does not belong to this world's identity");
  }
  const folder = recordFolderOf(root, worldUid);
  // `lstat` does not follow a link, so a linked folder counts as not plain and the removal cannot
  // be led elsewhere through it. A folder that is missing or cannot be examined becomes null and
  // is kept too.
  if (!(await lstat(folder).catch(() => null))?.isDirectory()) {
    return kept("the activation record folder is not a plain folder inside the world");
  }
  const record = await readActivationRecord(folder);
  // A null record fails the first comparison as well. This also keeps an `activated` record from
  // being removed.
  if (record?.state !== "activating" || record.world_uid !== worldUid) {
    return kept("the unfinished activation record was not written by this version of Tavro");
  }
  const waiting = await waitingSavesRefusal(root);
  if (waiting) return kept(waiting.detail);

  try {
    await removeRecordLocked(folder);
  } catch (error) {
    return kept(`the unfinished activation record could not be removed (${messageOf(error)})`);
  }
  await sweepRecordTemps(folder);
  return { kind: "rolled-back", worldUid };
}
