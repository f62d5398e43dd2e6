import { readdir } from "node:fs/promises";
import { join, resolve, sep } from "node:path";

/**
 * Folders of a development tree: a world that lies inside one is not made of its packages. A build folder of our
 * own is not among them, since "build" is a name a user's entry type may well have.
 */
export const IGNORED_DIRECTORY_NAMES: ReadonlySet<string> = new Set([".git", "node_modules", "dist"]);

export type UnreadableFolderReporter = (folder: string, error: unknown) => void;

/**
 * Every markdown file below `root`, relative to it and sorted by character code. Links are neither followed nor
 * listed. A folder that cannot be listed is reported and treated as empty; a caller for whom that is not the same
 * as an empty folder passes its own reporter.
 */
export async function listMarkdownFiles(
  root: string,
  reportUnreadable: UnreadableFolderReporter = warnUnreadable,
): Promise<string[]> {
  const base = resolve(root);
  const found: string[] = [];

  async function walk(way: string): Promise<void> {
    const folder = join(base, way);
    let items;
    try {
      items = await readdir(folder, { withFileTypes: true });
    } catch (error) {
      reportUnreadable(folder, error);
      return;
    }
    for (const item of items) {
      if (item.name.startsWith(".") || IGNORED_DIRECTORY_NAMES.has(item.name)) continue;
      const path = way === "" ? item.name : [way, item.name].join(sep);
      if (item.isDirectory()) await walk(path);
      else if (item.isFile() && item.name.toLowerCase().endsWith(".md")) found.push(path);
    }
  }

  await walk("");
  return found.sort();
}

function warnUnreadable(folder: string, error: unknown): void {
  console.warn(`[devadidov] failed to read directory ${folder}:`, error);
}
