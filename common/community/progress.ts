/** Rank, achievements and the weekly programme. Read all or nothing, so that no screen shows figures that disagree. */
import {
  anyText,
  filledText,
  flag,
  listOf,
  matching,
  nullOr,
  oneOf,
  type ReadBy,
  record,
  where,
  wholeNumber,
} from "../readers.ts";
import { codePoints } from "./support.ts";
import { BADGE_ACCENTS, BADGE_UID_PATTERN } from "./badges.ts";
import type { AccountOutcome } from "./outcomes.ts";

/**
 * Allows one to six fraction digits and an offset, so equal moments can be written differently.
 * Times are therefore compared after Date.parse, not as text.
 */
const PROGRESS_ISO_PATTERN = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(\.\d{1,6})?(Z|[+-]\d{2}:\d{2})$/;

/**
 * Trimming serves the test for blanks only: the text comes back untrimmed, and its outer blanks
 * count towards `most`.
 */
const text = (most: number) => where(anyText, (words) => words.trim() !== "" && words.length <= most);
const uid = matching(BADGE_UID_PATTERN);
/**
 * Counts code points, so two emoji fit although they take four UTF-16 units.
 */
const glyph = where(filledText, (sign) => codePoints(sign) <= 2);
const accent = oneOf(...BADGE_ACCENTS);
const count = wholeNumber(0, Number.MAX_SAFE_INTEGER);
const fromOne = wholeNumber(1, Number.MAX_SAFE_INTEGER);
const time = where(matching(PROGRESS_ISO_PATTERN), (stamp) => !Number.isNaN(Date.parse(stamp)));
const wording = { title: text(80), description: text(240) };

const parseRank = record({ number: fromOne, name: text(40), floor: count });

/**
 * The count must lie from the floor of its level up to, but not including, the next threshold.
 * Count 14 with floor 5, threshold 20 and level 2 of 5 holds; threshold 14 fails, since that level
 * would be reached. No threshold is allowed at the last level alone, and there it is required.
 */
const parseAchievementProgress = where(
  record({
    achievementUid: uid,
    ...wording,
    category: text(60),
    glyph,
    accent,
    count,
    level: count,
    levelCount: fromOne,
    levelFloor: count,
    nextThreshold: nullOr(count),
    milestones: listOf(record({ level: fromOne, name: text(20), earned: flag })),
  }),
  ({ count: counted, level, levelCount, levelFloor, nextThreshold }) =>
    levelFloor <= counted &&
    (nextThreshold === null ? level === levelCount : level < levelCount && nextThreshold > counted),
);
export type AchievementProgress = ReadBy<typeof parseAchievementProgress>;

/**
 * A finished challenge stands exactly at its target. Progress 5 of 5 without a time still passes,
 * but 2 of 5 with a time does not, and 6 of 5 fails either way.
 */
const parseWeekChallenge = where(
  record({
    challengeUid: uid,
    ...wording,
    glyph,
    accent,
    scorePoints: wholeNumber(1, 1000),
    target: fromOne,
    progress: count,
    completedAt: nullOr(time),
  }),
  ({ progress, target, completedAt }) => (completedAt === null ? progress <= target : progress === target),
);
export type WeekChallenge = ReadBy<typeof parseWeekChallenge>;

/**
 * The end must be later than the start; an equal moment is refused. A null end means that none is
 * given.
 */
const parseWeek = where(
  record({
    weekUid: uid,
    startsAt: time,
    endsAt: nullOr(time),
    ...wording,
    category: uid,
    glyph,
    accent,
    bonus: nullOr(record({ title: text(80), text: text(240) })),
    completionBadge: nullOr(record({ name: text(60), glyph, accent, earned: flag })),
    challenges: listOf(parseWeekChallenge),
  }),
  ({ startsAt, endsAt }) => endsAt === null || Date.parse(endsAt) > Date.parse(startsAt),
);
export type ProgrammeWeek = ReadBy<typeof parseWeek>;

const parsePastWeek = where(
  record({
    weekUid: uid,
    startsAt: time,
    title: text(80),
    glyph,
    accent,
    done: count,
    of: count,
    badgeEarned: flag,
  }),
  ({ done, of }) => done <= of,
);

/**
 * The total must reach the floor of the rank and stay below that of the next one: with floors 10
 * and 100, 10 to 99 pass. At the top rank nextRank is null, and leaving it out is refused. Since
 * the lists are read with listOf, one achievement or week that fails takes the whole answer with
 * it.
 */
export const parseMyProgress = where(
  record({
    rank: parseRank,
    nextRank: nullOr(parseRank),
    totalPoints: count,
    pointsThisWeek: count,
    achievements: listOf(parseAchievementProgress),
    week: nullOr(parseWeek),
    pastWeeks: listOf(parsePastWeek, { most: 4 }),
  }),
  ({ rank, nextRank, totalPoints, pointsThisWeek }) =>
    rank.floor <= totalPoints &&
    pointsThisWeek <= totalPoints &&
    (nextRank === null || (nextRank.number > rank.number && totalPoints < nextRank.floor)),
);
export type MyProgress = ReadBy<typeof parseMyProgress>;

export type ProgressOutcome = AccountOutcome<{ progress: MyProgress }>;
