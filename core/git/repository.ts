/**
 * The world's folder as a git repository. A commit made here holds the files it was asked to commit and nothing else;
 * whatever a person has staged stays staged. Nothing is ever reset, unstaged or rewritten.
 */
import { lstat, rm, writeFile } from "node:fs/promises";
import { uptime } from "node:os";
import path from "node:path";

import type { GitCommitResult, GitStatus } from "../../common/git.ts";
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { mayBeSomethingAt } from "../base/file-presence.ts";
import { isInBin } from "../disk/real-place.ts";
import { wayOutOfGitFolder } from "./git-folder.ts";
import { askGit, gitText, runGit } from "./run-git.ts";

const STARTER_GITIGNORE = "# Tavro local state: uncomment to ignore generated bundles\n# export-bundles/\n";

/** Windows allows 32,767 characters a command. */
const LONGEST_PATH_LIST = 30_000;

/** A world-relative path as git writes it: on a Mac with accents as part of their letters, however the disk has them. */
export function toRepoPath(relativePath: string): string {
  const file = relativePath.replaceAll(path.sep, "/");
  return process.platform === "darwin" ? file.normalize() : file;
}

/** False for a folder that merely lies inside somebody's repository, and on a computer without git. */
export async function isRepo(root: string): Promise<boolean> {
  // Every save asks this, and starting git takes longer than the save.
  if (!(await mayBeSomethingAt(path.join(root, ".git")))) return false;
  try {
    return (await askGit(root, ["rev-parse", "--git-dir"])) === ".git";
  } catch {
    return false;
  }
}

export async function getGitStatus(root: string): Promise<GitStatus> {
  const isRepository = await isRepo(root);
  const listing = isRepository
    ? await gitText(root, [
        "status",
        // Git would look into a repository inside the world by that one's own settings.
        "--ignore-submodules=dirty",
        "--porcelain=v2",
        "--branch",
        "-z",
        "--untracked-files=all",
        "--no-renames",
      ])
    : "";
  return { ...readStatus(listing), isRepo: isRepository };
}

function readStatus(listing: string): Omit<GitStatus, "isRepo"> {
  let branch: string | null = null;
  let ahead = 0;
  let behind = 0;
  const modified: string[] = [];
  const notAdded: string[] = [];
  const deleted: string[] = [];
  const staged: string[] = [];

  for (const record of listing.split("\0")) {
    const fields = record.split(" ");
    const [kind, states = ""] = fields;
    if (kind === "#") {
      const [, header, first = "", second = ""] = fields;
      if (header === "branch.head" && first !== "(detached)") branch = first;
      if (header === "branch.ab") [ahead, behind] = [Number(first), -Number(second)];
    } else if (kind === "?") {
      notAdded.push(record.slice("? ".length));
    } else if (kind === "1" || kind === "u") {
      // A file in conflict has three more fields before its name.
      const file = fields.slice(kind === "1" ? 8 : 10).join(" ");
      if (states.includes("D")) deleted.push(file);
      else if (kind === "u" || /[MT]/.test(states)) modified.push(file);
      if (kind === "1" && !states.startsWith(".")) staged.push(file);
    }
  }
  const changedFiles = modified.length + notAdded.length + deleted.length + staged.length;
  return { branch, ahead, behind, changedFiles, modified, notAdded, deleted, staged };
}

const FIRST_MESSAGE = "Initialise doverodiz repository";

export async function initRepo(root: string): Promise<void> {
  if (await isRepo(root)) return;
  const standing = await lstat(path.join(root, ".git")).catch(() => null);
  // A link or a file names a repository somewhere else, and git would begin one there or add to it.
  if (standing && !standing.isDirectory()) {
    throw new Error("This world's .git leads to another folder, so Tavro keeps no versions of its files.");
  }
  await runGit(root, ["init"]);
  try {
    await writeFile(path.join(root, ".gitignore"), STARTER_GITIGNORE, { flag: "wx" });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  }
  try {
    await runGit(root, ["add", ".gitignore"]);
    await runGit(root, ["commit", "--allow-empty", "-m", FIRST_MESSAGE]);
  } catch (error) {
    if (!(await isRepo(root))) {
      throw new Error(
        `Git keeps no versions in a folder that belongs to somebody else, or lies on a drive without owners. It says what helps:\n\n${messageOf(error)}`,
      );
    }
    // The repository is there, and takes later commits.
    console.warn("[devadidov] git init follow-up commit skipped:", error);
  }
}

/** Two commits at once would lock each other out of the repository. */
const commits = createKeyedQueue();

/** For a quit, which would leave what was saved last out of the history. Null when nothing is being committed. */
export function commitsUnderWay(): Promise<void> | null {
  return commits.allSettled();
}

export function commitPaths(
  root: string,
  relativePaths: readonly string[],
  message: string,
): Promise<GitCommitResult> {
  return commits.run(path.resolve(root), async () => {
    const result = await commitNow(root, relativePaths, message);
    return result.ok || !(await removeAbandonedLocks(root))
      ? result
      : commitNow(root, relativePaths, message);
  });
}

/** Longer than anybody leaves the message of a commit open in an editor. */
const ABANDONED_AFTER_MS = 3_600_000;

/**
 * A git that died with the power leaves its locks behind, and after that no version would ever be kept again. Answers
 * whether there were any.
 */
async function removeAbandonedLocks(root: string): Promise<boolean> {
  if ((await wayOutOfGitFolder(root)) !== null) return false;
  const branch = await askGit(root, ["symbolic-ref", "--quiet", "HEAD"]).catch(() => "");
  const systemStart = Date.now() - uptime() * 1000;
  let isAnyGone = false;
  for (const locked of ["index", "HEAD", branch].filter(Boolean)) {
    const lock = path.join(root, ".git", `${locked}.lock`);
    const since = (await lstat(lock).catch(() => null))?.mtimeMs;
    if (since === undefined) continue;
    // The clock may have been put back meanwhile.
    if (since >= systemStart && Math.abs(Date.now() - since) < ABANDONED_AFTER_MS) continue;
    await rm(lock, { force: true });
    isAnyGone = true;
  }
  return isAnyGone;
}

async function commitNow(
  root: string,
  relativePaths: readonly string[],
  message: string,
): Promise<GitCommitResult> {
  if (!(await isRepo(root))) return { ok: false, committed: false, reason: "not a git repository" };
  if (!Array.isArray(relativePaths) || relativePaths.some((file) => typeof file !== "string")) {
    throw new TypeError("the files to commit are not a list of paths");
  }
  if (relativePaths.length === 0) return { ok: true, committed: false, reason: "no paths supplied" };
  const files = relativePaths.map(toRepoPath);

  let step = "git commit";
  try {
    await finishBeginning(root);
    step = "git add";
    await stage(root, files);
    step = "git diff";
    // These commands take no list from their input.
    const staged = await namesAmong(root, files, ["diff", "--cached", "--name-only", "--no-renames"]);
    if (staged.size === 0) return { ok: true, committed: false, reason: "nothing staged" };
    step = "git commit";
    await runWithPaths(root, ["commit", "-m", message], [...staged]);
    return { ok: true, committed: true, commitHash: await askGit(root, ["rev-parse", "HEAD"]) };
  } catch (error) {
    return { ok: false, committed: false, reason: `${step} failed: ${messageOf(error)}` };
  }
}

/**
 * The first version of a large world takes long. Where Tavro ended before it was done, every text is staged and in no version,
 * and the one that is committed next would lose what it said then.
 */
async function finishBeginning(root: string): Promise<void> {
  if ((await askGit(root, ["log", "-1", "--format=%s"]).catch(() => "")) !== FIRST_MESSAGE) return;
  const staged = await gitText(root, ["diff", "--cached", "--name-only"]);
  if (staged !== "") await runGit(root, ["commit", "-m", "As it was when its history began"]);
}

const TEXT = /\.(?:md|ya?ml|json)$/i;

/**
 * Git takes nothing of a list with a file that is gone and never had a version, such as a picture that went to the Bin. So
 * that the others get theirs, such files are left out then, and with them the pictures that git does not know yet, and
 * what the person has it ignore of the Bin. No other text may be missed.
 */
async function stage(root: string, files: string[]): Promise<void> {
  try {
    await runWithPaths(root, ["add", "--all"], files);
  } catch (error) {
    const known = await namesAmong(root, files, ["ls-files", "--cached"]);
    const added = await namesAmong(root, files, ["ls-files", "--others", "--exclude-standard"]);
    const canTake = (file: string) => known.has(file) || (added.has(file) && TEXT.test(file));
    const leftOut = files.filter((file) => !canTake(file));
    if (leftOut.length === 0) throw error;
    for (const file of leftOut) {
      const isNeeded = TEXT.test(file) && !isInBin(file);
      if (isNeeded && (await mayBeSomethingAt(path.join(root, file)))) throw error;
    }
    const rest = files.filter(canTake);
    if (rest.length > 0) await runWithPaths(root, ["add", "--all"], rest);
  }
}

async function runWithPaths(root: string, command: string[], files: string[]): Promise<void> {
  if (inCommands(files).length === 1) await runGit(root, [...command, "--", ...files]);
  else await runGit(root, [...command, "--pathspec-from-file=-", "--pathspec-file-nul"], files.join("\0"));
}

/** The files that a command lists, of those it is asked about. */
async function namesAmong(root: string, files: string[], command: string[]): Promise<Set<string>> {
  const names = new Set<string>();
  for (const some of inCommands(files)) {
    const listing = await gitText(root, [...command, "-z", "--", ...some]);
    for (const name of listing.split("\0")) if (name !== "") names.add(name);
  }
  return names;
}

/** The paths in portions that each fit one command. */
export function inCommands(files: readonly string[]): string[][] {
  const portions: string[][] = [[]];
  let length = 0;
  for (const file of files) {
    // Quotation marks and a blank come with each.
    length += file.length + 3;
    if (length > LONGEST_PATH_LIST) {
      portions.push([]);
      length = file.length + 3;
    }
    portions.at(-1)?.push(file);
  }
  return portions;
}
