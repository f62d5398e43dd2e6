/** When an owed proposal is sent. The drain and the list that the collaborator sees both ask here. */
import type { OutboxStanding } from "../../../common/collab/submission.ts";
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import type { SessionScope } from "../session/session-authority.ts";
import type { OutboxItem } from "./outbox-store.ts";

export const MAX_SEND_ATTEMPTS = 6;
export const FIRST_BACKOFF_MS = 30_000;
export const MAX_BACKOFF_MS = 6 * 60 * 60_000;
export const MAX_ITEM_AGE_MS = 14 * 24 * 60 * 60_000;

/** Proposals whose first send is under way. They are in the outbox already, in case the process dies meanwhile. */
export const firstSendsUnderWay = new Set<string>();

/** By uid: a proposal that is just being sent is not thrown away before its answer is known. */
export const oneProposalAtATime = createKeyedQueue();

export function backoffMsFor(failedSends: number): number {
  return failedSends <= 0 ? 0 : Math.min(FIRST_BACKOFF_MS * 2 ** (failedSends - 1), MAX_BACKOFF_MS);
}

export function outboxStandingOf(
  item: OutboxItem,
  session: SessionScope | null,
  nowMs: number,
): OutboxStanding {
  if (item.state !== "pending") return item.state;
  if (!session) return "standing-unknown";
  if (item.worldUid !== session.worldUid) return "held-other-world";
  if (item.accountId !== session.accountId) return "held-other-account";
  const waitMs = item.nextAttemptAtMs - nowMs;
  // A wait longer than any that is given means that the clock was set back.
  return waitMs > 0 && waitMs <= backoffMsFor(MAX_SEND_ATTEMPTS) ? "waiting-backoff" : "ready";
}

export function afterFailedSend(item: OutboxItem, lastFailure: string, nowMs: number): OutboxItem {
  const attempts = item.attempts + 1;
  return attempts < MAX_SEND_ATTEMPTS
    ? { ...item, attempts, nextAttemptAtMs: nowMs + backoffMsFor(attempts), lastFailure }
    : { ...item, attempts, state: "exhausted", settledAtMs: nowMs, lastFailure };
}
