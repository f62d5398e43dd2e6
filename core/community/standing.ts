/** A person's own score, badges and progress. The service works all of it out; only the choice of shown badges is ours. */
import {
  type BadgesOutcome,
  type ChallengesOutcome,
  parseMyBadges,
  parseMyChallenges,
  parseMyScore,
  type ScoreOutcome,
  SHOWCASE_REFUSALS,
  type ShowcaseOutcome,
  showcaseProblem,
} from "../../common/community/badges.ts";
import { parseMyProgress, type ProgressOutcome } from "../../common/community/progress.ts";
import { turned } from "../../common/readers.ts";
import { getCurrentAccessToken } from "../account/access-token.ts";
import { accountOutcome, callCommunity, callSessionFirst, refusableOutcome } from "./service-request.ts";

/**
 * No refusal rows are given here, so a status other than 200 or 401 becomes "unreachable".
 */
export async function fetchMyScore(): Promise<ScoreOutcome> {
  return accountOutcome(await callSessionFirst("/community/score"), parseMyScore);
}

export async function fetchMyBadges(): Promise<BadgesOutcome> {
  return accountOutcome(await callSessionFirst("/community/badges"), parseMyBadges);
}

export async function fetchMyChallenges(): Promise<ChallengesOutcome> {
  return accountOutcome(await callSessionFirst("/community/challenges"), parseMyChallenges);
}

export async function fetchMyProgress(): Promise<ProgressOutcome> {
  // The payload is spread into the outcome beside `kind`, so the parsed progress is first put
  // under a key of its own.
  return accountOutcome(
    await callSessionFirst("/community/progress"),
    turned(parseMyProgress, (progress) => ({ progress })),
  );
}

export async function setMyBadgeShowcase(badgeUids: readonly string[]): Promise<ShowcaseOutcome> {
  // A failed lookup becomes undefined and counts as "unreachable"; null means that nobody is
  // signed in. This comes before the check of the badges, so somebody signed out hears that even
  // with a bad choice.
  const token = await getCurrentAccessToken().catch(() => undefined);
  if (!token) return { kind: "refused", refusal: token === null ? "signed-out" : "unreachable" };
  const refusal = showcaseProblem(badgeUids);
  if (refusal) return { kind: "refused", refusal };
  // The token is already in hand, so the call skips `callSessionFirst`, which would look it up
  // again.
  const reply = await callCommunity("/community/badges/showcase", {
    bearer: () => token,
    json: { badgeUids },
  });
  // A successful answer is read like the badge list of `fetchMyBadges`.
  return refusableOutcome(reply, parseMyBadges, SHOWCASE_REFUSALS);
}
