/*
 * Runs the recovery of interrupted landings on real files in a temporary folder. Before each test
 * the folder is set up as a half-done landing: two old files, two staged ones and a record that
 * names all three members. A test then changes the disk, calls recoverInterruptedTransactions and
 * checks the outcome, the bytes and whether the record is still pending. The helpers read the
 * shared `root` when they are called, so they work only once beforeEach has set it.
 */
import { link, mkdir, mkdtemp, readFile, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { ABSENT } from "../../common/persistence.ts";
import { setIdentityWriteListener } from "./identity-write-signal.ts";
import { entryByteHash } from "./byte-token.ts";
import { recoverInterruptedTransactions } from "./landing-recovery.ts";
import {
  type RecoveryMember,
  unresolvedRecoveryState,
  worldSignatureFor,
  writeRecoveryIntent,
} from "./recovery-records.ts";

let root: string;

// A landing that died just after its record was written: a new entry, a changed one and one to remove.
const staged = (path: string) => `${path}.a1-b2.halvek-tmp`;
/**
 * The order is removal, replacement, new file, the reverse of the order in which recovery
 * publishes. A report in the record's order can thus be told from one in publishing order.
 */
const members: RecoveryMember[] = [
  {
    relativePath: "gone.md",
    expectedBefore: entryByteHash("gone, old"),
    intendedAfter: ABSENT,
    tempRelativePath: staged("gone.md"),
    content: "removal",
  },
  {
    relativePath: "hero.md",
    expectedBefore: entryByteHash("hero, old"),
    intendedAfter: entryByteHash("hero, new"),
    tempRelativePath: staged("hero.md"),
  },
  {
    relativePath: "born.md",
    expectedBefore: ABSENT,
    intendedAfter: entryByteHash("born, new"),
    tempRelativePath: staged("born.md"),
  },
];

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-recovery-"));
  await put("gone.md", "gone, old");
  await put("hero.md", "hero, old");
  // Only the replacement and the new file have staged bytes. A removal prepares none: its staged
  // name is where the file is moved aside, so nothing stands there yet.
  await put(staged("hero.md"), "hero, new");
  await put(staged("born.md"), "born, new");
  await interruptLanding("00000000-0000-4000-8000-000000000001", members);
});

afterEach(async () => {
  // The listener outlives a test, so one left in place would go on collecting signals from the
  // tests after it.
  setIdentityWriteListener(null);
  await rm(root, { recursive: true, force: true });
});

async function put(path: string, content: string): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), content);
}

/**
 * Any failure reads as null, a folder in the file's place included, so states before and after can
 * be compared without a throw.
 */
const read = (path: string) => readFile(join(root, path), "utf8").catch(() => null);

async function interruptLanding(transactionUid: string, of: RecoveryMember[]): Promise<void> {
  await writeRecoveryIntent(root, {
    recordVersion: 1,
    transactionUid,
    worldSignature: worldSignatureFor(root),
    createdAt: "2026-01-02T03:04:05.678Z",
    members: of,
    executor: "ordinary",
  });
}

test("finishes what is left, reports it in the record's order, and tells the identity index once", async () => {
  const signals: string[] = [];
  setIdentityWriteListener((_root, reason) => signals.push(reason));
  // Does by hand what the landing would have done next. The destination then has the intended
  // hash, and the member counts as landed although its staged file is gone.
  await rename(join(root, staged("hero.md")), join(root, "hero.md"));
  // Moved aside and put back, with the other name still there.
  await link(join(root, "gone.md"), join(root, staged("gone.md")));

  const outcomes = await recoverInterruptedTransactions(root);

  // born.md is published before gone.md, yet is reported after it, because the list is filtered
  // from the record's members.
  expect(outcomes).toMatchObject([
    { status: "completed", rolledForward: ["gone.md", "born.md"], alreadyLanded: ["hero.md"] },
  ]);
  expect([await read("gone.md"), await read("hero.md"), await read("born.md")]).toEqual([
    null,
    "hero, new",
    "born, new",
  ]);
  expect(await unresolvedRecoveryState(root)).toEqual({ state: "none" });
  expect(signals).toEqual(["interrupted saves were recovered"]);
});

test.each<[string, () => Promise<unknown>, string]>([
  [
    "an entry was edited since",
    () => put("hero.md", "edited"),
    "hero.md is neither what the save started from",
  ],
  [
    "a new entry's path was taken",
    () => put("born.md", "theirs"),
    "born.md is neither what the save started from",
  ],
  [
    "the entry to remove was edited",
    () => put("gone.md", "edited"),
    "gone.md changed after it was due to be removed",
  ],
  [
    "the prepared bytes are gone",
    () => rm(join(root, staged("born.md"))),
    "born.md: the prepared bytes are gone",
  ],
  [
    "the prepared bytes are others",
    () => put(staged("born.md"), "?"),
    "born.md: the prepared bytes are not the ones",
  ],
  [
    "a link stands in for the prepared bytes",
    async () => {
      // The link leads to exactly the right bytes, so a check of the content alone would accept
      // it. The refusal comes from lstat, which does not follow links.
      await put("elsewhere", "born, new");
      await rm(join(root, staged("born.md")));
      await symlink(join(root, "elsewhere"), join(root, staged("born.md")));
    },
    "born.md: the prepared bytes are not an ordinary file",
  ],
  [
    "the file moved aside for removal is an edited one",
    async () => {
      // With the destination gone the removal would look finished, but the moved copy is hashed
      // too, and deleting it would lose the edit.
      await rm(join(root, "gone.md"));
      await put(staged("gone.md"), "edited");
    },
    "gone.md: the file moved aside for removal is not the one planned",
  ],
  [
    "a sync program put the old version in the place of an edited one that was moved aside",
    () => put(staged("gone.md"), "edited"),
    "gone.md: the file moved aside for removal is not the one planned",
  ],
  [
    "an entry cannot be read",
    async () => {
      await rm(join(root, "hero.md"));
      await mkdir(join(root, "hero.md"));
    },
    "hero.md: Tavro could not read your copy to check it (EISDIR)",
  ],
])("writes nothing at all when %s", async (_what, happens, detail) => {
  await happens();
  // Destinations and staged names are both compared. In the rows that spoil only hero.md or
  // gone.md, born.md is ready to publish and must still stay unpublished, since all members are
  // judged before the first write.
  const paths = members.flatMap(({ relativePath }) => [relativePath, staged(relativePath)]);
  const before = await Promise.all(paths.map(read));

  expect(await recoverInterruptedTransactions(root)).toMatchObject([
    { status: "blocked", detail: expect.stringContaining(detail) },
  ]);

  expect(await Promise.all(paths.map(read))).toEqual(before);
  expect(await unresolvedRecoveryState(root)).toEqual({ state: "pending", count: 1 });
});

test("one landing that cannot be finished does not hold up another", async () => {
  await put("hero.md", "edited");
  await put(staged("place.md"), "place, new");
  await interruptLanding("00000000-0000-4000-8000-000000000002", [
    {
      ...members[2]!,
      relativePath: "place.md",
      tempRelativePath: staged("place.md"),
      intendedAfter: entryByteHash("place, new"),
    },
  ]);

  const outcomes = await recoverInterruptedTransactions(root);

  // The edited hero.md blocks the first record; the second shares no path with it and is finished
  // in the same run.
  expect(outcomes.map(({ status }) => status)).toEqual(["blocked", "completed"]);
  expect(await read("place.md")).toBe("place, new");
});
