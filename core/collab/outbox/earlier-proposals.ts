/** What this account proposed from this computer for the open world, as the page asks about it. */
import { referencedBinaryIds } from "../../../common/collab/proposal-files.ts";
import { MAX_PROPOSAL_BINARIES } from "../../../common/collab/proposals.ts";
import type { EarlierEdit, EarlierProposals, SentText } from "../../../common/collab/submission.ts";
import { byCodeUnits } from "../../../common/text-order.ts";
import { isFilledText, isMapping, isTextList } from "../../../common/unknown-values.ts";
import { declaredBinariesOf } from "../proposals/proposal-upload.ts";
import { isInScope, listStagedBinaries, stagingDirIn } from "../proposals/staged-files.ts";
import type { SessionScope } from "../session/session-authority.ts";
import { openWorldUid } from "../session/world-uid.ts";
import { createBindingsFor, createBindingsPathIn } from "./create-bindings.ts";
import { earlierEditsIn, sentObjectsOf } from "./earlier-edits.ts";
import type { OutboxSources } from "./outbox-sources.ts";
import { decidedInOpenCopy, sentProposalsNow, unsentItems } from "./sent-proposal-rulings.ts";
import { readSentProposal, type SentProposal, sentProposalsIn } from "./sent-proposals.ts";

type Sources = OutboxSources;

/**
 * Anything but a list of texts counts as an empty one. With nothing asked, no open world or no
 * known account, the answer is empty before any store is read.
 */
export async function readEarlierProposals(asked: unknown, sources: Sources): Promise<EarlierProposals> {
  const uids = isTextList(asked) ? asked : [];
  const scope = uids.length > 0 ? await currentScope(sources) : null;
  if (!scope) return { edits: [], ownersUids: {}, waitingAsNew: [] };

  // One asked object is enough to let a whole proposal through. Its other objects are still in it,
  // so the edits are filtered by uid again further down.
  const isAboutThem = ({ changeSet }: Pick<SentProposal, "changeSet">) =>
    changeSet.objects.some((object) => isMapping(object) && uids.some((uid) => uid === object["objectUid"]));
  const arrived = await sentProposalsNow(sources, (sent) => isInScope(sent, scope) && isAboutThem(sent));
  // Only pending rows count as waiting. One that has expired or been refused adds no edits here.
  const waiting = (await unsentItems(sources)).filter(
    (item) => item.state === "pending" && isInScope(item, scope) && isAboutThem(item),
  );
  const decided = await decidedInOpenCopy();
  // A waiting proposal gets an empty list of rulings, so that both kinds have one shape and none
  // of its creations looks ruled on.
  const sent = [...arrived, ...waiting.map((item) => ({ ...item, rulings: [] }))];
  // Oldest first. The sort is stable, so at equal timestamps what has arrived stays ahead of what
  // waits.
  const edits = sent
    .toSorted((a, b) => byCodeUnits(a.changeSet.timestamp, b.changeSet.timestamp))
    .flatMap((one) => earlierEditsIn(decided, one))
    .filter(({ objectUid }) => uids.includes(objectUid));
  const files = await filesToSendAgain(edits, scope, sources);
  // A text that is not in the open copy is offered only if each file it mentions can be sent
  // along. A text that mentions none passes even when `files` is empty.
  const isWhole = ({ after, isInCopy }: EarlierEdit) =>
    isInCopy || [...referencedBinaryIds(after)].every((id) => files.has(id));

  const bindings = await createBindingsFor(createBindingsPathIn(sources.dataFolder()), scope);
  // The canonical uid comes first, then the later ones in their stored order. A binding without a
  // canonical uid is left out.
  const ownersUids = bindings.flatMap(({ memberUid, canonicalObjectUid, laterObjectUids = [] }) =>
    canonicalObjectUid && uids.includes(memberUid)
      ? [[memberUid, [canonicalObjectUid, ...laterObjectUids]] as const]
      : [],
  );
  // A `base` of null marks a creation; a missing `base` does not. Any ruling on that object ends
  // the waiting, whatever it says. This looks at `sent`, so an edit dropped for its files still
  // counts.
  const isWaitingAsNew = (uid: string) =>
    sent.some(
      ({ changeSet, rulings }) =>
        changeSet.objects.some(
          (object) => isMapping(object) && object["objectUid"] === uid && object["base"] === null,
        ) && !rulings.some(({ objectUid }) => objectUid === uid),
    );
  return {
    edits: edits.filter(isWhole),
    ownersUids: Object.fromEntries(ownersUids),
    waitingAsNew: uids.filter(isWaitingAsNew),
  };
}

/** What goes on from a text carries all files that the text mentions. With too many, nothing more could be sent. */
async function filesToSendAgain(
  edits: readonly EarlierEdit[],
  scope: SessionScope,
  sources: Sources,
): Promise<ReadonlySet<string>> {
  // Files are counted once over all the texts together. At the limit or above, the empty set makes
  // `isWhole` drop the edits that mention files and keep the others.
  const { size } = referencedBinaryIds(edits.flatMap(({ after, isInCopy }) => (isInCopy ? [] : [after])));
  if (size === 0 || size >= MAX_PROPOSAL_BINARIES) return new Set();
  const staged = await listStagedBinaries(stagingDirIn(sources.dataFolder()));
  // Files staged under another world or account do not count as present.
  return new Set(staged.flatMap((file) => (isInScope(file, scope) ? file.binaryId : [])));
}

export async function readSentText(changesetUid: unknown, sources: Sources): Promise<SentText | null> {
  const scope = isFilledText(changesetUid) ? await currentScope(sources) : null;
  // A scope already implies a filled uid. The second check is there for the type, which the
  // compiler cannot infer from `scope`.
  if (!scope || !isFilledText(changesetUid)) return null;
  const sent =
    (await readSentProposal(sentProposalsIn(sources.dataFolder()), changesetUid)) ??
    (await unsentItems(sources)).find((item) => item.changesetUid === changesetUid);
  // Both lookups go by uid alone, so a proposal of another world or account is turned away here.
  if (!sent || !isInScope(sent, scope)) return null;
  const objects = sentObjectsOf(sent.changeSet);
  // The outbox keeps a mark of what was delivered, without its text.
  return objects.length > 0 ? { objects, files: declaredBinariesOf(sent.changeSet) } : null;
}

/** Needs no network: what one has written oneself can be read without. */
async function currentScope(sources: Sources): Promise<SessionScope | null> {
  const [worldUid, accountId] = [await openWorldUid(), await sources.localAccountId()];
  return worldUid !== null && accountId !== null ? { worldUid, accountId } : null;
}
