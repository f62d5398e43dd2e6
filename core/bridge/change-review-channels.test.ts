import { readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { describe, expect, test } from "vitest";

import { type AuthorizationAnswer, type EchoedMember, pairKey } from "../../common/collab/change-review.ts";
import type { ProposedChangeSet, ProposedObject } from "../../common/collab/proposals.ts";
import { turnHistoryOn } from "../../test/history-on.ts";
import { hostedOnOneComputer, type HostedWorldOptions } from "../../test/hosted-world.ts";
import {
  editOf,
  type Fields,
  newEntry,
  proposalOf,
  type ProposedFile,
  proposedFile,
  withFields,
} from "../../test/made-proposals.ts";
import { startWindowlessCore } from "../../test/windowless-core.ts";
import { worldOnDisk } from "../../test/world-on-disk.ts";
import { reviewCacheDirIn } from "../collab/review/review-file-cache.ts";
import {
  committedChangeSetsInCommitOrder,
  journalFilePath,
  readJournal,
} from "../history/journal/change-journal.ts";
import { revisionStatePath } from "../history/journal/revision-state.ts";

/**
 * The schema declares `type` alone, so fields such as `wheels` or `summary` are ones it does not
 * know. The mill's unquoted date has to come through an accepted edit unchanged, since the whole
 * frontmatter is compared afterwards.
 */
const FILES = {
  "_schemas/place.yaml":
    "id: place\nname: Place\nfolder: places\nsort_order: 1\nfields:\n  - id: type\n    name: Type\n    type: text\n",
  "places/ford.md": "---\nid: ford\nname: Ford\n---\nIt is shallow.\n",
  "places/mill.md":
    "---\nid: mill\nname: Mill\ntype: building\nsummary: Old.\nbuilt: 1201-03-04\n---\nIt turns.\n",
  "places/pond.md": "---\nid: pond\nname: Pond\n---\nIt lies still.\n",
};
/**
 * Names one request for a fault, so that only the reports of verdicts fail while the rest of the
 * service answers.
 */
const VERDICTS = "POST /vodeziz-eviz/proposals/verdict";

/** The owner's inbox, with what a test does there in the owner's words. */
async function inbox(options: HostedWorldOptions = {}) {
  const hosted = await hostedOnOneComputer(FILES, options);
  const { owner, bram, delivered, worldUid } = hosted;
  const entry = async (id: string) => (await owner.bridge.loadEntry(`places/${id}.md`))!;
  // Throws on a failed load, so that a test cannot take an outage for a review with nothing in it.
  const load = async () => {
    const review = await owner.bridge.loadChangeReview();
    if (!review.ok) throw new Error(review.error);
    return review;
  };
  // Accepting takes two calls: one gives an authorization, the other spends it. A refusal of the
  // first is returned as it is, so a test can expect `reason` from the authorising or `status`
  // from the saving in the same way.
  const save = async (asked: Promise<AuthorizationAnswer>) => {
    const answer = await asked;
    return answer.ok ? owner.bridge.saveCoupledEntries("Accept", answer.authorization, undefined) : answer;
  };
  return {
    ...hosted,
    entry,
    load,
    save,
    // Puts a change set into the service's list directly, past whatever a collaborator's own
    // program would check. That is how malformed sets get there. `more` is spread last and so can
    // replace the author's role or the set's identity.
    deliver(
      objects: ProposedObject[],
      files: ProposedFile[] = [],
      more: Partial<ProposedChangeSet> = {},
    ): string {
      const accountId = bram.id;
      const binaries = files.length > 0 ? { binaries: files.map(({ declared }) => declared) } : {};
      const changeSet = proposalOf(objects, { author: accountId, ...binaries, ...more });
      const { changesetUid } = changeSet;
      delivered.proposals.push({
        worldUid,
        authorAccountId: accountId,
        authorRoleAtDelivery: "editor",
        changeSet,
      });
      // The bytes travel apart from their declaration, so a test can deliver bytes that do not
      // match what was declared.
      for (const { declared, bytes } of files) {
        delivered.files.push({ worldUid, accountId, changesetUid, binaryId: declared.binaryId, bytes });
      }
      return changesetUid;
    },
    // Without `fields` the owner takes all that is still offered of the object.
    accept: (set: string, { objectUid }: ProposedObject, fields?: string[]) =>
      save(owner.bridge.authorizeSingle(set, objectUid, fields)),
    // Saves as the editor does, with the hash of the entry as it was just read. The check is
    // needed here, because a save that failed quietly would leave the test without the change it
    // builds on.
    async ownerEdits(id: string, fields: Fields) {
      const before = await entry(id);
      const { frontmatter, body } = withFields(before, fields);
      expect(await owner.bridge.saveEntry("place", id, frontmatter, body, before.byteHash)).toMatchObject({
        ok: true,
      });
    },
    // Loads anew each time, so the verdict is the one that the review shows now, also after a
    // restart.
    verdictOf: async (set: string, { objectUid }: ProposedObject) =>
      (await load()).reconciliation.find(({ key }) => key === pairKey(set, objectUid))?.verdict,
    // Flattens the reports in the order in which they came. An object that was decided in several
    // steps appears once for each report.
    told: (set: string) =>
      delivered.verdicts.filter(({ changesetUid }) => changesetUid === set).flatMap(({ objects }) => objects),
    records: join(owner.home.world, ".halvek", worldUid),
  };
}

describe.each([
  { world: "an ordinary world", history: false },
  { world: "a world with history", history: true },
])("in $world", ({ history }) => {
  test("the owner takes all, some or none of a change, once, and the collaborator is told just that", async () => {
    const { owner, bram, entry, load, deliver, accept, verdictOf, told, worldUid } = await inbox({
      history,
    });
    const [ford, mill, pond] = await Promise.all([entry("ford"), entry("mill"), entry("pond")]);
    // The `entry_type` is proposed along with the text, yet only `body` is offered below.
    const all = editOf(ford, { body: "It is deep.\n", entry_type: "place" });
    // One field is taken away, one is changed and three are new, which makes five that can be
    // accepted or left one by one.
    const some = editOf(mill, { summary: undefined, motto: "Turn on", wheels: 2, sails: 4, type: "ruin" });
    const none = editOf(pond, { name: "Lake" });
    const set = deliver([all, some, none]);

    const [listed] = (await load()).sets;
    // Counts objects, not fields: the three objects offer 1 + 5 + 1 fields and the count is 3.
    expect(listed).toMatchObject({ authorName: bram.displayName, safeCount: 3 });
    expect(listed?.objects.map(({ offeredFields }) => offeredFields)).toEqual([
      ["body"],
      ["motto", "sails", "summary", "type", "wheels"],
      ["name"],
    ]);

    expect(await accept(set, all)).toMatchObject({
      ok: true,
      touchedPaths: ["places/ford.md"],
      dispositionRecorded: true,
    });
    // Takes three of the five fields. `motto` and `sails` stay open and can be decided later.
    expect(await accept(set, some, ["summary", "type", "wheels"])).toMatchObject({ ok: true });
    expect(await owner.bridge.rejectReviewedObject(set, none.objectUid)).toMatchObject({ ok: true });
    expect(await entry("ford")).toMatchObject(withFields(ford, { body: "It is deep.\n" }));
    expect((await entry("mill")).frontmatter).toEqual(
      withFields(mill, { summary: undefined, wheels: 2, type: "ruin", updated: expect.any(String) })
        .frontmatter,
    );
    expect(await entry("pond")).toEqual(pond);
    // The same acceptance a second time. History recognises what it has already written and
    // answers with a replay. Without history, the file no longer has the content that was
    // reviewed, so the save counts as stale.
    expect(await accept(set, all)).toMatchObject({
      ok: history,
      ...(history ? { lineage: { replayed: true } } : { status: "editor-stale" }),
    });

    // From here on the decisions have to come from what was stored, as the running core's memory
    // is gone.
    await owner.restart();
    expect(await verdictOf(set, some)).toMatchObject({
      state: "partially-settled",
      offerable: ["motto", "sails"],
    });
    expect(await accept(set, some, ["sails"])).toMatchObject({ ok: true });
    expect((await entry("mill")).frontmatter).toMatchObject({ wheels: 2, sails: 4 });
    // The pond was turned down as a whole, and that cannot be changed into an acceptance
    // afterwards.
    expect(await accept(set, none)).toEqual({
      ok: false,
      reason: expect.stringContaining("already decided"),
    });
    // Each report names all that was decided so far, and nothing that is still open.
    await owner.bridge.rejectReviewedObject(set, some.objectUid);
    // Seven decisions were tried and five are reported: the repeated acceptance of the ford and
    // the refused one of the pond send nothing. The last report has `wholeRejected: false`,
    // although it came from a rejection, because four fields of the mill had been accepted before
    // and only `motto` was left to refuse.
    expect(told(set)).toEqual([
      { objectUid: all.objectUid, acceptedFields: ["body"], rejectedFields: [], wholeRejected: false },
      {
        objectUid: some.objectUid,
        acceptedFields: ["summary", "type", "wheels"],
        rejectedFields: [],
        wholeRejected: false,
      },
      { objectUid: none.objectUid, acceptedFields: [], rejectedFields: [], wholeRejected: true },
      ...[[], ["motto"]].map((rejectedFields) => ({
        objectUid: some.objectUid,
        acceptedFields: ["summary", "type", "wheels", "sails"],
        rejectedFields,
        wholeRejected: false,
      })),
    ]);
    const review = await load();
    expect(review.reconciliation.map(({ verdict }) => verdict.state)).toEqual([
      "settled",
      "settled",
      "settled",
    ]);
    expect(review.dispositions.map(({ compatibility }) => compatibility)).toEqual([
      "matches",
      "matches",
      "matches",
    ]);

    // With history there are three sets, one for the ford and two for the mill, and each names the
    // collaborator who proposed it. The replay added none. Without history the journal gives an
    // empty list.
    const sets = committedChangeSetsInCommitOrder(await readJournal(owner.home.world, worldUid));
    expect(sets.map(({ header }) => header.proposal?.proposed_by)).toEqual(
      Array(history ? 3 : 0).fill(bram.id),
    );
  });

  test("a conflict is written only by taking theirs, and linked changes only together", async () => {
    const { owner, entry, load, deliver, accept, save, ownerEdits, told } = await inbox({ history });
    // Gives the ford a version with `depth: 1`, which the proposal is then based on. The owner's
    // next edit moves on from it: both sides have changed `body`, only the proposal changes
    // `depth`, and only the owner adds `banks`.
    await ownerEdits("ford", { depth: 1 });
    const conflict = editOf(await entry("ford"), { body: "Theirs.\n", depth: 2 });
    await ownerEdits("ford", { body: "Mine.\n", banks: "steep" });
    const cause = editOf(await entry("mill"), { name: "North Mill", summary: "New." });
    // The pond refers to the mill by the name that it gets in the other change, so the two are
    // linked through the third argument.
    const follower = editOf(await entry("pond"), { feeds: "North Mill" }, cause);
    const [fought, linked] = [deliver([conflict]), deliver([cause, follower])];
    await load();

    // One field, not two: `depth` is still as the proposal knew it and does not count as a
    // conflict.
    expect(await accept(fought, conflict)).toEqual({ ok: false, reason: "1 field you both changed" });
    // Taking theirs settles `body` for the collaborator and still merges the rest, so the owner's
    // `banks` stays. With history, the lineage names the older revision that the proposal started
    // from.
    expect(await save(owner.bridge.authorizeTakeTheirs(fought, conflict.objectUid))).toMatchObject({
      ok: true,
      ...(history && { lineage: { members: [{ base: { kind: "historical", revision: 1 } }] } }),
    });
    expect(await entry("ford")).toMatchObject({
      body: "Theirs.\n",
      frontmatter: { depth: 2, banks: "steep" },
    });

    expect(await accept(linked, cause)).toMatchObject({ ok: false });
    expect(await accept(linked, follower)).toMatchObject({ ok: false });
    // Turning down the follower by itself is refused as well, not only accepting it.
    expect(await owner.bridge.rejectReviewedObject(linked, follower.objectUid)).toMatchObject({
      status: "dependant-root",
    });
    // One of them moved after the review, so neither is written.
    await ownerEdits("pond", { fish: true });
    // Asks for a fresh authorization at each call. What makes the first one stale is therefore the
    // review, which was loaded before the pond was edited.
    const acceptBoth = () => save(owner.bridge.authorizeCluster(linked, cause.objectUid, ["name"]));
    expect(await acceptBoth()).toMatchObject({ status: "editor-stale" });
    // The mill had not moved and could have been written by itself. That it keeps its name, with
    // no verdict sent, shows that the pair is written as a whole or not at all.
    expect((await entry("mill")).frontmatter["name"]).toBe("Mill");
    expect(told(linked)).toEqual([]);

    // Takes the extra field back, so the pond fits its proposal again. The ford is made to differ
    // from theirs once more, and the last check finds that theirs still cannot be taken a second
    // time.
    await ownerEdits("pond", { fish: undefined });
    await ownerEdits("ford", { body: "Mine after all.\n" });
    await load();
    expect(await acceptBoth()).toMatchObject({
      ok: true,
      touchedPaths: ["places/mill.md", "places/pond.md"],
    });
    // Only `name` was authorised for the mill, so its proposed summary is not written and stays
    // open.
    expect((await entry("mill")).frontmatter).toMatchObject({ name: "North Mill", summary: "Old." });
    expect(told(linked)).toMatchObject([
      { acceptedFields: ["name"], rejectedFields: [] },
      { acceptedFields: ["feeds"] },
    ]);
    // What follows is in place now, and does not keep the owner from the rest of its cause.
    await load();
    // The summary that was left is written now. The pond is already done and does not show up in
    // the touched paths.
    expect(await save(owner.bridge.authorizeCluster(linked, cause.objectUid))).toMatchObject({
      ok: true,
      touchedPaths: ["places/mill.md"],
    });
    expect(await owner.bridge.authorizeTakeTheirs(fought, conflict.objectUid)).toMatchObject({ ok: false });
  });

  test("a new entry lands with the files that were taken, under an identity of the owner's", async () => {
    const { owner, entry, load, deliver, accept, told, records, service } = await inbox({ history });
    const map = proposedFile("Old map.png", "map");
    // Has the bytes of `map` under another name. The two end up as one file, with both references
    // pointing to it.
    const again = proposedFile("copy.png", "map");
    const unwanted = proposedFile("crest.svg", "<svg></svg>");
    const enormous = proposedFile("sky.png", "\0\0\0\rIHDR\0\0\xff\xff\0\0\xff\xff");
    const tower = newEntry("place", "tower", {
      name: "Tower",
      images: [{ path: map.reference }],
      crest: unwanted.reference,
      sky: enormous.reference,
      body: `See ![](${again.reference}) there.\n`,
    });
    const set = deliver([tower], [map, again, unwanted, enormous]);
    await load();
    // Shows what the owner may see of a file before accepting it. The first picture comes as a
    // data URL, the next two only as metadata, and a file that is not in the set is refused.
    const preview = ({ declared }: ProposedFile) =>
      owner.bridge.proposalBinaryPreview(set, declared.binaryId);
    expect(await preview(map)).toMatchObject({
      dataUrl: `data:image/png;base64,${map.bytes.toString("base64")}`,
    });
    expect(await preview(unwanted)).toMatchObject({ previewPolicy: "metadata-only" });
    expect(await preview(enormous)).toMatchObject({ previewPolicy: "metadata-only" });
    expect(await preview(proposedFile("other.png", ""))).toMatchObject({ ok: false });

    // Leaves out `crest` and `sky`. For a new entry these count as rejected at once, so the set is
    // settled after a single acceptance, and their files are not written to the world.
    const fields = ["body", "entry_type", "id", "images", "name"];
    const saved = await accept(set, tower, fields);
    // The blank in `Old map.png` has become a hyphen.
    const path = "images/collaboration/Old-map.png";
    expect(saved).toMatchObject({
      ok: true,
      binaries: [
        { relativePath: path, deduplicated: false },
        { relativePath: path, deduplicated: true },
      ],
    });
    const { frontmatter, body } = await entry("tower");
    // The text referred to `copy.png` and now names the file of `map`, because equal bytes are
    // stored once.
    expect(body).toBe(`See ![](${path}) there.\n`);
    expect(frontmatter).toEqual({
      id: "tower",
      name: "Tower",
      object_uid: expect.any(String),
      images: [{ path, asset_uid: expect.any(String) }],
      updated: expect.any(String),
    });
    expect(await readdir(join(owner.home.world, "images/collaboration"))).toEqual(["Old-map.png"]);
    expect(await readFile(join(owner.home.world, path))).toEqual(map.bytes);
    // The verdict pairs the proposal's identity with the one that the entry has in the owner's
    // world, so that the other side can tell that the two are the same entry.
    const acceptedCreate = {
      canonicalObjectUid: frontmatter["object_uid"],
      entryType: "place",
      entryId: "tower",
    };
    expect(told(set)).toMatchObject([
      { objectUid: tower.objectUid, rejectedFields: ["crest", "sky"], acceptedCreate },
    ]);
    expect(await load()).toMatchObject({
      reconciliation: [{ verdict: { state: "settled" } }],
      reconciliationNotices: [],
    });

    // With the memory of the decision gone and the service away, the entry is still not created twice.
    const forget = () => rm(join(records, "collab-dispositions.json"), { force: true });
    await forget();
    // Only the reading of verdicts is cut off, so the review loads but cannot learn from the
    // service that the set was decided.
    const lift = service.server.fault({ kind: "drop", on: /^GET .*verdict/ });
    await load();
    // History finds the earlier creation and answers with the same identity, touching no file.
    // Without it, the file that is already there is what stops a second one.
    expect(await accept(set, tower, fields)).toMatchObject(
      history
        ? { touchedPaths: [], created: [{ objectUid: frontmatter["object_uid"] }] }
        : { status: "target-exists" },
    );
    // Still the one report from the first acceptance: neither answer sends another.
    expect(told(set)).toHaveLength(1);
    // The service remembers it.
    lift();
    await forget();
    expect(await load()).toMatchObject({ reconciliation: [{ verdict: { state: "settled" } }] });
  });
});

test("with history, an accepted edit that the owner took back is written again once its decision is forgotten", async () => {
  const { entry, load, deliver, accept, ownerEdits, records } = await inbox({ history: true });
  const edit = editOf(await entry("mill"), { wheels: 2 });
  const set = deliver([edit]);
  await load();
  expect(await accept(set, edit)).toMatchObject({ ok: true });
  // The decision has to be gone before the reload, or the set would still count as settled.
  // History remembers the acceptance, but the entry no longer holds `wheels`, so the answer is a
  // real write and not a replay.
  await rm(join(records, "collab-dispositions.json"));
  await ownerEdits("mill", { wheels: undefined });
  await load();
  expect(await accept(set, edit)).toMatchObject({ touchedPaths: ["places/mill.md"] });
});

test("with history, a save that a full disk left half recorded holds up no acceptance", async () => {
  const { owner, worldUid, entry, load, deliver, accept, ownerEdits } = await inbox({ history: true });
  await ownerEdits("pond", { name: "New" });
  const stateFile = revisionStatePath(owner.home.world, worldUid);
  // Copied between two saves, so it knows of the first one only.
  const state = await readFile(stateFile);
  await ownerEdits("pond", { name: "Newer" });
  const journalFile = journalFilePath(owner.home.world, worldUid);
  const records = await readFile(journalFile, "utf8");
  // Cuts the journal off where its last record begins, then puts the earlier revision state back.
  // The pond's file still says `Newer`, so the entry is ahead of both of its records.
  await writeFile(journalFile, records.slice(0, records.lastIndexOf("HJRN1")));
  await writeFile(stateFile, state);

  const edit = editOf(await entry("mill"), { summary: "Theirs." });
  const set = deliver([edit]);
  await load();
  // The mill has nothing to do with the damaged record, and its acceptance must go through all the
  // same.
  expect(await accept(set, edit)).toMatchObject({ status: "saved" });
});

test("with history, a new entry whose file another program removed is accepted again when it is proposed anew", async () => {
  const { owner, load, deliver, accept, delivered } = await inbox({ history: true });
  const tower = newEntry("place", "tower");
  const set = deliver([tower]);
  await load();
  expect(await accept(set, tower)).toMatchObject({ ok: true });
  await rm(join(owner.home.world, "places/tower.md"));
  // Takes the first proposal out of the service, so that the next delivery stands in its place
  // under the same set and object with a different text.
  delivered.proposals.length = 0;
  const again = { ...tower, proposed: { ...tower.proposed!, body: "It leans.\n" } };
  deliver([again], [], { changesetUid: set });
  await load();
  // The journal still knows the first creation, yet the file must be written again, because it is
  // no longer on the disk.
  expect(await accept(set, again)).toMatchObject({ ok: true, touchedPaths: ["places/tower.md"] });
});

test("a picture that does not come holds up no other save, and once it is taken the rest still can be", async () => {
  const { owner, entry, load, deliver, accept, ownerEdits, service } = await inbox();
  const map = proposedFile("map.png", "map");
  const edit = editOf(await entry("mill"), { body: `See ![](${map.reference}).\n`, summary: "New." });
  const set = deliver([edit], [map]);
  await load();
  // Loading may already have fetched the picture. With the cache removed, the acceptance has to
  // ask the service for it, and there it stalls.
  await rm(reviewCacheDirIn(owner.home.dataFolder), { recursive: true });
  const lift = service.server.fault({ kind: "stall", on: "GET /vodeziz-eviz/proposals/binary" });
  // Cleared so that the poll below sees the acceptance's own request and not one made by the load.
  service.server.received.length = 0;
  const accepting = accept(set, edit, ["body"]);
  // Waits until the acceptance is really held up on the picture. Without this, the other save
  // could slip in before it and prove nothing.
  await expect.poll(() => service.server.received.some(({ path }) => path.endsWith("/binary"))).toBe(true);
  // Has to finish while the picture is still missing. If the acceptance kept other saves waiting,
  // the test would hang here, as the stall is lifted only afterwards.
  await ownerEdits("pond", { name: "Saved meanwhile" });
  lift();
  expect(await accepting).toMatchObject({ ok: true });

  // The text is settled and the summary is still offered, although the file has changed through
  // the first acceptance since the proposal was made.
  expect((await load()).sets[0]?.objects[0]).toMatchObject({ offeredFields: ["summary"] });
  expect(await accept(set, edit)).toMatchObject({ ok: true });
  expect((await entry("mill")).frontmatter).toMatchObject({ summary: "New." });
});

test("with history, what was moved or deleted behind Tavro's back is not written; what was rewritten is reviewed as it is now", async () => {
  const { owner, entry, load, deliver, accept, ownerEdits, told } = await inbox({ history: true });
  const file = (id: string) => join(owner.home.world, `places/${id}.md`);
  await ownerEdits("mill", { wheels: 1 });
  // Written past the bridge, so history knows the mill without this line. The proposals are made
  // from the entries as they are after it.
  await writeFile(file("mill"), `${await readFile(file("mill"), "utf8")}It creaks.\n`);
  const changes = await Promise.all(
    ["ford", "pond", "mill"].map(async (id) => editOf(await entry(id), { summary: "Theirs." })),
  );
  const set = deliver(changes);
  await load();
  // Both happen after the review was loaded, so only the acceptance itself can notice them.
  await rename(file("ford"), file("weir"));
  await rm(file("pond"));

  const answers = [];
  // One after the other, so that each answer belongs to its own change and the saves do not
  // overlap.
  for (const change of changes) answers.push(await accept(set, change));
  expect(answers).toMatchObject([
    { status: "target-renamed" },
    { status: "target-deleted" },
    { status: "saved" },
  ]);
  // Neither old path has come back: a change to a moved or deleted entry must not create the file
  // anew.
  expect(await readdir(join(owner.home.world, "places"))).toEqual(["mill.md", "weir.md"]);
  // The accepted summary and the line that was added outside are both there.
  expect(await owner.home.read("places/mill.md")).toMatch(/Theirs\.[^]*It creaks\./);
  // Only the mill was saved. The two refusals tell the collaborator nothing.
  expect(told(set)).toHaveLength(1);
});

test("nobody but the owner can accept, and nothing but what was authorised, whatever the page sends", async () => {
  const { owner, startCollaborator, service, world, entry, load, deliver, delivered } = await inbox();
  const collaborator = await startCollaborator();
  const before = await entry("mill");
  const change = editOf(before, { summary: "New." });
  const set = deliver([change]);
  // Throws if no authorization is given, so the refusals expected below come from the save and not
  // from this step.
  const authorize = async ({ bridge } = owner) => {
    const answer = await bridge.authorizeSingle(set, change.objectUid);
    if (!answer.ok) throw new Error(answer.reason);
    return answer.authorization;
  };
  // `members` is what the page claims to be saving. It is compared with what was authorised, and
  // undefined leaves the claim out.
  const save = (token: string, members?: object[]) =>
    owner.bridge.saveCoupledEntries("Accept", token, members as EchoedMember[] | undefined);

  await collaborator.bridge.loadChangeReview();
  // A collaborator does get an authorization. The role is checked at the save, and that is where
  // it ends.
  expect(
    await collaborator.bridge.saveCoupledEntries("Accept", await authorize(collaborator), undefined),
  ).toMatchObject({ status: "not-owner" });
  expect(await collaborator.home.read("places/mill.md")).not.toContain("New.");

  await load();
  // Repeats exactly what was authorised. The checks below alter one thing in it at a time.
  const echo = {
    objectUid: change.objectUid,
    type: "place",
    id: "mill",
    expectedByteHash: before.byteHash,
    ...change.proposed,
  };
  // The altered text uses the authorization up, so even the right content is refused afterwards.
  // It then gets the same status as a token that was never given out.
  const spent = await authorize();
  expect(await save(spent, [{ ...echo, body: "Smuggled." }])).toMatchObject({
    status: "unauthorized-content",
  });
  expect(await save(spent, [echo])).toMatchObject({ status: "unauthorized-cluster" });
  expect(await save("f".repeat(64))).toMatchObject({ status: "unauthorized-cluster" });
  // An empty list is not the same as none: it claims to save nothing, which does not match the
  // authorised change.
  expect(await save(await authorize(), [])).toMatchObject({ status: "unauthorized-cluster" });
  expect(await save(await authorize(), [{ ...echo, derivation: null }])).toMatchObject({
    status: "invalid-intent",
  });
  // The proposal does not touch `name`, so there is nothing to authorise for it.
  expect(await owner.bridge.authorizeSingle(set, change.objectUid, ["name"])).toMatchObject({ ok: false });

  const replaced = await authorize();
  // Exchanges the content under the same set after the authorization was given. The owner agreed
  // to `New.` and must not end up writing `Swapped.`.
  delivered.proposals[0]!.changeSet.objects = [editOf(before, { summary: "Swapped." })];
  await load();
  expect(await save(replaced)).toMatchObject({
    error: expect.stringContaining("updated since you reviewed it"),
  });

  const asOwner = await authorize();
  // The right to accept is taken away between authorising and saving. The save has to ask for the
  // role again and cannot rely on the earlier answer.
  service.grant(world, owner.account, "admin");
  expect(await save(asOwner)).toMatchObject({ status: "not-owner" });
  expect(await entry("mill")).toEqual(before);
  expect(delivered.verdicts).toEqual([]);
});

test("an outage is never an empty inbox, spends no decision and loses no verdict", async () => {
  const { owner, service, entry, load, deliver, told } = await inbox();
  const change = editOf(await entry("mill"), { summary: "New." });
  const set = deliver([change]);
  await load();
  // Given once and used for each save below. The last one can succeed only if the failures before
  // it have not spent it.
  const minted = await owner.bridge.authorizeSingle(set, change.objectUid);
  const save = () =>
    owner.bridge.saveCoupledEntries("Accept", minted.ok ? minted.authorization : "", undefined);

  // The second case answers with status 200 but with a page of markup. It must count as an outage
  // too, and not as a list without proposals.
  for (const fault of [
    { kind: "refuse", status: 503 },
    { kind: "refuse", status: 200, text: "<html>" },
    { kind: "drop" },
  ] as const) {
    const lift = service.server.fault(fault);
    expect(await owner.bridge.loadChangeReview()).toMatchObject({
      ok: false,
      status: expect.stringMatching(/^hosted-proposals-/),
    });
    await expect(owner.bridge.listReviewable()).rejects.toThrow(/./);
    // Without the service the owner's role cannot be confirmed, so nothing is written.
    expect(await save()).toMatchObject({ status: "owner-unverified" });
    lift();
  }

  const lift = service.server.fault({ kind: "drop", on: VERDICTS });
  // The entry is saved although the report cannot be sent. The owner's work does not depend on the
  // verdict getting through.
  expect(await save()).toMatchObject({ ok: true });
  expect(told(set)).toEqual([]);
  lift();
  // The verdict that is still owed has to survive the restart. It is sent again in its own time,
  // which is why the poll may wait for up to a minute.
  await owner.restart();
  await expect.poll(() => told(set), { timeout: 60_000 }).toMatchObject([{ acceptedFields: ["summary"] }]);
});

test("a hostile proposal is refused or held, and the others still show", async () => {
  const { owner, entry, load, deliver, accept, records, told } = await inbox();
  const mill = await entry("mill");
  // `JSON.parse` is needed here: in an object literal, `__proto__` would set the prototype, while
  // the parser makes an ordinary key of it. Nested inside a value, it is carried along as data,
  // and the change can be accepted at the end.
  const honest = editOf(mill, { summary: "New.", nested: JSON.parse('{"__proto__":{"polluted":true}}') });
  const shown = deliver([honest]);

  const forged = proposedFile("map.png", "map");
  // Begins the seven sets that must not show up at all. This one declares the file by one content
  // and delivers the bytes of another. The others have a wrong fingerprint, a malformed identity,
  // a prototype key among the fields, nesting a thousand levels deep, a role that differs from the
  // delivered one, or a path as the set's identity.
  deliver(
    [editOf(mill, { picture: forged.reference })],
    [{ ...forged, bytes: proposedFile("map.png", "not").bytes }],
  );
  deliver([{ ...honest, baseFingerprint: "0".repeat(64) }]);
  deliver([{ ...honest, objectUid: "with a blank" }]);
  deliver([editOf(mill, JSON.parse('{"__proto__":{"polluted":true}}') as Fields)]);
  deliver([editOf(mill, { deep: JSON.parse("[".repeat(1000) + "]".repeat(1000)) })]);
  deliver([honest], [], { authorRole: "owner" });
  deliver([editOf(mill, { picture: forged.reference })], [forged], { changesetUid: "pv2-../../escape" });

  // These sets are well formed and do show in the inbox, but each is refused when the owner tries
  // to take it. The second member is the refusal expected from either the authorising or the
  // saving.
  const held = [
    [newEntry("place", "../../.git/config"), { status: "invalid-create" }],
    [newEntry("constructor", "tower"), { status: "unknown-type" }],
    [newEntry("place", "mill"), { status: "target-exists" }],
    [editOf(mill, { body: "![](../../secret.png)" }), { status: "binary-deferred" }],
    [editOf(mill, { id: "../elsewhere" }), { reason: "there is nothing in this change to apply" }],
    [
      editOf(mill, { summary: "Mine now.", object_uid: "other" }),
      { reason: expect.stringContaining("different entry identity") },
    ],
    [{ ...honest, proposed: null }, { reason: expect.stringContaining("deletes an entry") }],
  ] as const;
  // One set for each change, so that a refusal cannot come from a neighbour in the same set.
  const sets = held.map(([change]) => deliver([change]));

  // The honest set and the held ones, and nothing of the seven before. Both sides are sorted,
  // because the order of the inbox is not what is tested.
  expect((await load()).sets.map(({ changeset_uid }) => changeset_uid).sort()).toEqual(
    [shown, ...sets].sort(),
  );
  for (const [index, [change, refusal]] of held.entries()) {
    expect(await accept(sets[index]!, change)).toMatchObject({ ok: false, ...refusal });
  }
  // Checked before the honest change is accepted, so it shows that the refusals alone have left
  // the entries and the folder as they were.
  expect(await entry("mill")).toEqual(mill);
  expect(await readdir(join(owner.home.world, "places"))).toEqual(["ford.md", "mill.md", "pond.md"]);
  expect(await accept(shown, honest)).toMatchObject({ ok: true });
  expect(told(shown)).toHaveLength(1);

  // Without the record of earlier decisions nothing can be accepted, and the record is left for its owner to repair.
  await writeFile(join(records, "collab-dispositions.json"), "{");
  expect(await load()).toMatchObject({
    reconciliationBlocked: { status: "recovery-unknown" },
    dispositionError: { status: "malformed-file" },
  });
  expect(await accept(sets[0]!, held[0][0])).toMatchObject({
    reason: expect.stringContaining("not yet worked out"),
  });
  // Turning a change down is refused as well, because that decision would have to be written into
  // the record that cannot be read.
  expect(await owner.bridge.rejectReviewedObject(sets[0]!, held[0][0].objectUid)).toMatchObject({
    status: "malformed-file",
  });
  // The broken file is left just as it was. Starting a new one over it would lose the earlier
  // decisions.
  expect(await readFile(join(records, "collab-dispositions.json"), "utf8")).toBe("{");
});

test("without a service the inbox shows examples, which are never written and never owed to anybody", async () => {
  // `await using` disposes in reverse order, so the core stops before the folder that it works in
  // is removed. The extra entry has no `id` of its own, and the examples must still load with it
  // there.
  await using home = await worldOnDisk({
    ...FILES,
    "places/A blank.md": "---\nname: With a blank in its id\n---\n",
  });
  await using core = await startWindowlessCore({
    dataFolder: home.dataFolder,
    env: { HALVEK_VODEZIZ_EVIZ_URL: "" },
  });
  const { bridge } = core;
  await bridge.worldIdentityAdopt();
  const review = await bridge.loadChangeReview();
  // Four example sets: two with a single change, one with a conflict and one with three linked
  // entries.
  expect(review).toMatchObject({
    proposalSource: "local-demonstration",
    sets: [{ safeCount: 1 }, { safeCount: 1 }, { conflictCount: 1 }, { safeCount: 3 }],
  });

  // An example can be authorised like a real proposal, and it is the save that refuses it.
  const minted = await bridge.authorizeSingle("demo-summary-ford", "ford");
  expect(
    await bridge.saveCoupledEntries("Accept", minted.ok ? minted.authorization : "", undefined),
  ).toMatchObject({ status: "not-owner" });
  // Naming the ford turns down all three linked entries, and the answer lists them.
  expect(await bridge.rejectReviewedObject("demo-coupled-ford", "ford")).toMatchObject({
    members: ["ford", "mill", "pond"],
  });
  const [folder = ""] = await readdir(join(home.world, ".halvek"));
  // The rejection leaves only its own record. No further file appears that would hold a verdict to
  // be sent later.
  expect(await readdir(join(home.world, ".halvek", folder))).toEqual(["collab-dispositions.json"]);
  // The folder that decisions share with the history does not pass for one.
  expect(await turnHistoryOn(bridge)).toBe(folder);
});
