/**
 * Keeps owed work moving: the owner's verdicts and the collaborator's proposals. Nothing polls. A trigger is only an
 * opportunity to send; every guard is in the jobs, which are never waited for and catch their own failures.
 */
import { onAuthSettled } from "../account/session-notices.ts";
import { activeWorldRoot, onWorldChanged } from "../world/world-lease.ts";
import { reconcileOwedCreates } from "./outbox/create-read-back.ts";
import { drainOutbox, type DrainReport } from "./outbox/outbox-drain.ts";
import type { OutboxSources } from "./outbox/outbox-sources.ts";
import { secondPasses } from "./outbox/second-pass.ts";
import { letGoOfSentProposals } from "./outbox/sent-proposal-rulings.ts";
import { connectivityWatchIsWarranted, onConnectivityRestored } from "./session/connectivity-watch.ts";
import type { LiveSessionAuthority } from "./session/session-authority.ts";
import { unreportedVerdicts } from "./verdicts/pending-verdicts.ts";
import { drainCurrentWorld, type VerdictDrainSummary } from "./verdicts/verdict-drain.ts";
import { onServiceBusy } from "./verdicts/verdict-transport.ts";

const NO_REASON = "no reason recorded";
/** So long a service that is asked too often is left alone. */
const BUSY_PAUSE_MS = 60_000;

const tell = (line: string) => console.log(`[devadidov] ${line}`);
const warn = (line: string, ...error: unknown[]) => console.warn(`[devadidov] ${line}`, ...error);

/** After the session authority is made: its observers must have let go of the old session before these run. */
export function startCollaborationRecovery(session: LiveSessionAuthority, sources: OutboxSources): void {
  const passOnceMoreWhenDue = secondPasses(sources, () => {
    drainOutbox(sources).then(
      (report) => noteRefusals(session, report),
      (error: unknown) => warn("the second submission drain failed:", error),
    );
  });

  async function drainSubmissions(reason: string): Promise<void> {
    const report = await drainOutbox(sources).finally(() => {
      readBackCreates(sources, reason).catch((error: unknown) =>
        warn(`create readback (${reason}) failed:`, error),
      );
    });
    noteRefusals(session, report);
    await passOnceMoreWhenDue(report);
    logSubmissionPass(report, reason);
  }

  function reportInBackground(reason: string): void {
    recoverOwedReports(session, reason).catch((error: unknown) =>
      warn(`verdict recovery failed (${reason}):`, error),
    );
  }

  function recoverInBackground(reason: string): void {
    reportInBackground(reason);
    drainSubmissions(reason).catch((error: unknown) => warn(`submission drain (${reason}) failed:`, error));
  }

  onWorldChanged(() => recoverInBackground("world changed"));
  onAuthSettled(() => recoverInBackground("account changed"));
  // The pass also notes the new role on this computer, without which nothing can be proposed offline.
  session.onOwnRoleChanged(() => recoverInBackground("membership changed"));
  // Nothing else would announce that the service has time again.
  let busyPause: NodeJS.Timeout | undefined;
  onServiceBusy(() => {
    clearTimeout(busyPause);
    busyPause = setTimeout(() => reportInBackground("the service was busy"), BUSY_PAUSE_MS).unref();
  });
  if (connectivityWatchIsWarranted())
    onConnectivityRestored(() => recoverInBackground("connectivity restored"));
  recoverInBackground("boot");
}

/** Without a membership nothing is said: the reports simply stay owed. */
async function recoverOwedReports(session: LiveSessionAuthority, reason: string): Promise<void> {
  const root = activeWorldRoot();
  if (root === null || (await session.ensureActivation()).outcome !== "active") return;
  // The membership is of the world that is open now. If that is another, its own pass has begun.
  if (activeWorldRoot() !== root) return;
  const drain = await drainCurrentWorld(session, root);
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

function logSubmissionPass(report: DrainReport, reason: string): void {
  const { delivered, attempted, stoppedBecause, skipped, quarantined, damage = NO_REASON } = report;
  const job = `submission drain (${reason}):`;
  if (delivered > 0) tell(`${job} ${delivered} of ${attempted} delivered`);
  if (stoppedBecause) warn(`${job} stopped early (${stoppedBecause}), ${skipped} not attempted`);
  if (quarantined) warn(`${job} the queue was damaged and set aside at ${quarantined} (${damage})`);
  if (report.couldNotRecord) {
    warn(`${job} delivered work it could not record locally; those items will be attempted again`);
  }
}

function noteRefusals(session: LiveSessionAuthority, { items }: DrainReport): void {
  for (const { result, detail = "" } of items) if (result === "refused") session.noteRefusal(detail);
}

async function readBackCreates(sources: OutboxSources, reason: string): Promise<void> {
  const { settled, refused } = await reconcileOwedCreates(sources);
  const job = `create readback (${reason}):`;
  if (settled > 0) tell(`${job} ${settled} new ${settled === 1 ? "entry" : "entries"} settled`);
  if (refused.length > 0) warn(`${job} refused ${refused.join("; ")}`);
  await letGoOfSentProposals(sources);
}

/** It waits for the pass of `boot`, and then finds nothing due that the other has tried. */
export function drainOutboxOnLaunch(session: LiveSessionAuthority, sources: OutboxSources): void {
  drainOutbox(sources).then(
    (report) => {
      noteRefusals(session, report);
      warnOfLaunchDrain(report);
    },
    (error: unknown) => console.warn("[collab] the submission outbox could not be drained on launch:", error),
  );
}

function warnOfLaunchDrain(report: DrainReport): void {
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
