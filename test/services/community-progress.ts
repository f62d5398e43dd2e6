/** Score, rank, achievements, weeks and badges all follow from the actions that were counted for an account. */
import type { BadgeAccent, EarnedBadge } from "../../common/community/badges.ts";
import type { AchievementProgress, MyProgress, WeekChallenge } from "../../common/community/progress.ts";
import type { CommunityState, Run, Standing } from "./community-state.ts";

/**
 * The last item ties the rule to the actions it counts; the uid also becomes part of the badge
 * uids.
 */
type Rule = [
  uid: string,
  title: string,
  description: string,
  category: string,
  glyph: string,
  accent: BadgeAccent,
  eventType: string,
];

const ACHIEVEMENTS: readonly Rule[] = [
  ["chronicler", "Chronicler", "Write new entries of any kind.", "Writing", "✎", "gilt", "entry_created"],
  [
    "portraitist",
    "Portraitist",
    "Bring characters into your worlds.",
    "Writing",
    "♜",
    "ember",
    "character_created",
  ],
  [
    "wordsmith",
    "Wordsmith",
    "Coin words in your own languages.",
    "Writing",
    "❦",
    "indigo",
    "language_word_coined",
  ],
  ["surveyor", "Surveyor", "Record places.", "The world", "▲", "verdant", "place_recorded"],
  [
    "cartographer",
    "Cartographer",
    "Link the pins of a map to entries.",
    "The world",
    "✥",
    "slate",
    "map_pin_linked",
  ],
  [
    "weaver",
    "Weaver",
    "Draw relationships between entries.",
    "The world",
    "∞",
    "indigo",
    "relationship_created",
  ],
];
/**
 * Must ascend: the place in this list plus one is the level, so 20 actions mean level 3.
 */
const THRESHOLDS = [1, 5, 20, 50, 100];
/**
 * Each level picks an entry of `reachedAt`, so it must lie between 1 and the number of thresholds.
 */
const MILESTONES = [
  { level: 1, name: "Bronze" },
  { level: 3, name: "Silver" },
  { level: 5, name: "Gold" },
];
/**
 * Must ascend from 0, since `progressOf` takes the last floor reached as the rank and the first
 * one above as the next. With 450 points that is Archivist, then Loremaster.
 */
const RANKS = Object.entries({ Newcomer: 0, Scribe: 100, Archivist: 400, Loremaster: 1500 }).map(
  ([name, floor], place) => ({ number: place + 1, name, floor }),
);
const POINTS_A_LEVEL = 10;
const POINTS_A_VOTE = 5;
const WEEK_LOOK = { glyph: "✦", accent: "gilt" } as const;

/**
 * Relies on actions being kept oldest first, since the fifth in the list is taken as the moment of
 * level 2. With 6 matching actions the times of the first and the fifth are found: level 2, floor
 * 5, next threshold 20, and of the milestones Bronze alone is earned.
 */
function achievementsOf({ actions }: Standing) {
  return ACHIEVEMENTS.map(([achievementUid, title, description, category, glyph, accent, eventType]) => {
    const times = actions.filter((action) => action.eventType === eventType).map(({ at }) => at);
    const reachedAt = THRESHOLDS.flatMap((threshold) => times[threshold - 1] ?? []);
    const level = reachedAt.length;
    const progress: AchievementProgress = {
      achievementUid,
      title,
      description,
      category,
      glyph,
      accent,
      level,
      count: times.length,
      levelCount: THRESHOLDS.length,
      levelFloor: THRESHOLDS[level - 1] ?? 0,
      nextThreshold: THRESHOLDS[level] ?? null,
      milestones: MILESTONES.map((milestone) => ({ ...milestone, earned: milestone.level <= level })),
    };
    return { progress, reachedAt };
  });
}

/**
 * Counts the actions recorded under this run. With a target of 3 and 5 counted actions, progress
 * stays at 3 and the completion time is that of the third, so further actions never move it. The
 * uid follows from the place in the programme, so reordering the challenges would rename them.
 */
export function challengesOf({ actions }: Standing, { runUid, programme }: Run): WeekChallenge[] {
  return programme.challenges.map(({ eventTypes, ...challenge }, place) => {
    const counted = actions.filter(
      (action) => action.runUid === runUid && eventTypes.includes(action.eventType),
    );
    return {
      ...challenge,
      challengeUid: `${runUid}-${place + 1}`,
      accent: WEEK_LOOK.accent,
      progress: Math.min(counted.length, challenge.target),
      completedAt: counted[challenge.target - 1]?.at ?? null,
    };
  });
}

/**
 * Each gain keeps its own time, so that `progressOf` can add up any stretch. An achievement pays
 * for every level reached, so 6 entries written give 20 points: 10 dated at the first and 10 at
 * the fifth. A challenge pays once, when it is completed.
 */
export function scoreEventsOf(state: CommunityState, standing: Standing): { points: number; at: string }[] {
  return [
    ...achievementsOf(standing).flatMap(({ reachedAt }) =>
      reachedAt.map((at) => ({ points: POINTS_A_LEVEL, at })),
    ),
    ...standing.actions
      .filter(({ eventType }) => eventType === "poll_vote_cast")
      .map(({ at }) => ({ points: POINTS_A_VOTE, at })),
    ...state.runs
      .flatMap((run) => challengesOf(standing, run))
      .flatMap(({ scorePoints, completedAt }) =>
        completedAt ? { points: scorePoints, at: completedAt } : [],
      ),
  ];
}

/**
 * The week is finished when its last challenge is, and undefined while one is open. A programme
 * without challenges never counts as finished.
 */
function weekFinishedAt(standing: Standing, run: Run): string | undefined {
  const times = challengesOf(standing, run).map(({ completedAt }) => completedAt ?? "");
  return times.includes("") ? undefined : times.toSorted().at(-1);
}

const weekBadge = ({ programme }: Run) => ({ name: programme.title.slice(0, 60), ...WEEK_LOOK });

export function badgesOf(state: CommunityState, standing: Standing): EarnedBadge[] {
  // Proposes a badge for each milestone, earned or not; an unreached level has no time. Silver,
  // level 3, is dated by the third entry of `reachedAt`, the 20th action.
  const ofMilestones = achievementsOf(standing).flatMap(
    ({ progress: { achievementUid, title, glyph, accent }, reachedAt }) =>
      MILESTONES.map(({ level, name }) => ({
        badgeUid: `${achievementUid}-${level}`,
        name: `${name} ${title}`,
        description: `Reached level ${level} of ${title}.`,
        glyph,
        accent,
        grantedAt: reachedAt[level - 1],
      })),
  );
  const ofWeeks = state.runs.map((run) => ({
    badgeUid: run.runUid,
    ...weekBadge(run),
    description: "Finished every challenge of the week.",
    grantedAt: weekFinishedAt(standing, run),
  }));
  // Drops the badges without a time. Slots count from 1: the first in the showcase gets 1, and one
  // that is absent gives -1 + 1 = 0, which becomes null.
  return [...ofMilestones, ...ofWeeks].flatMap(({ grantedAt, ...badge }) =>
    grantedAt
      ? { ...badge, grantedAt, showcaseSlot: standing.showcase.indexOf(badge.badgeUid) + 1 || null }
      : [],
  );
}

/**
 * Nothing is stored: points, rank and weeks are worked out anew from the actions at each call.
 */
export function progressOf(state: CommunityState, standing: Standing): MyProgress {
  const live = state.liveRun();
  // Times are compared as text, and a gain at exactly the given time is included.
  const pointsSince = (time: string) =>
    scoreEventsOf(state, standing).reduce((sum, { points, at }) => (at >= time ? sum + points : sum), 0);
  const totalPoints = pointsSince("");
  const head = (run: Run) => ({
    weekUid: run.runUid,
    startsAt: run.startedAt,
    title: run.programme.title,
    ...WEEK_LOOK,
  });
  // Past weeks leave out the live run and show at most four, in reverse order of the runs: of six
  // runs with the sixth live, the fifth, fourth, third and second.
  return {
    rank: RANKS.reduce((held, rank) => (rank.floor <= totalPoints ? rank : held)),
    nextRank: RANKS.find(({ floor }) => floor > totalPoints) ?? null,
    totalPoints,
    pointsThisWeek: live ? pointsSince(live.startedAt) : 0,
    achievements: achievementsOf(standing).map(({ progress }) => progress),
    week: live
      ? {
          ...head(live),
          endsAt: null,
          description: "Three challenges, in any world you like.",
          category: live.programme.category,
          bonus: live.programme.bonus,
          completionBadge: { ...weekBadge(live), earned: weekFinishedAt(standing, live) !== undefined },
          challenges: challengesOf(standing, live),
        }
      : null,
    pastWeeks: state.runs
      .filter((run) => run !== live)
      .slice(-4)
      .toReversed()
      .map((run) => ({
        ...head(run),
        done: challengesOf(standing, run).filter(({ completedAt }) => completedAt).length,
        of: run.programme.challenges.length,
        badgeEarned: weekFinishedAt(standing, run) !== undefined,
      })),
  };
}
