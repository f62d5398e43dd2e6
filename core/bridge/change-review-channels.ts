/** The owner's Change Inbox. The page names a change and the fields it ticked; all else the core knows itself. */
import { collaborationCalls as members } from "../../common/bridge/collaboration.ts";
import {
  authorizeCluster,
  authorizeSingle,
  authorizeTakeTheirs,
  planSingleAcceptance,
} from "../collab/acceptance/acceptance-authority.ts";
import { rejectObjectForCurrentWorld } from "../collab/acceptance/change-refusal.ts";
import { prepareAndSaveCoupled } from "../collab/acceptance/coupled-save.ts";
import { currentHostedProposalSource } from "../collab/proposals/proposal-retrieval.ts";
import { previewProposalBinary } from "../collab/review/file-preview.ts";
import { activeWorldUid, currentProposalBinarySource } from "../collab/review/hosted-files.ts";
import { defaultReviewCacheDir } from "../collab/review/review-file-cache.ts";
import {
  listReviewableForCurrentWorld,
  loadChangeReviewForCurrentWorld,
} from "../collab/review/review-loading.ts";
import {
  storedDispositionsForCurrentWorld,
  unreportedDecisionsForCurrentWorld,
} from "../collab/review/stored-decisions.ts";
import type { BridgeRegistry } from "./registry.ts";

export function registerChangeReviewChannels(registry: BridgeRegistry): void {
  // Configuration alone decides these: with a service no example is ever shown, signed in or not.
  const proposals = currentHostedProposalSource();
  const proposalBinaries = currentProposalBinarySource();

  registry.handle(members.loadChangeReview, () => loadChangeReviewForCurrentWorld(proposals));
  registry.handle(members.listReviewable, () => listReviewableForCurrentWorld(proposals));
  registry.handle(members.storedDispositions, storedDispositionsForCurrentWorld);
  registry.handle(members.unreportedDecisions, unreportedDecisionsForCurrentWorld);
  registry.handle(members.proposalBinaryPreview, (changesetUid, binaryId) =>
    previewProposalBinary(changesetUid, binaryId, {
      worldUid: activeWorldUid,
      cacheDir: defaultReviewCacheDir,
    }),
  );

  registry.handle(members.planAcceptance, planSingleAcceptance);
  registry.handle(members.authorizeSingle, authorizeSingle);
  registry.handle(members.authorizeCluster, authorizeCluster);
  registry.handle(members.authorizeTakeTheirs, authorizeTakeTheirs);
  registry.handle(members.saveCoupledEntries, (request) => prepareAndSaveCoupled(request, proposalBinaries));
  registry.handle(members.rejectReviewedObject, rejectObjectForCurrentWorld);
}
