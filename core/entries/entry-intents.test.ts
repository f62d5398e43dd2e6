/*
 * Saves and restores entries in a temporary folder that is made anew for each test. Most tests
 * build members with `member`, send them through `save`, and then compare both the answer and what
 * is on disk. The helpers that touch files read the shared `root`, which is set just before each
 * test, so they work only inside one. The landing observer outlives a test unless it is cleared,
 * which the teardown does.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test } from "vitest";

import { ABSENT, type EntryIntentMember, UNREAD } from "../../common/persistence.ts";
import { isValidObjectUid } from "../disk/object-uid.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import { persistCrossFamilyIntent } from "./cross-family/cross-family-landing.ts";
import { persistEntryIntent } from "./entry-intents.ts";
import { setLandingObserver } from "../disk/landing-observer.ts";
import { recoverInterruptedTransactions } from "../disk/landing-recovery.ts";
import { RECOVERY_PREFIX } from "../disk/recovery-records.ts";

/**
 * `ghost` is left out on purpose: a test below relies on it having no folder here.
 */
const folders = { character: "characters", place: "places" };
const uid = "0a1b2c3d-0000-4000-8000-000000000001";
const otherUid = "0a1b2c3d-0000-4000-8000-000000000002";
/**
 * Tests hash this constant instead of reading the file, so the setup must write exactly this text.
 */
const hero = `---\nid: hero\nname: Hero\nobject_uid: ${uid}\n---\nOnce upon a time.\n`;

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-entries-"));
  await put("characters/hero.md", hero);
});

afterEach(async () => {
  setLandingObserver(null);
  await rm(root, { recursive: true, force: true });
});

/**
 * Takes bytes as well as text, so that a test can write a file that is not UTF-8.
 */
async function put(path: string, content: string | Uint8Array): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), content);
}

/**
 * Every failed read gives null, and the front matter helper then parses empty text instead of
 * throwing.
 */
const read = (path: string) => readFile(join(root, path), "utf8").catch(() => null);
const frontmatterOf = async (path: string) => parseMarkdownUncached((await read(path)) ?? "").data;

/**
 * `extra` is spread last, so it can replace a default: `{ name: "a".repeat(1001) }` wins over `New
 * home`.
 */
function member(
  type: string,
  id: string,
  expectedByteHash: string,
  extra: Record<string, unknown> = {},
): EntryIntentMember {
  return {
    type,
    id,
    frontmatter: { id, name: `New ${id}`, ...extra },
    body: "New text.\n",
    expectedByteHash,
    derivation: "authored",
  };
}

const save = (...members: EntryIntentMember[]) =>
  persistEntryIntent(root, { intent: "Save", subsystem: "test", members }, folders);

test("saves several entries at once, and keeps each one's identity and comments from the disk", async () => {
  await put("characters/old.md", "---\n# Copied by hand\nid: old\n---\nFrom before identities.\n");

  // All three members claim `otherUid`, and none may get it: `hero` keeps the identity on disk,
  // `old` stays without one, and `home` is given a new one.
  const result = await save(
    member("character", "hero", entryByteHash(hero), { object_uid: otherUid }),
    member("character", "old", entryByteHash((await read("characters/old.md"))!), { object_uid: otherUid }),
    member("place", "home", ABSENT, { object_uid: otherUid }),
  );

  expect(result).toMatchObject({
    ok: true,
    status: "saved",
    results: [
      { id: "hero", created: false, identity: { state: "present", value: uid } },
      { id: "old", created: false, identity: { state: "absent" } },
      { id: "home", created: true, byteHash: entryByteHash((await read("places/home.md"))!) },
    ],
  });
  // The new identity cannot be known beforehand, so the test asks only that it is valid and not
  // the one sent.
  const born = (await frontmatterOf("places/home.md"))["object_uid"];
  expect(isValidObjectUid(born) && born !== otherUid).toBe(true);
  expect(await frontmatterOf("characters/hero.md")).toEqual({
    id: "hero",
    name: "New hero",
    object_uid: uid,
  });
  expect(await read("characters/old.md")).toBe(
    "---\n# Copied by hand\nid: old\nname: New old\n---\nNew text.\n",
  );
});

test("one entry changed on disk refuses all of them", async () => {
  // `home` could be saved on its own and comes first, so its absence afterwards shows that the
  // members stand or fall together.
  const result = await save(
    member("place", "home", ABSENT),
    member("character", "hero", entryByteHash("seen earlier")),
  );

  expect(result).toEqual({
    ok: false,
    status: "editor-stale",
    error:
      "This entry changed on disk since you opened it (characters/hero.md). Your edit has not been lost. Reload to see the current version, then reapply it.",
  });
  expect(await read("characters/hero.md")).toBe(hero);
  expect(await read("places/home.md")).toBeNull();
});

// In latin1 the `\xe9` becomes a single byte, which is not valid UTF-8 before a plain `\n`.
test.each([
  [
    "front matter that cannot be read",
    Buffer.from("---\nname: [\n---\nText.\n"),
    "Repairing the YAML by hand",
  ],
  [
    "characters that are not UTF-8",
    Buffer.from("---\nname: Ren\xe9\n---\nText.\n", "latin1"),
    "not UTF-8 text",
  ],
])("a file with %s is never written over", async (_what, bytes, sentence) => {
  await put("characters/hero.md", bytes);

  // The token is taken from the file's present content, so the refusal is about reading the file
  // and not about a stale token.
  const result = await save(member("character", "hero", entryByteHash(bytes.toString("utf8"))));

  expect(result).toMatchObject({
    ok: false,
    status: "unreadable-target",
    error: expect.stringContaining(sentence),
  });
  // Compares raw bytes. Decoding as text would turn the broken byte into a replacement character
  // and could hide a change.
  expect(await readFile(join(root, "characters/hero.md"))).toEqual(bytes);
});

test("a save whose note cannot be removed is a save, and blocks the next until recovery clears it", async () => {
  // Runs while the save is landing and its recovery note is on disk. It swaps the note for a
  // folder of the same name and keeps the note's bytes, so that the test can put them back later.
  const noteInTheWay = async () => {
    const note = (await readdir(root)).find((name) => name.startsWith(RECOVERY_PREFIX))!;
    const text = await readFile(join(root, note));
    await rm(join(root, note));
    // A folder of that name cannot be removed as a file.
    await mkdir(join(root, note));
    restoreNote = async () => {
      await rm(join(root, note), { recursive: true });
      await writeFile(join(root, note), text);
    };
  };
  // The observer fills this in when it runs. It is declared before the observer is set, because
  // assigning to it any earlier would throw.
  let restoreNote = async () => {};
  setLandingObserver(noteInTheWay);
  const expected = entryByteHash(hero);

  expect(await save(member("character", "hero", expected))).toMatchObject({
    ok: true,
    status: "saved-cleanup-pending",
    notice: expect.stringContaining("Your entries were written and verified"),
  });
  const saved = (await read("characters/hero.md"))!;
  // The token matches the text just saved, so only the leftover note stands in the way.
  expect(await save(member("character", "hero", entryByteHash(saved)))).toMatchObject({
    status: "recovery-pending",
  });

  // The real note must be back before recovery reads it, and the observer must be gone before the
  // last save, or it would block that note too. `rolledForward` is empty because the entry had
  // already been written.
  await restoreNote();
  setLandingObserver(null);
  expect(await recoverInterruptedTransactions(root)).toMatchObject([
    { status: "completed", rolledForward: [] },
  ]);
  expect(await save(member("character", "hero", entryByteHash(saved)))).toMatchObject({ status: "saved" });
});

test("only a single save may come without the token of what it replaces", async () => {
  // Drops the field altogether, which is different from sending `ABSENT` or `UNREAD`. In the pair,
  // the error names this member and not `home`; alone, it replaces the existing file.
  const { expectedByteHash: _none, ...blind } = member("character", "hero", "");

  expect(await save(member("place", "home", ABSENT), blind)).toMatchObject({
    status: "invalid-intent",
    error: expect.stringContaining("'character/hero'"),
  });
  expect(await save(blind)).toMatchObject({ status: "saved", results: [{ created: false }] });
});

test("an entry that could not be read when the world was opened keeps its text", async () => {
  // The file can be read by now, but the sender never saw its text, so the save is still refused.
  expect(await save(member("character", "hero", UNREAD))).toMatchObject({
    status: "editor-stale",
    error: expect.stringContaining("could not read characters/hero.md"),
  });
  expect(await read("characters/hero.md")).toBe(hero);
});

// These members are built while the tests are being collected, before any `root` exists; `member`
// must therefore not touch the disk. The limits are tight: 1001 characters is one too many, and
// `AB` 32 times has the 64 characters of a sha256 in hex, so only its case is wrong.
test.each<[string, EntryIntentMember[], string]>([
  [
    "the same entry twice",
    [member("place", "home", ABSENT), member("place", "home", ABSENT)],
    "appears twice",
  ],
  [
    "a type without a folder",
    [member("ghost", "boo", ABSENT)],
    'no folder registered for entry type "ghost"',
  ],
  ["an id that is a path", [member("place", "../x", ABSENT)], "not a usable object id"],
  [
    "a name that no file is read with",
    [member("place", "home", ABSENT, { name: "a".repeat(1001) })],
    "the name has more than 1000 characters",
  ],
  ["a token in capitals", [member("place", "home", "AB".repeat(32))], "must be sha256 hex"],
])("refuses %s before anything is written", async (_what, members, sentence) => {
  const result = await save(...members);

  expect(result).toMatchObject({
    ok: false,
    status: "invalid-intent",
    error: expect.stringContaining(sentence),
  });
  // Only the folder from the setup remains: no `places` folder was made and no recovery note was
  // left.
  expect(await readdir(root)).toEqual(["characters"]);
});

test.each([".hidden", "deep/down", "deep\\down", "dist"])(
  "an entry is not saved into the folder %s, where no world looks for entries",
  async (folder) => {
    // Calls `persistEntryIntent` directly, because `save` always passes the shared folder map.
    const request = { intent: "Save", subsystem: "test", members: [member("ghost", "lost", ABSENT)] };

    expect(await persistEntryIntent(root, request, { ghost: folder })).toMatchObject({
      status: "invalid-intent",
      error: expect.stringContaining("plain folder name"),
    });
  },
);

// The identity in the old bytes decides. The same one brings them back unchanged, even with
// `object_uid` above `id`; a missing one is filled in from the living file, after the other keys;
// a different one is refused, as is a different `id`.
test.each<[string, string, { status: string; error?: unknown }, string]>([
  [
    "its own bytes",
    `---\nobject_uid: ${uid}\nid: hero\n---\nOlder.\n`,
    { status: "saved" },
    `---\nobject_uid: ${uid}\nid: hero\n---\nOlder.\n`,
  ],
  [
    "the living identity when it had none",
    "---\nid: hero\n---\nOlder.\n",
    { status: "saved" },
    `---\nid: hero\nobject_uid: ${uid}\n---\nOlder.\n`,
  ],
  [
    "nothing when it is another object",
    `---\nid: hero\nobject_uid: ${otherUid}\n---\nOlder.\n`,
    { status: "target-conflict", error: expect.stringContaining("belongs to a different object") },
    hero,
  ],
  [
    "nothing when it is another entry",
    "---\nid: elf\n---\nOlder.\n",
    { status: "target-conflict", error: expect.stringContaining('the Entry "elf", not "hero"') },
    hero,
  ],
])("an earlier version brings back %s", async (_what, restoreBytes, outcome, after) => {
  // `expected` is the token of the file being replaced, not of the old version. The front matter
  // and body are empty, yet the file ends up with the text of `restoreBytes`, so the restored
  // content comes from there.
  const restored = {
    family: "entry",
    type: "character",
    id: "hero",
    frontmatter: {},
    body: "",
    expected: entryByteHash(hero),
    derivation: "authored",
    restoreBytes,
    producedBy: "historical",
  } as const;
  const intent = { intent: "Restore", subsystem: "test", members: [restored] };

  expect(await persistCrossFamilyIntent(root, intent, folders)).toMatchObject(outcome);
  expect(await read("characters/hero.md")).toBe(after);
});
