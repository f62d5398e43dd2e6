/** From proposing to the verdict, through the real channels of two cores and the stand-in of the service. */
import { randomUUID } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

import { expect, test } from "vitest";

import type { ProposalSubmissionRequest } from "../../../common/collab/submission.ts";
import { collaboratorAlone, type Computer, hostedWorld } from "../../../test/hosted-world.ts";
import { accountStandIn } from "../../../test/services/account.ts";
import type { StoredProposal } from "../../../test/services/collaboration-proposals.ts";
import { byteSha256Hex } from "../../formats/canonical-hash.ts";
import { readPendingVerdicts } from "../verdicts/pending-verdicts.ts";
import { outboxPathIn } from "./outbox-store.ts";
import { sentProposalsIn, sentProposalUids } from "./sent-proposals.ts";

/**
 * Milliseconds. A whole test may take four minutes, but a single poll that never matches fails
 * after one, and then shows the value it last saw.
 */
const SLOW = { timeout: 240_000 };
const PATIENTLY = { timeout: 60_000 };
/**
 * The whole world at the start: one character. Its summary and body differ from those of `anEdit`
 * below while id, name and birthday agree, so an edit proposes exactly two changes.
 */
const FILES = {
  "characters/mira.md": "---\nid: mira\nname: Mira\nsummary: A pilot\nborn: 2020-01-01\n---\nShe sails.\n",
};
const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==",
  "base64",
);
/**
 * Each is tested against the method, a space and the path. SUBMIT needs its closing `$`: the
 * verdict path begins with the same words and is also a POST, so a fault meant for a submission
 * would otherwise hit a verdict report.
 */
const SUBMIT = /^POST \/vodeziz-eviz\/proposals$/;
const UPLOAD = /^PUT \/vodeziz-eviz\/proposals\/binary/;
const VERDICT = /^POST \/vodeziz-eviz\/proposals\/verdict/;

/**
 * The intent doubles as the new summary, so edits made with different intents differ, and a test
 * can find the set again by its intent. There is no `create`: this is a change to an entry that
 * the owner has.
 */
function anEdit(intent: string): ProposalSubmissionRequest {
  const frontmatter = { id: "mira", name: "Mira", summary: intent, born: new Date("2020-01-01") };
  return { intent, entries: [{ entryType: "character", entryId: "mira", frontmatter, body: "She rows.\n" }] };
}

/**
 * The id serves as intent, entry id and name at once. The picture has to be chosen before staging,
 * because `stageProposalBinary` is given no path. The body then names the staged file by the
 * reference that staging returned.
 */
async function aNewEntryWithPicture(
  { core, bridge, home }: Computer,
  id: string,
): Promise<ProposalSubmissionRequest> {
  const picture = join(home.folder, "Old Keel é.png");
  await writeFile(picture, PNG);
  core.choose(picture);
  const staged = await bridge.stageProposalBinary("image");
  if (!staged.ok) throw new Error(staged.reason);
  const body = `![${staged.filename}](${staged.reference})\n`;
  return {
    intent: id,
    entries: [{ entryType: "character", entryId: id, frontmatter: { name: id }, body, create: true }],
  };
}

/**
 * Rows that never had to wait are left out, so an empty list means that nothing was held back, not
 * that nothing was sent. A failure comes back as a list with its detail, so a poll goes on and a
 * mismatch shows why.
 */
async function standingsOn({ bridge }: Computer): Promise<string[]> {
  const outbox = await bridge.listSubmissionOutbox();
  if (outbox.outcome !== "ok") return [outbox.detail];
  return outbox.items.filter(({ neverWaited }) => !neverWaited).map(({ standing }) => standing);
}

async function inboxOf({ bridge }: Computer) {
  const review = await bridge.loadChangeReview();
  if (!review.ok) throw new Error(review.error);
  return review.sets;
}

/**
 * Takes only the first object, which is enough since each request here has one entry. The save is
 * handed back unfinished, so a test can act while its report hangs. It sits inside an object
 * because an async function that returned the bare promise would make the caller wait for it.
 */
async function accept(owner: Computer, intent: string, fields?: string[]) {
  const set = (await inboxOf(owner)).find((one) => one.intent === intent)!;
  const allowed = await owner.bridge.authorizeSingle(set.changeset_uid, set.objects[0]!.objectUid, fields);
  if (!allowed.ok) throw new Error(allowed.reason);
  return {
    uid: set.changeset_uid,
    objectUid: set.objects[0]!.objectUid,
    saving: owner.bridge.saveCoupledEntries(intent, allowed.authorization, undefined),
  };
}

test(
  "an edit and a new entry with a picture reach the owner, offline too, and the verdicts come back",
  SLOW,
  async () => {
    const { standIns, service, delivered, owner, collaborator } = await hostedWorld(FILES);
    const before = await collaborator.home.read("characters/mira.md");
    // What a page says of world, role and uid must count for nothing: the proposal still arrives,
    // under a fresh uid instead of the chosen one.
    const claims = { worldUid: "another", role: "owner", changesetUid: "pv2-chosen" };
    expect(await collaborator.bridge.submitProposal({ ...anEdit("A captain"), ...claims })).toMatchObject({
      outcome: "delivered",
      changesetUid: expect.stringMatching(/^pv2-[0-9a-f-]{36}$/),
    });
    expect(await standingsOn(collaborator)).toEqual([]);

    // The network goes while the session stands, and is still away at the next start.
    const servers = [service.server, (await standIns.use(accountStandIn)).server];
    // The account service goes too, so that the sign-in cannot be confirmed either. Each function
    // kept here ends its own fault.
    const reconnections = servers.map((server) => server.fault({ kind: "drop" }));
    const offline = { outcome: "queued", reason: expect.stringContaining("Tavro is offline") };
    // Before the restart a session may still stand, and the send finds no token. After it,
    // activation fails and the receipt on disk vouches for world and account. Both must end in the
    // same offline answer.
    expect(await collaborator.bridge.submitProposal(anEdit("A ferrywoman"))).toMatchObject(offline);
    await collaborator.restart();
    const keel = await aNewEntryWithPicture(collaborator, "keel");
    expect(await collaborator.bridge.submitProposal(keel)).toMatchObject(offline);
    expect(await standingsOn(collaborator)).toEqual(["standing-unknown", "standing-unknown"]);
    // Without a network the answer has to be "unreachable". "undecided" would claim knowledge of
    // the owner that nobody here has.
    expect(await collaborator.bridge.readGranularVerdicts("pv2-any")).toMatchObject({
      outcome: "unreachable",
    });
    expect(await owner.bridge.loadChangeReview()).toMatchObject({ ok: false });
    await owner.restart();
    expect(await owner.bridge.loadChangeReview()).toMatchObject({ ok: false });
    // Two proposals wait, the ferrywoman and the keel, but only the keel carries a picture: count
    // 2, one staged file.
    expect(await collaborator.bridge.worldsDeletionPolicy(collaborator.home.world)).toMatchObject({
      acknowledgements: [{ kind: "discard-unsent-proposals", count: 2, stagedFiles: 1 }],
    });

    for (const reconnect of reconnections) reconnect();
    await collaborator.restart();
    await expect.poll(() => standingsOn(collaborator), PATIENTLY).toEqual(["delivered", "delivered"]);
    expect(delivered.files.map(({ bytes }) => Buffer.from(bytes))).toEqual([PNG]);
    // Place 0 is "A captain", sent while online. The ferrywoman was queued before the keel, so she
    // is at place 1, and the owner never decides on her in this test.
    const waiting = delivered.proposals[1]!.changeSet.changesetUid;
    expect(await collaborator.bridge.readGranularVerdicts(waiting)).toEqual({ outcome: "undecided" });

    service.server.fault({ kind: "drop", on: /^GET .*binary/, times: 1 });
    // It costs its own row, which a second look brings back.
    const isHeld = (await inboxOf(owner)).map(({ objects }) => [objects[0]!.label, objects[0]!.heldBecause]);
    // Keyed by label, so several edits of Mira fold into one key. Only the keel is held, as its
    // picture was the download that failed.
    expect(Object.fromEntries(isHeld)).toEqual({ Mira: undefined, keel: "files" });
    // Only the summary is taken. The body stays open, so the verdict lists no rejected field until
    // the owner turns down the rest further below.
    const edit = await accept(owner, "A captain", ["summary"]);
    expect(await edit.saving).toMatchObject({ ok: true });
    expect(await collaborator.bridge.readGranularVerdicts(edit.uid)).toMatchObject({
      verdicts: [{ objects: [{ acceptedFields: ["summary"], rejectedFields: [] }] }],
    });
    const created = await accept(owner, "keel");
    expect(await created.saving).toMatchObject({ ok: true });
    const told = await collaborator.bridge.readGranularVerdicts(created.uid);
    expect(told).toMatchObject({ verdicts: [{ objects: [{ acceptedCreate: { entryId: "keel" } }] }] });
    // The author learns what was decided, not the account that decided it.
    expect(JSON.stringify(told)).not.toContain(owner.account.id);
    expect(await collaborator.bridge.submitProposal(keel)).toMatchObject({ code: "create-already-accepted" });
    // A verdict reports on the proposal; it does not write into the author's own copy of the
    // entry.
    expect(await collaborator.home.read("characters/mira.md")).toBe(before);

    // The owner keeps their own version of the rest. Its author gets that back, and what was taken is let go.
    await inboxOf(owner);
    await owner.bridge.rejectReviewedObject(edit.uid, edit.objectUid);
    expect(await collaborator.bridge.readGranularVerdicts(edit.uid)).toMatchObject({
      notTaken: { intent: "A captain", entries: [{ entryId: "mira", fields: {}, body: "She rows.\n" }] },
    });
    // Texts are kept while something in them is not taken: the edit lost its body, and the
    // ferrywoman is undecided. The keel was taken whole, so its text is gone.
    const kept = await sentProposalUids(sentProposalsIn(collaborator.home.dataFolder));
    expect(kept.toSorted()).toEqual([edit.uid, waiting].toSorted());
  },
);

test(
  "what was made in a collaborator's copy is new to the owner, though its author does not say so",
  SLOW,
  async () => {
    const { owner, collaborator } = await hostedWorld(FILES, { history: true });
    const { bridge, home } = collaborator;
    const written = { id: "keel", name: "Old Keel" };
    // Leaves out `create` on purpose: that the entry is new has to be found out without the
    // author's word.
    const propose = (body: string) =>
      bridge.submitProposal({
        intent: body,
        entries: [{ entryType: "character", entryId: "keel", frontmatter: written, body }],
      });
    expect(await bridge.collaborationStatus()).toMatchObject({ role: "editor" });
    await bridge.saveEntry("character", "keel", written, "He mends boats.\n", "absent");
    expect(await propose("He mends boats.\n")).toMatchObject({ outcome: "delivered" });
    // The identity that the entry carries on the given computer. The two computers may hold
    // different ones for the same keel, which is why the last check maps one to the other.
    const uidOn = async (computer: Computer) =>
      String((await computer.bridge.loadEntry("characters/keel.md"))!.frontmatter["object_uid"]);
    const here = await uidOn(collaborator);
    expect(await bridge.earlierProposals([here])).toMatchObject({ waitingAsNew: [here] });
    const { uid, saving } = await accept(owner, "He mends boats.\n");
    expect(await saving).toMatchObject({ ok: true });
    const sent = await bridge.readSentText(uid);
    expect(sent?.objects[0]?.fields).toContainEqual(
      expect.objectContaining({ field: "body", proposed: "He mends boats.\n" }),
    );
    expect(await owner.home.read("characters/keel.md")).toContain("He mends boats.");

    // What the author writes next is about the owner's entry, which this computer does not have yet.
    expect(await bridge.readGranularVerdicts(uid)).toMatchObject({ outcome: "decided" });
    expect(await bridge.readSentText(uid)).toBeNull();
    expect(await home.read("characters/keel.md")).toContain("object_uid");
    expect(await propose("He sells them.\n")).toMatchObject({ code: "awaiting-canonical-content" });
    expect(await bridge.earlierProposals([here])).toEqual({
      edits: [],
      ownersUids: { [here]: [await uidOn(owner)] },
      waitingAsNew: [],
    });
  },
);

test("a dropped line or a kill at any step of a send loses no proposal and doubles none", SLOW, async () => {
  const { service, delivered, collaborator } = await collaboratorAlone(FILES);
  const { server } = service;
  const intents: string[] = [];
  const propose = async () => {
    // Noted before anything is staged or sent, so a proposal whose send is cut off still counts.
    // The names run from entry-0 to entry-7; beyond ten, "entry-10" would sort before "entry-2"
    // and the sorted comparison at the end would fail.
    intents.push(`entry-${intents.length}`);
    return collaborator.bridge.submitProposal(await aNewEntryWithPicture(collaborator, intents.at(-1)!));
  };
  for (const on of [UPLOAD, SUBMIT]) {
    for (const kind of ["drop", "lose-answer"] as const) {
      server.fault({ kind, on, times: 1 });
      expect(await propose()).toMatchObject({ outcome: "queued" });
    }
  }
  // Killed before the service has acted, and after it has.
  for (const on of [UPLOAD, SUBMIT]) {
    for (const mishap of [{ kind: "stall" }, { kind: "stall-after", bytes: 1 }] as const) {
      const arrivals = () =>
        server.received.filter(({ method, path }) => on.test(`${method} ${path}`)).length;
      const earlier = arrivals();
      server.fault({ ...mishap, on, times: 1 });
      // Not awaited, since the stalled send gives no answer. The poll after it makes sure that the
      // request has reached the service before the next mishap is set or the core is killed.
      void propose();
      await expect.poll(arrivals, PATIENTLY).toBe(earlier + 1);
    }
  }
  await collaborator.core.kill();

  // Half a minute later.
  const path = outboxPathIn(collaborator.home.dataFolder);
  // Done while the core is dead, so nothing else writes the file. With 0 as the next attempt,
  // every waiting row is due at the restart.
  await writeFile(
    path,
    (await readFile(path, "utf8")).replaceAll(/"nextAttemptAtMs": \d+/g, '"nextAttemptAtMs": 0'),
  );
  // The drain that follows is killed too, when the service has one proposal more and has not said so.
  const arrived = delivered.proposals.length;
  server.fault({ kind: "stall-after", bytes: 1, on: SUBMIT, times: 1 });
  await collaborator.restart();
  await expect.poll(() => delivered.proposals.length, PATIENTLY).toBe(arrived + 1);
  await collaborator.restart();

  await expect.poll(() => standingsOn(collaborator), PATIENTLY).toEqual(intents.map(() => "delivered"));
  // Compares the full list, so a lost proposal would make it shorter and a doubled one longer.
  expect(delivered.proposals.map(({ changeSet }) => changeSet.intent).toSorted()).toEqual(intents);
  expect(delivered.files).toHaveLength(intents.length);
});

test("a dropped line or a kill while a verdict is reported loses none and doubles none", SLOW, async () => {
  const { service, delivered, worldUid, owner, collaborator } = await hostedWorld(FILES);
  const reports = () =>
    service.server.received.filter(({ method, path }) => VERDICT.test(`${method} ${path}`)).length;
  const states = async () => {
    // Reads the owner's queue from disk. An unreadable one is returned as it is, so that the
    // failing poll shows its detail.
    const load = await readPendingVerdicts(owner.home.world, worldUid);
    return load.state === "unreadable" ? load : load.queue.entries.map(({ state }) => state);
  };
  const mishaps = [
    { kind: "drop" },
    { kind: "lose-answer" },
    { kind: "stall" },
    { kind: "stall-after", bytes: 1 },
  ] as const;
  const uids: string[] = [];
  for (const mishap of mishaps) {
    await collaborator.bridge.submitProposal(await aNewEntryWithPicture(collaborator, mishap.kind));
    const earlier = reports();
    service.server.fault({ ...mishap, on: VERDICT, times: 1 });
    const { uid, saving } = await accept(owner, mishap.kind);
    uids.push(uid);
    if (!mishap.kind.startsWith("stall")) {
      await saving;
      continue;
    }
    await expect.poll(reports, PATIENTLY).toBe(earlier + 1);
    await owner.restart();
    // Covers the verdicts of the earlier rounds as well, so those whose report was dropped or
    // whose answer was lost must be settled by now too.
    await expect.poll(states, PATIENTLY).toEqual(uids.map(() => "settled"));
  }
  expect(delivered.verdicts.map(({ changesetUid }) => changesetUid).toSorted()).toEqual(uids.toSorted());

  // The answer breaks off after five bytes. Half a verdict must not pass for a decision, and since
  // the fault strikes once, the loop below reads everything.
  service.server.fault({ kind: "drop-after", bytes: 5, on: /^GET .*verdict/, times: 1 });
  expect(await collaborator.bridge.readGranularVerdicts(uids[0]!)).toMatchObject({ outcome: "unreachable" });
  for (const uid of uids) {
    expect(await collaborator.bridge.readGranularVerdicts(uid)).toMatchObject({
      verdicts: [{ changesetUid: uid }],
    });
  }
});

test(
  "a viewer cannot propose, online or offline, and somebody who was removed is told so",
  SLOW,
  async () => {
    const { service, delivered, world, collaborator } = await collaboratorAlone(FILES, "viewer");
    const refused = { outcome: "refused", code: "role-may-not-propose" };
    expect(await collaborator.bridge.submitProposal(anEdit("Mine"))).toMatchObject(refused);
    expect(
      await collaborator.bridge.submitProposal(await aNewEntryWithPicture(collaborator, "keel")),
    ).toMatchObject(refused);

    const reconnect = service.server.fault({ kind: "drop" });
    await collaborator.restart();
    // Another code than online: this refusal comes from the role noted on disk while the service
    // could still be asked.
    expect(await collaborator.bridge.submitProposal(anEdit("Mine"))).toMatchObject({
      code: "role-cannot-propose",
    });
    reconnect();
    world.members.delete(collaborator.account.id);
    // The first try may share a question that was asked before the network came back.
    await expect
      .poll(() => collaborator.bridge.submitProposal(anEdit("Mine")), PATIENTLY)
      .toMatchObject({ code: "not-a-member" });
    // The poll may have submitted several times. No try may leave a file, a proposal or a waiting
    // row behind.
    expect([delivered.proposals, delivered.files, await standingsOn(collaborator)]).toEqual([[], [], []]);
  },
);

test("each hostile proposal is refused by name, and the honest ones still show", SLOW, async () => {
  const { delivered, owner, collaborator } = await hostedWorld(FILES);
  await collaborator.bridge.submitProposal(anEdit("Honest"));
  await collaborator.bridge.submitProposal(await aNewEntryWithPicture(collaborator, "keel"));
  const [edit, withFile] = delivered.proposals as [StoredProposal, StoredProposal];
  const nested = (depth: number): unknown => JSON.parse("[".repeat(depth) + "]".repeat(depth));
  const notPng = Buffer.from("<script>alert(1)</script>");

  // Each part is laid over another layer of an honest proposal: the change set, its object, the
  // frontmatter, the stored row or the declared file. `bytes` also selects the proposal with the
  // picture as the base.
  type Hostile = {
    set?: object;
    object?: object;
    fields?: object;
    row?: object;
    bytes?: Buffer;
    declared?: object;
  };
  // Each row should fail for its own reason alone. The viewer row changes the delivered role as
  // well, or it would fail as a false claim. The script states its true size and hash, so only its
  // content is wrong. `JSON.parse` makes `__proto__` an ordinary key, where a literal would set
  // the prototype.
  const table: [reason: string, hostile: Hostile][] = [
    ["looks like a path", { bytes: PNG, declared: { filename: "../../.git/hooks/x.png" } }],
    ["no usable identifier", { bytes: PNG, declared: { binaryId: "../../../settings" } }],
    ["an identifier in this change is a path", { set: { changesetUid: "pv2-/../../../escape" }, bytes: PNG }],
    ["an identifier in this change is a path", { object: { objectUid: "../../.git/config" } }],
    ["holds a space", { object: { objectUid: "Lord Harrow" } }],
    ["may not state its own permissions", { set: { role: "owner" } }],
    ["claims a role", { set: { authorRole: "owner" } }],
    ["a viewer may not propose", { set: { authorRole: "viewer" }, row: { authorRoleAtDelivery: "viewer" } }],
    ["claims a different author", { set: { author: owner.account.id } }],
    ["addressed to a different world", { set: { worldUid: randomUUID() } }],
    ["unreadable proposed state", { fields: JSON.parse('{"__proto__": {"polluted": true}}') }],
    ["nested too deeply", { fields: { summary: nested(1500) } }],
    ["nested too deeply", { fields: { updated: nested(1500) } }],
    ["does not match the original it carries", { object: { baseFingerprint: "0".repeat(64) } }],
    ["not the one it declared", { bytes: Buffer.from(PNG).fill(0, 20) }],
    [
      "not the one it declared",
      { bytes: notPng, declared: { byteSize: notPng.length, sha256: byteSha256Hex(notPng) } },
    ],
  ];
  for (const [place, [, { set, object, fields, row, bytes, declared }]] of table.entries()) {
    const honest = bytes ? withFile : edit;
    const first = honest.changeSet.objects[0]!;
    const proposed = {
      body: first.proposed!.body,
      frontmatter: { ...first.proposed!.frontmatter, ...fields },
    };
    // The order of the spreads matters: `set` comes last so that a row can replace even the
    // numbered uid, as the one with a path in it does.
    const changeSet = {
      ...honest.changeSet,
      changesetUid: `pv2-hostile-${place}`,
      objects: [{ ...first, proposed, ...object }],
      ...(bytes && { binaries: [{ ...withFile.changeSet.binaries![0]!, ...declared }] }),
      ...set,
    };
    // Put in before the last, so the honest keel stays behind all the hostile ones and shows that
    // a refusal does not stop the reading. The hostile ones keep the order of the table, which the
    // log is compared with.
    delivered.proposals.splice(-1, 0, { ...honest, changeSet, ...row });
    if (bytes) delivered.files.push({ ...delivered.files[0]!, changesetUid: changeSet.changesetUid, bytes });
  }

  // The hostile ones copied their intent from the honest, so any that slipped through would show
  // as a second "Honest" or "keel".
  expect((await inboxOf(owner)).map(({ intent }) => intent).toSorted()).toEqual(["Honest", "keel"]);
  await expect
    .poll(() => owner.core.output().match(/hosted proposal refused.*/g))
    .toEqual(table.map(([reason]) => expect.stringContaining(reason)));
});
