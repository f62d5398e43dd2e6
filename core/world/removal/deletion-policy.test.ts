/*
 * Puts the deletion decision, and the tidying up after it, to the test on real files in a
 * temporary folder. Small writers lay down the YAML and JSON records, `evaluate` reads them back
 * as a policy with its facts, and those facts are then what the cleanup takes in. The folder, the
 * account and the list of known worlds are shared variables that are set anew before each test.
 * The functions in `env` look at them only when called, so a test can still sign somebody in or
 * list another copy after the setup.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { acknowledgementSentence } from "../../../common/world-removal.ts";
import { localRecordsIn } from "../../collab/outbox/local-records.ts";
import { decisionKey } from "../../collab/verdicts/pending-verdicts.ts";
import { provideCollaborationRecords } from "./collaboration-records.ts";
import {
  cleanUpDeletedWorldLocalState,
  evaluateWorldDeletionPolicy,
  type WorldDeletionEnv,
} from "./deletion-policy.ts";

/**
 * The two ids differ in their last four digits only, so records matched by the start of an id
 * would be mixed up.
 */
const uid = "0b7e2a3c-1111-4222-8333-444455556666";
const otherUid = "0b7e2a3c-1111-4222-8333-444455557777";
const staged = "aaaaaaaa-bbbb-4ccc-8ddd-eeeeeeeeeeee";

let folder: string;
let world: string;
let account: string | null;
let listed: string[];
let env: WorldDeletionEnv;

beforeEach(async () => {
  // The policy gets at its records through `collaborationRecordsIn`; this supplies the reader of
  // the JSON files that the helpers write.
  provideCollaborationRecords(localRecordsIn);
  folder = await mkdtemp(join(tmpdir(), "policy-"));
  world = join(folder, "world");
  account = null;
  // The world's own folder is on the list too: it must not count as another copy, or unsent
  // changes would never be warned about.
  listed = [world];
  env = {
    userDataDir: join(folder, "data"),
    localAccountId: async () => account,
    knownWorldRoots: async () => listed,
  };
  // A valid identity is the starting point. Tests that overwrite it with "{" take the branch where
  // the world's id is null.
  await write("world/_world/world.yaml", `world_uid: ${uid}\nmanifest_version: 1\n`);
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * Strings are written as they stand, which lets a test store YAML or JSON that breaks off; other
 * values become JSON. Paths start at the temporary folder.
 */
async function write(path: string, content: unknown): Promise<void> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), typeof content === "string" ? content : JSON.stringify(content));
}

/**
 * The policy looks only at receipts whose `worldRoot` is the folder in question. Any role but
 * "owner" counts as a collaborator's, so "editor" does.
 */
const receipt = (role: string, worldUid = uid, accountId = "ann") => ({
  worldUid,
  accountId,
  role,
  worldRoot: world,
  verifiedAtMs: 1,
});
const receipts = (...rows: unknown[]) =>
  write("data/halvek-collab-scope-receipts.json", { formatVersion: 1, receipts: rows });
/**
 * Each call replaces the whole list. Items are `unknown` so that a malformed one can be stored as
 * well.
 */
const outbox = (...items: unknown[]) =>
  write("data/halvek-collab-submission-outbox.json", { formatVersion: 1, items });
/**
 * Only the state "pending" makes an item a loss; one that was delivered still counts as a trace of
 * work with others.
 */
const item = (changesetUid: string, state = "pending", worldUid = uid) => ({
  changesetUid,
  worldUid,
  accountId: "ann",
  queuedAtMs: 1,
  changeSet: { changesetUid, intent: "Mend", timestamp: "2026-01-01", objects: [{}] },
  state,
  attempts: 3,
  nextAttemptAtMs: 1,
});
/**
 * `changesets` ties the file to proposals: it is counted as lost only if one of them is still
 * unsent.
 */
const stagedFile = (...changesets: string[]) =>
  write(`data/halvek-collab-proposal-blobs/${staged}.json`, {
    binaryId: staged,
    kind: "attachment",
    filename: "notes.txt",
    byteSize: 5,
    sha256: "0".repeat(64),
    worldUid: uid,
    accountId: "ann",
    stagedAtMs: 1,
    changesets,
  });
const hosted = () =>
  write("world/_world/hosting.yaml", `hosting_version: 1\nworld_uid: ${uid}\nhosted_at: '2026-01-01'\n`);
/**
 * Owed decisions lie inside the world folder, not in the user's data, so they go to the trash with
 * it.
 */
const verdicts = (entries: unknown, worldUid = uid) =>
  write(`world/.halvek/${uid}/collab-pending-verdicts.json`, { formatVersion: 1, worldUid, entries });
/**
 * The key is derived from the report as the queue does it. Losses are counted by distinct key, so
 * two changesets make two.
 */
const verdict = (changesetUid: string, state: string) => {
  const objects = [{ objectUid: "mira", acceptedFields: [], rejectedFields: [], wholeRejected: true }];
  const report = { changesetUid, proposalAttestation: "seen", decidedAt: "2026-01-01", objects };
  return { key: decisionKey(uid, report), report, state, attempts: 0 };
};

const evaluate = () => evaluateWorldDeletionPolicy(world, env);
const decide = async () => (await evaluate()).policy;

test("a world that nobody else works on may go without a question", async () => {
  expect(await decide()).toMatchObject({
    status: "allowed",
    role: "local",
    vodezizEviz: false,
    acknowledgements: [],
    token: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
});

// `toMatchObject` compares only the fields a row names, so each row states just what its case
// decides.
test.each<{ name: string; prepare: () => Promise<unknown>; policy: object }>([
  { name: "hosted here, with no record of a role", prepare: hosted, policy: { reason: "shared-owner" } },
  {
    name: "hosted here by its owner",
    prepare: async () => [await hosted(), await receipts(receipt("owner"))],
    policy: { reason: "shared-owner" },
  },
  {
    name: "a collaborator's copy that brought the owner's sharing record along",
    // The collaborator's receipt outweighs the hosting record, which would otherwise refuse the
    // deletion as "shared-owner".
    prepare: async () => [await hosted(), await receipts(receipt("editor"))],
    policy: { role: "collaborator", vodezizEviz: true },
  },
  {
    name: "shared once, and every decision was delivered",
    // A settled report is no loss but still a trace, which makes the role "owner-not-shared" and
    // not "local".
    prepare: () => verdicts([verdict("k", "settled")]),
    policy: { role: "owner-not-shared", acknowledgements: [] },
  },
  {
    name: "decisions that collaborators were never told",
    // Whatever is not "settled" counts as undelivered, given up or still waiting: 1 + 1 = 2.
    prepare: () => verdicts([verdict("a", "abandoned"), verdict("b", "pending")]),
    policy: { acknowledgements: [{ kind: "discard-undelivered-reports", count: 2 }] },
  },
  {
    name: "accounts that disagree, with nobody signed in",
    prepare: () => receipts(receipt("owner"), receipt("editor", uid, "bob")),
    policy: { reason: "collaboration-state-ambiguous", message: expect.stringContaining("disagree") },
  },
  {
    name: "accounts that disagree, with one of them signed in",
    // The account is set as the array is built, before the policy asks for it. Ann's receipt then
    // drops out and one role is left.
    prepare: async () => [await receipts(receipt("owner"), receipt("editor", uid, "bob")), (account = "bob")],
    policy: { role: "collaborator" },
  },
  {
    name: "another world was shared from this folder",
    prepare: () => receipts(receipt("editor", otherUid)),
    policy: { message: expect.stringContaining("a different world in this folder") },
  },
  {
    name: "a sharing record that cannot be understood",
    prepare: () => write("world/_world/hosting.yaml", "hosting_version: 1\n"),
    policy: { message: expect.stringContaining("(its sharing record is invalid)") },
  },
  {
    name: "a damaged queue of owed decisions",
    prepare: () => verdicts([verdict("a", "from the future")]),
    policy: { reason: "collaboration-state-ambiguous" },
  },
  {
    name: "a damaged outbox where a collaborator worked",
    // The item lacks most of its fields, which makes the outbox damaged. The receipt is the trace
    // that turns this into a refusal; the next row has none and is allowed.
    prepare: async () => [await receipts(receipt("editor")), await outbox({ worldUid: uid })],
    policy: { message: expect.stringContaining("waiting to be sent cannot be read") },
  },
  {
    name: "a damaged outbox where nobody did",
    prepare: () => outbox({ worldUid: uid }),
    policy: { role: "local" },
  },
  {
    name: "no readable identity",
    prepare: () => write("world/_world/world.yaml", "{"),
    policy: { role: "local" },
  },
  {
    name: "no readable identity, but a sharing record",
    // That the sharing record exists is enough here, as without an id it is not even read.
    prepare: async () => [await hosted(), await write("world/_world/world.yaml", "{")],
    policy: { message: expect.stringContaining("its identity file cannot be read") },
  },
])("$name", async ({ prepare, policy }) => {
  await prepare();
  expect(await decide()).toMatchObject(policy);
});

test("what was never sent is named with its files, and belongs to another copy where there is one", async () => {
  // Of four items, p3 is delivered and p4 belongs to another world, which leaves 2 unsent; p2 has
  // the 1 file.
  await outbox(item("p1"), item("p2"), item("p3", "delivered"), item("p4", "pending", otherUid));
  await stagedFile("p2");
  const { policy } = await evaluate();
  const [loss] = policy.status === "allowed" ? policy.acknowledgements : [];
  expect(loss && acknowledgementSentence(loss)).toBe(
    "This copy has 2 changes that have not been sent to the world owner (with 1 attached file). Deleting it will permanently discard them.",
  );

  await write("copy/_world/world.yaml", `world_uid: ${uid}\nmanifest_version: 1\n`);
  // `env` hands out this same array, so the next evaluation sees the copy. The items stay as
  // traces, hence `vodezizEviz` is still true though nothing is lost.
  listed.push(join(folder, "copy"));
  expect(await decide()).toMatchObject({ vodezizEviz: true, acknowledgements: [] });
});

test("the token holds until anything changes that the person was shown", async () => {
  // A refusal yields its reason instead, which could not be mistaken for a token of 64 hex digits.
  const tokenNow = async () => {
    const policy = await decide();
    return policy.status === "allowed" ? policy.token : policy.reason;
  };
  await outbox(item("p1"));
  const reviewed = await tokenNow();
  expect(await tokenNow()).toBe(reviewed);
  await outbox(item("p1"), item("p2"));
  expect(await tokenNow()).not.toBe(reviewed);
});

test("tidying up takes this world's records and leaves every other one as it was", async () => {
  // The other world's receipt needs another root: under this one the evaluation would refuse and
  // give no facts.
  await receipts(receipt("editor"), { ...receipt("editor", otherUid), worldRoot: "/elsewhere" });
  // p2 goes as well although it was delivered: the cleanup drops this world's items in either
  // state.
  await outbox(item("p1"), item("p2", "delivered"), item("p4", "pending", otherUid));
  await stagedFile("p1");
  await write(`data/halvek-collab-proposal-blobs/${staged}.bin`, "bytes");
  // Both worlds have a changeset p1, so the folder of the world's id alone tells their review
  // copies apart.
  await write(`data/halvek-collab-review-blobs/${uid}/p1/x.bin`, "bytes");
  await write(`data/halvek-collab-review-blobs/${otherUid}/p1/x.bin`, "bytes");

  const { facts } = await evaluate();
  expect(await cleanUpDeletedWorldLocalState(facts!, env)).toEqual({ complete: true, problems: [] });

  const stored = async (name: string) => JSON.parse(await readFile(join(env.userDataDir, name), "utf8"));
  expect((await stored("halvek-collab-scope-receipts.json")).receipts).toEqual([
    { ...receipt("editor", otherUid), worldRoot: "/elsewhere" },
  ]);
  expect((await stored("halvek-collab-submission-outbox.json")).items).toEqual([
    item("p4", "pending", otherUid),
  ]);
  expect(await readdir(join(env.userDataDir, "halvek-collab-proposal-blobs"))).toEqual([]);
  expect(await readdir(join(env.userDataDir, "halvek-collab-review-blobs"))).toEqual([otherUid]);
});

test("a list that cannot be read is left as it is, and said to be", async () => {
  await outbox("not an item");
  await write("data/halvek-collab-create-bindings.json", "{ cut off");
  // Neither broken list is a trace of sharing, so the evaluation still gives facts for the cleanup
  // to work with.
  const { facts } = await evaluate();
  expect(await cleanUpDeletedWorldLocalState(facts!, env)).toEqual({
    complete: false,
    problems: [expect.stringContaining("created entries: ")],
  });
  // Compared as raw text: rewriting the list, even as an empty one, would destroy entries that
  // might still be recovered.
  expect(await readFile(join(env.userDataDir, "halvek-collab-create-bindings.json"), "utf8")).toBe(
    "{ cut off",
  );
});
