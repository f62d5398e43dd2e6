/** The words and bounds that the console, the core and the owner service share. */
import { ACHIEVEMENT_EVENT_TYPES } from "../community/achievement-actions.ts";
import { SHORT_NAME_PATTERN } from "../community/outcomes.ts";
import { anyText, matching, where } from "../readers.ts";
import { isText } from "../unknown-values.ts";

const COMMUNITY_TEXT_MAX = 10_000;
export const MAX_REASON = 500;
export const OWNER_STATUS_TARGETS = ["active", "suspended"] as const;
export type OwnerStatusTarget = (typeof OWNER_STATUS_TARGETS)[number];
/** `missing`: no status is on record. */
export const OWNER_ACCOUNT_STATUSES = [...OWNER_STATUS_TARGETS, "pending_deletion", "missing"] as const;
export type OwnerAccountStatus = (typeof OWNER_ACCOUNT_STATUSES)[number];
export const OWNER_COMMUNITY_RESET_PHRASE = "RESET COMMUNITY";
export const OWNER_PUBLISHER = { id: "fernhollow-games", name: "Fernhollow Games" } as const;

export const OWNER_PROGRAMME_CATEGORIES = [
  "story",
  "map",
  "seasonal",
  "history",
  "mystery",
  "objects",
  "relationship",
  "politics",
  "ecology",
  "systems",
  "culture",
  "economy",
  "language",
  "character",
] as const;

/** What a weekly challenge may ask for: what the application reports, then what only a hosted service sees. */
export const OWNER_CHALLENGE_EVENT_TYPES = [
  ...ACHIEVEMENT_EVENT_TYPES,
  "wr_proposal_submitted",
  "wr_verdict_given",
  "session_capture_completed",
  "campaign_session_completed",
  "campaign_scene_published",
  "campaign_recap_shared",
  "poll_vote_cast",
  "feedback_confirmed",
] as const;

export type OwnerGateRefusal = "signed-out" | "not-owner" | "two-step-required" | "unavailable";
export type OwnerGateDecision = { ok: true } | { ok: false; reason: OwnerGateRefusal };

export const text = where(anyText, ({ length }) => length <= COMMUNITY_TEXT_MAX);
export const slug = where(anyText, (name) => name.length <= 120 && SHORT_NAME_PATTERN.test(name));
export const accountUuid = matching(
  /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i,
);
export const revision = matching(/^[0-9a-f]{40}$/);

/** No dot is removed and no "+" part cut, so that two accounts never read as one. A wildcard is refused. */
export function normaliseEmail(value: unknown): string | undefined {
  const address = isText(value) ? value.trim().toLowerCase() : "";
  return address.length <= 320 && /^[^\s@*%?]+@[^\s@*%?]+$/.test(address) ? address : undefined;
}

export function normaliseReason(value: unknown): string | undefined {
  if (!isText(value)) return undefined;
  // oxlint-disable-next-line no-control-regex
  const oneLine = value.replaceAll(/[\u0000-\u001f\u007f]+/g, " ");
  return oneLine.trim().slice(0, MAX_REASON) || undefined;
}
