/*
 * Checks what becomes of interrupted saves before a world is loaded, using real files in a
 * temporary folder. A helper lays out the traces of a save cut short: the old file, the staged new
 * text and a record with the hashes of both. The tests then load the world or set the saves aside,
 * and compare the outcome as well as the texts left on disk. The helpers share `root` and read it
 * when called, so a test that points it elsewhere must put it back. The last test covers the
 * sharing of one run between simultaneous callers.
 */
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { entryByteHash } from "../disk/byte-token.ts";
import {
  newTransactionUid,
  RECORD_VERSION,
  type RecoveryIntent,
  worldSignatureFor,
  writeRecoveryIntent,
} from "../disk/recovery-records.ts";
import { stagedTempPathFor } from "../disk/staged-temp-names.ts";
import {
  recoverWorldBeforeLoad,
  recoverWorldForLoad,
  setInterruptedSavesAside,
  type WorldLoadSteps,
} from "./recovery-before-load.ts";
import { singleFlightPerWorld } from "../base/single-flight.ts";

let root: string;
beforeEach(async () => {
  root = await mkdtemp(path.join(tmpdir(), "recovery-"));
});
afterEach(() => rm(root, { recursive: true, force: true }));

/** A save of `name` that was cut short after its new text was staged. */
async function interruptedSave(
  name: string,
  {
    transactionUid = newTransactionUid(),
    executor = "ordinary" as "ordinary" | "tracked",
    before = "old",
  } = {},
): Promise<void> {
  const destination = path.join(root, name);
  // The record holds only the base name of this path, so `name` has to lie directly in the root.
  const staged = stagedTempPathFor(destination);
  // The file holds "old" whatever `before` says. Another `before` gives a record whose expected
  // hash fits neither the file nor the new text, and such a save cannot be finished.
  await writeFile(destination, "old");
  await writeFile(staged, "new");
  const intent: RecoveryIntent = {
    recordVersion: RECORD_VERSION,
    transactionUid,
    worldSignature: worldSignatureFor(root),
    createdAt: new Date(0).toISOString(),
    members: [
      {
        relativePath: name,
        expectedBefore: entryByteHash(before),
        intendedAfter: entryByteHash("new"),
        tempRelativePath: path.basename(staged),
      },
    ],
    executor,
    ...(executor === "tracked" && { changesetUid: newTransactionUid() }),
  };
  await writeRecoveryIntent(root, intent);
}

async function keepHistory(file = "change-journal.log", text = ""): Promise<void> {
  await mkdir(path.join(root, ".halvek/uid"), { recursive: true });
  await writeFile(path.join(root, ".halvek/uid", file), text);
}

/**
 * Compares sorted copies, so order does not matter but duplicates do: ["a", "a"] does not match
 * ["a"].
 */
const sameItems = (wanted: string[]) => (found: string[]) =>
  found.toSorted().join("\n") === wanted.toSorted().join("\n");
const textOf = (name: string): Promise<string> => readFile(path.join(root, name), "utf8");
/**
 * Without `changes` the two optional steps are absent, and the load goes straight on to the save
 * records.
 */
const steps = (changes: Partial<WorldLoadSteps> = {}): WorldLoadSteps => ({
  currentRoot: () => root,
  issueLease: () => ({ root, epoch: 1 }),
  ...changes,
});

test("a world is loaded with a lease once its interrupted save is finished", async () => {
  await interruptedSave("a.md");
  const lease = { root, epoch: 1 };
  // The trailing slash is deliberate: both paths are resolved before they are compared, so it must
  // not count as another world.
  expect(await recoverWorldForLoad(`${root}/`, steps())).toEqual({
    state: "recovered",
    transactions: 1,
    rolledForward: ["a.md"],
    alreadyLanded: [],
    lease,
  });
  expect(await textOf("a.md")).toBe("new");
  // Neither the staged file nor the record may stay behind, or the second load below would find
  // work again.
  expect(await readdir(root)).toEqual(["a.md"]);
  expect(await recoverWorldForLoad(root, steps())).toEqual({ state: "nothing-to-do", lease });
});

test("one save that cannot be finished refuses the load, though the others are finished", async () => {
  // The first characters 0 and f fix how the two uids sort, with the hopeless save first. Stopping
  // at the first refusal in that order would leave b.md "old".
  await interruptedSave("a.md", {
    transactionUid: `0${newTransactionUid().slice(1)}`,
    before: "someone else's",
  });
  await interruptedSave("b.md", { transactionUid: `f${newTransactionUid().slice(1)}` });
  const outcome = await recoverWorldForLoad(root, steps());
  expect(outcome).toEqual({
    state: "blocked",
    detail: expect.stringContaining("cannot safely finish: a.md is neither"),
  });
  expect([await textOf("a.md"), await textOf("b.md")]).toEqual(["old", "new"]);
});

test("a person can go on without a save that cannot be finished, and what it had still to write is kept", async () => {
  await interruptedSave("moved.md");
  const home = root;
  root = `${home}-moved`;
  // The record of moved.md carries a signature made from the root before this rename, so the save
  // no longer fits the world although its files are untouched.
  await rename(home, root);
  try {
    await interruptedSave("edited.md");
    // The file now matches neither the hash of "old" nor that of "new", so finishing the save
    // would overwrite somebody's work.
    await writeFile(path.join(root, "edited.md"), "edited elsewhere");
    // Broken JSON names no staged text, which is why three records are in the way but only two
    // files are kept below.
    await writeFile(path.join(root, ".halvek-recovery-damaged.json"), "{");
    await interruptedSave("fine.md");
    expect(await recoverWorldForLoad(root, steps())).toMatchObject({ state: "blocked" });

    const answer = await setInterruptedSavesAside(root, () => root);
    const keptFiles = (await readdir(root)).filter((name) => name.includes("other-version"));
    expect(answer).toEqual({ ok: true, keptFiles: expect.toSatisfy(sameItems(keptFiles)) });
    expect(keptFiles.map((name) => name.split(".other")[0])).toEqual(["edited.md", "moved.md"]);
    expect(await Promise.all(keptFiles.map(textOf))).toEqual(["new", "new"]);
    expect(await Promise.all(["edited.md", "moved.md", "fine.md"].map(textOf))).toEqual([
      "edited elsewhere",
      "old",
      "new",
    ]);
    // The damaged record must be out of the way too, since a single one left would still block the
    // load.
    expect(await recoverWorldForLoad(root, steps())).toMatchObject({ state: "nothing-to-do" });
  } finally {
    // Runs after a failed expectation as well, so that the folder and `root` agree again before
    // the cleanup.
    await rename(root, home);
    root = home;
  }
});

test("a save of a world whose history a newer version keeps is not set aside", async () => {
  await interruptedSave("a.md");
  await keepHistory("lineage-activation.json", JSON.stringify({ minimum_reader: 99 }));
  const before = await readdir(root);
  // Compatibility is checked before the records are walked, so the refusal leaves both the staged
  // file and the record in place.
  expect(await setInterruptedSavesAside(root, () => root)).toMatchObject({ ok: false });
  expect(await readdir(root)).toEqual(before);
});

test("a save is not finished behind the back of a world's history", async () => {
  await interruptedSave("a.md");
  await keepHistory();
  expect(await recoverWorldForLoad(root, steps())).toMatchObject({
    state: "recovery-required",
    records: { ordinary: 1, tracked: 0 },
    detail: expect.stringContaining("waiting, and this world keeps a revision history, so"),
  });
  // The same world now gets a different answer, because compatibility is checked before the save
  // records are looked at.
  await keepHistory("lineage-activation.json", JSON.stringify({ minimum_reader: 99 }));
  expect(await recoverWorldForLoad(root, steps())).toMatchObject({
    state: "incompatible-world",
    reason: "requires-newer-reader",
  });
  expect(await textOf("a.md")).toBe("old");
});

test("the tracked engine finishes its own records and no others", async () => {
  await keepHistory();
  await interruptedSave("a.md", { executor: "tracked" });
  // The history that refuses an ordinary load is no obstacle here: this admission only counts
  // records of other engines, and there are none.
  expect(await recoverWorldBeforeLoad(root, "tracked-only")).toMatchObject({ state: "recovered" });

  await interruptedSave("b.md", { executor: "tracked" });
  // An empty object is no usable record of the tracked engine, so it counts as the one foreign
  // record. That alone also holds back b.md, whose own record would be admissible.
  await writeFile(path.join(root, `.halvek-recovery-${newTransactionUid()}.json`), "{}");
  expect(await recoverWorldBeforeLoad(root, "tracked-only")).toMatchObject({
    state: "blocked",
    detail: expect.stringContaining("is waiting (1);"),
  });
  expect(await textOf("b.md")).toBe("old");
});

test("unfinished work on the history keeps the world closed before any save is finished", async () => {
  await interruptedSave("a.md");
  const kept = () => Promise.resolve({ kind: "kept" as const, detail: "why" });
  const blocked = () => Promise.resolve({ kind: "blocked" as const, detail: "why" });
  // Each step refuses on its own. The reported counts are fixed, not taken from the disk: the
  // waiting save is an ordinary one, yet `ordinary` is 0 and `tracked` is 1.
  for (const refusing of [{ activationResume: kept }, { trackedRecovery: blocked }]) {
    expect(await recoverWorldForLoad(root, steps(refusing))).toMatchObject({
      state: "recovery-required",
      records: { ordinary: 0, legacy: 0, tracked: 1, unreadable: 0 },
      detail: expect.stringContaining("(why). Nothing was changed."),
    });
  }
  expect(await textOf("a.md")).toBe("old");
});

test("a switch of worlds ends the load, before recovery or during it", async () => {
  await interruptedSave("a.md");
  const issueLease = vi.fn<WorldLoadSteps["issueLease"]>();
  expect(await recoverWorldForLoad("/elsewhere", steps({ issueLease }))).toEqual({
    state: "wrong-world",
    detail: "this world is no longer the one Tavro has open",
  });
  expect(await textOf("a.md")).toBe("old");

  // The root is read twice, before recovery and after it. The first reading gives the right world
  // and the second another, as if the switch came in between.
  const currentRoot = vi.fn<() => string>(() => "/elsewhere").mockReturnValueOnce(root);
  expect(await recoverWorldForLoad(root, steps({ currentRoot, issueLease }))).toEqual({
    state: "wrong-world",
    detail: "Tavro moved to a different world while this one was being checked",
  });
  // Recovery had already run for the old world, so its save is finished even though the load is
  // refused.
  expect(await textOf("a.md")).toBe("new");
  expect(issueLease).not.toHaveBeenCalled();
});

test("readers that trigger one migration at once share its run, and a failed run can be tried again", async () => {
  const failing = vi.fn<() => Promise<unknown>>(() => Promise.reject(new Error("disk full")));
  // Both calls are made before the first run can fail, so they get the same rejection from one
  // run.
  const together = [1, 2].map(() => singleFlightPerWorld("calendars", root, failing));
  const elsewhere = singleFlightPerWorld("calendars", `${root}2`, () => Promise.resolve("other"));
  expect(await Promise.allSettled(together)).toMatchObject([{ status: "rejected" }, { status: "rejected" }]);
  expect(failing).toHaveBeenCalledOnce();
  expect(await elsewhere).toBe("other");
  // A failure must not be remembered for this name and world, or the migration could not be tried
  // again.
  expect(await singleFlightPerWorld("calendars", root, () => Promise.resolve("done"))).toBe("done");
});
