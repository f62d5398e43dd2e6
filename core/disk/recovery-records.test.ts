/*
 * Writes recovery records into a throwaway world and reads them back, to hold fast both their form
 * on disk and the reasons for refusing one. `intent` builds a sound record for the current `root`,
 * and a test replaces just the fields it is about. The writer computes its checksum over whatever
 * it is given, so a record bent this way has to be caught by the other checks. The last test goes
 * the other way: it writes a sound record, then alters, copies and moves the files themselves.
 */
import { mkdir, mkdtemp, readFile, rename, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import {
  readRecoveryIntent,
  type RecoveryIntent,
  type RecoveryMember,
  unresolvedRecoveryState,
  worldSignatureFor,
  writeRecoveryIntent,
} from "./recovery-records.ts";

/**
 * The world lies one folder below the temporary one, so a test can rename the world itself and the
 * cleanup still removes it under either name.
 */
let parent: string;
let root: string;

beforeEach(async () => {
  parent = await mkdtemp(join(tmpdir(), "tavro-records-"));
  root = join(parent, "world");
  await mkdir(root);
});

afterEach(() => rm(parent, { recursive: true, force: true }));

/**
 * Has the form of a version 4 UUID, `4` and `8` leading the third and fourth groups; the writer
 * throws for any other form.
 */
const uid = "0a1b2c3d-0000-4000-8000-000000000001";
const member: RecoveryMember = {
  relativePath: "characters/hero.md",
  expectedBefore: "absent",
  intendedAfter: "ab".repeat(32),
  tempRelativePath: "characters/hero.md.a1-b2.halvek-tmp",
};
/**
 * A removal needs both `content: "removal"` and an `absent` result, and a real token before it: a
 * record that removes an absent file is refused.
 */
const other: RecoveryMember = {
  relativePath: "characters/elf.md",
  expectedBefore: "cd".repeat(32),
  intendedAfter: "absent",
  tempRelativePath: "characters/elf.md.a1-b2.halvek-tmp",
  content: "removal",
};

/**
 * The signature is computed at each call because `root` changes with each test. `changes` comes
 * last, so it wins over every default.
 */
function intent(changes: Partial<RecoveryIntent> = {}): RecoveryIntent {
  return {
    recordVersion: 1,
    transactionUid: uid,
    worldSignature: worldSignatureFor(root),
    createdAt: "2026-01-02T03:04:05.678Z",
    members: [member, other],
    executor: "ordinary",
    ...changes,
  };
}

test("records keep the form that worlds already hold on disk", async () => {
  // The real signature hashes the path of the temporary folder and would give another checksum on
  // each run; a fixed one keeps the text below the same to the byte.
  const path = await writeRecoveryIntent(
    root,
    intent({ worldSignature: "5a".repeat(32), members: [member] }),
  );

  expect(path).toBe(join(root, `.halvek-recovery-${uid}.json`));
  expect(await readFile(path, "utf8")).toBe(`{
  "intent": {
    "recordVersion": 1,
    "transactionUid": "0a1b2c3d-0000-4000-8000-000000000001",
    "worldSignature": "5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a5a",
    "createdAt": "2026-01-02T03:04:05.678Z",
    "members": [
      {
        "relativePath": "characters/hero.md",
        "expectedBefore": "absent",
        "intendedAfter": "abababababababababababababababababababababababababababababababab",
        "tempRelativePath": "characters/hero.md.a1-b2.halvek-tmp"
      }
    ],
    "executor": "ordinary"
  },
  "checksum": "f8860df1e5d8171deddacac1f47cda4c953a60745033927e5a693a26eb1b111a"
}`);
});

test("a record reads back as it was written, also one from before engines were named", async () => {
  // Without an executor `checksumOf` adds no engine pair at all, so the checksums of older records
  // still match.
  const { executor: _unnamed, ...legacy } = intent();
  for (const written of [intent(), intent({ executor: "tracked", changesetUid: "set-1" }), legacy]) {
    const path = await writeRecoveryIntent(root, written);
    expect(await readRecoveryIntent(root, path)).toEqual({ ok: true, intent: written });
  }
});

// Each of these carries a valid checksum: whoever can write the file can compute one.
test.each<[string, Partial<RecoveryIntent>, string]>([
  ["a newer version", { recordVersion: 2 }, "is version 2"],
  ["no members", { members: [] }, "lists no entries"],
  ["a tracked landing without its change set", { executor: "tracked" }, "engine and its change set disagree"],
  [
    "a removal that leaves bytes",
    { members: [{ ...other, intendedAfter: "x" }] },
    "removal and intended result disagree",
  ],
  ["raw hashing of a text", { members: [{ ...member, hashing: "raw" }] }, "whose byte check"],
  ["a path out of the world", { members: [{ ...member, relativePath: "../x.md" }] }, "outside this world"],
  [
    "one entry twice",
    { members: [member, { ...member, relativePath: "characters/./hero.md" }] },
    "same entry twice",
  ],
  [
    "another entry's file as prepared bytes",
    { members: [{ ...member, tempRelativePath: "characters/elf.md" }] },
    "never prepared for that entry",
  ],
])("a record with %s is refused whole", async (_what, changes, reason) => {
  // Entries are judged one by one before the checksum, their paths after it.
  // `characters/./hero.md` gets as far as the paths, where destinations are compared before
  // prepared files; so the reason is the repeated entry, though both entries share a temp name
  // too.
  const path = await writeRecoveryIntent(root, intent(changes));
  expect(await readRecoveryIntent(root, path)).toEqual({
    ok: false,
    reason: expect.stringContaining(reason),
  });
});

test("damaged, copied and moved records are refused, and still count as pending", async () => {
  const path = await writeRecoveryIntent(root, intent());
  const text = await readFile(path, "utf8");

  // Only the first `hero.md` changes, so the temp name no longer fits its entry either. The
  // checksum is compared first and gives the reason.
  await writeFile(path, text.replace("hero.md", "zero.md"));
  expect(await readRecoveryIntent(root, path)).toMatchObject({
    reason: expect.stringContaining("its own checksum"),
  });

  const copy = join(root, ".halvek-recovery-x.json");
  await writeFile(copy, text);
  expect(await readRecoveryIntent(root, copy)).toMatchObject({
    reason: expect.stringContaining("under the name"),
  });

  // Sound text again, so that the folder's new path is all that is wrong.
  await writeFile(path, text);
  const moved = join(parent, "moved");
  await rename(root, moved);
  const movedRecord = join(moved, `.halvek-recovery-${uid}.json`);
  expect(await readRecoveryIntent(moved, movedRecord)).toMatchObject({
    reason: "the recovery record belongs to a different world",
  });
  // Listing goes by name alone, so the record and its copy make two. Without an activated history
  // the answer comes only after 30 looks, 25 ms apart: about 750 ms.
  expect(await unresolvedRecoveryState(moved)).toEqual({ state: "pending", count: 2 });
});
