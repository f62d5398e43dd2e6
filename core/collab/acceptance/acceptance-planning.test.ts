/*
 * Checks the planner against change sets built by the real `buildReviewableChangeSet`, so that
 * plans and refusals rest on the same counts and links as in use. The helpers below supply the
 * owner's side: the listing and the planner's input both draw on one function for what the owner
 * has. The tests cover linked clusters, new entries, a conflict settled in favour of the other
 * side, and a copy whose bytes are unknown.
 */
import { expect, test } from "vitest";

import type { ReviewableChangeSet } from "../../../common/collab/change-review.ts";
import type { ProposedObject } from "../../../common/collab/proposals.ts";
import { editOf, newEntry, proposalOf } from "../../../test/made-proposals.ts";
import { buildReviewableChangeSet, presentOrAbsent } from "../review/change-inbox.ts";
import { planAcceptance, planCoupledAcceptanceForSet, planTakeTheirs } from "./acceptance-planning.ts";

const entry = (id: string) => ({ frontmatter: { object_uid: id, id, type: "town" }, body: "" });
/**
 * A uid that begins with `handle` has no copy here, which sends it down the path of a new entry.
 */
const mine = (uid: string) => (uid.startsWith("handle") ? null : entry(uid));
const review = (...objects: ProposedObject[]) =>
  buildReviewableChangeSet(proposalOf(objects), (uid) => presentOrAbsent(mine(uid), `bytes of ${uid}`));
/**
 * The local type is `place` while the entry's own frontmatter says `town`. A plan that says
 * `place` therefore proves that the local type wins.
 */
const inputFor = (objectUid: string) => ({
  objectUid,
  label: "",
  objectKind: "entry",
  base: null,
  local: mine(objectUid),
  proposed: null,
  localEntryType: "place",
});

/**
 * Two fields, so that the cause can be taken in part; its follower has one.
 */
const cause = editOf(entry("mill"), { a: 1, b: 2 });
const follower = editOf(entry("pond"), { a: 1 }, cause);
const linked = review(cause, follower);

test("a cluster is planned whole from either end, each entry over its reviewed bytes", () => {
  const plan = (set: ReviewableChangeSet, targetObjectUid: string) =>
    planCoupledAcceptanceForSet({ set, targetObjectUid, inputFor });
  // Asked for by the follower, yet the cause is planned first.
  expect(plan(linked, "pond")).toMatchObject({
    members: [
      { entryType: "place", entryId: "mill", expectedByteHash: "bytes of mill", appliedFields: ["a", "b"] },
      { entryType: "place", entryId: "pond", expectedByteHash: "bytes of pond", appliedFields: ["a"] },
    ],
  });
  // With `causes` emptied the follower is still found, because the planner goes by
  // `causedByObjectUid`.
  const silent = { ...linked, objects: linked.objects.map((change) => ({ ...change, causes: [] })) };
  expect(plan(silent, "mill")).toEqual(plan(linked, "pond"));
});

// Each row breaks one rule. In the second, `a` could be applied, but `c` and `id` could not, and
// the refusal names both in the order they were asked for.
test.each<[string, ReviewableChangeSet, string, string[]?]>([
  ["taken whole or not at all", linked, "pond", ["a"]],
  ["these cannot be applied: c, id", linked, "mill", ["c", "a", "id"]],
  ["nothing in this change to apply", linked, "mill", []],
  ["a chain of changes", review(cause, follower, editOf(entry("ford"), { a: 1 }, follower)), "mill"],
  ["appears twice", review(cause, follower, follower), "mill"],
  ["claims a change follows", { ...linked, objects: linked.objects.slice(0, 1) }, "mill"],
  ["no longer matches", { ...linked, safeCount: 3 }, "mill"],
  ["deletes an entry", review(cause, { ...follower, proposed: null }), "mill"],
])("a cluster is refused: %s", (reason, set, targetObjectUid, selectedFields) => {
  expect(planCoupledAcceptanceForSet({ set, targetObjectUid, inputFor, selectedFields })).toMatchObject({
    reason: expect.stringContaining(reason),
  });
});

test("a new entry holds only what was taken, and needs its id and its type", () => {
  const [change] = review(
    newEntry("place", "tower", { type: "keep", height: 9, object_uid: "chosen" }),
  ).objects;
  const plan = (fields?: string[]) => planAcceptance(inputFor(change!.objectUid), change!, fields);
  // The proposal's `type` is `keep`, so `place` shows that `entry_type` comes first for a new
  // entry.
  expect(plan()).toMatchObject({ entryType: "place", expectedByteHash: "absent" });
  expect(plan()).not.toHaveProperty("frontmatter.object_uid");
  expect(plan(["id", "entry_type"])).toHaveProperty("frontmatter", { id: "tower", entry_type: "place" });
  // Either field alone is refused, since nothing that was left unticked is filled in from the
  // proposal.
  expect(plan(["entry_type"])).toMatchObject({ reason: expect.stringContaining("has no id") });
  expect(plan(["id"])).toMatchObject({ reason: expect.stringContaining("what type") });
});

test("a field with the id `body` is none of the text, which the owner may change at the same time", () => {
  const { frontmatter } = entry("mill");
  // Puts one value in a frontmatter field called `body` and another in the text itself, so that
  // mixing them up would show.
  const state = (build: string, body: string) => ({ frontmatter: { ...frontmatter, body: build }, body });
  const input = {
    ...inputFor("mill"),
    base: state("Stout", "Old."),
    local: state("Stout", "Mine."),
    proposed: state("Lean", "Old."),
  };
  const proposal = proposalOf([{ ...cause, base: input.base, proposed: input.proposed }]);
  const [change] = buildReviewableChangeSet(proposal, () => presentOrAbsent(input.local, "bytes")).objects;
  // Their `Lean` arrives while the owner's `Mine.` stays, although both sides changed something
  // called body.
  expect(planTakeTheirs(input, change!)).toMatchObject(state("Lean", "Mine."));
});

test("nothing is planned over a copy whose bytes were not noted", () => {
  const [change] = buildReviewableChangeSet(proposalOf([cause]), () =>
    presentOrAbsent(entry("mill")),
  ).objects;
  // The bytes were left out of the listing above, so there is no hash to guard the write with.
  expect(planAcceptance(inputFor("mill"), change!)).toMatchObject({
    reason: expect.stringContaining("will not overwrite"),
  });
});
