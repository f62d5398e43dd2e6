/*
 * Runs restores against a real Git repository in a temporary folder that is made anew for each
 * test. `save` builds the history, one commit per call, and the hash it returns is what a test
 * hands to a restore. The `restore` helper takes the expected token from the file's present bytes,
 * so the tests about stale tokens and missing files call `restoreFileToCommit` directly. Refusals
 * are compared by kind and by a piece of their reason.
 */
import { mkdir, mkdtemp, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { entryByteHash } from "../disk/byte-token.ts";
import { commitPaths, initRepo } from "./repository.ts";
import { restoreFileToCommit } from "./restore.ts";

/** A name that another program gave it. */
const HARBOUR = "places/Old Harbour.md";
const UID = "0b0e3a4c-1111-4222-8333-444455556666";
const OTHER_UID = "0b0e3a4c-1111-4222-8333-777788889999";
const MAPS = { folderToType: { places: "place" }, typeToFolder: { place: "places" } };

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "git-restore-"));
  // Git prefers these variables to its settings, so the commits do not depend on who runs the
  // tests.
  for (const role of ["AUTHOR", "COMMITTER"]) {
    vi.stubEnv(`GIT_${role}_NAME`, "Writer");
    vi.stubEnv(`GIT_${role}_EMAIL`, "writer@example.test");
  }
  await initRepo(world);
  // `write` makes no folders, so this one has to exist before the first save.
  await mkdir(path.join(world, "places"));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(world, { recursive: true, force: true });
});

const write = (file: string, text: string | Buffer) => writeFile(path.join(world, file), text);
const read = (file: string) => readFile(path.join(world, file), "utf8");

async function save(file: string, text: string | Buffer): Promise<string> {
  await write(file, text);
  const result = await commitPaths(world, [file], "Save");
  // Without a commit there is no hash to restore from, so a failed setup ends the test here.
  if (!result.committed) throw new Error(result.reason);
  return result.commitHash;
}

/** Restores over what the file holds now, as a screen does that has just read it. */
const restore = async (file: string, commit: string) =>
  restoreFileToCommit(world, file, commit, entryByteHash(await read(file)), MAPS);

test("an earlier version comes back byte for byte", async () => {
  // The byte order mark, CRLF line ends, extra spaces, YAML comment and missing final newline are
  // details that writing the frontmatter out anew could change.
  const first = "\uFEFF---\r\nname:   Harbour # mine\r\nobject_uid: " + UID + "\r\n---\r\nOld words.";
  const commit = await save(HARBOUR, first);
  await save(HARBOUR, `---\nname: Port\nobject_uid: ${UID}\n---\nNew words.\n`);

  // Eight digits go in, yet the result must name the full commit id.
  const result = await restore(HARBOUR, commit.slice(0, 8));
  expect(result).toEqual({
    ok: true,
    kind: "restored",
    relativePath: HARBOUR,
    commit,
    token: entryByteHash(first),
    identityCarriedForward: false,
  });
  expect(await read(HARBOUR)).toBe(first);
  // The file already holds that version now, so the second restore has nothing to write and
  // reports the same token.
  expect(await restore(HARBOUR, commit)).toMatchObject({ kind: "unchanged", token: entryByteHash(first) });
});

test("a version from before identities takes on the entry's own", async () => {
  // This version has no `object_uid`, so the restored file must differ from it by the identity
  // taken from the current one.
  const commit = await save(HARBOUR, "---\nname: Harbour\n---\nOld words.\n");
  await save(HARBOUR, `---\nname: Port\nobject_uid: ${UID}\n---\n`);
  expect(await restore(HARBOUR, commit)).toMatchObject({ kind: "restored", identityCarriedForward: true });
  expect(await read(HARBOUR)).toContain(UID);
  expect(await read(HARBOUR)).toContain("Old words.");
});

test("what was written since the history was opened is never replaced", async () => {
  const commit = await save(HARBOUR, "Old words.");
  await write(HARBOUR, "Words seen.");
  const seen = entryByteHash("Words seen.");
  await write(HARBOUR, "Words from elsewhere.");
  // A token of bytes since replaced, the word "absent" and no token at all must each leave the
  // file alone.
  for (const expected of [seen, "absent", undefined as unknown as string]) {
    const result = await restoreFileToCommit(world, HARBOUR, commit, expected, MAPS);
    expect(result).toMatchObject({ ok: false, kind: "changed-since-opened" });
  }
  expect(await read(HARBOUR)).toBe("Words from elsewhere.");
});

test("what cannot be brought back is refused, says why, and stays as it is", async () => {
  // Made before the first save of `HARBOUR`, so that file does not exist at this commit.
  const before = await save("places/other.md", "x");
  const broken = await save(HARBOUR, "---\nname: [\n---\n");
  // Neither byte can occur in UTF-8, so strict decoding has to fail.
  const binary = await save(HARBOUR, Buffer.from([0xff, 0xfe]));
  const stranger = await save(HARBOUR, `---\nobject_uid: ${OTHER_UID}\n---\n`);
  const now = `---\nobject_uid: ${UID}\n---\n`;
  await save(HARBOUR, now);

  // "HEAD" would mean something to Git but is refused by its form; "0000000" has the right form
  // and is refused only after the history is asked.
  const refusals: [commit: string, kind: string, reason: string][] = [
    ["HEAD", "invalid-commit", "that is not a commit id (hexadecimal only)"],
    ["0000000", "invalid-commit", "commit 0000000 is not in this world's history"],
    [before, "historical-absent", `not saved under this file name at commit ${before.slice(0, 7)}`],
    [broken, "historical-unreadable", "has YAML Tavro cannot read"],
    [binary, "historical-unreadable", "is not text"],
    [stranger, "identity-mismatch", "belongs to a different object"],
  ];
  for (const [commit, kind, reason] of refusals) {
    const result = await restore(HARBOUR, commit);
    expect(result).toMatchObject({ ok: false, kind, reason: expect.stringContaining(reason) });
  }
  expect(await read(HARBOUR)).toBe(now);
});

test("only entries of the world itself can be brought back", async () => {
  const commit = await save(HARBOUR, "x");
  // The file stays in the history but leaves the disk, which makes the first case "not-live".
  await rm(path.join(world, HARBOUR));
  await symlink(tmpdir(), path.join(world, "out"));
  // ".HALVEK/x" shows that letter case does not matter for the guarded folders. "constructor/x.md"
  // would find an inherited member if the folder maps were read without `ownValue`.
  const refusals: [file: string, kind: string, reason: string][] = [
    [HARBOUR, "not-live", "comes back from the Bin"],
    ["../x.md", "unsafe-path", "leaves this world folder"],
    [".HALVEK/x", "unsafe-path", "never restored over"],
    ["out/x.md", "unsafe-path", "symbolic link"],
    ["_schemas/character.yaml", "unsupported-target", "is an entry type;"],
    ["readme.md", "unsupported-target", "is a file at the world root;"],
    ["places/sub/x.md", "unsupported-target", "is not an Entry;"],
    ["constructor/x.md", "unsupported-target", "is not an Entry;"],
  ];
  for (const [file, kind, reason] of refusals) {
    // Each case is refused before tokens are compared, so one token serves for all.
    const result = await restoreFileToCommit(world, file, commit, entryByteHash("x"), MAPS);
    expect(result).toMatchObject({ ok: false, kind, reason: expect.stringContaining(reason) });
  }
});
