/** A file as it was in a commit. Nothing here touches the world's files. */
import { messageOf } from "../../common/unknown-values.ts";
import { FULL_OBJECT_ID_RE, resolveCommitOid } from "./commit-questions.ts";
import { toRepoPath } from "./repository.ts";
import { restorePathProblem } from "./restore-path.ts";
import { gitText, runGit } from "./run-git.ts";

export type HistoricalBlob =
  | { kind: "present"; bytes: Buffer }
  | { kind: "absent" }
  | { kind: "not-a-file"; detail: string }
  | { kind: "unreadable"; detail: string };

const TREE_ROW = /^(\d{6}) (\S+) ([0-9a-f]+)\t(.+)$/s;
const REGULAR_FILE_MODES = ["100644", "100755"];
const SYMBOLIC_LINK_MODE = "120000";

/** The very bytes, for a restore must not change a file by decoding it. `oid` is a whole commit id. */
export async function historicalBlob(
  root: string,
  oid: string,
  relativePath: string,
): Promise<HistoricalBlob> {
  if (!FULL_OBJECT_ID_RE.test(oid)) return { kind: "unreadable", detail: "not a resolved commit" };
  const file = toRepoPath(relativePath);
  try {
    const rows = await gitText(root, ["ls-tree", "-z", "--full-tree", oid, "--", file]);
    const row = rows.split("\0").find((candidate) => candidate.trim() !== "");
    const [, mode = "", type, blob = "", foundPath] = TREE_ROW.exec(row ?? "") ?? [];
    if (foundPath !== file) return { kind: "absent" };
    if (mode === SYMBOLIC_LINK_MODE) {
      return { kind: "not-a-file", detail: "it was a symbolic link in that commit" };
    }
    if (type !== "blob" || !REGULAR_FILE_MODES.includes(mode)) {
      return { kind: "not-a-file", detail: `it was not a regular file in that commit (${type} ${mode})` };
    }
    return { kind: "present", bytes: await runGit(root, ["cat-file", "blob", blob]) };
  } catch (error) {
    return { kind: "unreadable", detail: messageOf(error) };
  }
}

/** For showing an old version. Null when the commit holds no such file. */
export async function fileAtCommit(root: string, relativePath: string, hash: string): Promise<string | null> {
  if ((await restorePathProblem(root, relativePath)) !== null) return null;
  const oid = await resolveCommitOid(root, hash);
  if (oid === null) return null;
  const blob = await historicalBlob(root, oid, relativePath);
  return blob.kind === "present" ? blob.bytes.toString("utf8") : null;
}
