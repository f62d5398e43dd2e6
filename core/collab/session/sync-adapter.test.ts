/*
 * Exercises the in-memory model of the hosted side: who may add a change set, how revisions are
 * numbered, and when two decisions count as the same. Each session made by `as` claims the owner
 * role, so a refusal shows that the adapter went by its own member rows instead.
 */
import { expect, test } from "vitest";

import { newEntry, proposalOf } from "../../../test/made-proposals.ts";
import { receiveDeliveredChangeSet } from "../proposals/delivery-boundary.ts";
import { deliveryContextFor, InMemorySyncAdapter } from "./sync-adapter.ts";

const members = [
  { accountId: "ada", role: "owner" },
  { accountId: "bram", role: "editor" },
  { accountId: "cleo", role: "viewer" },
] as const;
/**
 * Both worlds start from the same rows, but the constructor copies them, so revoking bram in `one`
 * leaves him a member of `two`.
 */
const hosted = () => new InMemorySyncAdapter(["one", "two"].map((worldUid) => ({ worldUid, members })));
/** Everybody claims to be the owner. */
const as = (accountId: string, worldUid = "one") => ({ worldUid, accountId, role: "owner" }) as const;

test("only what a living member may propose takes a revision, once in each world", async () => {
  const side = hosted();
  expect(await side.publishBaseline(as("bram"), "base")).toMatchObject({ code: "not-owner" });
  expect(await side.publishBaseline(as("ada"), "base")).toEqual({ outcome: "published", revision: 1 });
  // The baseline is stored under a uid made from the world's, so a second one is turned away as a
  // duplicate.
  expect(await side.publishBaseline(as("ada"), "base")).toMatchObject({
    reason: "baseline already published",
  });
  expect(await side.submitHostedChangeSet(as("cleo"), "a", "no")).toMatchObject({
    code: "role-may-not-propose",
  });
  expect(await side.submitHostedChangeSet(as("bram"), "a", "yes")).toMatchObject({ revision: 2 });
  expect(await side.submitHostedChangeSet(as("bram"), "a", "no")).toMatchObject({
    code: "duplicate-changeset",
  });
  // The uid `a` is taken in `one` only, and `two` counts its own sets from 1.
  expect(await side.submitHostedChangeSet(as("bram", "two"), "a", "other")).toMatchObject({ revision: 1 });
  // Refused sets took no number: the baseline is 1 and bram's set is 2, so asking since 1 skips
  // just the baseline.
  expect(await side.fetchHostedChangesSince(as("cleo"), 1)).toEqual({ revision: 2, payloads: ["yes"] });

  side.revoke("one", "bram");
  expect(await side.submitHostedChangeSet(as("bram"), "b", "no")).toMatchObject({ code: "not-a-member" });
  // The revision reads 0 although the world holds two sets, since a revoked member is told
  // nothing.
  expect(await side.fetchHostedChangesSince(as("bram"), 0)).toEqual({ revision: 0, payloads: [] });
  expect(await side.listMembers(as("bram"))).toEqual([]);
});

test("the same decision in another order is recorded once", async () => {
  const side = hosted();
  const verdict = (objectUid: string, ...acceptedFields: string[]) => ({
    changesetUid: "a",
    objectUid,
    acceptedFields,
    rejectedFields: [],
    wholeRejected: false,
  });
  const outcomes = [];
  // The first two lists sort to the same key, x before y and body before name. The third leaves
  // out y and the name, which makes it another decision.
  for (const verdicts of [
    [verdict("x", "name", "body"), verdict("y")],
    [verdict("y"), verdict("x", "body", "name")],
    [verdict("x", "body")],
  ]) {
    outcomes.push((await side.acknowledgeReconciliation(as("ada"), verdicts)).outcome);
  }
  expect(outcomes).toEqual(["recorded", "already-recorded", "recorded"]);
});

test("without a service, a proposal reaches the owner as a collaborator wrote it", async () => {
  const side = hosted();
  // The role is removed before delivery, so the `editor` expected below cannot have come from the
  // payload.
  const { authorRole: _stamped, ...envelope } = proposalOf([newEntry("place", "mill")], { author: "bram" });
  side.deliverAsCollaborator("one", "bram", envelope.changesetUid, envelope);
  const { payloads } = await side.fetchHostedChangesSince(as("ada"), 0);
  const received = payloads.map((payload) =>
    receiveDeliveredChangeSet(payload, deliveryContextFor(as("ada"))),
  );
  expect(received).toEqual([{ outcome: "accepted", changeSet: { ...envelope, authorRole: "editor" } }]);
});
