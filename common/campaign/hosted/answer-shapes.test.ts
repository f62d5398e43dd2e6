/*
 * Checks that the readers of the service's answers refuse a damaged answer outright instead of
 * repairing it. Sound samples are built once at the top, and each table row names a reader, a
 * sample and the fields to overwrite in it. The manifest sample comes from the real builder, so
 * the co-DM rows also show that what is built can be read back. A separate test does the same for
 * the byte range header.
 */
import { expect, test } from "vitest";

import {
  coDmBoardFrom,
  contentRangeOf,
  controlIntentsFrom,
  participantStateFrom,
  snapshotFrom,
} from "./answer-shapes.ts";
import { buildControlManifest } from "./control-manifest.ts";
import { capabilitiesOf } from "./control-verbs.ts";

const AT = "2026-01-01T20:00:00.000Z";
const [ONE, TWO] = ["11111111-1111-4111-8111-111111111111", "22222222-2222-4222-8222-222222222222"];

const gm = { accountUid: "a", role: "gm", playerUid: null, joinedAtIso: AT };
const owner = { state: "waiting", rosterEpoch: 1, participants: [gm] };
const track = { sessionMediaUid: "m", playing: true, positionMs: 0, loop: false, volume: 1, atIso: AT };
const snapshot = { generation: null, tokens: [], playersMayMove: false, playback: [track] };
/**
 * Deliberately untidy input. `TWO` is no prepared item and no listed scene, so the builder drops
 * it from `shown`, the spotlight, `movesWith` and the live scene; the count of 0 for `ONE` goes
 * too.
 */
const manifest = buildControlManifest({
  itemUids: [ONE],
  stage: { shown: new Set([TWO, ONE]), spotlightItemUid: TWO, blackout: false },
  movesWith: { [ONE]: 0, [TWO]: 2 },
  liveSceneUid: TWO,
});
const board = {
  capabilities: capabilitiesOf({ role: "co-dm", playerUid: null }),
  rosterEpoch: 1,
  manifest,
  controlRevision: 1,
};
/**
 * Carries `revision` and no `controlRevision`, so the sound case also covers the reader's second
 * name for that number.
 */
const press = { intentUid: "i", participantUid: "co-dm", verb: "blackout", revision: 5, raisedAtIso: AT };

test.each<[string, (answer: unknown) => unknown, object, object]>([
  ["no epoch", participantStateFrom, owner, { rosterEpoch: 0 }],
  [
    "a player without a chair",
    participantStateFrom,
    owner,
    { participants: [gm, { ...gm, role: "player" }] },
  ],
  ["a roster without its owner", participantStateFrom, owner, { participants: [] }],
  ["requests that are null", participantStateFrom, owner, { keepOpenAskedBy: null }],
  ["half a seat", participantStateFrom, owner, { seats: 2.5 }],
  ["no word on playback", snapshotFrom, snapshot, { playback: undefined }],
  ["too loud a track", snapshotFrom, snapshot, { playback: [{ ...track, volume: 1.2 }] }],
  ["a switch that is merely truthy", snapshotFrom, snapshot, { playersMayMove: "yes" }],
  ["a revision without a manifest", coDmBoardFrom, board, { manifest: null }],
  ["a missing capability", coDmBoardFrom, board, { capabilities: { mayReceive: true } }],
  [
    "a word in place of a handle",
    coDmBoardFrom,
    board,
    { manifest: { ...manifest, sceneUids: ["The ambush"] } },
  ],
  ["a piece shown but not prepared", coDmBoardFrom, board, { manifest: { ...manifest, shown: [TWO] } }],
  [
    "a value without a condition",
    controlIntentsFrom,
    { intents: [press] },
    { intents: [press, { ...press, conditionValue: 2 }] },
  ],
])("refuses the whole answer for %s", (_, read, sound, damage) => {
  // The undamaged sample must pass first, or a null below could come from a broken sample and
  // prove nothing.
  expect(read(sound)).not.toBeNull();
  // The spread is shallow: a damaged `manifest` or `participants` replaces the whole value, which
  // is why those rows spell it out in full.
  expect(read({ ...sound, ...damage })).toBeNull();
});

test("takes a range only when there is no doubt about it", () => {
  expect(contentRangeOf("bytes 0-3/10 ")).toEqual({ start: 0, end: 3, totalBytes: 10 });
  // In turn: no header, an end before its start, an end equal to the total (the last byte of 10 is
  // 9), an unknown range, and a total too large for a number to hold exactly.
  for (const header of [
    null,
    "bytes 4-3/10",
    "bytes 0-10/10",
    "bytes */10",
    "bytes 0-1/99999999999999999999",
  ])
    expect(contentRangeOf(header), String(header)).toBeNull();
});
