/**
 * The collaborator's way out for a proposal. What the disk holds if the process dies after each step:
 *   1. The envelope is built and sealed under a new uid.      Nothing; the page still has its draft.
 *   2. It is written to the outbox, due at once.               The proposal. The next drain sends it.
 *   3. It is sent, unless this computer is offline.            The same. If it arrived, the service knows the uid.
 *   4. It is marked as delivered, or a refusal takes it out.   Nothing that is owed. The mark tells a page that died
 *                                                              before it heard the answer not to send its draft again.
 * It is kept only under a world and an account that the service has verified, now or before.
 */
import type { NotSubmitted, ProposalSubmissionOutcome } from "../../../common/collab/submission.ts";
import { activeWorldRoot, currentWorldEpoch } from "../../world/world-lease.ts";
import { notSubmitted, readSubmissionRequest } from "../proposals/proposal-builder.ts";
import { prepareProposalEnvelope } from "../proposals/proposal-preparation.ts";
import { unreachable } from "../proposals/proposal-routes.ts";
import { sendProposalWithFiles } from "../proposals/proposal-upload.ts";
import { stagingDirIn } from "../proposals/staged-files.ts";
import type { EnsuredActivation, SessionScope } from "../session/session-authority.ts";
import { worldUidFor } from "../session/world-uid.ts";
import { AWAITING_OWNERS_COPY, createBindingsPathIn, rememberSentCreates } from "./create-bindings.ts";
import { reconcileOwedCreates } from "./create-read-back.ts";
import { afterFailedSend, firstSendsUnderWay } from "./outbox-schedule.ts";
import {
  ensureAndKeepReceipt,
  NOT_CONFIGURED,
  type OutboxSources,
  tokenOfAccount,
} from "./outbox-sources.ts";
import {
  changeOutbox,
  type OutboxItem,
  outboxPathIn,
  putOutboxItem,
  removeOutboxItems,
  withoutOldDeliveries,
} from "./outbox-store.ts";
import {
  decideOfflineScope,
  NO_WORLD_TO_PROPOSE_IN,
  NOBODY_SIGNED_IN,
  readScopeReceipts,
  scopeReceiptPathIn,
} from "./scope-receipts.ts";

export const OFFLINE_QUEUED_REASON =
  "Tavro is offline, or your sign-in has ended. This proposal is saved on this computer and will be sent when you are back. The Vodeziz’ Eviz checks your membership then.";

type Inactive = Extract<EnsuredActivation, { outcome: "inactive" }>;

/** Throws only when the world's own files cannot be read. */
export async function submitThroughOutbox(
  raw: unknown,
  sources: OutboxSources,
): Promise<ProposalSubmissionOutcome> {
  const request = readSubmissionRequest(raw);
  if ("outcome" in request) return request;
  if (!sources.endpoint().ok) return notSubmitted("not-configured", NOT_CONFIGURED);
  // Before any waiting: the request was written for the world that is open now.
  const root = activeWorldRoot();
  const epochBefore = currentWorldEpoch();

  const ensured = await ensureAndKeepReceipt(sources);
  const scope =
    ensured.outcome === "active" ? ensured.activation : await offlineScope(ensured, root, sources);
  if ("outcome" in scope) return scope;
  if (root === null) return notSubmitted("no-world", NO_WORLD_TO_PROPOSE_IN);

  const nowMs = sources.nowMs();
  const place = { root, epochBefore, scope, nowMs, dataFolder: sources.dataFolder() };
  let changeSet = await prepareProposalEnvelope(request, place);
  if ("outcome" in changeSet && changeSet.code === AWAITING_OWNERS_COPY) {
    // A later owner may have taken the same new entry once more, and given it the identity that it has here.
    await reconcileOwedCreates(sources, "accepted");
    changeSet = await prepareProposalEnvelope(request, place);
  }
  if ("outcome" in changeSet) return changeSet;
  const item: OutboxItem = {
    changesetUid: changeSet.changesetUid,
    worldUid: scope.worldUid,
    accountId: scope.accountId,
    queuedAtMs: nowMs,
    changeSet,
    state: "pending",
    attempts: 0,
    nextAttemptAtMs: nowMs,
  };
  if (ensured.outcome === "inactive") return keepWhileOffline(item, sources);
  firstSendsUnderWay.add(item.changesetUid);
  return sendFirstTime(item, sources).finally(() => firstSendsUnderWay.delete(item.changesetUid));
}

/** The world and account under which a proposal may be kept without a network, or else why nothing is done. */
async function offlineScope(
  ensured: Inactive,
  worldRoot: string | null,
  sources: OutboxSources,
): Promise<SessionScope | ProposalSubmissionOutcome> {
  // A sign-in that the service has ended is still stored here, and its owner can sign in again.
  const mayReturn = ensured.because === "signed-out" || ensured.because === "unreachable";
  const accountId = mayReturn ? await sources.localAccountId() : null;
  if (accountId === null) return whyInactive(ensured);
  const worldUid = worldRoot && (await worldUidFor(worldRoot).catch(() => null));
  const receipts = await readScopeReceipts(scopeReceiptPathIn(sources.dataFolder()));
  const decision = decideOfflineScope({ worldRoot, worldUid, accountId }, receipts);
  return decision.ok ? decision.receipt : notSubmitted(decision.code, decision.reason);
}

const LOCAL_REASONS = {
  "no-world": NO_WORLD_TO_PROPOSE_IN,
  "signed-out": NOBODY_SIGNED_IN,
  "not-a-member": "this account has no standing in this world",
};

function whyInactive({ because, detail }: Inactive): NotSubmitted | ReturnType<typeof unreachable> {
  if (because === "unreachable") {
    return unreachable(detail ?? "Tavro could not reach the Vodeziz’ Eviz to check this collaboration");
  }
  return because === "superseded"
    ? unreachable("the collaboration state kept changing while Tavro was preparing this proposal")
    : notSubmitted(because, LOCAL_REASONS[because]);
}

async function keepWhileOffline(
  item: OutboxItem,
  sources: OutboxSources,
): Promise<ProposalSubmissionOutcome> {
  const offline = {
    ...item,
    lastFailure: "written while Tavro was offline or signed out",
    queuedOffline: true,
  } as const;
  return (await keep(offline, sources))
    ? { outcome: "queued", changesetUid: item.changesetUid, reason: OFFLINE_QUEUED_REASON, isOffline: true }
    : unreachable("Tavro is offline and could not save this proposal to send later");
}

async function sendFirstTime(item: OutboxItem, sources: OutboxSources): Promise<ProposalSubmissionOutcome> {
  const { changesetUid } = item;
  const path = outboxPathIn(sources.dataFolder());
  // An outbox that cannot be written is no reason not to try the service.
  const wasKept = (await putOutboxItem(path, item, sources.nowMs())).ok;
  let hasLeft = false;
  const sent = await sendProposalWithFiles(item.worldUid, item.changeSet, {
    endpoint: sources.endpoint(),
    stagingDir: stagingDirIn(sources.dataFolder()),
    async accessToken() {
      const token = await tokenOfAccount(item.accountId, sources);
      hasLeft ||= token !== null;
      return token;
    },
  });

  if (sent.outcome === "unreachable") {
    if (hasLeft) {
      const isKept = (await keep(afterFailedSend(item, sent.reason, sources.nowMs()), sources)) || wasKept;
      return isKept ? { outcome: "queued", changesetUid, reason: sent.reason } : sent;
    }
    // No token, though the same account is still signed in: the network went away since the session began.
    if ((await sources.localAccountId()) === item.accountId) {
      const kept = await keepWhileOffline(item, sources);
      return wasKept
        ? { outcome: "queued", changesetUid, reason: OFFLINE_QUEUED_REASON, isOffline: true }
        : kept;
    }
  }
  // If the outbox cannot be changed now, a drain sends it once more and is given the same answer.
  const isIt = (other: OutboxItem) => other.changesetUid === changesetUid;
  const nowMs = sources.nowMs();
  if (sent.outcome === "delivered") {
    await rememberCreatesOf(item, sources);
    const delivered: OutboxItem = { ...item, state: "delivered", settledAtMs: nowMs, deliveredAtOnce: true };
    await changeOutbox(path, nowMs, (items) =>
      withoutOldDeliveries(items, nowMs).map((other) => (isIt(other) ? delivered : other)),
    );
  } else if (wasKept) await removeOutboxItems(path, nowMs, isIt);
  return sent.outcome === "unsendable" ? notSubmitted("binary-not-staged", sent.reason) : sent;
}

async function keep(item: OutboxItem, sources: OutboxSources): Promise<boolean> {
  const { ok } = await putOutboxItem(outboxPathIn(sources.dataFolder()), item, sources.nowMs());
  if (ok) await rememberCreatesOf(item, sources);
  return ok;
}

function rememberCreatesOf(item: OutboxItem, sources: OutboxSources): Promise<boolean> {
  return rememberSentCreates(
    createBindingsPathIn(sources.dataFolder()),
    item,
    item.changeSet,
    sources.nowMs(),
  );
}
