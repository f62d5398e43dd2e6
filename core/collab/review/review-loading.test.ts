/*
 * Loads proposals into an inbox against a world on disk, then authorizes, saves or refuses
 * changes, and checks the answers, the planned writes and the verdicts queued for sending. Data
 * runs from a source function through the load into the desk, and decisions are then judged by
 * what the desk retained, so a load has to come before an authorization or a refusal. Most cases
 * share one desk, whose listing and load counter carry over from test to test, while the world and
 * the signed-in account are set anew before each. Cases about verdicts from other computers build
 * a desk of their own.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";

import { editOf, newEntry, proposalOf } from "../../../test/made-proposals.ts";
import { worldOnDisk } from "../../../test/world-on-disk.ts";
import type { ProposedChangeSet } from "../../../common/collab/proposals.ts";
import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import type { VerdictReadOutcome } from "../../../common/collab/verdicts.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { noteSignedInAccount, notifyAuthDiscontinuity } from "../../account/session-notices.ts";
import { activeWorldRoot, setActiveWorld } from "../../world/world-lease.ts";
import { createManifest } from "../../world/world-manifest.ts";
import {
  AUTHORIZATION_TTL_MS,
  authorizeSingle,
  verifyAuthorizedCluster,
} from "../acceptance/acceptance-authority.ts";
import { rejectObjectForCurrentWorld } from "../acceptance/change-refusal.ts";
import { prepareAndSaveCoupled } from "../acceptance/coupled-save.ts";
import { writeEntryFile } from "../../disk/world-file-access.ts";
import { place, trackedWorld } from "../../history/history-testing.ts";
import { LiveSessionAuthority } from "../session/session-authority.ts";
import { openWorldUid } from "../session/world-uid.ts";
import { readPendingVerdicts } from "../verdicts/pending-verdicts.ts";
import { attestProposalIdentity } from "./proposal-attestation.ts";
import { loadChangeReviewForCurrentWorld } from "./review-loading.ts";
import type { VerdictSource } from "./earlier-rulings.ts";
import type { ReviewDesk } from "./served-proposals.ts";

/**
 * A string pattern in replace changes only the first match and minds case, so replacing "Mill"
 * below alters the name and leaves both lower-case identifiers alone.
 */
const MILL = "---\nobject_uid: mill\nid: mill\nname: Mill\n---\n";
/**
 * The base holds the same values as the file, so the fields passed in are the only difference
 * between the proposal and the owner's entry.
 */
const change = (fields: Record<string, unknown>) =>
  editOf({ frontmatter: { object_uid: "mill", id: "mill", name: "Mill" }, body: "" }, fields);
/**
 * Two fields that the file lacks, so that one can be refused while the other is still open.
 */
const set = proposalOf([change({ size: 1, age: 2 })]);

const nobody = async () => null;
/**
 * Neither a world uid, an account nor a token, and no membership: loading, authorizing and
 * refusing have to work on this desk all the same.
 */
const session = new LiveSessionAuthority(
  { currentWorldUid: nobody, currentAccountId: nobody, accessToken: nobody },
  { readRole: async () => ({ outcome: "not-a-member" }) },
);
const copies = { dataFolder: "", deviceBin: { trashDeviceFiles: nobody } };
/**
 * The first load adds the listing. A listing left by an earlier test belongs to another opening of
 * a world, so it does not match the binding of the next.
 */
const desk = { session, copies, lastLoad: 0 };

/** The notice comes with a renewed token too. */
function signInAs(accountId: string): void {
  // Called with the account that is already signed in, this acts as a token renewal, which a
  // listing survives. With another account it ends what was listed before.
  noteSignedInAccount(accountId);
  notifyAuthDiscontinuity();
}
/**
 * The path stays the same, yet opening it again has to count as a different world for whatever was
 * loaded before.
 */
const reopen = () => setActiveWorld(activeWorldRoot());
/**
 * Passing undefined for the first argument keeps the default that does nothing, so a case can
 * change the proposals alone.
 */
const load = (meanwhile = () => {}, sets = [set]) =>
  loadChangeReviewForCurrentWorld(desk, async () => {
    // Runs inside the source, when the load has already taken its number and its world binding but
    // has not yet compared them again.
    meanwhile();
    return sets;
  });
/**
 * Throws the reason of a refusal, so that a failed preparation is not mistaken for the refusal
 * that a case expects later.
 */
function authorize(): string {
  const answer = authorizeSingle(desk, set.changesetUid, "mill");
  if (!answer.ok) throw new Error(answer.reason);
  return answer.authorization;
}

beforeEach(async () => {
  const home = await worldOnDisk({
    "_schemas/place.yaml": "id: place\nname: Place\nfolder: places\nsort_order: 1\nfields: []\n",
    "places/mill.md": MILL,
  });
  // Each test has a world of its own, which is disposed of when that test ends, whether it passed
  // or failed.
  onTestFinished(() => home[Symbol.asyncDispose]());
  await createManifest(home.world);
  setActiveWorld(home.world);
  // An earlier test may have ended with another account signed in.
  signInAs("ada");
});
afterEach(() => {
  // Puts back the date that setSystemTime changed. The spy on performance.now is undone separately
  // by the next call.
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("a load that is overtaken never passes for an empty inbox", async () => {
  expect(await load(() => signInAs("ada"))).toMatchObject({ ok: true, sets: [{ safeCount: 1 }] });
  // The world has moved but no newer load has begun, so the answer names the world and not an
  // overtaking load.
  expect(await load(() => signInAs("bram"))).toMatchObject({ status: "world-changed" });
  expect(await load(reopen)).toMatchObject({ status: "world-changed" });
  // Both calls take their numbers before either finishes. If three loads went before, they get 4
  // and 5, and the first then finds 5 on the desk and withdraws.
  expect(await Promise.all([load(), load()])).toMatchObject([{ status: "superseded-load" }, { ok: true }]);
  // The same change set uid with another author is a different version, and the status carries the
  // uid that clashed.
  expect(await load(undefined, [set, { ...set, author: "other" }])).toMatchObject({
    status: `conflicting-delivery-${set.changesetUid}`,
  });
});

// Each row gives what happens between authorizing and spending, and a part of the expected reason,
// or "holds" for success. In the row about other bytes, a quoted 'Mill' reads as the same YAML
// value as a plain one, so the bytes alone differ, and that is enough to refuse.
test.each<[string, () => unknown, string]>([
  ["the inbox is loaded again", () => load(), "holds"],
  [
    "five minutes pass, whatever the clock says",
    () => {
      // The date goes back while the monotonic clock goes forward by the full lifetime. A check by
      // date would still find the authorization fresh, so expiry shows that the monotonic clock
      // decides.
      vi.setSystemTime(Date.now() - AUTHORIZATION_TTL_MS);
      vi.spyOn(performance, "now").mockReturnValue(performance.now() + AUTHORIZATION_TTL_MS);
    },
    "has expired",
  ],
  ["the clock is set ahead", () => vi.setSystemTime(Date.now() + AUTHORIZATION_TTL_MS), "holds"],
  ["the world is opened again", reopen, "a different world"],
  ["the token is renewed", () => signInAs("ada"), "holds"],
  ["the account changes", () => signInAs("bram"), "a different world"],
  ["somebody else proposes the same", () => load(undefined, [{ ...set, author: "other" }]), "re-proposed"],
  ["the proposal is gone", () => load(undefined, []), "no longer being shown"],
  [
    "a newer listing read other bytes",
    () =>
      writeEntryFile(activeWorldRoot()!, "places/mill.md", MILL.replace("Mill", "'Mill'")).then(() => load()),
    "what you reviewed has changed",
  ],
])("an authorization when %s", async (_what, meanwhile, answer) => {
  await load();
  const token = authorize();
  await meanwhile();
  const spent = verifyAuthorizedCluster(desk, token);
  expect(spent.ok ? "holds" : spent.reason).toContain(answer);
  // Verifying uses the token up even when it is refused, so every row ends with this reason.
  expect(verifyAuthorizedCluster(desk, token)).toMatchObject({
    reason: expect.stringContaining("already been used"),
  });
});

test("Accept never writes a field that the owner refused", async () => {
  // Fields are typed unknown, so a case may pass any list, or none at all to refuse the whole
  // object.
  const refuse = (fields: unknown) =>
    rejectObjectForCurrentWorld(desk, { changesetUid: set.changesetUid, objectUid: "mill", fields });
  await load();
  // An empty list is an error and not a refusal of everything. The name is refused next because
  // this proposal does not offer it.
  expect(await refuse([])).toMatchObject({ status: "empty-rejection" });
  expect(await refuse(["name"])).toMatchObject({ status: "unauthorized-fields" });
  expect(await refuse(["size"])).toMatchObject({ ok: true });
  // Lists again, so that the next checks are judged by a listing built from the stored refusal.
  await load();
  expect(authorizeSingle(desk, set.changesetUid, "mill", ["size"])).toMatchObject({ ok: false });
  // Without a list of fields the authorization covers what is still open: size and age were
  // offered, size was refused, so age remains.
  expect(verifyAuthorizedCluster(desk, authorize())).toMatchObject({
    plan: { members: [{ appliedFields: ["age"] }] },
  });
});

test("a refusal does not tell a right guess from a wrong one, and is not asked about again", async () => {
  // The proposer's base says "Old mill" while the owner's file says "Mill", so the proposed name
  // happens to equal what the owner already has.
  const older = { frontmatter: { object_uid: "mill", id: "mill", name: "Old mill" }, body: "" };
  const guess = proposalOf([editOf(older, { name: "Mill", size: 1 })]);
  const root = activeWorldRoot()!;
  await load(undefined, [guess]);
  await rejectObjectForCurrentWorld(desk, { changesetUid: guess.changesetUid, objectUid: "mill" });
  // The matching name is not reported as accepted, since that would tell the proposer what the
  // owner's entry contains.
  expect(await readPendingVerdicts(root, (await openWorldUid())!)).toMatchObject({
    queue: { entries: [{ report: { objects: [{ acceptedFields: [], wholeRejected: true }] } }] },
  });
  // The file now equals the proposer's base, so the proposal would be an ordinary change again if
  // the refusal did not still withhold it.
  await writeEntryFile(root, "places/mill.md", MILL.replace("Mill", "Old mill"));
  expect(await load(undefined, [guess])).toMatchObject({ reconciliation: [{ verdict: { withheld: true } }] });
});

/**
 * Here the session belongs to a member with the owner's role and the desk has a verdict source,
 * which is what makes a load read the rulings made elsewhere.
 */
function ownersDeskWith(read: VerdictSource["read"], forget = () => {}): ReviewDesk {
  const owner = new LiveSessionAuthority(
    { currentWorldUid: openWorldUid, currentAccountId: async () => "ada", accessToken: async () => "token" },
    { readRole: async () => ({ outcome: "member", role: "owner" }) },
  );
  return { session: owner, copies, lastLoad: 0, verdicts: { read, forget } };
}

/** One report for each list, oldest first. */
function decidedElsewhere(proposal: ProposedChangeSet, ...reports: ObjectVerdict[][]): VerdictReadOutcome {
  // The attestation is computed from the proposal itself, so the reports speak of exactly the
  // version that is listed.
  const told = { proposalAttestation: attestProposalIdentity(proposal), reportKey: "k", decidedAt: "then" };
  const { changesetUid } = proposal;
  // Within this callback place is the index and not the imported helper. Two lists give "then 0"
  // and "then 1", which keeps their order.
  const verdicts = reports.map((objects, place) => ({
    changesetUid,
    ...told,
    recordedAt: `then ${place}`,
    objects,
  }));
  return { outcome: "decided", verdicts };
}

test("taking the rest of a change adopts what was decided about it elsewhere", async () => {
  // The file already has the size that the other computer accepted, and lacks the age that it
  // refused.
  await writeEntryFile(activeWorldRoot()!, "places/mill.md", MILL.replace("name", "size: 1\nname"));
  const proposal = proposalOf([change({ size: 1, age: 2, depth: 3 })]);
  const { changesetUid } = proposal;
  const objects = [
    { objectUid: "mill", acceptedFields: ["size"], rejectedFields: ["age"], wholeRejected: false },
  ];
  const ownersDesk = ownersDeskWith(async () => decidedElsewhere(proposal, objects));
  const list = () => loadChangeReviewForCurrentWorld(ownersDesk, async () => [proposal]);
  await list();
  // Of the three offered fields, size and age were decided elsewhere, so depth is the one left to
  // take.
  const allowed = authorizeSingle(ownersDesk, changesetUid, "mill", ["depth"]);
  // A refusal becomes false here, which then fails at the save below.
  const authorization = allowed.ok && allowed.authorization;
  const saved = await prepareAndSaveCoupled(ownersDesk, { intent: "Accept", authorization }, null);
  expect(saved).toMatchObject({ ok: true });
  // The new report joins both decisions: size from elsewhere and depth from here are accepted, and
  // age stays refused.
  expect(await readPendingVerdicts(activeWorldRoot()!, (await openWorldUid())!)).toMatchObject({
    queue: {
      entries: [{ report: { objects: [{ acceptedFields: ["size", "depth"], rejectedFields: ["age"] }] } }],
    },
  });
  // With two fields accepted and one refused, nothing of the proposal is left open.
  expect(await list()).toMatchObject({ reconciliation: [{ verdict: { state: "settled" } }] });
});

test("who keeps their own version before they hear that another computer took theirs does not take it back", async () => {
  const taken = { objectUid: "mill", acceptedFields: ["size"], rejectedFields: [], wholeRejected: false };
  let now: VerdictReadOutcome = { outcome: "undecided" };
  let remembered: VerdictReadOutcome | null = null;
  // The first read is remembered and repeated until forget clears it, so a change of now goes
  // unseen until then.
  const ownersDesk = ownersDeskWith(
    async () => (remembered ??= now),
    () => (remembered = null),
  );
  // This load makes the source remember "undecided", which is out of date as soon as now changes.
  await loadChangeReviewForCurrentWorld(ownersDesk, async () => [set]);
  // A third computer kept its own version offline, and has told that since.
  const refused = { objectUid: "mill", acceptedFields: [], rejectedFields: [], wholeRejected: true };
  now = decidedElsewhere(set, [taken], [refused]);
  const refusal = { changesetUid: set.changesetUid, objectUid: "mill" };
  expect(await rejectObjectForCurrentWorld(ownersDesk, refusal)).toMatchObject({ ok: true });
  // The refusal has to forget the old answer and read again. Size stays accepted although a later
  // report refused the whole, and only age, which nobody had taken, is refused.
  expect(await readPendingVerdicts(activeWorldRoot()!, (await openWorldUid())!)).toMatchObject({
    queue: { entries: [{ report: { objects: [{ ...taken, rejectedFields: ["age"] }] } }] },
  });
});

test("a change goes into the owner's file, whatever id is written inside it", async () => {
  // The file name, the id and the object uid all differ, so the assertion can tell which of them
  // picks the file.
  const inside = { object_uid: "harbour", id: "haven", name: "Haven" };
  await writeEntryFile(
    activeWorldRoot()!,
    "places/Old Harbour.md",
    "---\nobject_uid: harbour\nid: haven\nname: Haven\n---\n",
  );
  const proposal = proposalOf([editOf({ frontmatter: inside, body: "" }, { depth: 3 })]);
  await load(undefined, [proposal]);
  const answer = authorizeSingle(desk, proposal.changesetUid, "harbour");
  // The entry to write is named after the file, "Old Harbour", while the id inside keeps its own
  // value beside the added depth.
  expect(verifyAuthorizedCluster(desk, answer.ok && answer.authorization)).toMatchObject({
    plan: { members: [{ entryId: "Old Harbour", frontmatter: { id: "haven", depth: 3 } }] },
  });
});

test("a change goes into the original, whatever copy another program left beside it", async () => {
  // The copy has the same bytes, so both files claim the same object uid and id.
  await writeEntryFile(activeWorldRoot()!, "places/mill2.md", MILL);
  await load();
  expect(verifyAuthorizedCluster(desk, authorize())).toMatchObject({
    plan: { members: [{ entryId: "mill" }] },
  });
});

test("an entry whose file is damaged is not taken for a deleted one, and nothing of it is quoted", async () => {
  const known = { frontmatter: { object_uid: "lair", id: "den" }, body: "" };
  // A second colon followed by a space makes the owner line invalid YAML, so the front matter
  // cannot be parsed although the uid is written in it.
  const damaged = "---\nowner: Ada: Bram\nobject_uid: lair\nid: den\n---\n";
  await writeEntryFile(activeWorldRoot()!, "places/den.md", damaged);
  // The dot does not match a line break and the pattern is anchored at both ends, so a reason with
  // lines of the file added below it would fail.
  expect(await load(undefined, [proposalOf([editOf(known, { depth: 3 })])])).toMatchObject({
    sets: [{ objects: [{ reason: expect.stringMatching(/^your copy of this entry could not be read.*$/) }] }],
  });
});

test("an entry that has another identity here is not said to be gone", async () => {
  // The owner's mill has the same id but another object uid, so the two are namesakes and not one
  // entry.
  const theirs = { frontmatter: { object_uid: "their-mill", id: "mill" }, body: "" };
  // The same entry, proposed as a new one under another name.
  const fresh = { ...newEntry("place", "windmill"), objectUid: "their-mill" };
  const sets = [proposalOf([editOf(theirs, { depth: 3 })]), proposalOf([fresh], { timestamp: "2026-01-01" })];
  // The edit offers no fields, as there is no entry here that it applies to. The new entry has a
  // free id and can still be decided.
  expect(await load(undefined, sets)).toMatchObject({
    sets: [
      { objects: [{ reason: expect.stringContaining("another identity"), offeredFields: [] }] },
      { objects: [{ changeKind: "new", disposition: "pending" }] },
    ],
  });
});

test("an entry that the owner never had is not said to be gone", async () => {
  const { root, read, save, tokenOf } = await trackedWorld();
  // Replaces the world from the setup, since telling a deleted entry from an unknown one takes a
  // saved history.
  setActiveWorld(root);
  // The base has to be read while the file still exists, before the save below moves it to the
  // trash.
  const { data, content: body } = parseMarkdownUncached(await read("places/pond.md"));
  const removed = editOf({ frontmatter: data, body }, { depth: 3 });
  const unknown = editOf({ frontmatter: { object_uid: "their-keel", id: "keel" }, body: "" }, { depth: 3 });
  await save({
    family: "entry-lifecycle",
    action: "trash",
    type: "place",
    id: "pond",
    expected: await tokenOf("places/pond.md"),
    derivation: "authored",
  });
  // Both entries are absent from disk. The history knows the pond, so it is gone, while the keel
  // was never there and is held for a different cause.
  expect(await load(undefined, [proposalOf([removed, unknown])])).toMatchObject({
    sets: [{ objects: [{ heldBecause: "gone" }, { heldBecause: "unmarked" }] }],
  });
});

test("a link to an entry that the owner renamed since leads to it, and makes no conflict", async () => {
  const { root, read, save, writing, tokenOf } = await trackedWorld({
    "places/mill.md": place("mill"),
    "places/pond.md": place("pond", "See [[mill]]."),
  });
  setActiveWorld(root);
  // Read before the rename, so the proposal's base still links to the old name.
  const { data, content: body } = parseMarkdownUncached(await read("places/pond.md"));
  const proposal = proposalOf([editOf({ frontmatter: data, body }, { body: "See [[mill]] at dusk." })]);
  const renamed = {
    family: "entry-rename",
    type: "place",
    fromId: "mill",
    toId: "old-mill",
    frontmatter: { id: "old-mill", name: "The mill" },
    body: "",
    expected: await tokenOf("places/mill.md"),
    derivation: "authored",
  } as const;
  // The rename and the rewritten link in the pond go into one save, so the owner's text now
  // differs from the base by that link alone.
  await save(renamed, await writing("pond", "See [[old-mill]]."));

  await load(undefined, [proposal]);
  const answer = authorizeSingle(desk, proposal.changesetUid, String(data["object_uid"]));
  // Base and proposal are read with the link under its new name. The owner's side then shows no
  // change, and the added words apply without a conflict.
  expect(verifyAuthorizedCluster(desk, answer.ok && answer.authorization)).toMatchObject({
    plan: { members: [{ body: "See [[old-mill]] at dusk.", appliedFields: ["body"] }] },
  });
  // This proposal brings its own entry called mill, so its link means that one and must not be led
  // to the renamed entry.
  const another = proposalOf([newEntry("place", "mill", { body: "The new [[mill]]." })]);
  expect(await load(undefined, [another])).toHaveProperty(
    "sets.0.objects.0.fields.0.proposed",
    "The new [[mill]].",
  );
});
