/**
 * What other features ask of the history. An answer is taken from what git prints, and a doubt never passes for a yes:
 * whoever asks then asks the person instead.
 */
import { askGit, gitText } from "./run-git.ts";
import { inCommands, isRepo, toRepoPath } from "./repository.ts";

/** What a caller may name a commit by. Never a branch, `HEAD` or anything that looks like an option. */
export const COMMIT_ID_RE = /^[0-9a-f]{7,64}$/;
/** A whole id, in either of git's formats. */
export const FULL_OBJECT_ID_RE = /^[0-9a-f]{40,64}$/;

export async function resolveCommitOid(root: string, ref: unknown): Promise<string | null> {
  if (typeof ref !== "string" || !COMMIT_ID_RE.test(ref) || !(await isRepo(root))) return null;
  try {
    const question = ["rev-parse", "--verify", "--quiet", "--end-of-options", `${ref}^{commit}`];
    const oid = await askGit(root, question);
    return FULL_OBJECT_ID_RE.test(oid) ? oid : null;
  } catch {
    return null;
  }
}

/** Whether `a` is an ancestor of `b`. */
export async function commitPrecedes(root: string, a: string, b: string): Promise<boolean> {
  if (!COMMIT_ID_RE.test(a) || !COMMIT_ID_RE.test(b) || a === b) return false;
  try {
    const [oid, bestCommonAncestor] = await Promise.all([
      askGit(root, ["rev-parse", "--verify", "--quiet", `${a}^{commit}`]),
      askGit(root, ["merge-base", a, b]),
    ]);
    return oid !== "" && oid === bestCommonAncestor;
  } catch {
    return false;
  }
}

/** Whether git has never seen the file and does not ignore it. */
export async function isNewToHistory(root: string, relativePath: string): Promise<boolean> {
  if (!(await isRepo(root))) return false;
  const file = toRepoPath(relativePath);
  try {
    const listing = await gitText(root, ["ls-files", "-z", "--others", "--exclude-standard", "--", file]);
    return listing.split("\0").includes(file);
  } catch {
    return false;
  }
}

/** Whether the commit removed a file that held this identity until then. Throws when the history cannot say. */
export async function commitRemovesAHolderOf(
  root: string,
  hash: string,
  objectUid: string,
): Promise<boolean> {
  if (!COMMIT_ID_RE.test(hash)) throw new Error("not a saved version");
  const changes = await gitText(root, ["show", "--no-renames", "--name-status", "--format=", "-z", hash]);
  const fields = changes.split("\0");
  for (let index = 0; index + 1 < fields.length; index += 2) {
    const file = fields[index + 1] as string;
    if (fields[index] !== "D") continue;
    const before = await gitText(root, ["show", `${hash}^:${file}`]);
    if (topLevelObjectUid(before, file) === objectUid) return true;
  }
  return false;
}

/** The commits in which the file's name became free. What had it next may be another file. */
export async function removalsOf(root: string, relativePath: string): Promise<string[]> {
  const search = ["log", "--full-history", "--no-renames", "--diff-filter=D", "--format=%H", "--"];
  return (await gitText(root, [...search, toRepoPath(relativePath)])).split("\n").filter(Boolean);
}

/** The identity that a file had in this version. Throws when the history cannot say. */
export async function identityIn(root: string, commit: string, relativePath: string): Promise<string | null> {
  const file = toRepoPath(relativePath);
  return topLevelObjectUid(await gitText(root, ["show", `${commit}:${file}`]), file);
}

/** The identities of files that were committed and have gone since. A file that is new may be one of them, renamed. */
export async function identitiesOfGoneFiles(root: string): Promise<ReadonlySet<string>> {
  const gone = (await gitText(root, ["ls-files", "-z", "--deleted"]))
    .split("\0")
    .filter((file) => file !== "");
  return new Set((await newestIdentities(root, gone)).values());
}

/** The identities that files have in the newest version, by their paths. */
export async function newestIdentities(
  root: string,
  relativePaths: readonly string[],
): Promise<ReadonlyMap<string, string>> {
  const uids = new Map<string, string>();
  const search = ["grep", "-z", "-G", "--no-line-number", "--no-column", "^object_uid:", "HEAD", "--"];
  for (const files of relativePaths.length > 0 ? inCommands(relativePaths.map(toRepoPath)) : []) {
    for (const line of (await askGit(root, [...search, ...files])).split("\n")) {
      const [place = "", text = ""] = line.split("\0");
      const [file, uid] = [place.slice("HEAD:".length), uidOfLine(text)];
      if (uid !== null && !uids.has(file)) uids.set(file, uid);
    }
  }
  return uids;
}

const OBJECT_UID_LINE = /^object_uid:\s*["']?([^"'\s#]+)["']?\s*(?:#.*)?$/;

/** The identity that a file's text carries for the file itself, not for something nested in it. */
export function topLevelObjectUid(text: string, relativePath: string): string | null {
  const lines = text.replace(/^\uFEFF/, "").split(/\r?\n/);
  if (/\.ya?ml$/i.test(relativePath)) {
    return lines.map(uidOfLine).find((uid) => uid !== null) ?? null;
  }
  if (lines[0]?.trim() !== "---") return null;
  for (const line of lines.slice(1)) {
    if (line.trim() === "---") return null;
    const uid = uidOfLine(line);
    if (uid !== null) return uid;
  }
  return null;
}

function uidOfLine(line: string): string | null {
  return OBJECT_UID_LINE.exec(line)?.[1] ?? null;
}
