/**
 * One pass over the outbox. The launch, another world, a sign-in or the network's return asks for it, and each of them
 * may bring one more when something falls due (`second-pass.ts`). Nothing runs on and on.
 *
 * A proposal leaves only under a session of its own world and account, and that is confirmed before the send, around
 * each reading of the token, and after the answer. Passes wait for each other, so no two send one item. The outbox is
 * held only to read and write it: what somebody proposes meanwhile must not wait for an upload.
 */
import { createKeyedQueue } from "../../../common/keyed-queue.ts";
import { isOneOf } from "../../../common/unknown-values.ts";
import { assertsNoBoundFields } from "../proposals/proposal-builder.ts";
import {
  declaredBinariesOf,
  type ProposalSendOutcome,
  sendProposalWithFiles,
} from "../proposals/proposal-upload.ts";
import {
  isInScope,
  listStagedBinaries,
  pruneStagedBinaries,
  stagingDirIn,
} from "../proposals/staged-files.ts";
import type { SessionActivation } from "../session/session-authority.ts";
import { sameActivation } from "../verdicts/verdict-transport.ts";
import { createBindingsPathIn, rememberSentCreates } from "./create-bindings.ts";
import {
  afterFailedSend,
  firstSendsUnderWay,
  MAX_ITEM_AGE_MS,
  MAX_SEND_ATTEMPTS,
  oneProposalAtATime,
  outboxStandingOf,
} from "./outbox-schedule.ts";
import { ensureAndKeepReceipt, type OutboxSources, tokenOfAccount } from "./outbox-sources.ts";
import {
  changeOutbox,
  type OutboxDamage,
  type OutboxItem,
  outboxPathIn,
  readOutboxFile,
  withOpenOutbox,
  withoutOldDeliveries,
} from "./outbox-store.ts";
import { sentProposalsIn, sentProposalUids } from "./sent-proposals.ts";

export const DUPLICATE_DELIVERY_CODE = "duplicate-delivery";
export const MEMBERSHIP_REVOKED_CODE = "membership-revoked";

const NOT_DUE = ["held-other-world", "held-other-account", "waiting-backoff"] as const;
type Ending = "expired" | "exhausted" | "refused" | "unsendable" | "delivered";
export type DrainItemResult =
  | Ending
  | (typeof NOT_DUE)[number]
  | "held-session-changed"
  | "already-delivered"
  | "still-unreachable";

export interface DrainReport extends OutboxDamage {
  attempted: number;
  delivered: number;
  /** What was still owed from where the pass stopped. */
  skipped: number;
  items: {
    changesetUid: string;
    worldUid: string;
    accountId: string;
    result: DrainItemResult;
    detail?: string;
  }[];
  stoppedBecause?: "queue-unreadable" | "activation-changed";
  /** Nothing could be sent. */
  blocked?: { because: string; detail?: string };
  couldNotRecord?: true;
}

interface Pass {
  readonly sources: OutboxSources;
  readonly path: string;
  /** As they were when the pass began, and what it has made of them since. */
  readonly items: OutboxItem[];
  readonly report: DrainReport;
  /** Changed by this pass, and not on the disk yet. */
  readonly unwritten: Set<OutboxItem>;
}

const passes = createKeyedQueue();

export function drainOutbox(sources: OutboxSources): Promise<DrainReport> {
  const path = outboxPathIn(sources.dataFolder());
  return passes.run(path, () => drainOnce(path, sources));
}

async function drainOnce(path: string, sources: OutboxSources): Promise<DrainReport> {
  const report: DrainReport = { attempted: 0, delivered: 0, skipped: 0, items: [] };
  const items = await withOpenOutbox(path, sources.nowMs(), async (outbox) => {
    if ("couldNotOpen" in outbox) {
      Object.assign(report, { stoppedBecause: "queue-unreadable", damage: outbox.couldNotOpen });
      return null;
    }
    Object.assign(report, outbox.found);
    // The second chance to keep the readable rows of a damaged file.
    if (outbox.found.damage !== undefined)
      await outbox.write(outbox.items).catch(() => (report.couldNotRecord = true));
    return outbox.items;
  });
  if (!items) return report;
  const pass: Pass = { sources, path, items, report, unwritten: new Set() };

  // Before anybody is asked, so that a proposal for a world that nobody opens reaches its last day too.
  endOverdueItems(pass);
  const activation = await activationForPass(pass);
  await flush(pass);
  if (!activation) return report;
  await sendDueItems(pass, activation);
  await flush(pass);
  await pruneFiles(pass);
  return report;
}

/**
 * By the outbox as it is now: what was proposed during the pass needs its files too. So does what was refused, given up
 * or declined, for its author can write on it.
 */
function pruneFiles({ sources, path }: Pass): Promise<void> {
  return withOpenOutbox(path, sources.nowMs(), async (outbox) => {
    if ("couldNotOpen" in outbox) return;
    const undelivered = outbox.items.filter(({ state }) => state !== "delivered");
    const needed = undelivered.flatMap(({ changeSet }) => declaredBinariesOf(changeSet));
    const staging = stagingDirIn(sources.dataFolder());
    const sent = new Set(await sentProposalUids(sentProposalsIn(sources.dataFolder())));
    const staged = await listStagedBinaries(staging);
    const ofSent = staged.filter(({ changesets }) => changesets.some((uid) => sent.has(uid)));
    const keep = new Set([...needed, ...ofSent].map(({ binaryId }) => binaryId));
    await pruneStagedBinaries(staging, keep, sources.nowMs());
  });
}

const owedIn = (items: readonly OutboxItem[]) => items.filter(({ state }) => state === "pending");

function endOverdueItems(pass: Pass): void {
  const nowMs = pass.sources.nowMs();
  for (const item of owedIn(pass.items)) {
    if (nowMs - item.queuedAtMs >= MAX_ITEM_AGE_MS) {
      settle(
        pass,
        item,
        "expired",
        `this proposal waited longer than ${MAX_ITEM_AGE_MS}ms and was never sent`,
      );
      note(pass, item, "expired");
    } else if (item.attempts >= MAX_SEND_ATTEMPTS) {
      const never = `${MAX_SEND_ATTEMPTS} attempts were made and none reached the Vodeziz’ Eviz`;
      settle(pass, item, "exhausted", item.lastFailure ?? never);
      note(pass, item, "exhausted");
    }
  }
}

async function activationForPass(pass: Pass): Promise<SessionActivation | null> {
  if (!pass.sources.endpoint().ok) {
    pass.report.blocked = { because: "not-configured" };
    return null;
  }
  const ensured = await ensureAndKeepReceipt(pass.sources);
  if (ensured.outcome === "active") return ensured.activation;
  const { because, detail, refusedScope } = ensured;
  for (const item of owedIn(pass.items)) {
    if (!refusedScope || !isInScope(item, refusedScope)) continue;
    const why =
      "the Vodeziz’ Eviz says this account is no longer a member of this world, so this proposal was not sent";
    settle(pass, item, "refused", `${MEMBERSHIP_REVOKED_CODE}: ${why}`);
    note(pass, item, "refused", MEMBERSHIP_REVOKED_CODE);
  }
  pass.report.blocked = { because, ...(detail !== undefined && { detail }) };
  return null;
}

async function sendDueItems(pass: Pass, activation: SessionActivation): Promise<void> {
  const { sources, report } = pass;
  const isCurrent = async () => {
    const ensured = await sources.ensure().catch(() => null);
    return ensured?.outcome === "active" && sameActivation(ensured.activation, activation);
  };
  const config = {
    endpoint: sources.endpoint(),
    stagingDir: stagingDirIn(sources.dataFolder()),
    async accessToken() {
      const token = (await isCurrent()) ? await tokenOfAccount(activation.accountId, sources) : null;
      return token && (await isCurrent()) ? token : null;
    },
  };

  const owed = owedIn(pass.items).filter(({ changesetUid }) => !firstSendsUnderWay.has(changesetUid));
  for (const [done, item] of owed.entries()) {
    const standing = outboxStandingOf(item, activation, sources.nowMs());
    if (isOneOf(NOT_DUE, standing)) {
      note(pass, item, standing);
      continue;
    }
    if (!assertsNoBoundFields(item.changeSet)) {
      const why = "Tavro refused to send a stored proposal that asserted its own author, role or world";
      settle(pass, item, "unsendable", why);
      note(pass, item, "unsendable");
      continue;
    }
    const stoppedWhen = await oneProposalAtATime.run(item.changesetUid, async () => {
      // Thrown away since the pass began, or its first send has ended meanwhile.
      if (!(await isStillOwed(pass, item))) return null;
      if (!(await isCurrent())) return "before this could be sent";
      report.attempted++;
      const sent = await sendProposalWithFiles(activation.worldUid, item.changeSet, config);
      // The item stays as it was. At worst the service sees it once more, and knows it by its uid.
      if (!(await isCurrent())) return "while this was in flight";
      applyAnswer(pass, item, sent);
      if (item.state === "delivered") {
        // A submission that was killed during its first send had not come to this.
        await rememberSentCreates(
          createBindingsPathIn(sources.dataFolder()),
          item,
          item.changeSet,
          sources.nowMs(),
        );
      }
      await flush(pass);
      return null;
    });
    if (stoppedWhen !== null) {
      report.skipped = owed.length - done;
      report.stoppedBecause = "activation-changed";
      return note(pass, item, "held-session-changed", `the signed-in session changed ${stoppedWhen}`);
    }
  }
}

async function isStillOwed({ path }: Pass, { changesetUid, attempts }: OutboxItem): Promise<boolean> {
  const load = await readOutboxFile(path);
  if (!("items" in load)) return true;
  const now = load.items.find((item) => item.changesetUid === changesetUid);
  return now?.state === "pending" && now.attempts === attempts;
}

function applyAnswer(pass: Pass, item: OutboxItem, sent: ProposalSendOutcome): void {
  if (sent.outcome === "unreachable") {
    Object.assign(item, afterFailedSend(item, sent.reason, pass.sources.nowMs()));
    pass.unwritten.add(item);
    note(pass, item, item.state === "exhausted" ? "exhausted" : "still-unreachable", sent.reason);
  } else if (sent.outcome === "unsendable") {
    settle(pass, item, "unsendable", sent.reason);
    note(pass, item, "unsendable", sent.reason);
  } else if (sent.outcome === "refused" && sent.code !== DUPLICATE_DELIVERY_CODE) {
    settle(pass, item, "refused", `${sent.code}: ${sent.reason}`);
    note(pass, item, "refused", sent.code);
  } else {
    // "We have it already" means that an earlier send arrived and only its answer was lost.
    settle(pass, item, "delivered");
    pass.report.delivered++;
    if (sent.outcome === "refused") note(pass, item, "already-delivered", sent.code);
    else note(pass, item, "delivered");
  }
}

function settle(pass: Pass, item: OutboxItem, state: Ending, lastFailure?: string): void {
  Object.assign(
    item,
    { state, settledAtMs: pass.sources.nowMs() },
    lastFailure !== undefined && { lastFailure },
  );
  pass.unwritten.add(item);
}

function note(pass: Pass, item: OutboxItem, result: DrainItemResult, detail?: string): void {
  const { changesetUid, worldUid, accountId } = item;
  pass.report.items.push({
    changesetUid,
    worldUid,
    accountId,
    result,
    ...(detail !== undefined && { detail }),
  });
}

/** Only what this pass has changed: rows may have come and gone since it began. */
async function flush({ sources, path, unwritten, report }: Pass): Promise<void> {
  if (unwritten.size === 0) return;
  const changed = new Map(Array.from(unwritten, (item) => [item.changesetUid, item]));
  const nowMs = sources.nowMs();
  const { ok } = await changeOutbox(path, nowMs, (items) =>
    withoutOldDeliveries(
      items.map((item) => (item.state === "pending" && changed.get(item.changesetUid)) || item),
      nowMs,
    ),
  );
  if (ok) unwritten.clear();
  else report.couldNotRecord = true;
}
