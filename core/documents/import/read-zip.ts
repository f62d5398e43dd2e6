/*
 * Unpacks an archive held in memory, straight or as a set of inner zips, into one list of files.
 * Texts stay in memory and media are written below the temporary folder, which the caller owns and
 * removes. Entries are taken one after another because the shared budget also numbers the folders
 * of the copies.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join, posix } from "node:path";

import { decodedText } from "../../../common/decoded-text.ts";
import type { MigrationFile, SkipReason } from "../../../common/documents/migration.ts";
import { giveWay } from "../../base/quick-work.ts";
import {
  isSymbolicLinkEntry,
  listZipEntries,
  unpackZipEntry,
  type ZipEntry,
} from "../../formats/zip-entries.ts";
import {
  extensionOf,
  isIgnoredName,
  kindOfFile,
  spend,
  takeFile,
  type ReadingBudget,
} from "./reading-budget.ts";

const MOST_ENTRIES = 500_000;

/** The files of an archive, or of the parts that it is split into. Throws when it cannot be opened. */
export async function readZip(
  archive: Buffer,
  tempFolder: string,
  budget: ReadingBudget,
): Promise<MigrationFile[]> {
  const files: MigrationFile[] = [];

  // The declared size is charged before anything is unpacked, so a small entry that would swell
  // beyond the limit is refused unopened. A file that is only listed costs no bytes.
  async function readOne(zip: Buffer, entry: ZipEntry, path: string): Promise<MigrationFile | SkipReason> {
    const size = entry.uncompressedSize;
    const kind = kindOfFile(path);
    if (kind === "listed") return { path, size };
    const refusal = spend(budget, kind, size);
    if (refusal) return refusal;
    await giveWay();
    const content = await unpackZipEntry(zip, entry);
    if (!content) return "unreadable";
    if (kind === "text") return { path, size, text: decodedText(content) };
    // In a folder of its own, each copy can keep its name.
    const folder = join(tempFolder, String(budget.files + 1));
    const absPath = join(folder, safeFileName(path));
    // The number is free because takeFile raises the count only after this returns, and the parts
    // share that count. Two reads at once would get the same number, and this mkdir fails on a
    // folder that exists.
    await mkdir(folder);
    await writeFile(absPath, content);
    return { path, size, absPath };
  }

  async function readAll(zip: Buffer, entries: readonly ZipEntry[]): Promise<void> {
    for (const entry of entries) {
      const path = normaliseExportPath(entry.fileName);
      if (path === null) budget.skipped.push({ path: entry.fileName, reason: "unsafe-path" });
      else if (!path.split("/").some(isIgnoredName))
        files.push(...(await takeFile(budget, path, () => readOne(zip, entry, path))));
    }
  }

  const entries = await filesOf(archive);
  // Only an archive of nothing but zips counts as split. Beside other files, an inner zip is
  // merely listed. An archive without files also gets past here and gives an empty list.
  if (!entries.every((entry) => extensionOf(entry.fileName) === "zip")) {
    await readAll(archive, entries);
    return files;
  }
  // A part is unpacked into memory, so the parts together get no more room than all that may be taken from them.
  let room = budget.limits.maxTotalBinaryBytes + budget.limits.maxTotalTextBytes;
  for (const entry of entries) {
    // With limits of 1000 for media and 200 for text, the room is 1200. A part of 900 leaves 300,
    // so one of 400 is skipped, and a later one of 250 still fits.
    if (entry.uncompressedSize > Math.min(room, budget.limits.maxTotalBinaryBytes)) {
      budget.skipped.push({ path: entry.fileName, reason: "too-large" });
      continue;
    }
    room -= entry.uncompressedSize;
    const part = await unpackZipEntry(archive, entry);
    // A damaged part ends the whole read, unlike a damaged file, which is noted as unreadable.
    if (!part) throw new Error(`${entry.fileName} is damaged`);
    await readAll(part, await filesOf(part));
  }
  return files;
}

async function filesOf(archive: Buffer): Promise<ZipEntry[]> {
  const entries = await listZipEntries(archive, MOST_ENTRIES).catch((cause: unknown) => {
    throw new Error("it is cut off, damaged or another kind of file", { cause });
  });
  if (!entries) throw new Error("it holds far too many files");
  // A name that ends in a slash of either kind is a folder.
  return entries.filter((entry) => !/[/\\]$/.test(entry.fileName) && !isSymbolicLinkEntry(entry));
}

/** Null for a path that names nothing or climbs out of the export. */
export function normaliseExportPath(raw: string): string | null {
  // "./a\b.md" becomes "a/b.md", and a leading slash is dropped. Any ".." refuses the path, even
  // in "a/../b.md", which would stay inside.
  const segments = raw.split(/[/\\]/).filter((segment) => segment !== "" && segment !== ".");
  return segments.length === 0 || segments.includes("..") ? null : segments.join("/");
}

function safeFileName(path: string): string {
  // Cut from the front, so a long name keeps its extension.
  const name = posix
    .basename(path)
    .replaceAll(/[^\w. -]+/g, "_")
    .slice(-120);
  // An empty name or a lone dot would mean the folder itself, and two dots its parent.
  return /^\.{0,2}$/.test(name) ? "file" : name;
}
