/** The outbox as the collaborator sees it. Looking sends nothing, and no world or account leaves the core. */
import type { DiscardAnswer, OutboxAnswer, OutboxItemView } from "../../../common/collab/submission.ts";
import { isFilledText } from "../../../common/unknown-values.ts";
import { openWorldUid } from "../session/world-uid.ts";
import { firstSendsUnderWay, oneProposalAtATime, outboxStandingOf } from "./outbox-schedule.ts";
import type { OutboxSources } from "./outbox-sources.ts";
import { type OutboxItem, outboxPathIn, readOutboxFile, removeOutboxItems } from "./outbox-store.ts";

export async function listSubmissionOutbox(sources: OutboxSources): Promise<OutboxAnswer> {
  const nowMs = sources.nowMs();
  // Before and after the read: a first send may begin or end during it.
  const underWayBefore = [...firstSendsUnderWay];
  const load = await readOutboxFile(outboxPathIn(sources.dataFolder()));
  if ("detail" in load) return { outcome: "damaged", detail: load.detail };
  const underWay = new Set([...underWayBefore, ...firstSendsUnderWay]);
  // Without a session the list is needed most: it shows that the work is still there.
  const ensured = await sources.ensure().catch(() => null);
  const session = ensured?.outcome === "active" ? ensured.activation : null;
  const [worldUid, accountId] = [await openWorldUid(), await sources.localAccountId()];
  const items = load.items.map((item): OutboxItemView => ({
    changesetUid: item.changesetUid,
    intent: item.changeSet.intent,
    standing: outboxStandingOf(item, session, nowMs),
    attempts: item.attempts,
    queuedAt: timeText(item.queuedAtMs),
    nextAttemptAt: item.state === "pending" ? timeText(item.nextAttemptAtMs) : null,
    lastFailure: item.lastFailure ?? null,
    entryCount: item.changeSet.objects.length,
    ...((item.worldUid !== worldUid || item.accountId !== accountId) && { isFromElsewhere: true }),
    ...((item.deliveredAtOnce || underWay.has(item.changesetUid)) && { neverWaited: true }),
  }));
  return { outcome: "ok", sessionKnown: session !== null, items };
}

/** The only way that a proposal leaves unsent, but for deleting its world. The screen asks first. */
export async function discardSubmissionOutboxItem(
  changesetUid: unknown,
  sources: OutboxSources,
): Promise<DiscardAnswer> {
  if (!isFilledText(changesetUid)) return { outcome: "not-found" };
  const path = outboxPathIn(sources.dataFolder());
  const isIt = (item: OutboxItem) => item.changesetUid === changesetUid;
  const load = await readOutboxFile(path);
  const hadArrived = "items" in load && load.items.find(isIt)?.state === "delivered";
  // If it is just being sent and arrives, nothing is thrown away.
  const removal = await oneProposalAtATime.run(changesetUid, () =>
    removeOutboxItems(
      path,
      sources.nowMs(),
      (item) => isIt(item) && (hadArrived || item.state !== "delivered"),
    ),
  );
  if (!removal.ok) return { outcome: "failed", reason: removal.detail || "no reason was given" };
  return { outcome: removal.removed > 0 ? "discarded" : "not-found" };
}

function timeText(ms: number): string {
  const time = new Date(ms);
  return Number.isNaN(time.getTime()) ? "" : time.toISOString();
}
