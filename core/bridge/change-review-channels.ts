/** The owner's Change Inbox. The page names a change and the fields it ticked; all else the core knows itself. */
import { collaborationCalls as calls } from "../../common/bridge/collaboration.ts";
import {
  authorizeCluster,
  authorizeSingle,
  authorizeTakeTheirs,
  planSingleAcceptance,
} from "../collab/acceptance/acceptance-authority.ts";
import { rejectObjectForCurrentWorld } from "../collab/acceptance/change-refusal.ts";
import { prepareAndSaveCoupled } from "../collab/acceptance/coupled-save.ts";
import { currentHostedProposalSource } from "../collab/proposals/proposal-retrieval.ts";
import { currentVerdictSource } from "../collab/review/earlier-rulings.ts";
import { previewProposalBinary } from "../collab/review/file-preview.ts";
import { activeWorldUid, currentProposalBinarySource } from "../collab/review/hosted-files.ts";
import { reviewCacheDirIn } from "../collab/review/review-file-cache.ts";
import {
  listReviewableForCurrentWorld,
  loadChangeReviewForCurrentWorld,
} from "../collab/review/review-loading.ts";
import {
  storedDispositionsForCurrentWorld,
  unreportedDecisionsForCurrentWorld,
} from "../collab/review/stored-decisions.ts";
import type { ReviewDesk } from "../collab/review/served-proposals.ts";
import type { LiveSessionAuthority } from "../collab/session/session-authority.ts";
import type { SmallPictures } from "../entries/assets/small-pictures.ts";
import type { CopyKeeper } from "../world/bin/kept-copies.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * Builds what the handlers share once, at registration, so calls made at different times work on
 * the same desk, cache directory and sources.
 */
export function registerChangeReviewChannels(
  registry: BridgeRegistry,
  session: LiveSessionAuthority,
  copies: CopyKeeper,
  smallPicture: SmallPictures,
): void {
  // The loading, preview, acceptance and refusal handlers close over this one object, so a change
  // made to it during one call, to lastLoad for instance, is seen by the next. Building a desk per
  // call would put lastLoad back to 0 each time.
  const desk: ReviewDesk = { session, verdicts: currentVerdictSource(session), copies, lastLoad: 0 };
  const cacheDir = reviewCacheDirIn(copies.dataFolder);
  // Configuration alone decides these: with a service no example is ever shown, signed in or not.
  const proposals = currentHostedProposalSource(session, cacheDir);
  // Used for coupled saves alone; the preview below gets the world and cache directory separately.
  const proposalBinaries = currentProposalBinarySource(session, cacheDir);

  registry.handle(calls.loadChangeReview, () => loadChangeReviewForCurrentWorld(desk, proposals));
  registry.handle(calls.listReviewable, () => listReviewableForCurrentWorld(desk, proposals));
  registry.handle(calls.storedDispositions, () => storedDispositionsForCurrentWorld(desk));
  // Handed over bare, because this one needs neither the desk nor a proposal source. It therefore
  // receives the arguments of the call directly.
  registry.handle(calls.unreportedDecisions, unreportedDecisionsForCurrentWorld);
  registry.handle(calls.proposalBinaryPreview, (changesetUid, binaryId) =>
    previewProposalBinary(desk, changesetUid, binaryId, {
      // A function rather than a value: the active world can change while the channel stays
      // registered, so the session has to be asked at the time of the preview.
      worldUid: () => activeWorldUid(session),
      cacheDir,
      smallPicture,
    }),
  );

  // Here and in the three authorize channels the page's arguments follow the desk in the order
  // they were sent, so the desk must stay the first parameter of these functions.
  registry.handle(calls.planAcceptance, (...named) => planSingleAcceptance(desk, ...named));
  registry.handle(calls.authorizeSingle, (...named) => authorizeSingle(desk, ...named));
  registry.handle(calls.authorizeCluster, (...named) => authorizeCluster(desk, ...named));
  registry.handle(calls.authorizeTakeTheirs, (...named) => authorizeTakeTheirs(desk, ...named));
  registry.handle(calls.saveCoupledEntries, (request) =>
    prepareAndSaveCoupled(desk, request, proposalBinaries),
  );
  registry.handle(calls.rejectReviewedObject, (request) => rejectObjectForCurrentWorld(desk, request));
}
