/** Tells a ruling of the service from an outage. The sentences are ours: none is ever taken from an answer. */
import { isFilledText, isMapping } from "../../unknown-values.ts";
import type { Refused, Unreachable } from "./table-calls.ts";

const OUT_OF_ORDER = "Part of that file arrived out of order, so the service did not keep it.";
const TOO_LARGE = "That file is too large for Tavro to send to your table.";

const REASONS = new Map([
  ["unauthenticated", "Tavro is not signed in to this account any more."],
  ["not-authorised", "That session is not yours to reach."],
  ["stale-controls", "The table changed. Those controls describe a Scene that is no longer up."],
  ["session-not-live", "That session has ended."],
  ["already-here", "That player is already at this table."],
  ["chair-taken", "Another player already has that chair."],
  ["malformed_request", "Tavro sent something this service could not read."],
  ["method_not_allowed", "Tavro called that the wrong way."],
  ["not_implemented", "This part of playing together is not built yet."],
  ["stale-generation", "Something newer has already been shown to the table."],
  ["nothing-staged", "There is nothing prepared for the table to see."],
  ["dependency-missing", "Some of what this Scene needs has not finished uploading."],
  ["movement-disabled", "The GM has not opened the map for moving pieces."],
  ["session_lifetime_not_configured", "This service has not been told how long a session may last."],
  ["upload_out_of_order", OUT_OF_ORDER],
  ["upload_incomplete", OUT_OF_ORDER],
  ["upload_chunk_wrong_size", OUT_OF_ORDER],
  ["upload_expired", "That file took too long to send, so the service stopped waiting for it."],
  ["media_too_large", TOO_LARGE],
  ["payload_too_large", TOO_LARGE],
]);

export function reasonFor(code: string): string {
  return REASONS.get(code) ?? "The service refused, and did not say why in a way Tavro knows.";
}

export function refusedWith(code: string): Refused {
  return { outcome: "refused", code, reason: reasonFor(code) };
}

export function unreachable(reason: string): Unreachable {
  return { outcome: "unreachable", reason };
}

const UNKNOWN = "unknown";

export function codeOf(body: unknown): string {
  return isMapping(body) && isFilledText(body["error"]) ? body["error"] : UNKNOWN;
}

/** Failures that the service would repeat to everybody until somebody changes its deployment. */
const SETTLED_5XX = ["session_lifetime_not_configured"];
export const ASK_AGAIN_LATER = [408, 425, 429];

/**
 * For an answer whose status is not 2xx. A ruling can end somebody's evening, so what only says "not now" is none, and
 * neither is the page of a proxy, which gives no reason.
 */
export function isRuling(status: number, body: unknown): boolean {
  const code = codeOf(body);
  if (status >= 500) return status === 501 || SETTLED_5XX.includes(code);
  return code !== UNKNOWN && !ASK_AGAIN_LATER.includes(status);
}

export function failureFrom(status: number, body: unknown): Refused | Unreachable {
  return isRuling(status, body)
    ? refusedWith(codeOf(body))
    : unreachable("The session service is not answering.");
}
