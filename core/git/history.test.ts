/*
 * Runs the functions that read versions, drafts, old file contents and commit facts against real
 * git repositories, so that git's own output is under test and not an imitation of it. Before each
 * test a new temporary folder becomes a repository and its path goes into the shared variable
 * world, which the helpers read when they are called; afterwards the folder is deleted. Tests that
 * need a past make it with commitPaths or with git itself, then compare the answers with commit
 * ids they kept. Two tests only judge strings and leave the repository alone.
 */
import { execFileSync } from "node:child_process";
import { mkdir, mkdtemp, rename, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";

import { draftNameProblem } from "../../common/git.ts";
import {
  commitPrecedes,
  commitRemovesAHolderOf,
  isNewToHistory,
  resolveCommitOid,
  topLevelObjectUid,
} from "./commit-questions.ts";
import { draftFileKey, draftPathOf, draftsForFile, markDraft } from "./drafts.ts";
import { firstAddOfFile, logForFile } from "./file-history.ts";
import { fileAtCommit, historicalBlob } from "./historical-blob.ts";
import { commitPaths, initRepo } from "./repository.ts";
import { restorePathProblem } from "./restore-path.ts";

let world: string;
beforeEach(async () => {
  world = await mkdtemp(path.join(tmpdir(), "git-history-"));
  // Git takes these variables before any configured name, so commits work on a computer where git
  // knows nobody, and the author is known beforehand.
  for (const role of ["AUTHOR", "COMMITTER"]) {
    vi.stubEnv(`GIT_${role}_NAME`, "Writer");
    vi.stubEnv(`GIT_${role}_EMAIL`, "writer@example.test");
  }
  // This already makes a commit with a .gitignore in it, so HEAD exists before a test saves
  // anything.
  await initRepo(world);
  await mkdir(path.join(world, "places"));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await rm(world, { recursive: true, force: true });
});

const git = (...args: string[]): string => execFileSync("git", args, { cwd: world, encoding: "utf8" }).trim();

/**
 * Gives back the id of the new commit. Saving a text that is already committed throws "nothing
 * staged", so each call must change the file.
 */
async function save(file: string, text: string, message = "Save"): Promise<string> {
  await writeFile(path.join(world, file), text);
  const result = await commitPaths(world, [file], message);
  if (!result.committed) throw new Error(result.reason);
  return result.commitHash;
}

/** A rename in the application that rewrites the whole text with it, so that git sees two unrelated files. */
async function renameAndRewrite(from: string, to: string): Promise<void> {
  await rename(path.join(world, `places/${from}.md`), path.join(world, `places/${to}.md`));
  // The new text shares no content with the old one, so git's comparison of contents cannot pair
  // the two files.
  await writeFile(path.join(world, `places/${to}.md`), `nothing of what ${to} was before\n`);
  // Both names go into one commit; with the new one alone, the old file's removal would stay
  // uncommitted.
  const files = [`places/${from}.md`, `places/${to}.md`];
  await commitPaths(world, files, `Change file name place ${from} → ${to}`);
}

test("history and drafts follow a document through a change of its name", async () => {
  const first = await save("places/Ærø.md", "a\nb\nc\nd\n");
  const draft = await markDraft(world, "places/Ærø.md", " #1 for the editor ");
  // The text was committed just before, so the draft points at that commit and makes none of its
  // own.
  expect(draft).toMatchObject({ ok: true, commit: first, committedNow: false });
  await renameAndRewrite("Ærø", "harbour");
  // The tab checks that a message holding a separator character comes back whole.
  await save("places/harbour.md", "a new text\n", "Tabs\tstay");

  const versions = await logForFile(world, "places/harbour.md");
  // Newest first, and each version carries the path that the file had then, which is what reading
  // its old text needs.
  expect(versions.map((version) => [version.path, version.message])).toEqual([
    ["places/harbour.md", "Tabs\tstay"],
    ["places/harbour.md", "Change file name place Ærø → harbour"],
    ["places/Ærø.md", "Save"],
  ]);
  expect(versions[2]).toMatchObject({ hash: first, author: "Writer" });
  // A limit of 0 still gives one version, not an empty list.
  expect(await logForFile(world, "places/harbour.md", 0)).toHaveLength(1);
  expect(await firstAddOfFile(world, "places/harbour.md")).toEqual({ hash: first, path: "places/Ærø.md" });
  expect(await draftsForFile(world, "places/harbour.md")).toMatchObject([
    { name: "#1 for the editor", commit: first },
  ]);
});

test("a draft takes in what is not committed yet, and each gets a tag of its own", async () => {
  await writeFile(path.join(world, "places/a.md"), "1");
  await writeFile(path.join(world, "places/b.md"), "1");
  const now = new Date("2026-01-02T03:04:05.006Z");
  const one = await markDraft(world, "places/a.md", "One", now);
  // The tag holds the file's key and the digits of the UTC time down to the millisecond:
  // 03:04:05.006 ends it as 030405006.
  expect(one).toMatchObject({ ok: true, tag: "tavro-draft/a/20260102030405006", committedNow: true });
  // Same file and same millisecond would give the same tag, so the second one gets "-2".
  expect(await markDraft(world, "places/a.md", "Two", now)).toMatchObject({
    tag: "tavro-draft/a/20260102030405006-2",
  });
  // The draft committed a.md by itself; b.md is still untracked.
  expect(git("status", "--porcelain")).toBe("?? places/b.md");
  expect((await draftsForFile(world, "places/a.md")).map(({ name }) => name).toSorted()).toEqual([
    "One",
    "Two",
  ]);
  expect(await markDraft(world, "places/c.md", "One")).toMatchObject({ reason: "no-history" });
  expect(await markDraft(world, "../a.md", "One")).toMatchObject({ reason: "bad-request" });
});

test("what may be a draft's name and document", () => {
  // The limit includes 120 itself.
  expect(draftNameProblem("x".repeat(120))).toBeNull();
  expect(draftNameProblem("x".repeat(121))).toBe("Keep the name to 120 characters or fewer.");
  // A line break at the end is refused, not trimmed away as blanks are.
  expect(draftNameProblem("Final\n")).toBe("The name cannot hold tabs or line breaks.");
  // Refused in turn are a dot segment, a way out of the world, another file type, a drive letter
  // and an absolute path.
  for (const file of ["notes/./a.md", "../a.md", "a.txt", "C:x.md", "/a.md"])
    expect(draftPathOf(file)).toBeNull();
  expect(draftPathOf("places\\harbour.md")).toBe("places/harbour.md");
  // Only the file's own name counts. Runs of characters outside plain letters and digits become
  // one hyphen, and hyphens at the ends go: "Ærø Notes" gives "r-notes". Where nothing is left, as
  // with "---", the key is "document".
  expect([draftFileKey("Ærø Notes.md"), draftFileKey("x/---.md")]).toEqual(["r-notes", "document"]);
});

test("an old version is read byte for byte, by its literal name, and only from inside the world", async () => {
  await writeFile(path.join(world, "places/a1.md"), "other");
  // Read as a pattern, a[1].md would match a1.md, whose text differs. The byte 0xff occurs in no
  // valid UTF-8, so decoding on the way would change the content.
  await writeFile(path.join(world, "places/a[1].md"), Buffer.from([0xef, 0xbb, 0xbf, 0xff, 0x0a]));
  await symlink("a1.md", path.join(world, "places/link.md"));
  git("add", ".");
  git("commit", "-qm", "x");
  // historicalBlob takes only a whole commit id, while fileAtCommit below resolves a shortened one
  // first.
  const oid = git("rev-parse", "HEAD");

  const blob = await historicalBlob(world, oid, "places/a[1].md");
  expect(blob).toEqual({ kind: "present", bytes: Buffer.from([0xef, 0xbb, 0xbf, 0xff, 0x0a]) });
  expect(await historicalBlob(world, oid, "places/a*.md")).toEqual({ kind: "absent" });
  expect(await historicalBlob(world, oid, "places/link.md")).toMatchObject({ kind: "not-a-file" });
  expect(await fileAtCommit(world, "places/a1.md", oid.slice(0, 8))).toBe("other");
  // The commit does hold a .gitignore, but HEAD is a name and not an id, so it resolves to
  // nothing.
  expect(await fileAtCommit(world, "places/../.gitignore", "HEAD")).toBeNull();
});

test("a path from the page stays inside the world and off the records of its history", async () => {
  await symlink(tmpdir(), path.join(world, "out"));
  // The first member is unknown because the check also has to cope with values that are no proper
  // path. The last row names a folder that does not exist yet, which is no obstacle.
  const problems: [file: unknown, problem: string | null][] = [
    [" ", "no file was named"],
    ["a\0", "the path contains a NUL byte"],
    ["/etc/passwd", "the path is absolute; a restore names a file inside this world"],
    ["c:x", "the path is absolute; a restore names a file inside this world"],
    ["places/../../x", "the path leaves this world folder"],
    ["places/..", "the path names the world folder itself, not a file in it"],
    ["places/../.GIT/config", "files under .GIT/ are Tavro's and Git's own records, never restored over"],
    ["out/x.md", "out is a symbolic link; a restore never writes through one"],
    ["places/new/x.md", null],
  ];
  for (const [file, problem] of problems) expect(await restorePathProblem(world, file)).toBe(problem);
});

test("questions about commits are answered from what git says, and a doubt is a no", async () => {
  const uid = "0b0e3a4c-1111-4222-8333-444455556666";
  // The quotation marks and the YAML comment must not become part of the identity.
  const first = await save("places/a.md", `---\nobject_uid: "${uid}" # mine\n---\n`);
  await rm(path.join(world, "places/a.md"));
  const removal = await commitPaths(world, ["places/a.md"], "Remove");
  const second = git("rev-parse", "HEAD");
  expect(removal.committed).toBe(true);

  expect(await resolveCommitOid(world, first.slice(0, 7))).toBe(first);
  // In turn: a name, one digit fewer than the seven that suffice, capital letters, something git
  // could take for an option, and an id that no commit has.
  for (const ref of ["HEAD", first.slice(0, 6), first.toUpperCase(), "-abcdef0", "0000000"]) {
    expect(await resolveCommitOid(world, ref)).toBeNull();
  }
  expect(await commitPrecedes(world, first, second)).toBe(true);
  expect(await commitPrecedes(world, second, first)).toBe(false);
  expect(await commitRemovesAHolderOf(world, second, uid)).toBe(true);
  // The first commit added the file with this identity, so it removes no holder of it.
  expect(await commitRemovesAHolderOf(world, first, uid)).toBe(false);
  // A ref that is no commit id is an error here, not a false.
  await expect(commitRemovesAHolderOf(world, "HEAD", uid)).rejects.toThrow("not a saved version");

  await writeFile(path.join(world, ".gitignore"), "ignored.md\n");
  await writeFile(path.join(world, "ignored.md"), "");
  // Git by default prints such a name in quotation marks with escapes, so comparing that output
  // with the plain name would fail.
  await writeFile(path.join(world, 'Ærø "x".md'), "");
  expect(await isNewToHistory(world, 'Ærø "x".md')).toBe(true);
  expect(await isNewToHistory(world, "ignored.md")).toBe(false);
});

// A byte order mark and Windows line ends do not hide the front matter, and the indented
// object_uid belongs to map, so the later one at the top level counts.
test("an identity counts only where it is the file's own", () => {
  expect(
    topLevelObjectUid("\uFEFF---\r\nmap:\r\n  object_uid: no\r\nobject_uid: 'yes'\r\n---\r\n", "a.md"),
  ).toBe("yes");
  expect(topLevelObjectUid("---\nname: A\n---\nobject_uid: body\n", "a.md")).toBeNull();
  expect(topLevelObjectUid("object_uid: x\n", "a.md")).toBeNull();
  // A YAML file is front matter as a whole and needs no dashes; the case of its extension does not
  // matter.
  expect(topLevelObjectUid("id: a\nobject_uid: x\n", "a.YML")).toBe("x");
});
