/** The score, earned badges and the list of challenges. A row that does not read is dropped. */
import {
  filledText,
  matching,
  oneOf,
  nullIfAbsent,
  type ReadBy,
  record,
  rowsOf,
  where,
  wholeNumber,
} from "../readers.ts";
import type { AccountOutcome, Ok, Refused } from "./outcomes.ts";
import { textOrNull } from "./polls.ts";

/**
 * Three to 40 characters: the two ends are lowercase letters or digits, and up to 38 more, hyphens
 * included, lie between them.
 */
export const BADGE_UID_PATTERN = /^[a-z0-9][a-z0-9-]{1,38}[a-z0-9]$/;
export const BADGE_ACCENTS = ["gilt", "ember", "verdant", "slate", "indigo"] as const;
export type BadgeAccent = (typeof BADGE_ACCENTS)[number];
export const SHOWCASE_MAX = 3;

const uid = matching(BADGE_UID_PATTERN);
/**
 * Counts UTF-16 units, so one emoji such as 😀 already fills the limit.
 */
const glyph = where(filledText, ({ length }) => length <= 2);
const accent = oneOf(...BADGE_ACCENTS);

/** A score that cannot be read is never zero. */
export const parseMyScore = record({ totalPoints: wholeNumber(0, Number.MAX_SAFE_INTEGER) });

/**
 * A slot above SHOWCASE_MAX costs the whole badge, while a missing slot reads as null and the
 * badge stays.
 */
const parseEarnedBadge = record({
  badgeUid: uid,
  name: filledText,
  description: filledText,
  glyph,
  accent,
  grantedAt: filledText,
  showcaseSlot: nullIfAbsent(wholeNumber(1, SHOWCASE_MAX)),
});
export type EarnedBadge = ReadBy<typeof parseEarnedBadge>;
export const parseMyBadges = record({ badges: rowsOf(parseEarnedBadge) });

const parseChallenge = record({
  challengeUid: uid,
  title: filledText,
  description: filledText,
  glyph,
  accent,
  scorePoints: wholeNumber(1, 1000),
  completedAt: textOrNull,
  endsAt: textOrNull,
});
export type CommunityChallenge = ReadBy<typeof parseChallenge>;
export const parseMyChallenges = record({ challenges: rowsOf(parseChallenge) });

/**
 * showcaseProblem can find the first three by itself. The last two depend on the account, which it
 * is not given.
 */
export const SHOWCASE_REFUSALS = [
  "too-many-badges",
  "duplicate-badge",
  "badge-uid-invalid",
  "badge-not-earned",
  "account-not-active",
] as const;
type ShowcaseRefusal = (typeof SHOWCASE_REFUSALS)[number];

/** What is wrong with a choice of badges to show; the first failing id decides. */
export function showcaseProblem(badgeUids: readonly string[]): ShowcaseRefusal | null {
  // Checked before any id is looked at, so four ids give this answer even when one of them is
  // malformed or repeated.
  if (badgeUids.length > SHOWCASE_MAX) return "too-many-badges";
  for (const [place, badgeUid] of badgeUids.entries()) {
    if (!BADGE_UID_PATTERN.test(badgeUid)) return "badge-uid-invalid";
    // indexOf gives the first place of an id. In ["first", "scribe", "first"] the last one stands
    // at place 2 but is found at 0, so it is a duplicate; a first occurrence finds its own place.
    if (badgeUids.indexOf(badgeUid) < place) return "duplicate-badge";
  }
  // An empty choice gets here too and is allowed.
  return null;
}

export type ScoreOutcome = AccountOutcome<{ totalPoints: number }>;
export type BadgesOutcome = AccountOutcome<{ badges: EarnedBadge[] }>;
export type ChallengesOutcome = AccountOutcome<{ challenges: CommunityChallenge[] }>;
export type ShowcaseOutcome = Ok<{ badges: EarnedBadge[] }> | Refused<ShowcaseRefusal>;
