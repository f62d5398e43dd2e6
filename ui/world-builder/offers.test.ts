/*
 * Checks which questions are asked next, which are offered, and that hidden entries and fields
 * stay out of both. The worlds and sessions come from helpers: worldOf builds the library, context
 * and snapshot, and sessionWith builds a session from outcomes listed by question key. The
 * expected keys name questions of the library itself, so a change to its follow-ups, conditions or
 * order can make these tests fail.
 */
import { expect, test } from "vitest";

import { ANN, row, sessionWith, worldOf } from "../../test/builder-worlds.ts";
import {
  entriesNeedingFoundations,
  entryQuestionSuggestions,
  questionsToOffer,
  worldBuilderHome,
} from "./offers.ts";
import { availableQuestions, questionToAsk, withSettledBefore } from "./question-engine.ts";
import { currentThread, WORLD_SUBJECT } from "./session/session.ts";

const { library, context } = worldOf([]);
/**
 * The engine reads a thread and not a session, so this builds a whole session about the world and
 * takes its current thread.
 */
const threadOf = (outcomes: Parameters<typeof sessionWith>[1]) =>
  currentThread(sessionWith(WORLD_SUBJECT, outcomes));

// The second and third rows answer the same question with yes and with no, and expect different
// successors.
test.each([
  [{ "foundations.one-sight": "skipped" }, "foundations.first-place"],
  [{ "species.others": { yes: true } }, "species.who"],
  [{ "species.others": { yes: false } }, "species.alone"],
  [{ "nature.seasons": { text: "x" }, "foundations.mood": { text: "x" } }, "nature.good-time"],
] as const)("after %j comes %s", (outcomes, key) => {
  expect(questionToAsk(library, context, "world", threadOf(outcomes))?.id).toBe(key);
});

test("questions for a type or genre wait until the world has it", () => {
  // The part is spread over the context, so the world type is all that differs between the three
  // cases.
  const isAsked = (part: object) =>
    availableQuestions(library, { ...context, ...part }, "world", threadOf({})).some(
      ({ id }) => id === "campaign.party",
    );
  expect([{}, { worldType: "storytelling" }, { worldType: "rpg" }].map(isAsked)).toEqual([
    false,
    false,
    true,
  ]);
});

test("an entry is offered what was kept, what follows and what it lacks, and nothing of a hidden field", () => {
  // Ann's birthplace is filled but hidden, while her status is filled and open to see. Only the
  // status may lead to a follow-up.
  const around = worldOf([
    row("character", "Ann", {
      status: "missing",
      birthplace: "[[ford]]",
      field_spoilers: { birthplace: "hidden" },
    }),
  ]);
  // A deferred question has to come back as kept, and a dismissed one has to stay away even though
  // its field may be empty.
  const sessions = [
    sessionWith(ANN, { "characters.voice": "deferred", "characters.first-sight": "dismissed" }),
  ];
  const rows = entryQuestionSuggestions(around.snapshot.find(ANN)!, around, sessions);
  // The order mirrors the passes of entryQuestionSuggestions: kept questions, then follow-ups of
  // filled fields, then gaps.
  expect(rows.slice(0, 2).map(({ key, why }) => [key, why])).toEqual([
    ["characters.voice", "You saved this for later."],
    ["characters.last-seen", "Ann has a status, so this follows."],
  ]);
  // Searching the whole serialized rows catches a leak through a key, a text or a reason alike.
  expect(JSON.stringify(rows)).not.toMatch(/birthplace|characters\.born|first-sight/i);
  expect(rows[2]!.why).toMatch(/^Ann has no .* recorded yet\.$/);
});

test("a kept question is offered until another session answers it", () => {
  // toMatchObject compares array lengths too, so the second key must yield no row: keptQuestions
  // drops keys that the library does not hold.
  const kept = sessionWith(WORLD_SUBJECT, { "nature.pest": "undecided", "nature.unheard-of": "deferred" });
  expect(worldBuilderHome([kept], library).kept).toMatchObject([{ key: "nature.pest", sessionId: kept.id }]);
  expect(
    worldBuilderHome([kept, sessionWith(WORLD_SUBJECT, { "nature.pest": { text: "Sand" } })], library).kept,
  ).toEqual([]);
});

test("what an earlier session has settled is neither offered nor asked again", () => {
  // The keys are taken from what is offered with no sessions, so the test does not depend on which
  // questions come first.
  const [answered, refused, skipped] = questionsToOffer({ kind: "world" }, worldOf([]), []);
  const earlier = sessionWith(WORLD_SUBJECT, {
    [answered!.key]: { text: "x" },
    [refused!.key]: "not-applicable",
    [skipped!.key]: "skipped",
  });
  const offered = questionsToOffer({ kind: "world" }, worldOf([]), [earlier]).map(({ key }) => key);
  // A skip settles nothing, so a later session may offer that question again.
  expect(offered).toContain(skipped!.key);
  const begun = withSettledBefore(library, [earlier], threadOf({}));
  const asked = availableQuestions(library, context, "world", begun).map(({ id }) => id);
  for (const { key } of [answered!, refused!]) expect([...offered, ...asked]).not.toContain(key);
});

test("what was said of an entry stays hidden when that has left the world", () => {
  expect(worldOf([row("character", "Ann")]).snapshot.isHidden(ANN)).toBe(false);
  expect(worldOf([]).snapshot.isHidden(ANN)).toBe(true);
});

test("starts name the emptiest entries and an entry's friends, never a hidden one", () => {
  // Ann's status fills one field, so Bo has more open foundations and comes first. Cy is hidden
  // and may appear in neither list.
  const around = worldOf(
    [
      row("asset", "Bo", { name: "Portrait" }),
      row("character", "Ann", { status: "alive" }),
      row("character", "Bo"),
      row("character", "Cy", { spoiler_level: "hidden" }),
    ],
    ["bo", "ann"],
    ["ann", "cy"],
  );
  expect(entriesNeedingFoundations(around, []).map(({ entry }) => entry.name)).toEqual(["Bo", "Ann"]);
  // Thirty pages run past the end of the list and so exercise the wrapping in questionsToOffer.
  const pages = Array.from({ length: 30 }, (_, page) =>
    questionsToOffer({ kind: "relationships", entry: ANN }, around, [], page),
  );
  expect(new Set(pages.flat().map(({ subject }) => subject.name))).toEqual(new Set(["Bo"]));
  expect(pages.every((page) => page.length === 3)).toBe(true);
});
