/**
 * Keeps owed work moving: the owner's verdicts and the collaborator's proposals. Nothing polls. A trigger is only an
 * opportunity to send; every guard is in the jobs, which are never waited for and catch their own failures.
 */
import { onAuthDiscontinuity, onAuthSettled } from "../account/session-notices.ts";
import { activeWorldRoot, onWorldChanged } from "../world/world-lease.ts";
import { noteRefusal, onOwnRoleChanged } from "./membership/membership-events.ts";
import { reconcileOwedCreates } from "./outbox/create-read-back.ts";
import { drainOutbox, type DrainReport } from "./outbox/outbox-drain.ts";
import { passOnceMoreWhenDue } from "./outbox/second-pass.ts";
import { noteIdentityDiscontinuity } from "./review/world-binding.ts";
import { ensureActivation } from "./session/authority-startup.ts";
import { connectivityWatchIsWarranted, onConnectivityRestored } from "./session/connectivity-watch.ts";
import { unreportedVerdicts } from "./verdicts/pending-verdicts.ts";
import { drainCurrentWorld, type VerdictDrainSummary } from "./verdicts/verdict-drain.ts";

const NO_REASON = "no reason recorded";

let hasStarted = false;

const tell = (line: string) => console.log(`[devadidov] ${line}`);
const warn = (line: string, ...error: unknown[]) => console.warn(`[devadidov] ${line}`, ...error);

/** After the session authority has started: its observers must have let go of the old session before these run. */
export function startCollaborationRecovery(): void {
  if (hasStarted) return;
  hasStarted = true;
  onWorldChanged(() => recoverInBackground("world changed"));
  onAuthSettled(() => recoverInBackground("account changed"));
  // The old session can still be read at this notice, so nothing may be sent on it.
  onAuthDiscontinuity(noteIdentityDiscontinuity);
  // The pass also notes the new role on this computer, without which nothing can be proposed offline.
  onOwnRoleChanged(() => recoverInBackground("membership changed"));
  if (connectivityWatchIsWarranted())
    onConnectivityRestored(() => recoverInBackground("connectivity restored"));
  recoverInBackground("boot");
}

function recoverInBackground(reason: string): void {
  recoverOwedReports(reason).catch((error: unknown) => warn(`verdict recovery failed (${reason}):`, error));
  drainSubmissions(reason).catch((error: unknown) => warn(`submission drain (${reason}) failed:`, error));
}

/** Without a membership nothing is said: the reports simply stay owed. */
async function recoverOwedReports(reason: string): Promise<void> {
  const root = activeWorldRoot();
  if (root === null || (await ensureActivation()).outcome !== "active") return;
  // The membership is of the world that is open now. If that is another, its own pass has begun.
  if (activeWorldRoot() !== root) return;
  const drain = await drainCurrentWorld(root);
  if (drain.outcome === "unreadable") warn(`pending verdict queue unreadable (${reason}): ${drain.detail}`);
  if (drain.outcome !== "drained") return;
  logVerdictPass(drain.summary, reason);
  await logEarlierLosses(root, drain.summary.worldUid, reason);
}

function logVerdictPass(summary: VerdictDrainSummary, reason: string): void {
  const { settled, failed, skipped, refused, abandoned, stoppedBecause = NO_REASON } = summary;
  const job = `verdict recovery (${reason}):`;
  const done = settled + failed;
  if (done > 0) tell(`${job} ${settled} settled, ${failed} still owed`);
  if (skipped > 0) {
    warn(`${job} stopped after ${done} of ${done + skipped}, ${skipped} not attempted (${stoppedBecause})`);
  }
  if (refused + abandoned > 0) {
    const uids = summary.unreported.map(({ changesetUid }) => changesetUid).join(", ");
    warn(`${job} ${refused} refused, ${abandoned} abandoned; these did NOT reach the Vodeziz’ Eviz: ${uids}`);
  }
}

async function logEarlierLosses(root: string, worldUid: string, reason: string): Promise<void> {
  const lost = await unreportedVerdicts(root, worldUid);
  if (lost.state === "unreadable")
    return warn(`the verdict queue could not be read (${reason}): ${lost.detail}`);
  const entries = lost.unreported.map(
    ({ changesetUid, state, lastFailure = NO_REASON }) => `${changesetUid} (${state}: ${lastFailure})`,
  );
  if (entries.length > 0)
    warn(`decisions that never reached the Vodeziz’ Eviz (${reason}): ${entries.join(", ")}`);
}

async function drainSubmissions(reason: string): Promise<void> {
  const report = await drainOutbox().finally(() => {
    readBackCreates(reason).catch((error: unknown) => warn(`create readback (${reason}) failed:`, error));
  });
  noteRefusals(report);
  await passOnceMoreWhenDue(report, () => {
    drainOutbox().then(noteRefusals, (error: unknown) => warn(`submission drain (${reason}) failed:`, error));
  });
  const { delivered, attempted, stoppedBecause, skipped, quarantined, damage = NO_REASON } = report;
  const job = `submission drain (${reason}):`;
  if (delivered > 0) tell(`${job} ${delivered} of ${attempted} delivered`);
  if (stoppedBecause) warn(`${job} stopped early (${stoppedBecause}), ${skipped} not attempted`);
  if (quarantined) warn(`${job} the queue was damaged and set aside at ${quarantined} (${damage})`);
  if (report.couldNotRecord) {
    warn(`${job} delivered work it could not record locally; those items will be attempted again`);
  }
}

function noteRefusals({ items }: DrainReport): void {
  for (const { result, detail = "" } of items) if (result === "refused") noteRefusal(detail);
}

async function readBackCreates(reason: string): Promise<void> {
  const { settled, refused } = await reconcileOwedCreates();
  const job = `create readback (${reason}):`;
  if (settled > 0) tell(`${job} ${settled} new ${settled === 1 ? "entry" : "entries"} settled`);
  if (refused.length > 0) warn(`${job} refused ${refused.join("; ")}`);
}

/** It waits for the pass of `boot`, and then finds nothing due that the other has tried. */
export function drainOutboxOnLaunch(): void {
  drainOutbox().then(warnOfLaunchDrain, (error: unknown) =>
    console.warn("[collab] the submission outbox could not be drained on launch:", error),
  );
}

function warnOfLaunchDrain(report: DrainReport): void {
  noteRefusals(report);
  const { quarantined, damage = NO_REASON, salvaged, lost, stoppedBecause, skipped } = report;
  if (quarantined) {
    const rescued = salvaged === undefined ? "" : `; ${salvaged} rescued`;
    const unreadable = lost === undefined ? "" : `; ${lost} unreadable`;
    console.warn(
      `[collab] the submission queue was damaged and set aside at ${quarantined} (${damage})${rescued}${unreadable}`,
    );
  }
  if (stoppedBecause) {
    console.warn(
      `[collab] the submission drain stopped early (${stoppedBecause}), leaving ${skipped} not attempted`,
    );
  }
  if (report.couldNotRecord) {
    console.warn(
      "[collab] the submission drain delivered work it could not record locally; those items will be attempted again",
    );
  }
}
