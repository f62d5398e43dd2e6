// What was done in a world since its history was switched on. Only reads, and takes no lock of the world.

import type { WorldActivityRead } from "../../../common/history/history.ts";
import { parseMarkdownUncached } from "../../../common/markdown-text.ts";
import { hasText, isMapping, messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { inPortions } from "../../base/in-portions.ts";
import { readEntryFile } from "../../disk/world-file-access.ts";
import { readCommittedWorldHistory } from "../../saving/persistence-dispatcher.ts";
import type { JournalSet } from "../journal/journal-records.ts";
import { currentPath, rowOf } from "./activity-words.ts";

export const ACTIVITY_ROW_LIMIT = 500;

/** Never throws. */
export async function readWorldActivity(root: string): Promise<WorldActivityRead> {
  let sets: JournalSet[];
  try {
    const history = await readCommittedWorldHistory(root);
    if (history.kind === "ordinary") return { outcome: "no-history" };
    if (history.kind === "refused") return { outcome: "unreadable", detail: history.message };
    sets = history.sets as JournalSet[];
  } catch (error) {
    return { outcome: "unreadable", detail: messageOf(error) };
  }

  const newest = sets.slice(-ACTIVITY_ROW_LIMIT).reverse();
  const objects = newest
    .flatMap(({ operations }) => operations)
    .filter(({ target }) => target.target_class === "object");
  const paths = [...new Set(objects.map(currentPath))];
  const names = new Map(
    await inPortions(paths, async (path) => [path, await nameInFile(root, path)] as const),
  );
  return { outcome: "ok", rows: newest.map((set) => rowOf(set, names)), total: sets.length };
}

/** Null for a file that is gone, cannot be read or names nothing. */
async function nameInFile(root: string, relativePath: string): Promise<string | null> {
  try {
    const text = await readEntryFile(root, relativePath);
    if (text === null) return null;
    const record = relativePath.endsWith(".md") ? parseMarkdownUncached(text).data : yamlCompat.load(text);
    if (!isMapping(record)) return null;
    return [record["name"], record["title"], record["label"], record["word"]].find(hasText)?.trim() ?? null;
  } catch {
    return null;
  }
}
