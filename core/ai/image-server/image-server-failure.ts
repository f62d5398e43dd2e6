/*
 * Builds the failed form of a result; an empty detail is left out, key and all.
 */
import type { ComfyFailure, ComfyFailureReason } from "../../../common/ai/pictures/image-candidates.ts";

export function failure(reason: ComfyFailureReason, message: string, detail?: string): ComfyFailure {
  return { ok: false, reason, message, ...(detail && { detail }) };
}
