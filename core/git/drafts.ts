/**
 * Named drafts: a writer's own names for versions of a document, kept as tags on its commits, so that any git tool shows
 * them. A tag is never moved or removed here.
 */
import path from "node:path/posix";

import { draftNameProblem, type DraftResult, type NamedDraft } from "../../common/git.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { entryFileExists } from "../disk/world-file-access.ts";
import { HISTORY_SCAN_LIMIT, logForFile } from "./file-history.ts";
import { commitPaths, isRepo, toRepoPath } from "./repository.ts";
import { askGit, gitText, runGit } from "./run-git.ts";

const DRAFT_TAG_PREFIX = "tavro-draft";
const LAST_SUFFIX = 19;

/** The path of a document as git writes it; null for anything that is no plain path to one. */
export function draftPathOf(relativePath: unknown): string | null {
  if (typeof relativePath !== "string" || relativePath.trim() === "") return null;
  const file = toRepoPath(relativePath).replaceAll("\\", "/");
  if (path.isAbsolute(file) || /^[a-z]:/i.test(file)) return null;
  if (path.normalize(file) !== file || file.split("/").includes("..")) return null;
  return file.endsWith(".md") ? file : null;
}

/** The part of a tag's name that says whose draft it is. Files of one name in different folders share it. */
export function draftFileKey(file: string): string {
  const name = path.basename(file, ".md").toLowerCase();
  return name.replace(/[^a-z0-9-]+/g, "-").replace(/^-+|-+$/g, "") || "document";
}

export async function markDraft(
  root: string,
  relativePath: string,
  name: string,
  now = new Date(),
): Promise<DraftResult> {
  const file = draftPathOf(relativePath);
  if (file === null) return refused("bad-request", "That is not a document in this world.");
  const nameProblem = draftNameProblem(name);
  if (nameProblem !== null) return refused("bad-request", nameProblem);
  if (!(await isRepo(root))) return { ok: false, reason: "not-a-repository" };
  if (!(await entryFileExists(root, file))) return refused("no-history", "This document is not saved yet.");

  const label = name.trim();
  const saved = await commitPaths(root, [file], `Draft: ${label}`);
  if (!saved.ok) return refused("git-failed", saved.reason);
  try {
    const commit = await askGit(root, ["log", "-1", "--format=%H", "--", file]);
    if (commit === "") {
      return refused("no-history", "This document has no saved version in history yet.");
    }
    const stamp = now.toISOString().replaceAll(/\D/g, "");
    const tag = await freeTagName(root, `${DRAFT_TAG_PREFIX}/${draftFileKey(file)}/${stamp}`);
    // Else git would drop a name that begins with "#" as a comment.
    await runGit(root, ["tag", "-a", "--cleanup=whitespace", tag, "-m", label, commit]);
    return { ok: true, tag, commit, committedNow: saved.committed };
  } catch (error) {
    return refused("git-failed", messageOf(error));
  }
}

async function freeTagName(root: string, base: string): Promise<string> {
  let name = base;
  for (let suffix = 2; suffix <= LAST_SUFFIX; suffix++) {
    if ((await askGit(root, ["tag", "--list", name])) === "") return name;
    name = `${base}-${suffix}`;
  }
  return name;
}

/** The drafts of a document, newest first, those made under its earlier names included. */
export async function draftsForFile(root: string, relativePath: string): Promise<NamedDraft[]> {
  const file = draftPathOf(relativePath);
  if (file === null || !(await isRepo(root))) return [];
  const versions = await logForFile(root, file, HISTORY_SCAN_LIMIT);
  if (versions.length === 0) return [];
  const keyAtCommit = new Map(versions.map((version) => [version.hash, draftFileKey(version.path)]));

  let listing: string;
  try {
    listing = await gitText(root, [
      "for-each-ref",
      "--sort=-creatordate",
      "--format=%(refname:strip=2)%09%(*objectname)%09%(objectname)%09%(creatordate:iso-strict)%09%(contents:subject)",
      `refs/tags/${DRAFT_TAG_PREFIX}/`,
    ]);
  } catch {
    return [];
  }
  return listing.split("\n").flatMap((line) => {
    const [tag = "", taggedCommit, ownId = "", date = "", ...subject] = line.split("\t");
    // A tag without a message of its own is the commit itself.
    const commit = taggedCommit || ownId;
    const key = keyAtCommit.get(commit);
    if (key === undefined || key !== tag.split("/")[1]) return [];
    return [{ tag, name: subject.join("\t") || tag, commit, shortHash: commit.slice(0, 7), date }];
  });
}

function refused(reason: "bad-request" | "no-history" | "git-failed", message: string): DraftResult {
  return { ok: false, reason, message };
}
