/**
 * The versions of one file, newest first, across changes of its name. Git follows a file whose text stayed alike. It
 * cannot follow one that was renamed and rewritten together, but for a rename made in the application the commit's own
 * message says what the file was called before, and the walk goes on from there.
 */
import path from "node:path/posix";

import type { FileHistoryVersion } from "../../common/git.ts";
import { resolveCommitOid } from "./commit-questions.ts";
import { isRepo, toRepoPath } from "./repository.ts";
import { askGit, gitText } from "./run-git.ts";

const DEFAULT_HISTORY_LIMIT = 50;
/** How far back any look at a file's history goes. */
export const HISTORY_SCAN_LIMIT = 500;
/** How alike two files must be for git to take one for the other under a new name. */
const FOLLOW_SIMILARITY = "40%";
const MAX_RENAME_STEPS = 20;

/** The subject of the commit that the application makes when an entry's file gets a new name. */
export const RENAME_COMMIT_RE = /^Change file name (?<type>\S+) (?<from>\S+) → (?<to>\S+)$/;

interface FollowedVersion extends FileHistoryVersion {
  /** `A` added, `M` modified, `R` renamed, `C` copied; the last two with a score. Empty when git printed none. */
  status: string;
}

export interface FirstAddCommit {
  hash: string;
  path: string;
}

export async function logForFile(
  root: string,
  relativePath: string,
  limit: number = DEFAULT_HISTORY_LIMIT,
): Promise<FileHistoryVersion[]> {
  const versions = await followFileHistory(root, relativePath, limit);
  return versions.map((version) => {
    const { status: _, ...shown } = version;
    return shown;
  });
}

/** The commit in which this file began, or null when the history does not reach back to it. */
export async function firstAddOfFile(root: string, relativePath: string): Promise<FirstAddCommit | null> {
  const versions = await followFileHistory(root, relativePath, HISTORY_SCAN_LIMIT);
  if (versions.length >= HISTORY_SCAN_LIMIT) return null;
  // Before a copy git goes on with the file that was copied.
  const copied = versions.find(({ status }) => status.startsWith("C"));
  const oldest = versions.at(-1);
  const first = copied ?? (oldest?.status === "A" ? oldest : undefined);
  return first ? { hash: first.hash, path: first.path } : null;
}

async function followFileHistory(
  root: string,
  relativePath: string,
  limit: number,
): Promise<FollowedVersion[]> {
  const versions: FollowedVersion[] = [];
  if (typeof relativePath !== "string" || !(await isRepo(root))) return versions;
  const wanted = Math.min(Math.max(Math.trunc(Number(limit)) || 1, 1), HISTORY_SCAN_LIMIT);

  let next: EarlierName | null = { start: null, file: toRepoPath(relativePath) };
  try {
    for (let step = 0; next && step <= MAX_RENAME_STEPS && versions.length < wanted; step++) {
      const read = await followLog(root, next, wanted - versions.length);
      versions.push(...read);
      next = await beforeRename(root, read.at(-1));
    }
  } catch {
    // What was read until here is still the file's history.
  }
  return versions;
}

interface EarlierName {
  /** The newest commit to look at; null for the latest. */
  start: string | null;
  file: string;
}

/** Where the history goes on when the oldest version that git found is a rename made by the application. */
async function beforeRename(root: string, oldest: FollowedVersion | undefined): Promise<EarlierName | null> {
  if (oldest?.status !== "A") return null;
  const names = RENAME_COMMIT_RE.exec(oldest.message)?.groups;
  if (!names || path.basename(oldest.path) !== `${names["to"]}.md`) return null;
  const oid = await resolveCommitOid(root, oldest.hash);
  if (oid === null) return null;
  const parent = `${oid}^`;
  if (!(await askGit(root, ["rev-parse", "--verify", "--quiet", parent]))) return null;
  return { start: parent, file: path.join(path.dirname(oldest.path), `${names["from"]}.md`) };
}

async function followLog(
  root: string,
  { start, file }: EarlierName,
  count: number,
): Promise<FollowedVersion[]> {
  const listing = await gitText(root, [
    "log",
    "--follow",
    `--find-renames=${FOLLOW_SIMILARITY}`,
    `-${count}`,
    "--pretty=format:%x1e%H%x09%h%x09%an%x09%aI%x09%s",
    "--name-status",
    "-z",
    ...(start === null ? [] : [start]),
    "--",
    file,
  ]);
  return listing
    .split("\x1e")
    .filter((record) => record.replaceAll("\0", "").trim() !== "")
    .map((record) => readVersion(record, file));
}

function readVersion(record: string, requestedPath: string): FollowedVersion {
  const [header = "", changes = ""] = record.split("\n", 2);
  const [hash = "", shortHash = "", author = "", date = "", ...subject] = header
    .replaceAll("\0", "")
    .split("\t");
  // The status, the earlier path when there is one, and the path.
  const [status = "", ...paths] = changes.split("\0").filter((field) => field !== "");
  return {
    hash,
    shortHash,
    author,
    date,
    message: subject.join("\t"),
    path: paths.at(-1) ?? requestedPath,
    status,
  };
}
