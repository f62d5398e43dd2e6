/*
 * Runs the relationship and calendar channels against a real temporary folder, through the test
 * bridge. World, bridge and the list of reported relationships are made anew before each test, so
 * no test sees the files of another. The active world is set inside the tests and not beforehand,
 * because one of them needs to have none. Achievement reports run beside the answers, so they are
 * polled for and not read at once.
 */
import { mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { oneFileCalls } from "../../common/bridge/one-file.ts";
import { setActiveWorld } from "../world/world-lease.ts";
import { registerCalendarChannels } from "./calendar-channels.ts";
import { createTestBridge } from "./registry-testing.ts";
import type { TestBridge } from "./registry-testing.ts";
import { registerRelationshipChannels } from "./relationship-channels.ts";
import type { NewRelationship } from "./relationship-channels.ts";

let world: string;
let bridge: TestBridge;
let reported: NewRelationship[];
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "relationship-channels-"));
  reported = [];
  bridge = createTestBridge();
  registerCalendarChannels(bridge.registry);
  registerRelationshipChannels(bridge.registry, {
    // Collects what is reported in place of the achievements. The folder maps that come with it
    // are still built from the temporary world.
    recordNewRelationshipAchievements: async (relationships) => void reported.push(...relationships),
  });
  vi.spyOn(console, "log").mockImplementation(() => undefined);
});
afterEach(async () => {
  // The active world outlives a test, so it is closed before its folder goes; the test without a
  // world relies on this.
  setActiveWorld(null);
  vi.restoreAllMocks();
  await rm(world, { recursive: true, force: true });
});

/**
 * One half of a pair, as a member of a save. `mirror` is the id of the other half, and `absent`
 * demands that no such edge exists yet.
 */
const edge = (id: string, from: string, to: string, mirror: string): object => ({
  writer: "edge",
  address: { kind: "edge", id },
  data: { id, from_entry_id: from, to_entry_id: to, type: "allied", score: 60, mirror_of: mirror },
  expected: "absent",
  derivation: "authored",
});
/**
 * The second member is marked as generated by the member at index 0. That mark is what keeps it
 * from being counted as a relationship of its own.
 */
const pair = (one: object, other: object): object => ({
  intent: "Relate Ann and Bo",
  subsystem: "relationships",
  members: [one, { ...other, derivation: "generated", causedByIndex: 0 }],
});

test("a mirrored pair lands together or not at all, and counts as one relationship", async () => {
  setActiveWorld(world);
  const save = (intent: object) => bridge.ask(oneFileCalls.relationshipsSaveIntent, intent);
  expect(await save(pair(edge("a", "ann", "bo", "b"), edge("b", "bo", "ann", "a")))).toMatchObject({
    ok: true,
  });
  await expect.poll(() => reported).toEqual([{ fromEntryId: "ann", toEntryId: "bo" }]);

  // Edge c would be new, but b exists already and was expected to be absent. So member 1 is
  // refused, and c must not be left on the disk without its other half.
  const half = await save(pair(edge("c", "ann", "cy", "b"), edge("b", "cy", "ann", "c")));
  expect(half).toMatchObject({ ok: false, status: "target-exists", member: 1 });
  expect(await readdir(path.join(world, "relationships"))).toEqual(["a.yaml", "b.yaml"]);
});

test("only a new relationship is reported", async () => {
  setActiveWorld(world);
  const sent = { id: "a", from_entry_id: "ann", to_entry_id: "bo", type: "allied", score: 1 };
  await bridge.ask(oneFileCalls.relationshipsSave, sent, null);
  // The token 7 is not text, and the save goes through all the same. As edge a exists by now, this
  // one is an update and is not reported.
  await bridge.ask(oneFileCalls.relationshipsSave, { ...sent, score: 2 }, 7);
  await expect.poll(() => reported).toHaveLength(1);
  // With `absent` as its token the same save may only create, so it fails on the edge that is
  // there.
  await expect(bridge.ask(oneFileCalls.relationshipsSave, sent, "absent")).rejects.toThrow("already exists");
  expect(reported).toHaveLength(1);
});

test("the relationship channel saves nothing else, even with no world open", async () => {
  // `writer` stands after the spread and replaces `edge`, while the rest of the member stays well
  // formed.
  const calendar = { ...edge("a", "ann", "bo", "b"), writer: "calendar" };
  const intent = { intent: "x", subsystem: "x", members: [calendar] };
  expect(await bridge.ask(oneFileCalls.relationshipsSaveIntent, intent)).toEqual({
    ok: false,
    status: "invalid-intent",
    error: "this channel saves relationship edges only",
  });
  await expect(bridge.ask(oneFileCalls.relationshipsList)).rejects.toThrow(
    "no doverodiz folder is configured",
  );
});

test("a new world has an active calendar at the first question", async () => {
  setActiveWorld(world);
  // Both are asked together on an untouched folder, so neither can count on the other having gone
  // first, and the calendar must not be made twice.
  const [active, calendars] = await Promise.all([
    bridge.ask(oneFileCalls.calendarsConfigGetActive),
    bridge.ask(oneFileCalls.calendarsList),
  ]);
  expect([active, calendars.length]).toEqual(["gregorian", 1]);
});
