/*
 * Sets made proposals against an owner's copy of an entry and checks what the review offers, holds
 * back or blocks. Each review case supplies a resolver that answers with the owner's side, so one
 * entry can be shown as present, absent or unreadable without a disk. Cases that need several
 * proposals of one author, or the owner's assets, go through buildInbox; the others call
 * buildReviewableChangeSet directly. The last two tests leave the review and pin the canonical
 * text and the digests as exact strings.
 */
import { expect, test } from "vitest";

import { structurallySafeSets } from "../../../common/collab/change-review.ts";
import type { ObjectState, ProposedObject } from "../../../common/collab/proposals.ts";
import {
  editOf,
  type Fields,
  newEntry,
  proposalOf,
  proposedFile,
  withFields,
} from "../../../test/made-proposals.ts";
import { canonicalJson } from "./canonical-json.ts";
import { buildInbox, buildReviewableChangeSet, presentOrAbsent } from "./change-inbox.ts";
import { disjointAutoMergePolicy } from "./merge-policy.ts";
import { attestProposal, attestProposalIdentity } from "./proposal-attestation.ts";

/**
 * The identity and the id are the same text, so a resolver can rebuild the owner's copy from the
 * uid that it is asked for.
 */
const entry = (id: string): ObjectState => ({
  frontmatter: { object_uid: id, id, tags: ["a", "b"] },
  body: "Text.",
});
const MILL = entry("mill");

/**
 * Both sides start from MILL: `theirs` becomes the proposal, `mine` the owner's present copy. An
 * empty `mine` therefore means that the owner has changed nothing since.
 */
function compare(theirs: Fields, mine: Fields, options = {}) {
  const read = presentOrAbsent(withFields(MILL, mine), "token");
  return buildReviewableChangeSet(proposalOf([editOf(MILL, theirs)]), () => read, options);
}

// The base has Windows line ends, while the owner's copy has either kind. A proposal that changes
// only the size must not offer the body as well, although the bytes of the two bodies may differ.
test("line ends alone are no change, and what is accepted gets those of the owner’s file", () => {
  const windows = withFields(MILL, { body: "One.\r\n\r\nTwo.\r\n" });
  for (const body of ["One.\n\nTwo.\n", windows.body]) {
    const read = presentOrAbsent(withFields(MILL, { body }), "token");
    const review = (theirs: Fields) =>
      buildReviewableChangeSet(proposalOf([editOf(windows, theirs)]), () => read).objects[0]!;
    expect(review({ size: 1 })).toMatchObject({ disposition: "pending", offeredFields: ["size"] });
    const { fields } = review({ body: "One.\n\nThree.\r\n" });
    // The proposed text mixes both kinds of line end. For the owner's "One.\n\nTwo.\n" the result
    // is "One.\n\nThree.\n"; for the Windows copy every line end becomes "\r\n".
    expect(fields).toMatchObject([{ overlap: "only-theirs", proposed: body.replace("Two", "Three") }]);
  }
});

// Each row gives their fields, the owner's fields, then the expected disposition, offered fields
// and reason. A row without the last expects no reason at all. An empty offer beside "pending"
// means that the two sides already agree.
test.each<[string, Fields, Fields, string, string[], string?]>([
  ["a field that only they changed", { size: 1 }, {}, "pending", ["size"]],
  [
    "a removed key, a null and another order",
    { tags: ["b", "a"], size: null },
    {},
    "pending",
    ["size", "tags"],
  ],
  ["the same value on both sides", { size: 1 }, { size: 1 }, "pending", []],
  [
    "a date and the text that it became on the way",
    { at: "2020-01-02T00:00:00.000Z" },
    { at: new Date("2020-01-02") },
    "pending",
    [],
  ],
  ["a number and its digits", { size: "1" }, { size: 1 }, "conflicted", [], "1 field you both changed"],
  [
    "prose and a list",
    { body: "A", tags: [] },
    { body: "B", tags: ["c"] },
    "conflicted",
    [],
    "2 fields you both changed",
  ],
  ["different fields", { size: 1 }, { age: 2 }, "conflicted", []],
  ["an entry that the owner merely saved again", { size: 1 }, { updated: "2026" }, "pending", ["size"]],
  ["a key that every record inherits", { toString: 1 }, {}, "pending", ["toString"]],
  [
    "a rename beside an edit",
    { id: "x", size: 1 },
    {},
    "pending",
    ["size"],
    "renaming or moving an entry is not something Tavro can accept yet",
  ],
  [
    "an identity for an entry without one",
    { size: 1 },
    { object_uid: undefined },
    "blocked",
    [],
    "this entry has no identity of its own yet, and a collaborator may not assign one",
  ],
])("%s", (_what, theirs, mine, disposition, offeredFields, reason) => {
  const [change] = compare(theirs, mine).objects;
  expect([change?.disposition, change?.offeredFields, change?.reason]).toEqual([
    disposition,
    offeredFields,
    reason,
  ]);
});

// Their body and images name the file by its sent reference, the owner's by the path it was stored
// under. This needs buildInbox, because only there are sent files matched with the owner's assets
// before the comparison.
test("a picture that the owner's world took in is no difference, and the rest can still be taken", () => {
  const { declared, reference, bytes: _bytes } = proposedFile("keel.png", "keel");
  const text = (address: string) => `Her keel: ![](${address})`;
  const images = (path: string, more = {}) => [{ path, caption: "Keel", ...more }];
  const set = {
    ...proposalOf([editOf(MILL, { body: text(reference), images: images(reference), size: 1 })]),
    binaries: [declared],
  };
  const path = "images/collaboration/keel.png";
  const uid = "5f0c7a52-3f0e-4c39-9d0b-0d5a3f3c1a11";
  const mine = withFields(MILL, { body: text(path), images: images(path, { asset_uid: uid }) });
  // Only the hash varies between the two calls; path and uid stay the same. So it is the content
  // that decides whether the owner's picture counts as the one that was sent.
  const offered = (sha256: string) => {
    const assets = [{ asset_uid: uid, sha256, path, kind: "image", imported_at: "" } as const];
    return buildInbox([set], () => presentOrAbsent(mine, "token"), { assets })[0]?.objects[0]?.offeredFields;
  };
  expect(offered(declared.sha256)).toEqual(["size"]);
  // With another hash the body and the images stay different on both sides, and that conflict
  // keeps even the untouched size from being offered.
  expect(offered("another picture")).toEqual([]);
});

// Without a policy the same pair, size against age, is conflicted and offers nothing, as the table
// above shows.
test("the policy decides only about edits of different fields", () => {
  const merging = { policy: disjointAutoMergePolicy };
  expect(compare({ size: 1 }, { age: 2 }, merging).objects[0]?.offeredFields).toEqual(["size"]);
  expect(compare({ size: 1 }, { size: 2 }, merging).hasConflict).toBe(true);
});

// The second set has nothing left to take, since the owner already has that size. The third could
// give its size but would leave the blocked rename behind.
test("a set is safe only when something of it can be taken and nothing would be left behind", () => {
  const sets = [
    compare({ size: 1 }, {}),
    compare({ size: 1 }, { size: 1 }),
    compare({ size: 1, id: "x" }, {}),
  ];
  expect(structurallySafeSets(sets)).toEqual([sets[0]]);
});

test("what follows from an undecided change waits with it, and a cause that is not there holds the whole set", () => {
  // The owner's mill has size 2 where the proposal says 1 and the base has neither, so the mill is
  // in conflict. The other entries are as their proposals found them.
  const review = (...objects: ProposedObject[]) =>
    buildReviewableChangeSet(proposalOf(objects), (uid) =>
      presentOrAbsent(withFields(entry(uid), uid === "mill" ? { size: 2 } : {})),
    ).objects.map(({ disposition, causes }) => [disposition, causes]);
  const cause = editOf(MILL, { size: 1 });
  const follower = editOf(entry("pond"), { size: 1 }, cause);
  const other = editOf(entry("ford"), { size: 1 });
  // `causes` sits on the change that others follow from and lists those followers. The ford has no
  // tie to the mill and stays free.
  expect(review(cause, follower, other)).toEqual([
    ["conflicted", ["pond"]],
    ["blocked", undefined],
    ["pending", undefined],
  ]);
  // With the mill missing from the set the tie cannot be resolved, and then even the unrelated
  // ford is blocked.
  expect(review(follower, other)).toEqual([
    ["blocked", undefined],
    ["blocked", undefined],
  ]);
  // Nothing of it is left to write, so it need not wait.
  const inPlace = { ...follower, proposed: follower.base };
  expect(review(cause, inPlace)[1]).toEqual(["pending", undefined]);
});

test("a change to an entry that was deleted says so", () => {
  // The read gives no `because`, so the change is not blocked early but reaches the comparison
  // with no local entry.
  const { objects } = buildReviewableChangeSet(proposalOf([editOf(MILL, { size: 1 })]), () => ({
    state: "absent",
  }));
  expect(objects).toMatchObject([{ reason: "this entry is no longer in your world", offeredFields: [] }]);
});

test("a field called type is an ordinary one where the entry's type has it, and else the folder", () => {
  const typed = { ...MILL, frontmatter: { ...MILL.frontmatter, type: "mill" } };
  const offers = [true, false].map((hasTypeField) => {
    const set = proposalOf([editOf(typed, { type: "ruin" })]);
    return buildReviewableChangeSet(set, () => presentOrAbsent(typed), { hasTypeField: () => hasTypeField })
      .objects[0]?.offeredFields;
  });
  expect(offers).toEqual([["type"], []]);
});

test("an entry that cannot be read is not taken for one that is not there, and nonsense blocks only itself", () => {
  // The body is no text and the frontmatter is missing, so this object is blocked before the
  // resolver is asked about it.
  const nonsense = { ...newEntry("place", "odd"), proposed: { body: 1 } } as unknown as ProposedObject;
  const { objects } = buildReviewableChangeSet(
    proposalOf([newEntry("place", "locked"), nonsense, newEntry("place", "free")]),
    (uid) => (uid === "handle-of-locked" ? { state: "unreadable", reason: "EACCES" } : { state: "absent" }),
  );
  expect(objects.map(({ changeKind }) => changeKind)).toEqual(["blocked", "blocked", "new"]);
});

test("the inbox lists each proposal once, newest first", () => {
  const at = (changesetUid: string, timestamp: string) =>
    proposalOf([newEntry("place", "a")], { changesetUid, timestamp });
  const inbox = buildInbox(
    [at("b", "2026-01-01"), at("c", "2026-01-02"), at("a", "2026-01-01"), at("b", "2026-01-01")],
    () => ({ state: "absent" }),
  );
  // The newest date comes first, and equal dates fall back to the uid in ascending order, which
  // puts "a" before "b". The second "b" is dropped.
  expect(inbox.map(({ changeset_uid }) => changeset_uid)).toEqual(["c", "a", "b"]);
});

// Both proposals start from the longer body, and the owner already holds the shortened one. The
// later proposal merely left the longer body as it was, so it does not count as brought by it. If
// it did, the base could move up to "Text." and the longer body would be offered again.
test("a later proposal does not bring back what its author's earlier one took out", () => {
  const shortened = withFields(MILL, { body: "Text." });
  const before = withFields(MILL, { body: "Text. Too much." });
  const inbox = buildInbox(
    [
      proposalOf([editOf(before, { body: shortened.body })], { changesetUid: "a", timestamp: "2026-01-01" }),
      proposalOf([editOf(before, { name: "The Mill" })], { changesetUid: "b", timestamp: "2026-01-02" }),
    ],
    () => presentOrAbsent(shortened, "token"),
  );
  expect(inbox[0]!.objects[0]!.fields).toMatchObject([
    { field: "body", overlap: "only-local" },
    { field: "name", overlap: "only-theirs" },
  ]);
});

test("canonical JSON orders keys by code units and leaves out only what is absent", () => {
  // Covers the odd cases of JSON: undefined inside an array becomes null but as a member
  // disappears, -0 loses its sign, NaN becomes null, and a lone surrogate is written as an escape.
  // "10" sorts before "9" because keys are compared as text.
  const value = { a: [undefined, -0, 1e21, NaN], B: null, 9: new Date(0), 10: "\ud800", c: undefined };
  expect(canonicalJson(value)).toBe(
    String.raw`{"10":"\ud800","9":"1970-01-01T00:00:00.000Z","B":null,"a":[null,0,1e+21,null]}`,
  );
});

test("a proposal's digests never change: stored decisions are filed under them", () => {
  const set = proposalOf([newEntry("place", "a"), newEntry("place", "b")], { changesetUid: "pv2-1" });
  // A literal, because comparing two fresh calls would still pass if both had changed in the same
  // way.
  expect(attestProposalIdentity(set)).toBe(
    "6533202b53b73fb86838b0a49ba12e24f06fc01871d06a811a3a48c16f497c1e",
  );
  // attestProposal ignores the author and the order of the objects, whereas attestProposalIdentity
  // below must change with the author, the note and the AI mark.
  expect(attestProposal({ ...set, objects: set.objects.toReversed(), author: "other" })).toBe(
    attestProposal(set),
  );
  for (const other of [{ author: "other" }, { note: "Look." }, { aiAssisted: false }]) {
    expect(attestProposalIdentity({ ...set, ...other })).not.toBe(attestProposalIdentity(set));
  }
});
