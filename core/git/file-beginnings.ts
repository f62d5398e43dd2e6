/**
 * What one look at the history tells of many files. Of most copies made outside Tavro it tells enough: the original was
 * committed, and the copy never was.
 */
import { addTo } from "../../common/groups.ts";
import { HISTORY_SCAN_LIMIT } from "./file-history.ts";
import { inCommands, isRepo, toRepoPath } from "./repository.ts";
import { gitText } from "./run-git.ts";

export type FileBeginning =
  | "committed"
  /** In no commit, and not ignored. */
  | "new"
  /** In no commit, and not about to be in one. */
  | "not-in-history";

/** A file whose history takes a closer look is not in the answer. */
export async function beginningsOf(
  root: string,
  relativePaths: readonly string[],
): Promise<ReadonlyMap<string, FileBeginning>> {
  if (!(await isRepo(root))) return new Map(relativePaths.map((path) => [path, "not-in-history"]));
  const notAdded = new Set<string>();
  const changes = new Map<string, string[]>();
  try {
    for (const files of inCommands(relativePaths.map(toRepoPath))) {
      const others = ["ls-files", "-z", "--others", "--exclude-standard", "--", ...files];
      for (const file of (await gitText(root, others)).split("\0")) notAdded.add(file);
      // The history of each file alone could leave out a line that the others' goes along, so all of them are read.
      const log = [
        "log",
        "--full-history",
        "--no-renames",
        "--name-status",
        "--format=",
        "-z",
        "--",
        ...files,
      ];
      const fields = (await gitText(root, log)).split("\0").filter((field) => field !== "");
      for (let index = 0; index + 1 < fields.length; index += 2) {
        addTo(changes, fields[index + 1]!, fields[index]!);
      }
    }
  } catch {
    return new Map();
  }
  return new Map(
    relativePaths.flatMap((path): [string, FileBeginning][] => {
      const file = toRepoPath(path);
      const changed = changes.get(file);
      if (!changed) return [[path, notAdded.has(file) ? "new" : "not-in-history"]];
      const isPlain = !notAdded.has(file) && changed.includes("A") && changed.length < HISTORY_SCAN_LIMIT;
      return isPlain ? [[path, "committed"]] : [];
    }),
  );
}
