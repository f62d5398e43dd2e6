/*
 * Walks an export folder depth first and gives its files with paths relative to the root, joined
 * by slashes on every system. Texts are read into memory, media are given by their place on disk,
 * and other files are only listed. What is over the budget or unreadable goes to the budget's
 * skipped list, and the walk goes on.
 */
import { readFileSync, statSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";

import { decodedText } from "../../../common/decoded-text.ts";
import type { MigrationFile, SkipReason } from "../../../common/documents/migration.ts";
import { giveWay } from "../../base/quick-work.ts";
import { isIgnoredName, kindOfFile, spend, takeFile, type ReadingBudget } from "./reading-budget.ts";

/** The files below a folder. Links are never followed, and pictures stay where they lie. */
export async function readFolder(root: string, budget: ReadingBudget): Promise<MigrationFile[]> {
  const files: MigrationFile[] = [];

  async function readOne(path: string): Promise<MigrationFile | SkipReason> {
    await giveWay();
    const absPath = join(root, path);
    const kind = kindOfFile(path);
    try {
      const { size } = statSync(absPath);
      if (kind !== "text") return { path, size, ...(kind === "media" && { absPath }) };
      // The file is read only when spend gives null, so one over a limit is never loaded.
      return spend(budget, kind, size) ?? { path, size, text: decodedText(readFileSync(absPath)) };
    } catch {
      return "unreadable";
    }
  }

  async function walk(folder: string): Promise<void> {
    const entries = await readdir(join(root, folder), { withFileTypes: true }).catch(() => null);
    if (!entries) budget.skipped.push({ path: folder || ".", reason: "unreadable" });
    // Sorted, so which files still fit under the file limit does not hang on the order in which
    // the disk lists them.
    for (const entry of entries?.toSorted((a, b) => (a.name < b.name ? -1 : 1)) ?? []) {
      if (isIgnoredName(entry.name)) continue;
      const path = folder === "" ? entry.name : `${folder}/${entry.name}`;
      // A link is neither a directory nor a file in this listing, so it falls through both
      // branches.
      if (entry.isDirectory()) await walk(path);
      else if (entry.isFile()) files.push(...(await takeFile(budget, path, () => readOne(path))));
    }
  }

  await walk("");
  return files;
}
