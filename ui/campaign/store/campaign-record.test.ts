/*
 * Holds the campaign file to its exact form and the running fight to its rules. Most checks on the
 * file go through `decode`, which writes a record and reads it back, so both directions are tested
 * at once. Small builders make a valid fight, deck and grant, and the cases then spoil or change
 * one thing in them. Near the end, a long run of pseudo-random steps joins the two subjects:
 * whatever the fight functions produce has to survive being saved and read.
 */
import { expect, test } from "vitest";

import { PARTY } from "../../../common/campaign/audiences.ts";
import { projectEncounter } from "../audience/fight-projection.ts";
import { decodeCampaignFile, encodeCampaignFile } from "./campaign-file.ts";
import { type Campaign, newCampaign, serialiseCampaign } from "./campaign-record.ts";
import type { RunningEncounter } from "./encounter-record.ts";
import { newCombatant } from "./encounters.ts";
import {
  actNow,
  addCondition,
  addToFight,
  changeHitPoints,
  delayTurn,
  nextTurn,
  previousTurn,
  removeFromFight,
  setHitPointFields,
  sortByInitiative,
  undoLastChange,
} from "./running-fight.ts";
import { duplicateScene, newScene, newSceneItem } from "./scene-pieces.ts";
import { parseDuration } from "./table-tools.ts";

/**
 * The stamps are fixed, so a body needs the uid "c"; with another it would be refused as another
 * campaign before its form is looked at.
 */
const decode = (body: object) => decodeCampaignFile(encodeCampaignFile("w", "c", body), "w", "c");
/**
 * Shared by many tests, so the fight functions must return new fights and leave this one as it is.
 */
const EMPTY: RunningEncounter = {
  encounter_uid: "e",
  round: 1,
  turnIndex: 0,
  order: [],
  delayed: [],
  log: [],
};
/**
 * Adds everybody in the order given, each with 15 of 20 hit points and 5 temporary ones. The first
 * to join has the turn.
 */
const fightOf = (...ids: string[]) =>
  ids.reduce(
    (fight, id) =>
      addToFight(fight, newCombatant({ id, realName: id, hp: { current: 15, max: 20, temp: 5 } })),
    EMPTY,
  );

test("the file keeps its form: users' campaigns no longer open if this changes", () => {
  const sample =
    '{"format":"halvek-campaign","format_version":1,"world_uid":"w","campaign_uid":"c","campaign":{"campaign_uid":"c","name":"Days","sceneDeck":{"sections":[],"scenes":[],"selectedSceneUid":null},"maps":[],"players":[],"groups":[],"ownedObjects":[],"disclosures":{"entries":[]},"audienceThresholds":[],"sessions":[],"relayedMaterial":[]}}';
  // The empty list of encounters is missing from the sample, so this also checks that it is not
  // written.
  const written = encodeCampaignFile(
    "w",
    "c",
    serialiseCampaign({ ...newCampaign("c", "Days"), encounters: [] }),
  );
  // Parsing and writing again drops the indentation, but the order of the keys still counts.
  expect(JSON.stringify(JSON.parse(written))).toBe(sample);
  expect(decodeCampaignFile(sample, "another world", "c")).toMatchObject({ because: "other-world" });
});

const piece = newSceneItem({ kind: "text", text: "" });
/**
 * Takes plain objects, so that faulty pieces get past the type checker.
 */
const deckOf = (...items: object[]) => ({
  sceneDeck: { sections: [], selectedSceneUid: null, scenes: [{ ...newScene({ title: "" }), items }] },
});
const line = {
  audience: PARTY,
  objectUid: "o",
  capability: "view",
  disclosedAtIso: "",
  sessionUid: null,
  origin: "scene-reveal",
};

test.each<[string, object]>([
  ["notes on a piece", deckOf({ ...piece, dmNotes: "" })],
  ["one piece twice", deckOf(piece, piece)],
  [
    "an audience that says more",
    deckOf({
      ...piece,
      visibility: { grants: [{ audience: { kind: "party", only: "x" }, capability: "view" }] },
    }),
  ],
  ["a grant to the game master", { disclosures: { entries: [{ ...line, audience: { kind: "dm" } }] } }],
  ["one grant twice", { disclosures: { entries: [line, line] } }],
  ["a turn past the order", { runningEncounter: { ...fightOf("a"), turnIndex: 1 } }],
  ["a stored undo", { runningEncounter: { ...EMPTY, undo: {} } }],
  [
    "half a session number",
    { sessions: [{ sessionUid: "s", number: 2.5, startedAtIso: "", sceneUidsPlayed: [], activity: [] }] },
  ],
])("%s closes the whole file, which is never repaired", (_fault, members) => {
  const campaign = newCampaign("c", "");
  // The unspoiled record has to load first; otherwise a mistake in the shared piece or grant would
  // make each case pass for the wrong reason.
  expect(decode({ ...campaign, ...deckOf(piece), disclosures: { entries: [line] } }).outcome).toBe("loaded");
  expect(decode({ ...campaign, ...members })).toMatchObject({ outcome: "unreadable", because: "malformed" });
});

test("a duplicated Scene shares no uid with its source, and its groups and snapshots name the copies", () => {
  // "gone" names no piece of the scene, and the copy's group must drop it.
  const group = newSceneItem({ kind: "group", memberUids: [piece.uid, "gone"] });
  const snapshots = [{ uid: "s", label: "", shown: { [piece.uid]: true } }];
  const copy = duplicateScene({
    ...newScene({ title: "" }),
    items: [piece, group],
    snapshots,
    encounterUid: "e",
  });
  const uid = copy.items[0]!.uid;
  expect(copy).toMatchObject({ items: [{}, { memberUids: [uid] }], snapshots: [{ shown: { [uid]: true } }] });
  // Searching the whole text finds an old uid at any depth, and shows that the link to the
  // encounter was not copied.
  expect(JSON.stringify(copy)).not.toMatch(new RegExp(`${piece.uid}|${group.uid}|encounterUid`));
});

// Each case starts from 15 of 20 with 5 temporary. Damage uses those up first: 7 takes the 5, then
// 2 from the 15, which leaves 13. Healing stops at the maximum, a bare number sets the current
// points, and 1,200 damage stops at 0. A true minus sign, spaces and thousands separators are all
// understood.
test.each([
  ["-7", { current: 13, temp: 0 }],
  ["− 3", { current: 15, temp: 2 }],
  ["+40", { current: 20, temp: 5 }],
  ["12", { current: 12, temp: 5 }],
  ["-1,200", { current: 0, temp: 0 }],
])("typing %s changes the hit points, and Undo takes all of it back", (typed, hp) => {
  const fight = fightOf("a");
  const answer = changeHitPoints(fight, "a", typed);
  if (!answer.ok) throw new Error(answer.reason);
  expect(answer.encounter.order[0]).toMatchObject({ hp, defeated: hp.current === 0 });
  // Undo has to bring back the temporary points and the defeated mark as well, not just the
  // current points.
  expect(undoLastChange(answer.encounter)).toEqual(fight);
});

test("joiners get ids of their own, and the turn stays with whoever has it", () => {
  const goblins = newCombatant({ id: "goblin", realName: "Goblin", count: 3 });
  // The turn is with "b" at index 1. Three goblins come in ahead of it, so the index has to become
  // 4. The newcomer whose id is taken gets a mark after it, and the one already there keeps its
  // own.
  const { order, turnIndex } = addToFight(nextTurn(fightOf("goblin-2", "b")), goblins, { position: 0 });
  expect([order.map(({ id }) => id), order[turnIndex]!.id]).toEqual([
    ["goblin-1", "goblin-2'", "goblin-3", "goblin-2", "b"],
    "b",
  ]);
});

test("a horde of a stranger's campaign does not stop the tracker", () => {
  // The count is set after `newCombatant` has run, as a file could hold it. The 100 below includes
  // the "a" that was already there.
  const horde = { ...newCombatant({ id: "rat", realName: "Rat" }), count: 1_000_000_000 };
  expect(addToFight(fightOf("a"), horde).order).toHaveLength(100);
});

test("no run of steps makes a fight that could not be saved and read again", () => {
  let state = 1;
  // A seeded generator, so that a failure comes back on each run. The products stay below 2^53 and
  // are exact. The first state is 48,271, which leaves 3 for eleven steps, so the first step is
  // `undoLastChange`.
  const below = (count: number) => (state = (state * 48_271) % 2_147_483_647) % count;
  const steps: ((fight: RunningEncounter, id: string) => RunningEncounter)[] = [
    nextTurn,
    previousTurn,
    sortByInitiative,
    undoLastChange,
    removeFromFight,
    delayTurn,
    actNow,
    (fight, id) => addCondition(fight, id, { id: "Slowed", value: below(3) }),
    (fight, id) => setHitPointFields(fight, id, { max: below(30) }),
    (fight, id) =>
      addToFight(fight, newCombatant({ id, realName: id }), { position: below(4), initiative: below(20) }),
    (fight, id) => {
      // A refused change leaves the fight as it was, and the run goes on.
      const answer = changeHitPoints(fight, id, `-${below(30)}`);
      return answer.ok ? answer.encounter : fight;
    },
  ];
  // The generator is not reset between runs, so each takes a different path. Checking after each
  // of the 1,600 steps stops at the first one that breaks the fight.
  for (let run = 0; run < 40; run += 1) {
    let fight = fightOf("a", "b", "c");
    for (let count = 0; count < 40; count += 1) {
      fight = steps[below(steps.length)]!(fight, "abc"[below(3)]!);
      const campaign: Campaign = serialiseCampaign({ ...newCampaign("c", ""), runningEncounter: fight });
      expect(decode(campaign)).toMatchObject({ campaign });
    }
  }
});

test.each([
  [3, { round: 2, current: 1 }],
  [1, { round: 1, current: 0 }],
])("while somebody hidden opens round %i, players see a turn of somebody they know", (round, shown) => {
  // Players know "b" and "c" alone, at 0 and 1 in their list. In round 3 the hidden one's turn
  // shows as the last known turn before it, "c" in round 2. Round 1 has none before it, so "b" is
  // shown.
  const fight = fightOf("hidden", "b", "c");
  // `with` returns a copy, so the fight's own order stays as it is.
  const order = fight.order.with(0, { ...fight.order[0]!, revealed: false });
  expect(projectEncounter({ ...fight, order, round }, PARTY, [])).toMatchObject(shown);
});

test("typed durations", () => {
  // A bare number is minutes, two parts are minutes and seconds, and three begin with hours; the
  // answer is in milliseconds. A full day is the most allowed, so 1440 passes and 1441 does not.
  // Zero, 60 seconds and fractions are refused.
  const typed = [" 7 ", "2:30", "24:00:00", "1440", "1441", "24:00:01", "0:00", "1:60", "1.5"];
  expect(typed.map(parseDuration)).toEqual([
    420_000,
    150_000,
    86_400_000,
    86_400_000,
    null,
    null,
    null,
    null,
    null,
  ]);
});
