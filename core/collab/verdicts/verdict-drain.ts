/**
 * Sends the verdicts that one world still owes, oldest first, under the session that is current and no other. It is
 * housekeeping and never throws. Two passes may overlap: the service knows a decision that it has already.
 */
import type { VerdictSendOutcome, VerdictTransport } from "../../../common/collab/verdict-report.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { currentVerdictTransport } from "../acceptance/decision-reporting.ts";
import { unreachable } from "../proposals/proposal-routes.ts";
import type { LiveSessionAuthority, SessionActivation } from "../session/session-authority.ts";
import {
  type PendingVerdictEntry,
  pendingVerdictReports,
  recordReportFailure,
  settleRefusedReport,
  settleVerdictReport,
} from "./pending-verdicts.ts";
import { sameActivation } from "./verdict-transport.ts";

export interface VerdictDrainSummary {
  worldUid: string;
  settled: number;
  /** Still owed after this pass. */
  failed: number;
  refused: number;
  abandoned: number;
  /** Not finished, because the pass stopped early or could not send at all. */
  skipped: number;
  unreported: { key: string; changesetUid: string; state: "refused" | "abandoned"; reason: string }[];
  stoppedBecause?: "activation-changed" | "transport-unavailable" | "service-busy";
}

type VerdictPass =
  | { outcome: "drained"; summary: VerdictDrainSummary }
  | { outcome: "unreadable"; worldUid: string; detail: string };
export type VerdictDrainOutcome = VerdictPass | { outcome: "no-activation" };

export async function drainCurrentWorld(
  session: LiveSessionAuthority,
  worldRoot: string,
): Promise<VerdictDrainOutcome> {
  try {
    const activation = session.currentActivation();
    if (!activation) return { outcome: "no-activation" };
    const { available, transport } = currentVerdictTransport(session);
    if (available) {
      return await drainWorld(worldRoot, activation, transport, () => session.currentActivation());
    }
    // A send that could never leave this computer is not an attempt.
    const queue = await pendingVerdictReports(worldRoot, activation.worldUid);
    const skipped = queue.state === "ok" ? queue.owed.length : 0;
    const summary = emptySummary(activation.worldUid);
    return { outcome: "drained", summary: { ...summary, skipped, stoppedBecause: "transport-unavailable" } };
  } catch (error) {
    return failure("unknown", error);
  }
}

export async function drainWorld(
  worldRoot: string,
  activation: SessionActivation,
  transport: VerdictTransport,
  stillCurrent: () => SessionActivation | null,
): Promise<VerdictPass> {
  const { worldUid } = activation;
  try {
    const queue = await pendingVerdictReports(worldRoot, worldUid);
    if (queue.state === "unreadable") return { outcome: "unreadable", worldUid, detail: queue.detail };
    const summary = emptySummary(worldUid);
    const isCurrent = () => sameActivation(activation, stillCurrent());
    const waiting = new Set<string>();
    for (const [done, entry] of queue.owed.entries()) {
      const { changesetUid } = entry.report;
      // The collaborator is shown an entry's last report only, so none may overtake an earlier one.
      if (waiting.has(changesetUid)) {
        summary.failed++;
        continue;
      }
      const sent = isCurrent() ? await sendOnce(transport, worldUid, entry) : null;
      const skipped = queue.owed.length - done;
      // An answer that arrives under another session is not written down. The next pass asks again.
      if (!sent || !isCurrent())
        return { outcome: "drained", summary: { ...summary, skipped, stoppedBecause: "activation-changed" } };
      // Not an attempt either: a long queue would be given up before its turn came.
      if (sent.outcome === "unreachable" && sent.isBusy)
        return { outcome: "drained", summary: { ...summary, skipped, stoppedBecause: "service-busy" } };
      const failedBefore = summary.failed;
      await recordAnswer(worldRoot, entry, sent, summary);
      if (summary.failed > failedBefore) waiting.add(changesetUid);
    }
    return { outcome: "drained", summary };
  } catch (error) {
    return failure(worldUid, error);
  }
}

async function sendOnce(
  transport: VerdictTransport,
  worldUid: string,
  { report }: PendingVerdictEntry,
): Promise<VerdictSendOutcome> {
  try {
    const sent = await transport.send(worldUid, report);
    return sent.outcome === "refused" && sent.hasNotLeft ? unreachable(sent.reason) : sent;
  } catch (error) {
    return unreachable(messageOf(error) || "transport threw");
  }
}

async function recordAnswer(
  worldRoot: string,
  { key, report: { changesetUid } }: PendingVerdictEntry,
  sent: VerdictSendOutcome,
  summary: VerdictDrainSummary,
): Promise<void> {
  const { worldUid } = summary;
  const giveUp = (state: "refused" | "abandoned", reason: string) => {
    summary[state]++;
    summary.unreported.push({ key, changesetUid, state, reason });
  };
  if (sent.outcome === "accepted") {
    const { ok } = await settleVerdictReport(worldRoot, worldUid, key);
    summary[ok ? "settled" : "failed"]++;
  } else if (sent.outcome === "refused") {
    const refusal = `${sent.code}: ${sent.reason}`;
    await settleRefusedReport(worldRoot, worldUid, key, refusal);
    giveUp("refused", refusal);
  } else {
    const recorded = await recordReportFailure(worldRoot, worldUid, key, sent.reason);
    if (recorded.ok && recorded.state === "abandoned") giveUp("abandoned", sent.reason);
    else summary.failed++;
  }
}

function emptySummary(worldUid: string): VerdictDrainSummary {
  return { worldUid, settled: 0, failed: 0, refused: 0, abandoned: 0, skipped: 0, unreported: [] };
}

function failure(worldUid: string, error: unknown): VerdictPass {
  return { outcome: "unreadable", worldUid, detail: `the drain failed: ${messageOf(error)}` };
}
