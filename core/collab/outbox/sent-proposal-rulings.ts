/** What the owner's verdicts mean for the texts that were kept of sent proposals. */
import { isDeepStrictEqual } from "node:util";

import type { DispositionFile } from "../../../common/collab/change-review.ts";
import type { DraftToWriteOn } from "../../../common/collab/submission.ts";
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import { mergeVerdictRecords, type VerdictLookupResult } from "../../../common/collab/verdicts.ts";
import { byCodeUnits } from "../../../common/text-order.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { activeWorldRoot } from "../../world/world-lease.ts";
import { isInScope } from "../proposals/staged-files.ts";
import { readDispositions } from "../review/disposition-store.ts";
import { openWorldUid } from "../session/world-uid.ts";
import { readHostedGranularVerdicts } from "../verdicts/verdict-read-back.ts";
import { earlierEditsIn } from "./earlier-edits.ts";
import { type OutboxSources, tokenOfAccount } from "./outbox-sources.ts";
import { outboxPathIn, readOutboxFile } from "./outbox-store.ts";
import { whatWasNotTaken } from "./returned-proposal.ts";
import {
  keepSentProposal,
  readSentProposal,
  removeSentProposal,
  type SentProposal,
  sentProposalsIn,
  sentProposalUids,
} from "./sent-proposals.ts";

const SENT_PROPOSALS_KEPT = 200;

/** What the answer, or an earlier one, leaves for the author to write again. Its screen shows that now. */
export async function notTakenAfter(
  changesetUid: string,
  answer: VerdictLookupResult,
  sources: OutboxSources,
): Promise<DraftToWriteOn | null> {
  const folder = sentProposalsIn(sources.dataFolder());
  const known = await readSentProposal(folder, changesetUid);
  if (!known || known.worldUid !== (await openWorldUid())) return null;
  if (known.accountId !== (await sources.localAccountId())) return null;
  if (answer.outcome !== "decided") {
    const { declined, all } = whatWasNotTaken(known);
    // These say that this author will hear of no decision any more.
    const isOver = !["undecided", "unreachable"].includes(answer.outcome);
    return isOver ? all : declined;
  }
  const rulings = mergeVerdictRecords(answer.verdicts).objects;
  const { isOpen, declined } = whatWasNotTaken({ ...known, rulings });
  const { isSettled: _before, ...sent } = { ...known, rulings };
  const now: SentProposal = isOpen ? sent : { ...sent, isSettled: true };
  if (!isDeepStrictEqual(now, known)) await keepSentProposal(folder, now);
  if ((await arrivedInCopy([now], sources)).length > 0) await letGoOfArrived(sources);
  return declined;
}

/** What the owner had decided when this copy of their world was made. */
export async function decidedInOpenCopy(): Promise<DispositionFile | null> {
  const [root, worldUid] = [activeWorldRoot(), await openWorldUid()];
  return root && worldUid ? readDispositions(root, worldUid).catch(() => null) : null;
}

export async function unsentItems(sources: Pick<OutboxSources, "dataFolder">) {
  const load = await readOutboxFile(outboxPathIn(sources.dataFolder()));
  return "items" in load ? load.items : [];
}

/** The sent proposals that pass, with what the owner has decided by now. Their author is not shown that here. */
export async function sentProposalsNow(
  sources: OutboxSources,
  isWanted: (sent: SentProposal) => boolean,
): Promise<SentProposal[]> {
  const folder = sentProposalsIn(sources.dataFolder());
  const rulingsOn = await rulingsNow(sources);
  const found: SentProposal[] = [];
  for (const uid of await sentProposalUids(folder)) {
    const known = await readSentProposal(folder, uid);
    if (!known || !isWanted(known)) continue;
    const isOver = known.isSettled || whatWasNotTaken(known).isTaken;
    const sent = { ...known, rulings: (!isOver && (await rulingsOn(known))) || known.rulings };
    if (!isDeepStrictEqual(sent, known)) await keepSentProposal(folder, sent);
    found.push(sent);
  }
  return found;
}

/**
 * Keeps the folder from growing for ever. When too many are left, the oldest go first, and of them only those that the owner
 * has taken, or whose author has seen what was declined.
 */
export async function letGoOfSentProposals(
  sources: OutboxSources,
  kept = SENT_PROPOSALS_KEPT,
): Promise<void> {
  const folder = sentProposalsIn(sources.dataFolder());
  const sent = await letGoOfArrived(sources);
  let surplus = sent.length - kept;
  if (surplus <= 0) return;
  const rulingsOn = await rulingsNow(sources);
  for (const one of sent.toSorted((a, b) => byCodeUnits(a.changeSet.timestamp, b.changeSet.timestamp))) {
    if (surplus === 0) return;
    const rulings = one.isSettled ? null : await rulingsOn(one);
    if (!one.isSettled && !(rulings && whatWasNotTaken({ ...one, rulings }).isTaken)) continue;
    await removeSentProposal(folder, one.changeSet.changesetUid);
    surplus--;
  }
}

/** Answers what stays. */
async function letGoOfArrived(sources: OutboxSources): Promise<SentProposal[]> {
  const folder = sentProposalsIn(sources.dataFolder());
  const uids = await sentProposalUids(folder);
  const read = await Promise.all(uids.map((uid) => readSentProposal(folder, uid)));
  const sent = read.filter((one) => one !== null);
  const arrived = await arrivedInCopy(sent, sources);
  for (const { changeSet } of arrived) await removeSentProposal(folder, changeSet.changesetUid);
  return sent.filter((one) => !arrived.includes(one));
}

/**
 * Those that the owner has taken and this copy has, with all else that was proposed for the same entries. Until then, the next
 * proposal goes on from their texts.
 */
async function arrivedInCopy(sent: readonly SentProposal[], sources: OutboxSources): Promise<SentProposal[]> {
  const unsent = (await unsentItems(sources)).filter(({ state }) => state === "pending");
  const decidedInCopy = await decidedInOpenCopy();
  const missing = [...sent, ...unsent.map((item) => ({ ...item, rulings: [] }))]
    .flatMap((one) => earlierEditsIn(decidedInCopy, one))
    .filter(({ isInCopy }) => !isInCopy);
  const unfinished = new Set<unknown>(missing.map(({ objectUid }) => objectUid));
  const isUnfinished = (object: unknown) => isMapping(object) && unfinished.has(object["objectUid"]);
  return sent.filter((one) => whatWasNotTaken(one).isTaken && !one.changeSet.objects.some(isUnfinished));
}

/** Asks the service, until it does not answer. Null where nothing is known to be decided. */
async function rulingsNow(
  sources: OutboxSources,
): Promise<(sent: SentProposal) => Promise<ObjectVerdict[] | null>> {
  const ensured = await sources.ensure();
  let scope = ensured.outcome === "active" ? ensured.activation : null;
  return async (sent) => {
    if (!scope || !isInScope(sent, scope)) return null;
    const { worldUid, accountId } = scope;
    const config = { endpoint: sources.endpoint(), accessToken: () => tokenOfAccount(accountId, sources) };
    const read = await readHostedGranularVerdicts(worldUid, sent.changeSet.changesetUid, config);
    if (read.outcome === "unreachable") scope = null;
    return read.outcome === "decided" ? mergeVerdictRecords(read.verdicts).objects : null;
  };
}
