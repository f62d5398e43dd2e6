import type {
  CandidateBatchResult,
  CandidateTotals,
  ConfirmResult,
  EntryBatchesResult,
  GenerateCandidatesRequest,
  ListEntryBatchesRequest,
  PromoteCandidateRequest,
  PromoteResult,
} from "../ai/pictures/image-candidates.ts";
import { ask, request, worldSave } from "./kinds.ts";

/** The core answers them only where `bootInfo` says that there is an image server. */
export const imageCandidateCalls = {
  /** Ends with the last picture, which can take hours. Each is in the list of batches as soon as it is painted. */
  comfyGenerateCandidates: request<[request: GenerateCandidatesRequest], CandidateBatchResult>(
    "comfy:generateCandidates",
  ),
  comfyListEntryBatches: request<[request: ListEntryBatchesRequest], EntryBatchesResult>(
    "comfy:listEntryBatches",
  ),
  comfyPromoteCandidate: worldSave<[request: PromoteCandidateRequest], PromoteResult>(
    "comfy:promoteCandidate",
  ),
  comfyMeasureCandidates: ask<CandidateTotals>("comfy:measureCandidates"),
  /** Removes all candidates of the world. */
  comfyConfirmPack: worldSave<[], ConfirmResult>("comfy:confirmPack"),
};
