/*
 * Lands writes in a real temporary folder and compares every file in it afterwards, so a forgotten
 * staged file or record shows up as an extra entry. Some tests call commitPreparedWrites in one
 * go; others use landAfter, which stages, lets something else change the disk and then publishes.
 * Disk faults and odd platforms are imitated by replacing functions of node:fs, and a change right
 * after publishing by the landing observer.
 */
import { createHash } from "node:crypto";
import fs from "node:fs";
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";

import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { LONGEST_YAML } from "../../common/markdown-text.ts";
import { ABSENT } from "../../common/persistence.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { entryByteHash } from "./byte-token.ts";
import { setLandingObserver } from "./landing-observer.ts";
import {
  commitPreparedWrites,
  publishExclusively,
  publishStagedWrites,
  stagePreparedWrites,
} from "./landing.ts";
import type { PreparedWrite } from "./persistence-types.ts";
import { RECOVERY_PREFIX } from "./recovery-records.ts";

let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), "tavro-landing-"));
});

afterEach(async () => {
  // The observer is shared by all landings in the process, so it must not outlive the test that
  // set it.
  setLandingObserver(null);
  await rm(root, { recursive: true, force: true });
});

async function put(path: string, content: string): Promise<void> {
  await mkdir(dirname(join(root, path)), { recursive: true });
  await writeFile(join(root, path), content);
}

/** Every file of the world with its text; the recovery record by its prefix alone. */
async function world(): Promise<Record<string, string>> {
  // Folders are left out, so an empty folder that stays behind goes unnoticed by these
  // comparisons.
  const items = await readdir(root, { recursive: true, withFileTypes: true });
  const files = items.filter((item) => item.isFile()).map((item) => join(item.parentPath, item.name));
  const pairs = await Promise.all(
    files.map(async (file) => [file.slice(root.length + 1), await readFile(file, "utf8")]),
  );
  // The rest of a record's name and its content are dropped, so tests can expect a fixed key with
  // an empty text. Several records would collapse into that one key.
  return Object.fromEntries(
    pairs.map(([path, text]) => (path!.startsWith(RECOVERY_PREFIX) ? [RECOVERY_PREFIX, ""] : [path, text])),
  );
}

/**
 * A `before` of null plans a new file; any text, even an empty one, plans a replacement of exactly
 * those bytes.
 */
const write = (relativePath: string, before: string | null, after: string): PreparedWrite => ({
  relativePath,
  currentByteHash: before === null ? ABSENT : entryByteHash(before),
  proposedBytes: after,
  proposedByteHash: entryByteHash(after),
});

/**
 * The hash of `before` stays as the condition for removing the file; only the result becomes
 * ABSENT, which overrides the hash of the empty text.
 */
const removal = (relativePath: string, before: string): PreparedWrite => ({
  ...write(relativePath, before, ""),
  proposedByteHash: ABSENT,
  remove: true,
});

/** Lands `writes`, with `meanwhile` happening after they were planned and staged. */
async function landAfter(writes: PreparedWrite[], meanwhile: () => Promise<void>) {
  const staging = await stagePreparedWrites(root, writes);
  // Throws, so that a failed staging cannot pass for the refusal at publishing that a test is
  // after.
  if (!staging.ok) throw new Error("staging failed");
  await meanwhile();
  return publishStagedWrites(root, writes, staging.staged, { executor: "ordinary" });
}

/**
 * Each of the 300 rounds wraps the value in a list within a map: two rounds give { a: [{ a: ["x"]
 * }] }. The text stays small, so it is the depth that is refused and not the size.
 */
const deep = yamlCompat.dump(Array.from({ length: 300 }).reduce((inner) => ({ a: [inner] }), "x"));
// The row with "é" has about half as many characters as LONGEST_YAML, but each takes two bytes in
// UTF-8, which puts it just over. It would slip past a limit that counted characters.
test.each([
  ["_enums/names.yaml", "#".repeat(4 * LONGEST_YAML + 1), "be larger"],
  ["relationships/types.yaml", "é".repeat(LONGEST_YAML / 2 + 1), "be larger"],
  ["places/mill.md", `---\nnotes: ${"x".repeat(LONGEST_YAML)}\n---\n`, "be larger"],
  ["places/ford.md", `---\n${deep}---\n`, "hold lists within lists that are deeper"],
  ["_enums/names.yaml", deep, "hold lists within lists that are deeper"],
])(
  "%s is not written as it could not be read, and the next save finds the world as it was",
  async (path, text, what) => {
    // a.md is fine by itself and comes first, but one unreadable result refuses the whole save, so
    // it must not appear either.
    const outcome = await commitPreparedWrites(root, [write("a.md", null, "new"), write(path, null, text)]);
    expect(outcome).toMatchObject({
      outcome: "stage-failed",
      message: `With this change, ${path} would ${what} than Tavro can read`,
    });
    expect(await world()).toEqual({});
    // Long texts and long lists are read all the same.
    const long = "x".repeat(LONGEST_YAML + 1);
    const writes = ["a.md", "_config/installed-packs.yaml"].map((one) => write(one, null, long));
    expect((await commitPreparedWrites(root, writes)).outcome).toBe("landed");
  },
);

test("a new file whose path was taken refuses the whole landing and leaves no trace of it", async () => {
  await put("a.md", "old");
  const writes = [write("a.md", "old", "new"), write("b.md", null, "ours"), write("c.md", null, "ours")];

  // New files go before replacements, so a.md is still old when c.md is refused. The expected
  // world has no b.md: our own new files are withdrawn, while the rival's c.md stays.
  const outcome = await landAfter(writes, () => put("c.md", "theirs"));

  expect(outcome).toMatchObject({ outcome: "create-claimed", relativePath: "c.md" });
  expect(await world()).toEqual({ "a.md": "old", "c.md": "theirs" });
});

test("a file edited after its removal was planned stays, and so does everything else", async () => {
  await put("a.md", "old");
  // Together these two move a file. The removal comes last, so when it is refused only the new
  // copy has to be withdrawn, and the edited original remains the one file.
  const writes = [write("copy.md", null, "old"), removal("a.md", "old")];

  const outcome = await landAfter(writes, () => put("a.md", "edited"));

  expect(outcome).toMatchObject({ outcome: "target-changed", relativePath: "a.md" });
  expect(await world()).toEqual({ "a.md": "edited" });
});

test("once an existing file was replaced, a refused removal leaves the record for recovery", async () => {
  await put("a.md", "old");
  await put("list.md", "a");
  // The removal is listed first but carried out last. By the time it is refused, list.md has
  // already lost its old bytes, so the landing can no longer be withdrawn and has to stay on
  // record.
  const writes = [removal("a.md", "old"), write("list.md", "a", "none")];

  const outcome = await landAfter(writes, () => put("a.md", "edited"));

  expect(outcome).toMatchObject({ outcome: "interrupted", touchedPaths: ["list.md"] });
  expect(await world()).toEqual({ "a.md": "edited", "list.md": "none", [RECOVERY_PREFIX]: "" });
});

test("a file changed right after it was published is not reported as saved, and neither text is lost", async () => {
  // Runs after a.md was published and before it is read back, which is the moment when another
  // program's write would otherwise be taken for a successful save.
  setLandingObserver(() => put("a.md", "somebody else's"));

  const outcome = await commitPreparedWrites(root, [write("a.md", null, "ours")]);

  // The name is looked up by its beginning because the rest is not fixed. The message has to give
  // this same name, so that the person can find the text.
  const ours = (await readdir(root)).find((name) => name.startsWith("a.md.other-version"))!;
  expect(outcome).toEqual({
    outcome: "landed-bytes-differ",
    touchedPaths: ["a.md"],
    relativePath: "a.md",
    message: expect.stringContaining(`kept beside it as ${ours}`),
  });
  expect(await world()).toEqual({ "a.md": "somebody else's", [ours]: "ours", [RECOVERY_PREFIX]: "" });
});

test("a refused save is not said to be over while its record could still bring it back", async () => {
  await put("a.md", "old");
  // With every unlink failing, neither staged files nor the record can be cleared away by it. The
  // changed a.md alone would give a plain refusal; the record that stays makes it "interrupted",
  // with no touched paths.
  const remove = vi.spyOn(fs, "unlinkSync").mockImplementation(() => {
    throw Object.assign(new Error("unlink a"), { code: "EIO" });
  });
  const outcome = await landAfter([write("a.md", "old", "ours")], () => put("a.md", "theirs"));
  remove.mockRestore();

  const message = expect.stringContaining("prepared. The disk reported a fault (EIO)");
  expect(outcome).toMatchObject({ outcome: "interrupted", touchedPaths: [], message });
  // A partial match, since staged files that could not be removed may be there as well.
  expect(await world()).toMatchObject({ "a.md": "theirs", [RECOVERY_PREFIX]: "" });
});

test("a picture that changed since it was chosen is not imported", async () => {
  await put("source.png", "changed");
  // The bytes come from `opaqueSource`, not from the empty text. The hash is that of "chosen"
  // while the file now holds "changed", so staging refuses, and the entry a.md that goes with the
  // picture is not written either.
  const picture = {
    ...write("images/a.png", null, ""),
    proposedByteHash: createHash("sha256").update("chosen").digest("hex"),
    opaqueSource: join(root, "source.png"),
  };

  const outcome = await commitPreparedWrites(root, [write("a.md", null, "its entry"), picture]);

  expect(outcome).toMatchObject({
    outcome: "stage-failed",
    message: expect.stringContaining("the source file changed"),
  });
  expect(await world()).toEqual({ "source.png": "changed" });
});

test("publishing a file never replaces what stands at its path", async () => {
  await put("ours", "ours");
  await put("taken", "theirs");

  // A rejection must leave both files as they were: recovery calls the same function and relies on
  // that to keep its staged file beside a rival's.
  await expect(publishExclusively(join(root, "ours"), join(root, "taken"))).rejects.toMatchObject({
    code: "EEXIST",
  });

  expect(await world()).toEqual({ ours: "ours", taken: "theirs" });
});

test.each(["EPERM", "EISDIR"])(
  "a disk without hard links (%s) takes new files, and keeps what is there",
  async (code) => {
    const link = vi.spyOn(fs, "linkSync").mockImplementation(() => {
      throw Object.assign(new Error("no second names here"), { code });
    });
    // Named imports from node:fs are separate bindings that do not follow a change to the fs
    // object. Without this call, code that imports linkSync by name would still reach the real
    // one.
    syncBuiltinESMExports();
    try {
      await put("old.md", "old");
      const writes = [write("a.md", null, "ours"), write("old.md", "old", "new")];
      expect(await commitPreparedWrites(root, writes)).toMatchObject({ outcome: "landed" });

      // The way that does without links must also refuse a taken path; a plain rename would
      // replace "theirs" without an error.
      const outcome = await landAfter([write("b.md", null, "ours")], () => put("b.md", "theirs"));
      expect(outcome).toMatchObject({ outcome: "create-claimed" });
      expect(await world()).toEqual({ "a.md": "ours", "b.md": "theirs", "old.md": "new" });
    } finally {
      link.mockRestore();
      // Restoring the spy repairs only the fs object; this second call gives the named imports the
      // real function back for later tests.
      syncBuiltinESMExports();
    }
  },
);

test("a file that another program writes while the new one is flushed is not overwritten", async () => {
  await put("a.md", "old");
  // b.md is new and goes first. Since a.md is refused before any existing file was replaced, b.md
  // can be withdrawn and the outcome is "target-changed", not "interrupted".
  const writes = [write("b.md", null, "ours"), write("a.md", "old", "ours")];

  const outcome = await landAfter(writes, () => put("a.md", "theirs"));

  expect(outcome).toMatchObject({ outcome: "target-changed", relativePath: "a.md" });
  expect(await world()).toEqual({ "a.md": "theirs" });
});

test("a world whose folder was renamed does not come back as a folder with one file", async () => {
  await rm(root, { recursive: true });

  // Creating missing parent folders up to and including the root would make this save succeed in a
  // folder that nobody opens any more.
  expect(await commitPreparedWrites(root, [write("a.md", null, "ours")])).toMatchObject({
    outcome: "stage-failed",
  });
  await expect(stat(root)).rejects.toThrow("ENOENT");
});

test("a file whose name is as long as a disk allows can be saved and removed", async () => {
  // "海" takes three bytes in UTF-8, so the name has 84 × 3 + 3 = 255 bytes, the most that common
  // file systems allow. A temporary name made by adding to it would be too long. The extra "x"
  // below makes 256.
  const name = `${"海".repeat(84)}.md`;
  await put(name, "old");

  expect(await commitPreparedWrites(root, [write(name, "old", "new")])).toMatchObject({ outcome: "landed" });
  expect(await commitPreparedWrites(root, [removal(name, "new")])).toMatchObject({ outcome: "landed" });
  const tooLong = [write(`${name}x`, null, "new")];
  expect(await commitPreparedWrites(root, tooLong)).toMatchObject({ outcome: "stage-failed" });
  expect(await world()).toEqual({});
});

test("a name that is too long for Windows, which only says that nothing is there, is refused before anything lands", async () => {
  const { lstatSync } = fs;
  const name = `${"a".repeat(253)}.md`;
  const look = vi
    .spyOn(fs, "lstatSync")
    .mockImplementation(((path: string, options: object) =>
      path.endsWith(name) ? undefined : lstatSync(path, options)) as typeof lstatSync);
  syncBuiltinESMExports();
  try {
    // The long name has 253 + 3 = 256 characters. To the landing it looks like a free path, so the
    // refusal has to come before a.md is published.
    const writes = [write("a.md", null, "its link"), write(name, null, "new")];
    expect(await commitPreparedWrites(root, writes)).toMatchObject({ outcome: "stage-failed" });
    expect(await world()).toEqual({});
  } finally {
    look.mockRestore();
    syncBuiltinESMExports();
  }
});

test("a replaced file keeps its access rights", async () => {
  await put("diary.md", "old");
  // The new bytes arrive in another file that takes the old one's place, so its rights would be
  // the default ones unless they were carried over.
  await chmod(join(root, "diary.md"), 0o600);

  expect(await commitPreparedWrites(root, [write("diary.md", "old", "new")])).toMatchObject({
    outcome: "landed",
  });
  expect((await stat(join(root, "diary.md"))).mode & 0o777).toBe(0o600);
});

// Root may write everything.
test.skipIf(process.getuid?.() === 0)("a read-only file refuses the save and blocks no other", async () => {
  await put("a.md", "old");
  await chmod(join(root, "a.md"), 0o444);
  // On POSIX systems a rename over a read-only file succeeds if the folder is writable, so the
  // refusal cannot be left to the rename. It comes at staging, before b.md lands, and leaves no
  // record behind.
  const writes = [write("b.md", null, "ours"), write("a.md", "old", "ours")];

  expect(await commitPreparedWrites(root, writes)).toMatchObject({ outcome: "stage-failed" });
  expect(await world()).toEqual({ "a.md": "old" });
});
