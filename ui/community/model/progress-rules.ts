/*
 * Works out what to show of weeks, achievements and badges, without state or requests. The sorts
 * make copies, so the lists passed in keep their order.
 */
import type { EarnedBadge } from "../../../common/community/badges.ts";
import type { AchievementProgress, ProgrammeWeek } from "../../../common/community/progress.ts";

export function weekCounts({ challenges }: ProgrammeWeek): { done: number; of: number } {
  return { done: challenges.filter(({ completedAt }) => completedAt !== null).length, of: challenges.length };
}

/** How far it is from the level held to the next, from 0 to 1. */
export function levelFraction({ count, levelFloor, nextThreshold }: AchievementProgress): number {
  // With a count of 15, a floor of 10 and the next level at 20, this is 5 / 10 = 0.5. Without a
  // next level there is nothing to divide by, and the answer is 1.
  return nextThreshold === null ? 1 : (count - levelFloor) / (nextThreshold - levelFloor);
}

export function nextMilestone({ milestones }: AchievementProgress) {
  // The lowest level not yet earned, or undefined when all are.
  return milestones.filter(({ earned }) => !earned).toSorted((one, other) => one.level - other.level)[0];
}

export function featuredAchievement(
  achievements: readonly AchievementProgress[],
): AchievementProgress | undefined {
  const started = achievements.filter(({ level }) => level > 0);
  // The one nearest its next level, where one without a next level counts as 1. If none is started
  // the first in the list stands in, and an empty list gives undefined.
  return started.toSorted((one, other) => levelFraction(other) - levelFraction(one))[0] ?? achievements[0];
}

export function newestBadge(badges: readonly EarnedBadge[]): EarnedBadge | undefined {
  // A date that cannot be parsed counts as 0 and so sorts behind later ones; NaN would upset the
  // comparison.
  const timeOf = ({ grantedAt }: EarnedBadge) => Date.parse(grantedAt) || 0;
  return badges.toSorted((one, other) => timeOf(other) - timeOf(one))[0];
}

export function shownBadges(badges: readonly EarnedBadge[]): EarnedBadge[] {
  return badges
    .filter(({ showcaseSlot }) => showcaseSlot)
    .toSorted((one, other) => Number(one.showcaseSlot) - Number(other.showcaseSlot));
}
