/*
 * Feeds hand-made answers to the parsers for polls, score, badges and progress, and checks how
 * much of each survives a fault. In the first two tests the damage stays small: a bad row, vote or
 * badge is lost and its neighbours remain. The last test shows the opposite rule, where a single
 * contradiction voids the whole answer. Its cases start from one consistent object, put together
 * from the constants above it, and copy that object instead of changing it.
 */
import { expect, test } from "vitest";

import { parseMyBadges, parseMyScore } from "./badges.ts";
import { parsePolls } from "./polls.ts";
import { parseMyProgress } from "./progress.ts";

test("a poll shows no vote, option or result that does not hold", () => {
  const poll = {
    pollUid: "next",
    pollType: "feature",
    title: "Next?",
    status: "open",
    opensAt: "a",
    closesAt: "b",
    resultsVisible: true,
    secret: "x",
    options: [{ optionUid: "maps", label: "Maps", displayOrder: "1" }, { optionUid: "unlabelled" }],
    results: [
      { optionUid: "maps", votes: 3.7 },
      { optionUid: "x", votes: -1 },
    ],
  };
  // Only the first two can be read. The others have no options, an unknown status, or are no
  // object at all.
  const polls = [
    poll,
    { ...poll, pollUid: "hidden", resultsVisible: "yes" },
    { ...poll, options: [] },
    { ...poll, status: "paused" },
    null,
  ];
  // The vote on "hidden" names the option that was dropped for lack of a label, so it has to come
  // out as null.
  const read = parsePolls({ ok: true, polls, myVotes: { next: "maps", hidden: "unlabelled" } })?.polls;
  // toMatchObject ignores extra members but compares the length of arrays, so two entries here
  // also prove that three polls were dropped.
  expect(read).toMatchObject([
    { myOptionUid: "maps", results: [{ votes: 3 }], options: [{ displayOrder: 100, description: null }] },
    { myOptionUid: null, results: null },
  ]);
  // Needs its own check, because the match above would pass with the extra member still there.
  expect(read?.[0]).not.toHaveProperty("secret");
  expect(parsePolls({ ok: "true", polls })).toBeUndefined();
});

test("a score that cannot be read is not zero, and a bad badge costs only itself", () => {
  // 2 ** 53 is one more than the largest safe integer.
  expect(
    [0, -1, 1.5, "12", 2 ** 53].map((totalPoints) => parseMyScore({ totalPoints })?.totalPoints),
  ).toEqual([0, undefined, undefined, undefined, undefined]);
  const badge = {
    badgeUid: "first",
    name: "n",
    description: "d",
    glyph: "✦",
    accent: "gilt",
    grantedAt: "t",
  };
  // The slot lies above 3, the accent is not in the list and the glyph has three characters. The
  // last row has no fault and must survive.
  const badges = [{ showcaseSlot: 4 }, { accent: "gold" }, { glyph: "abc" }, {}].map((fault) => ({
    ...badge,
    ...fault,
  }));
  expect(parseMyBadges({ badges })).toEqual({ badges: [{ ...badge, showcaseSlot: null }] });
});

const look = { title: "t", description: "d", glyph: "😀😀", accent: "gilt" };
const achievement = {
  ...look,
  achievementUid: "scribe",
  category: "c",
  count: 14,
  level: 2,
  levelCount: 5,
  levelFloor: 5,
  nextThreshold: 20,
  milestones: [],
};
const challenge = {
  ...look,
  challengeUid: "one",
  scorePoints: 50,
  target: 5,
  progress: 2,
  completedAt: null,
};
/**
 * With its offset taken off, the start is 00:00:00.500Z, the very moment that a case below sets as
 * the end.
 */
const week = {
  ...look,
  weekUid: "week",
  category: "map",
  startsAt: "2026-03-02T01:00:00.5+01:00",
  endsAt: null,
  bonus: null,
  completionBadge: null,
  challenges: [challenge],
};
/**
 * Sits on the borders that are still allowed: the total equals the floor of the rank, and the
 * week's points equal the total.
 */
const progress = {
  rank: { number: 1, name: "a", floor: 10 },
  nextRank: { number: 2, name: "b", floor: 100 },
  totalPoints: 10,
  pointsThisWeek: 10,
  achievements: [achievement],
  week,
  pastWeeks: [],
};

test.each([
  { totalPoints: 100 },
  { pointsThisWeek: 11 },
  { nextRank: undefined },
  { achievements: [{ ...achievement, nextThreshold: 14 }] },
  { achievements: [{ ...achievement, nextThreshold: null }] },
  { achievements: [{ ...achievement, level: 5 }] },
  { week: { ...week, endsAt: "2026-03-02T00:00:00.500Z" } },
  { week: { ...week, challenges: [{ ...challenge, completedAt: week.startsAt }] } },
])("progress whose figures disagree is refused whole (%#)", (fault) => {
  // The unchanged object is checked in every case, so a refusal on the next line can come from the
  // fault alone.
  expect(parseMyProgress(progress)).toEqual(progress);
  expect(parseMyProgress({ ...progress, ...fault })).toBeUndefined();
});
