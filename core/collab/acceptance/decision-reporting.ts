// The one door through which the owner's decision reaches the service. The decision comes first and never depends on
// this: nothing here throws, and no answer of it changes what the owner is told. The report is queued before it is sent,
// so that it outlives the process; what one send does not deliver stays for the drain.

import type { VerdictSendOutcome, VerdictTransport } from "../../../common/collab/verdict-report.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { readAuthActivation } from "../../account/access-token.ts";
import { unreachable } from "../proposals/proposal-routes.ts";
import { ACCEPTING_ROLE } from "../session/owner-checks.ts";
import { resolveVodezizEvizEndpoint } from "../session/service-address.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import {
  type PendingVerdictEntry,
  pendingVerdictReports,
  queueVerdictReport,
  recordReportFailure,
  settleRefusedReport,
  settleVerdictReport,
} from "../verdicts/pending-verdicts.ts";
import { hostedVerdictTransport, SEND_TIMEOUT_MS } from "../verdicts/verdict-transport.ts";
import {
  deriveVerdictReport,
  type SettledOwnerDecision,
  type WithheldVerdict,
} from "./verdict-derivation.ts";

export type VerdictReportAttempt =
  | WithheldVerdict
  | { outcome: "unrecorded"; reason: string }
  | { outcome: "reported"; key: string; result: "recorded" | "already-reported" }
  | { outcome: "queued"; key: string; reason: string }
  | { outcome: "refused"; key: string; code: string; reason: string };

const NOT_OWNER_NOW = "this account is not known to own the world now";

/** There is a transport either way, so that a decision which cannot be sent is still queued. */
export type VerdictTransportAvailability =
  | { available: true; transport: VerdictTransport }
  | { available: false; transport: VerdictTransport; reason: string };

/** For the session that is held at this moment. No caller names one: that would be handing in authority. */
export function currentVerdictTransport(session: LiveSessionAuthority): VerdictTransportAvailability {
  const activation = session.currentActivation();
  if (!activation) return unavailable("no collaboration activation is currently held");
  // The service would refuse it for good. Unsent, it can still be told if the world comes back.
  if (activation.role !== ACCEPTING_ROLE) return unavailable(NOT_OWNER_NOW);
  const endpoint = resolveVodezizEvizEndpoint();
  if (!endpoint.ok) return unavailable(`the Vodeziz' Eviz endpoint is ${endpoint.reason}`);
  const accessToken = async () => (await readAuthActivation())?.accessToken ?? null;
  const transport = hostedVerdictTransport(activation, { endpoint, accessToken, sessionAuthority: session });
  return { available: true, transport: boundedTransport(ownersTransport(transport, session)) };
}

/** Nobody is told that the world has changed hands, so a refusal may mean only that. */
function ownersTransport(inner: VerdictTransport, session: LiveSessionAuthority): VerdictTransport {
  return {
    async send(worldUid, report) {
      const sent = await inner.send(worldUid, report);
      if (sent.outcome !== "refused" || sent.hasNotLeft) return sent;
      const now = await session.readMembershipNow();
      return now.outcome === "member" && now.role === ACCEPTING_ROLE ? sent : unreachable(NOT_OWNER_NOW);
    },
  };
}

/** The owner's save waits for this, and reading the token comes before the request's own time limit begins. */
export function boundedTransport(inner: VerdictTransport, timeoutMs = SEND_TIMEOUT_MS): VerdictTransport {
  const reason = `the server did not answer within ${timeoutMs}ms`;
  return {
    send: (worldUid, report) =>
      new Promise((answer, fail) => {
        const timer = setTimeout(() => answer(unreachable(reason)), timeoutMs);
        void inner
          .send(worldUid, report)
          .then(answer, fail)
          .finally(() => clearTimeout(timer));
      }),
  };
}

function unavailable(reason: string): VerdictTransportAvailability {
  return { available: false, reason, transport: unavailableVerdictTransport(reason) };
}

export function unavailableVerdictTransport(reason: string): VerdictTransport {
  return { send: async () => unreachable(reason) };
}

/** Only to look at: nothing in it takes back or changes what the owner decided. */
export type DecisionReportResult = { attempt: VerdictReportAttempt } & (
  | { transportAvailable: true }
  | { transportAvailable: false; transportReason: string }
);

export async function reportCanonicalDecision(
  session: LiveSessionAuthority,
  root: string,
  decision: SettledOwnerDecision,
  note?: string,
): Promise<DecisionReportResult> {
  const now = currentVerdictTransport(session);
  const attempt = await reportOwnerDecision(root, decision, now.transport, note).catch(
    (error: unknown) => ({ outcome: "unrecorded", reason: `reporting threw: ${messageOf(error)}` }) as const,
  );
  // The queue remembers every other end.
  if (attempt.outcome === "withheld" || attempt.outcome === "unrecorded") {
    console.warn(`[devadidov] the decision on ${decision.changesetUid} was not reported: ${attempt.reason}`);
  }
  return now.available
    ? { attempt, transportAvailable: true }
    : { attempt, transportAvailable: false, transportReason: now.reason };
}

export async function reportOwnerDecision(
  root: string,
  decision: SettledOwnerDecision,
  transport: VerdictTransport,
  note?: string,
): Promise<VerdictReportAttempt> {
  const derived = deriveVerdictReport(decision, note);
  if (derived.outcome === "withheld") return derived;
  const { worldUid, dispositionRecorded } = decision;
  const queued = await queueVerdictReport(root, worldUid, derived.report, dispositionRecorded);
  if (queued.outcome === "refused") return { outcome: "unrecorded", reason: queued.reason };
  const { key } = queued;
  if (queued.outcome === "already-settled") return { outcome: "reported", key, result: "already-reported" };

  // Only the first form of a decision is ever sent.
  const own = { key, report: queued.outcome === "already-queued" ? queued.report : derived.report };
  const attempt = await sendInOrder(root, worldUid, own, transport);
  if (attempt.outcome !== "queued") return attempt;
  await recordReportFailure(root, worldUid, key, attempt.reason);
  return { ...attempt, key };
}

type QueuedReport = Pick<PendingVerdictEntry, "key" | "report">;

/** The collaborator is shown an entry's last report only, so one that is owed from before must not arrive after it. */
async function sendInOrder(
  root: string,
  worldUid: string,
  own: QueuedReport,
  transport: VerdictTransport,
): Promise<VerdictReportAttempt> {
  const queue = await pendingVerdictReports(root, worldUid);
  for (const earlier of queue.state === "ok" ? queue.owed : []) {
    if (earlier.key === own.key) break;
    if (earlier.report.changesetUid !== own.report.changesetUid) continue;
    const attempt = await sendQueued(root, worldUid, earlier, transport);
    if (attempt.outcome === "queued") return attempt;
  }
  return sendQueued(root, worldUid, own, transport);
}

async function sendQueued(
  root: string,
  worldUid: string,
  { key, report }: QueuedReport,
  transport: VerdictTransport,
): Promise<VerdictReportAttempt> {
  const sent = await transport
    .send(worldUid, report)
    .catch((error: unknown): VerdictSendOutcome => ({ outcome: "unreachable", reason: messageOf(error) }));
  if (sent.outcome === "accepted") {
    await settleVerdictReport(root, worldUid, key);
    return { outcome: "reported", key, result: sent.result };
  }
  const { reason } = sent;
  // One that never left this computer, because the session or the world had moved, is still owed.
  if (sent.outcome === "refused" && !sent.hasNotLeft) {
    await settleRefusedReport(root, worldUid, key, `${sent.code}: ${reason}`);
    return { outcome: "refused", key, code: sent.code, reason };
  }
  return { outcome: "queued", key, reason };
}
