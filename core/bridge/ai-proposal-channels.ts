/** What Tavro AI is asked to propose: entities, a summary, column matches, a pedigree, a draft and pictures. */
import { assistantCalls as members } from "../../common/bridge/assistant.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { createPendingPictures } from "../ai/pictures/pending-pictures.ts";
import { discardPicture, generatePicture, keepPicture } from "../ai/pictures/picture-maker.ts";
import { dispatchAuthorBrokerCall } from "../ai/proposals/author-drafting.ts";
import { dispatchMappingCall } from "../ai/proposals/column-mapping.ts";
import { dispatchExtractionCall } from "../ai/proposals/extraction.ts";
import { dispatchPedigreeCall } from "../ai/proposals/pedigree-tagging.ts";
import { dispatchSessionAnalysisCall } from "../ai/proposals/session-analysis.ts";
import { importImageIntoDoverodiz } from "../entries/assets/asset-import.ts";
import type { ConvertPictureToWebp } from "../shell/picture-conversion.ts";
import { textOrUndefined } from "./argument-checks.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

export function registerAiProposalChannels(registry: BridgeRegistry, convert: ConvertPictureToWebp): void {
  registry.handle(members.extractionPropose, (request) => dispatchExtractionCall(request));
  registry.handle(members.sessionAnalysisPropose, (request) => dispatchSessionAnalysisCall(request));
  registry.handle(members.mappingPropose, (request) => dispatchMappingCall(request));

  registry.registerOwnerOnly(members.pedigreePropose, (_sender, request) => dispatchPedigreeCall(request));
  registry.registerOwnerOnly(members.authorBrokerDispatch, (_sender, payload) => {
    const { entryId, ...request } = isMapping(payload) ? payload : {};
    return dispatchAuthorBrokerCall(request, textOrUndefined(entryId));
  });

  const pending = createPendingPictures();
  registry.handle(members.pictureGenerate, (request) => generatePicture(request, pending));
  registry.handle(members.pictureDiscard, (pictureId) => discardPicture(pictureId, pending));
  registry.handle(members.pictureKeep, (request) => {
    const root = requireWorldRoot();
    return keepPicture(request, {
      pending,
      convert,
      importImage: (...file) => importImageIntoDoverodiz(root, ...file),
    });
  });
}
