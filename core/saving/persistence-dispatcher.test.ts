import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { entryByteHash } from "../disk/byte-token.ts";
import {
  dispatchBuiltCrossFamilyIntent,
  dispatchSingletonIntentLocked,
  readCommittedWorldHistory,
  recoverTrackedWorldForLoad,
} from "./persistence-dispatcher.ts";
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
  // The engine is registered for the whole module, so one left behind would still answer in the
  // next test. The refusal cases depend on there being none.
  provideTrackedPersistence(null);
  await rm(world, { recursive: true, force: true });
});

/**
 * The folder's name `uid` is the identity of the history. It has to equal the `worldUid` that the
 * engine attests, or the save is refused as belonging to another world.
 */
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
    recoverInterrupted: async () => ({ status: "committed" }),
    settleByHandLocked: async () => ({ ok: true, keptFiles: [] }),
    // Echoes the identity it was asked for, so a result of `["uid"]` proves that it was taken from
    // the activation record's folder.
    readCommittedChangeSets: async (_root, historyUid) => [historyUid],
    ...answers,
  });
}

const entries = ["a", "b"].map((id) => ({
  family: "entry" as const,
  type: "place",
  id,
  frontmatter: {},
  body: "",
  expected: `hash of ${id}`,
  derivation: "authored" as const,
}));
/**
 * The map from type to folder comes back as the claims in the attestation. The notice `ordinary`
 * appears in the answer only if the last callback ran.
 */
const saveEntries = () =>
  dispatchBuiltCrossFamilyIntent(
    world,
    async () => ({ ok: true, intent: { intent: "Save", subsystem: "test", members: entries } }),
    { place: "places" },
    async () => ({ ok: true, status: "saved", results: [], notice: "ordinary" }),
  );

/**
 * A null `candidate` stands for a plan that changes nothing. `origin` is left out for a user's
 * save.
 */
const saveSingletonFile = (
  more: { origin?: { kind: "system"; writer: string } } = {},
  candidate: string | null = "x",
) =>
  dispatchSingletonIntentLocked(
    world,
    {
      family: "variables",
      intent: "Save",
      subsystem: "test",
      derivation: "authored",
      ...more,
    },
    {
      planLocked: async () => ({
        ok: true,
        relativePath: "_world/variables.yaml",
        priorRaw: "before",
        current: "base",
        candidate,
      }),
      ordinaryLocked: async () => ({ ok: true, status: "saved", token: "ordinary" }),
    },
  );

test("a world without history takes the ordinary road, and never asks for a proof of identities", async () => {
  provideEngine();
  expect(await saveEntries()).toMatchObject({ notice: "ordinary" });
  expect(await saveSingletonFile()).toMatchObject({ token: "ordinary" });
  expect(await recoverTrackedWorldForLoad(world)).toEqual({ kind: "not-tracked" });
  expect(await readCommittedWorldHistory(world)).toEqual({ kind: "ordinary" });
  // An engine is provided here, yet neither claims nor members reached it: having an engine is not
  // enough, the world must have a history.
  expect(seen).toEqual([]);
});

// No engine is registered in either row. With a minimum reader of 1 the answer is still the one
// about the build, so that check comes before the search for an engine.
test.each([
  ["kept by a build that this one cannot extend", 1, "did not start"],
  ["while this build has no way to record", 2, "cannot record into it"],
])("a history %s refuses every save", async (_, minimumReader, sentence) => {
  await turnHistoryOn(minimumReader);
  const refusal = { ok: false, status: "lineage-active-fenced", error: expect.stringContaining(sentence) };
  expect(await saveSingletonFile()).toEqual(refusal);
  // Serves as both the intent's builder and the ordinary road. If either ran, the call would
  // reject instead of returning the refusal.
  const neverRun = () => Promise.reject(new Error("must not run"));
  expect(await dispatchBuiltCrossFamilyIntent(world, neverRun, {}, neverRun)).toEqual(refusal);
  expect(await readCommittedWorldHistory(world)).toMatchObject({ kind: "refused" });
});

test("a recorded save hands over every member and answers in its caller's words", async () => {
  await turnHistoryOn();
  provideEngine();
  expect(await saveEntries()).toMatchObject({
    status: "saved",
    results: [{ relativePath: "file 0" }, { relativePath: "file 1" }],
  });
  // The claims come first: identities are attested before any member is handed over.
  expect(seen).toEqual([{ typeToFolder: { place: "places" } }, entries]);

  // The token is the hash of the planned text `x`, not the `new` that the engine reported.
  expect(await saveSingletonFile()).toEqual({ ok: true, status: "saved", token: entryByteHash("x") });
  expect(seen.at(-1)).toMatchObject([{ family: "singleton", expected: "base", text: "x" }]);
  // With nothing to write, the answer carries the token the plan read, `base`.
  expect(await saveSingletonFile({}, null)).toMatchObject({ status: "unchanged", token: "base" });
  // The ordinary body holds the policy of system writers.
  const system = { kind: "system", writer: "x" } as const;
  expect(await saveSingletonFile({ origin: system })).toMatchObject({ token: "ordinary" });

  expect(await recoverTrackedWorldForLoad(world)).toEqual({ kind: "recovered", detail: "committed" });
  expect(await readCommittedWorldHistory(world)).toEqual({ kind: "tracked", sets: ["uid"] });
});

// Each row gives the engine's ending, the status the caller sees, and the shape of the sentence
// around the detail `why`.
test.each([
  ["editor-stale", "editor-stale", /^why$/],
  ["identity-not-unique", "lineage-refused", /\(why\)\. Nothing was written\.$/],
  // It may still be finished, so nothing may claim that it was not written.
  ["interrupted-write", "interrupted-recoverable", /^why\. Tavro recorded this change/],
])("a recorded save that ends as %s answers %s", async (ending, status, sentence) => {
  await turnHistoryOn();
  const refuse = async () => ({ status: ending, detail: "why", member: 1 });
  provideEngine({ persistCrossFamilyLocked: refuse });
  const error = expect.stringMatching(sentence);
  expect(await saveEntries()).toMatchObject({ status, error });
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
  // Replaces the engine above. Only its `detail` reaches the user; the `reason` does not appear in
  // the answer.
  provideEngine({
    attestIdentityMigrationLocked: async () => ({ status: "refused", reason: "x", detail: "Two share one." }),
  });
  expect(await saveEntries()).toEqual({
    ok: false,
    status: "lineage-refused",
    error:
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
      // Started while the intent is still being decided, but not awaited here: it gets its turn
      // only after the dispatch has finished, so waiting for it would never end.
      otherSave = withWorldTransaction(world, async () => order.push("other save"));
      // Gives the other save time to slip in. Without the pause, the expected order could come
      // about even if no lock held it back.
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
