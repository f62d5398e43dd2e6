/** What Tavro AI is asked to propose: entities, a summary, column matches, a pedigree, a draft and pictures. */
import { assistantCalls as calls } from "../../common/bridge/assistant.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { createPendingPictures } from "../ai/pictures/pending-pictures.ts";
import { discardPicture, generatePicture, keepPicture } from "../ai/pictures/picture-maker.ts";
import { dispatchAuthorBrokerCall } from "../ai/proposals/author-drafting.ts";
import { dispatchMappingCall } from "../ai/proposals/column-mapping.ts";
import { dispatchExtractionCall } from "../ai/proposals/extraction.ts";
import { dispatchPedigreeCall } from "../ai/proposals/pedigree-tagging.ts";
import { dispatchSessionAnalysisCall } from "../ai/proposals/session-analysis.ts";
import { importImageIntoWorld } from "../entries/assets/asset-import.ts";
import type { ConvertPictureToWebp } from "../shell/picture-conversion.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

/**
 * Requests are passed on unread, so checking them is up to each dispatcher. Handlers registered
 * for the owner alone receive the sender first, which neither of them uses.
 */
export function registerAiProposalChannels(registry: BridgeRegistry, convert: ConvertPictureToWebp): void {
  registry.handle(calls.extractionPropose, (request) => dispatchExtractionCall(request));
  registry.handle(calls.sessionAnalysisPropose, (request) => dispatchSessionAnalysisCall(request));
  registry.handle(calls.mappingPropose, (request) => dispatchMappingCall(request));

  registry.registerOwnerOnly(calls.pedigreePropose, (_sender, request) => dispatchPedigreeCall(request));
  registry.registerOwnerOnly(calls.authorBrokerDispatch, (_sender, payload) => {
    // The entry id goes beside the drafting request and not within it, so it is taken out first. A
    // payload that is no mapping becomes an empty request without an id.
    const { entryId, ...request } = isMapping(payload) ? payload : {};
    return dispatchAuthorBrokerCall(request, textOrUndefined(entryId));
  });

  // Shared by the three picture channels and made once: keeping or discarding has to find what an
  // earlier generating call left here.
  const pending = createPendingPictures();
  registry.handle(calls.pictureGenerate, (request) => generatePicture(request, pending));
  registry.handle(calls.pictureDiscard, (pictureId) => discardPicture(pictureId, pending));
  registry.handle(calls.pictureKeep, (request) => {
    // Taken before the work starts and held by importImage below, so the picture lands in the
    // world that was open when the person kept it, even if another is opened meanwhile.
    const root = requireWorldRoot();
    return keepPicture(request, {
      pending,
      convert,
      importImage: (...file) => importImageIntoWorld(root, ...file),
    });
  });
}
