/*
 * Checks how Discord users heard in a call are tied to admitted accounts, and how rosters are read
 * for that purpose. Most directory tests start from one shared fixture, which builds a new
 * directory each time, so no mapping leaks between them. Within a test the order of calls matters,
 * since each step builds on the mappings and roster version left by the one before. The last two
 * tests drive the roster readers with stubbed clients.
 */
import { expect, test } from "vitest";

import type { MembershipLifecycleClient } from "../../collab/membership/lifecycle-client.ts";
import { safeDiscordName } from "./names.ts";
import { createParticipantDirectory } from "./participant-directory.ts";
import { readCampaignRoster, readVodezizEvizRoster } from "./roster-adapters.ts";

const context = { product: "campaign", contextId: "table" } as const;
/**
 * Tests must pass this very object to be believed: a copy with equal fields is refused below.
 */
const source = { sourceId: "service", description: "" };

const rosterOf = (version: number, ...accounts: string[]) => ({
  context,
  version,
  participants: accounts.map((uid) => ({
    halvekAccountUid: uid,
    participantRef: uid,
    role: "player",
    label: uid,
  })),
});

/**
 * Both Discord users are called Ada on purpose, and an Ada is on the roster too, so a match by
 * name would show up as a mapping. The roster starts at version 2, which leaves room for an older
 * one.
 */
function heardInCall() {
  const directory = createParticipantDirectory({ context, trustedAssertionSources: [source] });
  for (const discordUserId of ["1", "2"])
    directory.observeDiscordParticipant({ discordUserId, displayName: "Ada", present: true });
  directory.applyRoster(rosterOf(2, "Ada", "Bram"));
  const assert = (discordUserId: string, halvekAccountUid: string, by = source) =>
    directory.acceptAssertion(by, { context, discordUserId, halvekAccountUid });
  return { directory, assert };
}

test("nobody is mapped by their name, unheard, unadmitted or on a stranger's word", () => {
  const { directory, assert } = heardInCall();
  // In turn: user 3 was never observed, Cleo is not on the roster, and the spread makes a new
  // object that is not the trusted source.
  const tries = [
    directory.mapByHost("3", "Ada"),
    directory.mapByHost("1", "Cleo"),
    assert("1", "Ada", { ...source }),
  ];
  expect(tries.map((result) => !result.ok && result.because)).toEqual([
    "discord-user-not-observed",
    "not-admitted",
    "untrusted-assertion-source",
  ]);
  expect(directory.labelFor("1")).toBe("Unmapped (Discord: Ada)");
  directory.close();
  expect(assert("1", "Ada")).toMatchObject({ because: "roster-unknown" });
});

test("an assertion displaces the host's guesses, and nothing displaces an assertion", () => {
  const { directory, assert } = heardInCall();
  directory.mapByHost("1", "Bram");
  directory.mapByHost("2", "Ada");
  assert("1", "Ada");
  // The assertion ties user 1 to Ada, so it clashes with two guesses: 1 as Bram and 2 as Ada. Both
  // are unmapped before the new mapping is recorded.
  expect(directory.history().map(({ kind }) => kind)).toEqual([
    "mapped",
    "mapped",
    "unmapped",
    "unmapped",
    "mapped",
  ]);
  // The last two are assertions as well: one would give user 1 a second account, the other would
  // give Ada a second user.
  for (const result of [
    directory.mapByHost("1", "Bram"),
    directory.unmapByHost("1"),
    assert("1", "Bram"),
    assert("2", "Ada"),
  ])
    expect(result).toMatchObject({ because: "attested-mapping-exists" });
  expect(directory.mapByHost("2", "Ada")).toMatchObject({ because: "participant-already-mapped" });
});

test("what somebody said stays theirs when they are removed, but not when the host corrects a guess", () => {
  const { directory, assert } = heardInCall();
  const book = directory.beginCapture("c");
  // Keys follow the order of first asking, not the Discord ids, so user 2 becomes s1.
  expect([book.speakerKeyFor("2"), book.speakerKeyFor("1")]).toEqual(["s1", "s2"]);
  assert("2", "Bram");
  directory.mapByHost("1", "Ada");
  // Version 1 is older than the 2 already held, so its empty list removes nobody. Version 3 is
  // newer and drops Bram, which invalidates user 2.
  expect(directory.applyRoster(rosterOf(1)).applied).toBe(false);
  expect(directory.applyRoster(rosterOf(3, "Ada")).invalidated).toEqual(["2"]);
  directory.unmapByHost("1");
  expect(book.speakers()).toMatchObject([
    { displayName: "Bram", halvekAccountUid: "Bram", verified: true },
    { displayName: "Unmapped (Discord: Ada)", halvekAccountUid: null },
  ]);
});

// The limits from both sides: 14 digits still pass as a name and 15 do not; 33 characters without
// a space are taken for a token.
test.each([
  [" Ada \n Fenwick ", "Ada Fenwick"],
  ["1".repeat(14), "1".repeat(14)],
  ["1".repeat(15), null],
  ["x".repeat(33), null],
])("%j is shown as %j", (raw, shown) => {
  expect(safeDiscordName(raw)).toBe(shown);
});

test("the roster of a table that was replaced or ended during the read is nobody's", async () => {
  const table = { campaignUid: "c", sessionUid: "one", participantEpoch: 0, live: true };
  const seat = { accountUid: "Ada", role: "gm", playerUid: null, joinedAtIso: "" } as const;
  const state = { participantUid: "p", audienceKey: "dm", state: "playing", rosterEpoch: 3 } as const;
  // Each look at the held table takes the next one from the list, so the second argument is what
  // the reader finds after its wait.
  const readWhile = (...tables: (typeof table)[]) =>
    readCampaignRoster({
      held: () => tables.shift() ?? null,
      participantState: async () => ({ outcome: "ok", value: { ...state, roster: [seat] } }),
    });
  expect(await readWhile(table, table)).toEqual({
    context: { product: "campaign", contextId: "one" },
    version: 3,
    participants: [{ halvekAccountUid: "Ada", participantRef: null, role: "gm", label: null }],
  });
  for (const later of [{ sessionUid: "two" }, { live: false }]) {
    expect(await readWhile(table, { ...table, ...later })).toBeNull();
  }
});

test("a world's members are its roster, and an outage is no empty one", async () => {
  const read = (listMembers: MembershipLifecycleClient["listMembers"]) =>
    readVodezizEvizRoster({ listMembers }, "w");
  const bram = { userId: "Bram", role: "editor", grantedAt: "", displayName: "", handle: "" } as const;
  const world = { role: "owner", closed: false, closedAt: null, ownershipOffer: null } as const;
  expect(await read(async () => ({ outcome: "ok", ...world, members: [bram] }))).toEqual({
    context: { product: "vodeziz-eviz", contextId: "w" },
    version: null,
    participants: [{ halvekAccountUid: "Bram", participantRef: "Bram", role: "editor", label: null }],
  });
  // Null keeps a failed read apart from a roster without members, which would remove everybody if
  // applied.
  expect(await read(async () => ({ outcome: "unreachable", reason: "" }))).toBeNull();
});
