import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { OneFileIntentRequest } from "../../common/one-file.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import {
  dispatchBuiltCrossFamilyIntent,
  dispatchEntryIntent,
  dispatchOneFileIntent,
  dispatchSingletonIntent,
  readCommittedWorldHistory,
  recoverTrackedWorldForLoad,
} from "./persistence-dispatcher.ts";
import type { EntryMutationPlan } from "../disk/persistence-types.ts";
import { provideTrackedPersistence } from "./tracked-persistence.ts";
import type { TrackedPersistence } from "./tracked-persistence.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";

let world: string;
let seen: unknown[];
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "dispatch-"));
  seen = [];
});
afterEach(async () => {
  provideTrackedPersistence(null);
  await rm(world, { recursive: true, force: true });
});

async function turnHistoryOn(minimumReader = 2): Promise<void> {
  await mkdir(path.join(world, ".halvek/uid"), { recursive: true });
  const record = JSON.stringify({ state: "activated", minimum_reader: minimumReader });
  await writeFile(path.join(world, ".halvek/uid/lineage-activation.json"), record);
}

/** Records what it is asked to do, and answers as told. */
function provideEngine(answers: Partial<TrackedPersistence> = {}): void {
  provideTrackedPersistence({
    attestIdentityMigrationLocked: async (_root, claims) => {
      seen.push(claims);
      return { status: "attested", worldUid: "uid", typeToFolder: {}, folderToType: {} };
    },
    persistCrossFamilyLocked: async (_root, intent) => {
      seen.push(intent.members);
      return {
        status: "saved",
        results: intent.members.map(({ family }, index) => ({
          family,
          relativePath: `file ${index}`,
          token: "new",
          created: false,
        })),
      };
    },
    readSingletonBase: async () => ({ ok: true, base: { byteHash: "base", entityRevision: 1 } }),
    persistSingletonLocked: async () => ({ status: "saved", byteHash: "new" }),
    recoverInterrupted: async () => ({ status: "committed" }),
    settleByHandLocked: async () => ({ ok: true, keptFiles: [] }),
    readCommittedChangeSets: async (_root, historyUid) => [historyUid],
    ...answers,
  });
}

const plan: EntryMutationPlan = {
  intent: "Save",
  subsystem: "test",
  mutations: ["a", "b"].map((id) => ({
    type: "place",
    id,
    frontmatter: {},
    body: "",
    expectedByteHash: `hash of ${id}`,
    relativePath: `places/${id}.md`,
    derivation: "authored" as const,
  })),
};
const saveEntries = () =>
  dispatchEntryIntent(
    world,
    { intent: "Save", subsystem: "test", members: [] },
    { place: "places" },
    {
      planLocked: async () => plan,
      ordinaryLocked: async () => ({ status: "saved", touchedPaths: ["ordinary"], results: [] }),
    },
  );

const oneFile = (...expected: (string | undefined)[]): OneFileIntentRequest => ({
  intent: "Save",
  subsystem: "test",
  members: expected.map((token, index) => ({
    writer: "enum_list",
    address: { kind: "enum_list", id: `list-${index}` },
    data: {},
    ...(token !== undefined && { expected: token }),
    derivation: "authored",
  })),
});
const saveOneFiles = (request: OneFileIntentRequest) =>
  dispatchOneFileIntent(world, request, async () => ({
    plan: null,
    outcome: { ok: true, status: "saved", results: [] },
  }));

const saveSingletonFile = (more: { expected?: string; origin?: { kind: "system"; writer: string } } = {}) =>
  dispatchSingletonIntent(
    world,
    {
      family: "variables",
      intent: "Save",
      subsystem: "test",
      derivation: "authored",
      prepare: () => "x",
      ...more,
    },
    async () => ({ ok: true, status: "saved", token: "ordinary" }),
  );

test("a world without history takes the ordinary road, and never asks for a proof of identities", async () => {
  provideEngine();
  expect((await saveEntries()).outcome).toMatchObject({ touchedPaths: ["ordinary"] });
  expect((await saveOneFiles(oneFile(undefined))).outcome).toMatchObject({ ok: true });
  expect(await saveSingletonFile()).toMatchObject({ token: "ordinary" });
  expect(await recoverTrackedWorldForLoad(world)).toEqual({ kind: "not-tracked" });
  expect(await readCommittedWorldHistory(world)).toEqual({ kind: "ordinary" });
  expect(seen).toEqual([]);
});

test.each([
  ["kept by a build that this one cannot extend", 1, "did not start"],
  ["while this build has no way to record", 2, "cannot record into it"],
])("a history %s refuses every save", async (_, minimumReader, sentence) => {
  await turnHistoryOn(minimumReader);
  const fenced = { status: "lineage-active-fenced" };
  expect((await saveEntries()).outcome).toEqual({ ...fenced, detail: expect.stringContaining(sentence) });
  const refusal = { ok: false, ...fenced, error: expect.stringContaining(sentence) };
  expect((await saveOneFiles(oneFile(undefined))).outcome).toEqual(refusal);
  expect(await saveSingletonFile()).toEqual(refusal);
  const neverRun = () => Promise.reject(new Error("must not run"));
  expect(await dispatchBuiltCrossFamilyIntent(world, neverRun, {}, neverRun)).toEqual(refusal);
  expect(await readCommittedWorldHistory(world)).toMatchObject({ kind: "refused" });
});

test("a recorded save hands over every member and answers in its caller's words", async () => {
  await turnHistoryOn();
  provideEngine();
  expect((await saveEntries()).outcome).toEqual({
    status: "saved",
    touchedPaths: ["file 0", "file 1"],
    results: ["a", "b"].map((id, index) => ({
      type: "place",
      id,
      relativePath: `file ${index}`,
      byteHash: "new",
      identity: { state: "absent" },
      created: false,
    })),
  });
  expect(seen).toEqual([
    { typeToFolder: { place: "places" } },
    [
      expect.objectContaining({ family: "entry", id: "a", expected: "hash of a" }),
      expect.objectContaining({ family: "entry", id: "b", expected: "hash of b" }),
    ],
  ]);

  await mkdir(path.join(world, "_enums"));
  await writeFile(path.join(world, "_enums/list-0.yaml"), "old");
  seen = [];
  expect((await saveOneFiles(oneFile(undefined))).outcome).toEqual({
    ok: true,
    status: "saved",
    results: [{ kind: "enum_list", id: "list-0", relativePath: "file 0", token: "new", created: false }],
  });
  // A lone member without a token stands on what the file holds now; several may not.
  expect(seen[1]).toEqual([expect.objectContaining({ expected: entryByteHash("old") })]);
  expect((await saveOneFiles(oneFile(undefined, "x"))).outcome).toMatchObject({
    status: "invalid-intent",
    member: 0,
  });

  expect(await saveSingletonFile({ expected: "base" })).toEqual({ ok: true, status: "saved", token: "new" });
  expect(await saveSingletonFile({ expected: "older" })).toMatchObject({ ok: false, status: "editor-stale" });
  // The ordinary body holds the policy of system writers.
  const system = { kind: "system", writer: "x" } as const;
  expect(await saveSingletonFile({ origin: system })).toMatchObject({ token: "ordinary" });

  expect(await recoverTrackedWorldForLoad(world)).toEqual({ kind: "recovered", detail: "committed" });
  expect(await readCommittedWorldHistory(world)).toEqual({ kind: "tracked", sets: ["uid"] });
});

test.each([
  ["editor-stale", "editor-stale", /^why$/],
  ["identity-not-unique", "lineage-refused", /\(why\)\. Nothing was written\.$/],
  // It may still be finished, so nothing may claim that it was not written.
  ["interrupted-write", "interrupted-recoverable", /^why\. Tavro recorded this change/],
])("a recorded save that ends as %s answers %s", async (ending, status, sentence) => {
  await turnHistoryOn();
  const refuse = async () => ({ status: ending, detail: "why", member: 1 });
  provideEngine({ persistCrossFamilyLocked: refuse, persistSingletonLocked: refuse });
  const error = expect.stringMatching(sentence);
  expect((await saveEntries()).outcome).toMatchObject({ status, detail: error });
  expect((await saveOneFiles(oneFile("x"))).outcome).toMatchObject({ status, error });
  expect(await saveSingletonFile()).toMatchObject({ status, error });
});

test("nothing is recorded into the history of another world, or without proven identities", async () => {
  await turnHistoryOn();
  provideEngine({
    attestIdentityMigrationLocked: async () => ({
      status: "attested",
      worldUid: "another",
      typeToFolder: {},
      folderToType: {},
    }),
  });
  expect(await saveSingletonFile()).toMatchObject({
    status: "lineage-refused",
    error: expect.stringContaining("belongs to a different world identity"),
  });
  provideEngine({
    attestIdentityMigrationLocked: async () => ({ status: "refused", reason: "x", detail: "Two share one." }),
  });
  expect((await saveEntries()).outcome).toEqual({
    status: "lineage-refused",
    detail:
      "This world keeps a revision history, and this change cannot be recorded in it: Two share one. Nothing was written.",
  });
});

test("an intent is decided and recorded inside the locks, where no other save can come between", async () => {
  await turnHistoryOn();
  const order: string[] = [];
  provideEngine({
    persistCrossFamilyLocked: async () => {
      order.push("recorded");
      return { status: "saved", results: [] };
    },
  });
  let otherSave: Promise<unknown> = Promise.resolve();
  await dispatchBuiltCrossFamilyIntent(
    world,
    async () => {
      otherSave = withWorldTransaction(world, async () => order.push("other save"));
      await new Promise((resolve) => setTimeout(resolve, 5));
      order.push("decided");
      return { ok: true, intent: { intent: "x", subsystem: "x", members: [] } };
    },
    {},
    () => Promise.reject(new Error("must not run")),
  );
  await otherSave;
  expect(order).toEqual(["decided", "recorded", "other save"]);
});
