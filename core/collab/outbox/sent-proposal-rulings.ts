/** What the owner's verdicts mean for the texts that were kept of sent proposals. */
import { isDeepStrictEqual } from "node:util";

import type { DraftToWriteOn } from "../../../common/collab/submission.ts";
import { mergeVerdictRecords, type VerdictLookupResult } from "../../../common/collab/verdicts.ts";
import { byCodeUnits } from "../../../common/text-order.ts";
import { isInScope } from "../proposals/staged-files.ts";
import { openWorldUid } from "../session/world-uid.ts";
import { readHostedGranularVerdicts } from "../verdicts/verdict-read-back.ts";
import { type OutboxSources, tokenOfAccount } from "./outbox-sources.ts";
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
  const { isOpen, isTaken, declined } = whatWasNotTaken({ ...known, rulings });
  if (isTaken) await removeSentProposal(folder, changesetUid);
  else {
    const { isSettled: _before, ...sent } = { ...known, rulings };
    const now: SentProposal = isOpen ? sent : { ...sent, isSettled: true };
    if (!isDeepStrictEqual(now, known)) await keepSentProposal(folder, now);
  }
  return declined;
}

/**
 * Keeps the folder from growing for ever. The oldest go first, and of them only those that the owner has taken, or whose
 * author has seen what was declined.
 */
export async function letGoOfSentProposals(
  sources: OutboxSources,
  kept = SENT_PROPOSALS_KEPT,
): Promise<void> {
  const folder = sentProposalsIn(sources.dataFolder());
  const uids = await sentProposalUids(folder);
  let surplus = uids.length - kept;
  if (surplus <= 0) return;
  const sent = (await Promise.all(uids.map((uid) => readSentProposal(folder, uid)))).filter(
    (one) => one !== null,
  );
  const hasBeenTaken = await takenNow(sources);
  for (const one of sent.toSorted((a, b) => byCodeUnits(a.changeSet.timestamp, b.changeSet.timestamp))) {
    if (surplus === 0) return;
    if (!one.isSettled && !(await hasBeenTaken(one))) continue;
    await removeSentProposal(folder, one.changeSet.changesetUid);
    surplus--;
  }
}

/** Asks the service, until it does not answer. */
async function takenNow(sources: OutboxSources): Promise<(sent: SentProposal) => Promise<boolean>> {
  const ensured = await sources.ensure();
  let scope = ensured.outcome === "active" ? ensured.activation : null;
  return async (sent) => {
    if (!scope || !isInScope(sent, scope)) return false;
    const { worldUid, accountId } = scope;
    const config = { endpoint: sources.endpoint(), accessToken: () => tokenOfAccount(accountId, sources) };
    const read = await readHostedGranularVerdicts(worldUid, sent.changeSet.changesetUid, config);
    if (read.outcome === "unreachable") scope = null;
    if (read.outcome !== "decided") return false;
    return whatWasNotTaken({ ...sent, rulings: mergeVerdictRecords(read.verdicts).objects }).isTaken;
  };
}
