/*
 * Checks how an owner's decision becomes a report and how far that report gets. The first tests
 * call the derivation alone, varying one base decision by spreading a fault over it. The others
 * send through a stub transport and then look at the stub's record of sends, the returned outcome
 * or the queue in a world on disk. Since reports wait in that queue between calls, the order of
 * calls within a test decides what is sent.
 */
import { expect, test } from "vitest";

import type { VerdictReport, VerdictSendOutcome } from "../../../common/collab/verdict-report.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import { pendingVerdictReports } from "../verdicts/pending-verdicts.ts";
import { LiveSessionAuthority } from "../session/session-authority.ts";
import { boundedTransport, reportCanonicalDecision, reportOwnerDecision } from "./decision-reporting.ts";
import { deriveVerdictReport, type MemberDecision, type SettledOwnerDecision } from "./verdict-derivation.ts";

const member: MemberDecision = {
  objectUid: "mill",
  appliedFields: ["c", "a"],
  offeredFields: ["a", "b", "c"],
  wholeRejected: false,
};
/**
 * Complete enough to be reported as it stands, so a case that overrides one field is withheld for
 * that field alone.
 */
const decision: SettledOwnerDecision = {
  worldUid: "3f0c8c1e-5d0b-4a0a-9d53-0f6f4f1f6a10",
  status: "saved",
  changesetUid: "set",
  proposalAttestation: "v1",
  decidedAt: "2026-05-01T10:00:00.000Z",
  dispositionRecorded: true,
  members: [member],
};
/**
 * Nothing offered and nothing applied leaves neither an accepted nor a rejected field.
 */
const undecided = { ...member, objectUid: "pond", appliedFields: [], offeredFields: [] };

// Offered a, b, c less applied c, a leaves b as rejected; the accepted fields keep the order in
// which they were applied.
test("a report splits the offer, and leaves out an entry about which nothing was decided", () => {
  expect(deriveVerdictReport({ ...decision, members: [member, undecided] })).toHaveProperty(
    "report.objects",
    [{ objectUid: "mill", acceptedFields: ["c", "a"], rejectedFields: ["b"], wholeRejected: false }],
  );
});

// The first element of a row is both the test's title and a piece of the expected reason, so
// rewording a reason in the derivation fails here.
test.each<[string, Partial<SettledOwnerDecision>]>([
  ["nothing was written", { status: "editor-stale" }],
  ["no usable time", { decidedAt: "soon" }],
  ["the same entry more than once", { members: [member, member] }],
  ["a field the change did not offer", { members: [{ ...member, appliedFields: ["d"] }] }],
  [
    "which entry it became",
    { members: [{ ...member, isCreate: true, acceptedCreate: { entryId: "../a" } }] },
  ],
  ["something that was not created", { members: [{ ...member, acceptedCreate: {} }] }],
  ["no decision to report", { members: [undecided] }],
])("a report is withheld: %s", (reason, fault) => {
  expect(deriveVerdictReport({ ...decision, ...fault })).toMatchObject({
    outcome: "withheld",
    reason: expect.stringContaining(reason),
  });
});

// The two refusals differ only in hasNotLeft: with it the report stays owed, without it the report
// is settled and leaves the queue.
test.each<[string, VerdictSendOutcome | Error, string, number]>([
  ["the service records it", { outcome: "accepted", result: "recorded" }, "reported", 0],
  [
    "the service refuses it",
    { outcome: "refused", code: "world-mismatch", reason: "world-mismatch" },
    "refused",
    0,
  ],
  [
    "the world was switched before it left",
    {
      outcome: "refused",
      code: "world-mismatch",
      reason: "world-mismatch",
      hasNotLeft: true,
    },
    "queued",
    1,
  ],
  ["the transport fails", new Error("broken"), "queued", 1],
])("a decision when %s", async (_what, answer, outcome, stillOwed) => {
  await using home = await worldOnDisk({});
  const send = () => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer));
  expect(await reportOwnerDecision(home.world, decision, { send })).toMatchObject({ outcome });
  expect(await pendingVerdictReports(home.world, decision.worldUid)).toHaveProperty("owed.length", stillOwed);
});

// The first send fails and leaves the report of 05-01 queued. The second call finds it and sends
// that one, not its own of 05-02. The third finds the decision settled and sends nothing. A new
// decidedAt therefore does not make a new decision.
test("a decision that is reported again goes in its first form, and not at all once it has arrived", async () => {
  await using home = await worldOnDisk({});
  const sent: string[] = [];
  async function send(_world: string, { decidedAt }: VerdictReport): Promise<VerdictSendOutcome> {
    // push returns the new length, so only the first send fails.
    return sent.push(decidedAt) === 1
      ? { outcome: "unreachable", reason: "offline" }
      : { outcome: "accepted", result: "recorded" };
  }
  for (const decidedAt of ["2026-05-01", "2026-05-02", "2026-05-03"]) {
    await reportOwnerDecision(home.world, { ...decision, decidedAt }, { send });
  }
  expect(sent).toEqual(["2026-05-01", "2026-05-01"]);
});

test("a decision never overtakes an earlier one on the same change set", async () => {
  await using home = await worldOnDisk({});
  const sent: string[] = [];
  async function send(_world: string, { objects }: VerdictReport): Promise<VerdictSendOutcome> {
    return sent.push(objects[0]!.acceptedFields.join()) <= 2
      ? { outcome: "unreachable", reason: "offline" }
      : { outcome: "accepted", result: "recorded" };
  }
  for (const appliedFields of [["a"], ["a", "b"], ["a", "b", "c"]]) {
    await reportOwnerDecision(home.world, { ...decision, members: [{ ...member, appliedFields }] }, { send });
  }
  // Round one fails on a. Round two retries a, fails again and stops before a,b. Round three
  // delivers a, then a,b, then its own a,b,c.
  expect(sent).toEqual(["a", "a", "a", "a,b", "a,b,c"]);
});

test("a decision made without a connection, or to a service that is silent, is owed with the reason", async () => {
  await using home = await worldOnDisk({});
  const nobody = async () => null;
  const session = new LiveSessionAuthority(
    { currentWorldUid: nobody, currentAccountId: nobody, accessToken: nobody },
    { readRole: async () => ({ outcome: "not-a-member" }) },
  );
  const reason = "no collaboration activation is currently held";
  expect(await reportCanonicalDecision(session, home.world, decision)).toMatchObject({
    attempt: { outcome: "queued", reason },
    transportAvailable: false,
    transportReason: reason,
  });
  // This promise never settles, so only the 5 ms timer can answer.
  const silent = boundedTransport({ send: () => new Promise(() => {}) }, 5);
  expect(await reportOwnerDecision(home.world, decision, silent)).toMatchObject({
    outcome: "queued",
    reason: "the server did not answer within 5ms",
  });
  // Both calls report the same decision, so one entry is owed and counts both failures.
  expect(await pendingVerdictReports(home.world, decision.worldUid)).toMatchObject({
    owed: [{ attempts: 2 }],
  });
});
