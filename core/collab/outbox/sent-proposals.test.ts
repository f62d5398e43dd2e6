import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import type { ObjectVerdict } from "../../../common/collab/verdict-report.ts";
import { type StandInServer, startServer } from "../../../test/services/frame/server.ts";
import { type WorldOnDisk, worldOnDisk } from "../../../test/world-on-disk.ts";
import { setActiveWorld } from "../../world/world-lease.ts";
import { recordAcceptance } from "../review/disposition-store.ts";
import type { EnsuredActivation } from "../session/session-authority.ts";
import { readGranularVerdictsForCurrentWorld } from "../verdicts/verdict-lookup.ts";
import { readEarlierProposals } from "./earlier-proposals.ts";
import { localRecordsIn } from "./local-records.ts";
import type { OutboxSources } from "./outbox-sources.ts";
import { type OutboxItem, outboxPathIn, putOutboxItem } from "./outbox-store.ts";
import { letGoOfSentProposals } from "./sent-proposal-rulings.ts";
import { keepSentProposal, sentProposalsIn, sentProposalUids } from "./sent-proposals.ts";

const BRAM = { worldUid: "0b7e2a3c-1111-4222-8333-444455556666", accountId: "bram" };
const MEMBER: EnsuredActivation = {
  outcome: "active",
  activation: { ...BRAM, role: "editor", generation: 1 },
};
/**
 * Names both fields that `changeSetOf` alters, so this verdict leaves nothing of such a proposal
 * open.
 */
const ALL_TAKEN = { acceptedFields: ["summary", "body"], rejectedFields: [], wholeRejected: false };

let folder: string;
let home: WorldOnDisk;
let server: StandInServer;
let session: EnsuredActivation;
/** Of every proposal's one entry. */
let verdicts: Omit<ObjectVerdict, "objectUid">[];
/**
 * The members are closures over the variables above and not copies of their values. A test can
 * therefore assign `session` and have the next call see it.
 */
const sources: OutboxSources = {
  dataFolder: () => folder,
  nowMs: () => 0,
  endpoint: () => ({ ok: true, url: server.url }),
  ensure: async () => session,
  authActivation: async () => ({ accountId: "bram", accessToken: "token" }),
  localAccountId: async () => "bram",
};

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "sent-"));
  home = await worldOnDisk({ "_world/world.yaml": `world_uid: ${BRAM.worldUid}\nmanifest_version: 1\n` });
  setActiveWorld(home.world);
  session = MEMBER;
  verdicts = [];
  server = await startServer();
  // The handler echoes whichever changeset was asked for, so every proposal gets the same
  // verdicts. The place in the list serves as key and time: the second verdict is reported as
  // decided at "1", after the first at "0".
  server.route("GET /vodeziz-eviz/proposals/verdict/granular", ({ query }) => ({
    json: {
      verdicts: verdicts.map((verdict, at) => ({
        worldUid: BRAM.worldUid,
        changesetUid: query.get("changeset"),
        proposalAttestation: "seen",
        reportKey: `${at}`,
        decidedAt: `${at}`,
        recordedAt: `${at}`,
        objects: [{ objectUid: "m", ...verdict }],
      })),
    },
  }));
});
afterEach(async () => {
  setActiveWorld(null);
  await Promise.all([server.close(), rm(folder, { recursive: true }), home[Symbol.asyncDispose]()]);
});

/**
 * Every set made here changes the summary and the body of the same entry "m". Two sets with
 * different uids thus compete for one entry, which the tests on waiting changes need.
 */
const changeSetOf = (changesetUid: string) => ({
  changesetUid,
  intent: "Mend",
  timestamp: "2026-01-01",
  objects: [
    {
      objectUid: "m",
      entryType: "character",
      entryId: "mira",
      base: { frontmatter: { object_uid: "m", summary: "A pilot" }, body: "She sails." },
      proposed: { frontmatter: { object_uid: "m", summary: "A captain" }, body: "She rows." },
    },
  ],
});
const look = () => readGranularVerdictsForCurrentWorld("set", sources);

/**
 * Applied and offered fields are the same list, so this records a copy that has the whole proposal
 * and not a part of it.
 */
async function bringInFreshCopy(changesetUid: string): Promise<void> {
  const fields = ALL_TAKEN.acceptedFields;
  await recordAcceptance({
    worldRoot: home.world,
    worldUid: BRAM.worldUid,
    changesetUid,
    provenance: { author: "bram", intent: "Mend", proposedAt: "2026-01-01" },
    members: [{ objectUid: "m", appliedFields: fields, originalOffer: fields }],
  });
}

test("what the owner declined stays with its author, and what may still be taken is not written twice", async () => {
  const item = { ...BRAM, changesetUid: "set", changeSet: changeSetOf("set"), state: "delivered" } as const;
  const delivered: OutboxItem = { ...item, queuedAtMs: 0, attempts: 1, nextAttemptAtMs: 0 };
  await putOutboxItem(outboxPathIn(folder), delivered, 0);
  // Once delivered, the outbox file no longer holds the proposed text; the looks below find it in
  // the folder of sent proposals.
  expect(await readFile(outboxPathIn(folder), "utf8")).not.toContain("She rows.");
  expect(await look()).toEqual({ outcome: "undecided" });

  const summary = { entries: [{ fields: { summary: "A captain" }, attachments: [] }] };
  const text = { entries: [{ fields: {}, body: "She rows.", bodyBefore: "She sails." }] };
  // The summary is declined and the body is not yet ruled on, so only the summary counts as not
  // taken. The body may still be accepted, and offering it again would have it written twice.
  verdicts = [{ acceptedFields: [], rejectedFields: ["summary"], wholeRejected: false }];
  const { notTaken } = await look();
  expect(notTaken).toMatchObject(summary);
  expect(notTaken?.entries[0]).not.toHaveProperty("body");
  // Without a connection the answer has to come from the rulings that the look before this one
  // stored.
  session = { outcome: "inactive", because: "unreachable" };
  expect(await look()).toMatchObject({ outcome: "unreachable", notTaken: summary });
  // Someone who is no longer a member can't have the open body accepted either, so it now comes
  // back beside the declined summary.
  session = { outcome: "inactive", because: "not-a-member" };
  expect(await look()).toMatchObject({
    notTaken: { entries: [{ ...summary.entries[0], body: "She rows." }] },
  });

  session = MEMBER;
  // The later verdict wins field by field: the summary declined at "0" is accepted at "1", and the
  // body is now the only thing declined.
  verdicts.push({ acceptedFields: ["summary"], rejectedFields: ["body"], wholeRejected: false });
  expect(await look()).toMatchObject({ notTaken: text });
  verdicts.push(ALL_TAKEN);
  expect(await look()).not.toHaveProperty("notTaken");
  // The next proposal goes on from it, until a copy comes that the owner has made since.
  expect(await sentProposalUids(sentProposalsIn(folder))).toEqual(["set"]);
  // Acceptance alone did not remove the text. It goes on the look that follows the record of a
  // copy containing it.
  await bringInFreshCopy("set");
  await look();
  expect(await sentProposalUids(sentProposalsIn(folder))).toEqual([]);
});

test("what a fresh copy brings is still known while another change to the same entry waits", async () => {
  const keep = (uid: string) =>
    keepSentProposal(sentProposalsIn(folder), { ...BRAM, changeSet: changeSetOf(uid), rulings: [] });
  await keep("a");
  await keep("set");
  await bringInFreshCopy("set");
  verdicts = [ALL_TAKEN];
  await look();
  // Had the server been reached, it would have called "a" accepted as well, since it gives one
  // answer for all. Offline, "a" has no stored ruling and stays open, while "set" keeps the ruling
  // from the look above.
  session = { outcome: "inactive", because: "unreachable" };
  const { edits } = await readEarlierProposals(["m"], sources);
  const text = { field: "body", before: "She sails.", after: "She rows." };
  expect(edits.filter(({ field }) => field === "body")).toEqual([
    { objectUid: "m", ...text, isTaken: false },
    { objectUid: "m", ...text, isTaken: true, isInCopy: true },
  ]);
  session = MEMBER;
  await bringInFreshCopy("a");
  await look();
  // `look` asks about "set" alone. That one can go now that the copy has both changes; "a" stays,
  // as nobody has looked at it.
  expect(await sentProposalUids(sentProposalsIn(folder))).toEqual(["a"]);
});

test("an entry that was sent without a change and declined all the same comes back whole", async () => {
  const changeSet = changeSetOf("set");
  const [mira] = changeSet.objects;
  // Base and proposed state are equal, so comparing them yields no changed field. Only
  // `wholeRejected` tells that something was declined, and the entry's full content must be given
  // back.
  const asOnDisk = { ...changeSet, objects: [{ ...mira!, proposed: mira!.base }] };
  await keepSentProposal(sentProposalsIn(folder), { ...BRAM, changeSet: asOnDisk, rulings: [] });
  verdicts = [{ acceptedFields: [], rejectedFields: [], wholeRejected: true }];
  const { notTaken } = await look();
  expect(notTaken?.entries).toMatchObject([
    { create: false, objectUid: "m", fields: { summary: "A pilot" }, body: "She sails." },
  ]);
});

test("too many kept texts are let go, but none that is undecided, or declined and not seen, unless its world is deleted", async () => {
  const keep = (uid: string, more: object = {}) =>
    keepSentProposal(sentProposalsIn(folder), { ...BRAM, changeSet: changeSetOf(uid), rulings: [], ...more });
  const count = async () => {
    // The limit is 1, so whatever count remains above that is made up of texts that may not be let
    // go.
    await letGoOfSentProposals(sources, 1);
    return (await sentProposalUids(sentProposalsIn(folder))).length;
  };
  for (const uid of ["a", "b", "c", "d"]) await keep(uid);
  expect(await count()).toBe(4);
  // Declined everywhere, but no author has been shown it, so all four still stay.
  verdicts = [{ acceptedFields: [], rejectedFields: [], wholeRejected: true }];
  expect(await count()).toBe(4);
  // The file is named by its uid, so this overwrites the earlier "c" and adds no fifth. Being
  // settled, it is the only one that may go: 4 becomes 3.
  await keep("c", { isSettled: true });
  expect(await count()).toBe(3);
  verdicts = [ALL_TAKEN];
  expect(await count()).toBe(1);
  // The limit would let the last one stay for good; discarding the records of its world removes it
  // too.
  await localRecordsIn(folder).discardOutboxItems(BRAM.worldUid, null);
  expect(await count()).toBe(0);
});
