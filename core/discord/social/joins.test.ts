/*
 * Follows a Discord join from its text to the decision: a pointer is parsed, waits in the queue,
 * and is then judged for age, replay and ownership. What the presence side publishes is read back
 * through the same parser, so both must agree on the format. Launch links are tested apart.
 */
import { afterEach, expect, test, vi } from "vitest";

import { createJoinReplayGuard, decideCampaignJoin } from "../../../common/discord/joins.ts";
import { parseJoinPointer } from "./join-pointer.ts";
import { JoinIntentQueue } from "./join-queue.ts";
import { parseDiscordLaunchLink } from "./launch-link.ts";
import { presenceCommand, presenceCommandProblem, readActivityIntent } from "./presence-command.ts";

afterEach(() => void vi.useRealTimers());

/**
 * The letters in the prefix give `toUpperCase` something to change.
 */
const uid = (last: number) => `abcdef00-0000-4000-8000-00000000000${last}`;

test.each([
  [`halvek:v1:campaign:${uid(1)} `, "malformed"],
  [`halvek:v1:campaign:${uid(1)}:gm`, "malformed"],
  [" ".repeat(129), "too-long"],
  [`halvek:v2:campaign:${uid(1)}`, "unknown-version"],
  [`halvek:v1:owner:${uid(1)}`, "unknown-product"],
  [`halvek:v1:campaign:${uid(1).toUpperCase()}`, "malformed-uid"],
  ["halvek:v1:campaign:00000000-0000-0000-0000-000000000000", "malformed-uid"],
])("the pointer %j is %s", (pointer, reason) => {
  expect(parseJoinPointer(pointer)).toEqual({ ok: false, reason });
});

test("a joinable activity publishes a pointer that reads back, and a party that is not the uid", () => {
  const activity = (partyMax: number) =>
    readActivityIntent({
      product: "campaign",
      role: "host",
      joinable: { targetUid: uid(1), partySize: 5, partyMax },
    });
  const command = presenceCommand(activity(0));
  expect(parseJoinPointer(command.joinSecret)).toMatchObject({ product: "campaign", targetUid: uid(1) });
  expect(command.partyId).toMatch(/^[0-9a-f]{32}$/);
  // A maximum of 0 passes for five people, but 4 is below the party size, so the whole activity is
  // read as null.
  expect([presenceCommandProblem(command), activity(4)]).toEqual([null, null]);
  expect(presenceCommandProblem({ ...command, state: "In Mira’s world" })).toContain("vocabulary");
});

test("the queue holds the last eight targets, once each, for ten minutes", () => {
  vi.useFakeTimers();
  const queue = new JoinIntentQueue(() => {});
  for (const last of [1, 2, 3, 4, 5, 6, 7, 8, 9, 2]) queue.receive(`halvek:v1:campaign:${uid(last)}`);
  // Once 9 arrives, 1 has been pushed out and 2 to 9 remain. The second 2 removes the earlier one
  // and goes last.
  expect(queue.take().map(({ targetUid }) => targetUid)).toEqual([3, 4, 5, 6, 7, 8, 9, 2].map(uid));
  queue.receive(`halvek:v1:campaign:${uid(1)}`);
  // An age of exactly 600,000 ms is already too old, as the queue compares with `<`.
  vi.advanceTimersByTime(600_000);
  expect(queue.take()).toEqual([]);
});

test("a join leads to a stranger's table once, and only while it is fresh", () => {
  // One guard serves all five calls, so their order matters. The stale call must not use up the
  // target, or the next one would count as replayed.
  const guard = createJoinReplayGuard();
  const facts = { hostedSessionUid: () => uid(2).toUpperCase(), wasRemovedFrom: () => false };
  const decide = (targetUid: string, now: number) =>
    decideCampaignJoin({ product: "campaign", targetUid, receivedAt: 0 }, facts, guard, now);
  expect([
    decide(uid(1), 300_001),
    decide(uid(1).toUpperCase(), 300_000),
    decide(uid(1), 0),
    decide(uid(2), 0),
    // The clock was set back.
    decide(uid(1), -1),
  ]).toMatchObject([
    { reason: "stale" },
    { route: `/play/scene?session=${uid(1)}` },
    { reason: "replayed" },
    { reason: "own-session" },
    { route: `/play/scene?session=${uid(1)}` },
  ]);
});

test("only the bare launch links are accepted, whatever an address parser would forgive", () => {
  const isAccepted = (rest: string) => parseDiscordLaunchLink(`halvek://${rest}`).status === "launch";
  const bare = ["discord", "discord/", "DISCORD/launch"];
  const others = [
    "discord/Launch",
    "discord/launch?",
    "discord/x/../launch",
    "discord/lau\tnch",
    "discord:1",
    "me@discord",
    "open",
  ];
  // `filter` keeps the order, so equality demands that the three bare links pass and no other
  // does. `discord/x/../launch` would parse to `/launch`, but its raw text differs.
  expect([...bare, ...others].filter(isAccepted)).toEqual(bare);
});
