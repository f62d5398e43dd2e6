import { lstat } from "node:fs/promises";
import path from "node:path";

import { isNotFound } from "../base/file-presence.ts";
import { LinkEscapeError, resolveInsideRoot } from "../disk/world-file-access.ts";

/** Folders whose files keep the history itself. */
const KEEPERS_OF_HISTORY = new Set([".git", ".halvek"]);

/** Why a path that the page names may not be read or written in the world, as part of a sentence; null when it may. */
export async function restorePathProblem(root: string, relativePath: unknown): Promise<string | null> {
  if (typeof relativePath !== "string" || relativePath.trim() === "") return "no file was named";
  if (relativePath.includes("\0")) return "the path contains a NUL byte";
  if (path.isAbsolute(relativePath) || /^(?:[a-z]:|\\\\)/i.test(relativePath)) {
    return "the path is absolute; a restore names a file inside this world";
  }
  let target: string;
  try {
    target = resolveInsideRoot(root, relativePath);
  } catch (error) {
    if (error instanceof LinkEscapeError) return throughLink(error.link);
    return "the path leaves this world folder";
  }

  // Of the place that is meant, not of the text: "places/../.git" begins with "places".
  const inWorld = path.relative(path.resolve(root), target);
  if (inWorld === "") return "the path names the world folder itself, not a file in it";
  const segments = inWorld.split(path.sep);
  const [first = ""] = segments;
  if (KEEPERS_OF_HISTORY.has(first.toLowerCase())) {
    return `files under ${first}/ are Tavro's and Git's own records, never restored over`;
  }

  for (let depth = 1; depth <= segments.length; depth++) {
    const link = path.join(...segments.slice(0, depth));
    try {
      if ((await lstat(path.join(root, link))).isSymbolicLink()) {
        return throughLink(link);
      }
    } catch (error) {
      if (isNotFound(error)) return null;
      const { code, message } = error as NodeJS.ErrnoException;
      return `the path could not be checked (${code ?? message})`;
    }
  }
  return null;
}

function throughLink(link: string): string {
  return `${link} is a symbolic link; a restore never writes through one`;
}
