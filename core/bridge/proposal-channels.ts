/** The collaborator's half: attaching, proposing, the outbox, and what the owner decided. */
import { bridgeCalls } from "../../common/bridge/calls.ts";
import { isProposalBinaryKind } from "../../common/collab/proposal-files.ts";
import { PROPOSAL_IMAGE_EXTS, type ProposalBinaryKind } from "../../common/collab/proposals.ts";
import type { StagingAnswer } from "../../common/collab/submission.ts";
import type { Desktop, OpenDialogOptions } from "../../runtime/index.ts";
import { readEarlierProposals, readSentText } from "../collab/outbox/earlier-proposals.ts";
import { discardSubmissionOutboxItem, listSubmissionOutbox } from "../collab/outbox/outbox-listing.ts";
import { returnUnsentProposal } from "../collab/outbox/returned-proposal.ts";
import type { OutboxSources } from "../collab/outbox/outbox-sources.ts";
import { submitThroughOutbox } from "../collab/outbox/outbox-submission.ts";
import { stageProposalBinaryForOpenWorld } from "../collab/proposals/file-staging.ts";
import type { LiveSessionAuthority } from "../collab/session/session-authority.ts";
import { readGranularVerdictsForCurrentWorld } from "../collab/verdicts/verdict-lookup.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Keyed by every ProposalBinaryKind, so adding a kind does not compile until it has a dialog.
 * Pictures are filtered by extension, with the leading dot cut off as dialogs expect; an
 * attachment has no filter and may be any file.
 */
const FILE_DIALOGS: Readonly<Record<ProposalBinaryKind, OpenDialogOptions>> = {
  image: {
    choose: "file",
    title: "Choose a picture to send with this proposal",
    filters: [
      { name: "Images & maps", extensions: PROPOSAL_IMAGE_EXTS.map((extension) => extension.slice(1)) },
    ],
  },
  attachment: { choose: "file", title: "Choose a file to send with this proposal" },
};

/**
 * Most handlers pass the request straight to the outbox together with sources. Submitting and
 * reading verdicts do one thing more: they tell the session about a refusal, so that it learns of
 * it whichever call met it first.
 */
export function registerProposalChannels(
  registry: BridgeRegistry,
  dialogs: Pick<Desktop["dialogs"], "showOpen">,
  session: LiveSessionAuthority,
  sources: OutboxSources,
): void {
  // The page names only the kind, so no path of its choosing is ever read.
  registry.handleFrom(bridgeCalls.stageProposalBinary, async ({ window }, kind): Promise<StagingAnswer> => {
    // Must come before the lookup in FILE_DIALOGS, which has no entry for an unknown kind. The
    // page gets a reason and no dialog opens.
    if (!isProposalBinaryKind(kind)) {
      return { ok: false, code: "bad-name", reason: "a proposed file must be a picture or an attachment" };
    }
    // The dialog belongs to the window that asked. Closing it gives an empty list, so path is
    // undefined and the answer is cancelled.
    const [path] = await dialogs.showOpen(FILE_DIALOGS[kind], window);
    if (!path) return { ok: false, code: "cancelled", reason: "no file was chosen" };
    // The data folder is asked for at each request and not once at registration, so the file is
    // staged in the folder that holds at that moment.
    return stageProposalBinaryForOpenWorld(sources.dataFolder(), path, kind);
  });
  registry.handle(bridgeCalls.submitProposal, async (request) => {
    const answer = await submitThroughOutbox(request, sources);
    // Only a refusal is noted. Other outcomes go back to the page without touching the session,
    // and the answer itself is the same either way.
    if (answer.outcome === "refused") session.noteRefusal(answer.code);
    return answer;
  });
  registry.handle(bridgeCalls.listSubmissionOutbox, () => listSubmissionOutbox(sources));
  // The uid is handed on just as the page sent it, here and in the calls below, so the outbox
  // functions have to cope with a value of any type.
  registry.handle(bridgeCalls.discardSubmissionOutboxItem, (uid) =>
    discardSubmissionOutboxItem(uid, sources),
  );
  registry.handle(bridgeCalls.returnUnsentProposal, (uid) => returnUnsentProposal(uid, sources));
  registry.handle(bridgeCalls.earlierProposals, (uids) => readEarlierProposals(uids, sources));
  registry.handle(bridgeCalls.readSentText, (uid) => readSentText(uid, sources));
  registry.handle(bridgeCalls.readGranularVerdicts, async (uid) => {
    const answer = await readGranularVerdictsForCurrentWorld(uid, sources);
    // Reading verdicts can be refused just as submitting can, and the code is noted in the same
    // way before the page sees the answer.
    if (answer.outcome === "refused") session.noteRefusal(answer.code);
    return answer;
  });
}
