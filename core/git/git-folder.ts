/**
 * A world's `.git` may come from a stranger, and git appends to its own records without looking where they lie: with a
 * log that is a link to a start-up file of the shell, one save would write into that.
 */
import { lstat, readdir, readlink } from "node:fs/promises";
import path from "node:path";

import { isNothingThere } from "../base/file-presence.ts";
import { readPlainText } from "../base/plain-files.ts";

/** Where git writes files in place, and how deep. Objects get a new file each, and of hooks none runs. */
const WRITTEN = [
  { folder: "", recursive: false },
  { folder: "info", recursive: false },
  { folder: "logs", recursive: true },
  { folder: "objects", recursive: false },
  { folder: "objects/info", recursive: false },
  { folder: "refs", recursive: true },
];

/** What in the world's `.git` leads to another place, or null. */
export async function wayOutOfGitFolder(root: string): Promise<string | null> {
  const gitFolder = path.join(root, ".git");
  if ((await unlessMissing(lstat(gitFolder)))?.isSymbolicLink()) return ".git";
  for (const { folder, recursive } of WRITTEN) {
    const items = await unlessMissing(
      readdir(path.join(gitFolder, folder), { withFileTypes: true, recursive }),
    );
    for (const item of items ?? []) {
      const file = path.join(item.parentPath, item.name);
      const name = path.relative(root, file);
      if (item.isSymbolicLink() && !(await isOldHead(name, file))) return name;
      // It names the folder of another repository, which then gets the commits.
      if (name === path.join(".git", "commondir")) return name;
    }
  }
  const alternates = path.join(gitFolder, "objects/info/alternates");
  return (await namesFoldersOutside(alternates, gitFolder)) ? path.relative(root, alternates) : null;
}

function unlessMissing<Found>(look: Promise<Found>): Promise<Found | null> {
  return look.catch((error: unknown) => {
    if (isNothingThere(error)) return null;
    throw error;
  });
}

/** Very old repositories name their branch by a link. */
async function isOldHead(name: string, file: string): Promise<boolean> {
  return name === path.join(".git", "HEAD") && /^refs\/heads\/(?!.*\.\.)/.test(await readlink(file));
}

async function namesFoldersOutside(alternates: string, gitFolder: string): Promise<boolean> {
  const lines = ((await unlessMissing(readPlainText(alternates))) ?? "").split("\n");
  return lines.some((line) => {
    if (line === "" || line.startsWith("#")) return false;
    // In quotation marks a path is written with escapes, which nobody needs within a repository.
    if (line.startsWith('"')) return true;
    return !path.resolve(gitFolder, "objects", line).startsWith(gitFolder + path.sep);
  });
}
