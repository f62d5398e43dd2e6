/** Reads the YAML files of a picked zip or folder, within limits that keep a wrong pick from filling the memory. */
import { readdir, readFile, stat } from "node:fs/promises";
import { basename, join } from "node:path";

import type { PickedFile, PickListImportRead } from "../../common/studio/pick-list-import.ts";
import { listZipEntries, unpackZipEntry } from "../formats/zip-entries.ts";
import { sortedBy } from "./files/author-files.ts";

export const ZIP_OR_FOLDER = "Choose a zip file or a folder.";
/**
 * The count is checked before a file is added, so 2,000 files pass and the next candidate makes
 * the whole import fail.
 */
const MAX_FILES = 2_000;
const MAX_FILE_BYTES = 1_000_000;
/**
 * Counted in the same unit as each candidate's `size`: bytes on disk for a folder, decoded
 * characters for a zip.
 */
const MAX_TOTAL_BYTES = 20_000_000;
/** A zip's files are measured in characters, and a character takes up to three bytes. */
const MAX_UNPACKED_BYTES = 3 * MAX_FILE_BYTES;

const isYamlName = (name: string) => /\.ya?ml$/i.test(name);
/**
 * Tested on one path segment at a time, never on a whole path. `__MACOSX` has no leading dot, so
 * it has to be named.
 */
const isHidden = (name: string) => name.startsWith(".") || name === "__MACOSX";

/** `read` is asked only for a file that is not too large. */
interface Candidate {
  path: string;
  size: number;
  read: () => Promise<string> | string;
}

/**
 * An unsuitable pick comes back as a `problem`, but a damaged zip entry or a folder that cannot be
 * read rejects the promise, so callers must handle both.
 */
export async function readPickListImport(picked: string): Promise<PickListImportRead> {
  const found = await stat(picked).catch(() => null);
  if (!found) return { ok: false, problem: "That file or folder could not be found." };
  const label = basename(picked);
  if (found.isDirectory()) return take(filesOfFolder(picked, ""), "folder", label);
  if (!found.isFile() || !/\.zip$/i.test(label)) return { ok: false, problem: ZIP_OR_FOLDER };

  const archive = await readFile(picked).catch(() => null);
  const entries = archive && (await listZipEntries(archive, Infinity).catch(() => null));
  if (!archive || !entries) return { ok: false, problem: "This zip file could not be opened." };
  // Being a generator, it unpacks an entry only when `take` asks for the next one. The first
  // broken limit therefore stops the unpacking of all later entries.
  async function* filesOfZip(): AsyncGenerator<Candidate> {
    for (const entry of entries!) {
      const path = isYamlName(entry.fileName) && cleanPath(entry.fileName);
      if (!path) continue;
      // Above 3,000,000 bytes the text must exceed 1,000,000 characters, so it is not unpacked;
      // the size alone makes `take` refuse it and the empty `read` is never called. An entry of
      // 2,400,000 bytes is still unpacked, because it may hold just 800,000 three-byte characters.
      if (entry.uncompressedSize > MAX_UNPACKED_BYTES) {
        yield { path, size: entry.uncompressedSize, read: () => "" };
        continue;
      }
      const text = (await unpackZipEntry(archive!, entry))?.toString("utf8");
      if (text === undefined) throw new Error(`${path} is damaged.`);
      yield { path, size: text.length, read: () => text };
    }
  }
  return take(filesOfZip(), "zip", label);
}

async function take(
  candidates: AsyncIterable<Candidate>,
  kind: "zip" | "folder",
  label: string,
): Promise<PickListImportRead> {
  const files: PickedFile[] = [];
  let total = 0;
  // Every limit is checked before `read` is called, so a folder's file that breaks one is never
  // loaded.
  for await (const { path, size, read } of candidates) {
    if (files.length === MAX_FILES)
      return { ok: false, problem: `This ${kind} holds too many files to import at once.` };
    if (size > MAX_FILE_BYTES) return { ok: false, problem: `${path} is too large to import (over 1 MB).` };
    total += size;
    if (total > MAX_TOTAL_BYTES)
      return { ok: false, problem: `This ${kind} is too large to import at once.` };
    // So a folder that is one pack reads like a zip of it.
    files.push({ path: kind === "folder" ? `${label}/${path}` : path, text: await read() });
  }
  return { ok: true, label, files: sortedBy(files, ({ path }) => path) };
}

/** Links are neither files nor folders here. */
async function* filesOfFolder(folder: string, prefix: string): AsyncGenerator<Candidate> {
  for (const child of await readdir(folder, { withFileTypes: true })) {
    if (isHidden(child.name)) continue;
    const [file, path] = [join(folder, child.name), prefix + child.name];
    // The prefix grows with each level: `b.yaml` inside `a` is yielded as `a/b.yaml`. A hidden
    // folder was skipped above together with everything in it.
    if (child.isDirectory()) yield* filesOfFolder(file, `${path}/`);
    else if (child.isFile() && isYamlName(child.name))
      yield { path, size: (await stat(file)).size, read: () => readFile(file, "utf8") };
  }
}

/**
 * Gives a relative path with forward slashes, or null for an entry to skip. `.\lists\\a.yaml`
 * becomes `lists/a.yaml`, while `/a.yaml` and `C:\a.yaml` give null.
 */
function cleanPath(name: string): string | null {
  const path = name.replaceAll("\\", "/").replace(/^\.\/+/, "");
  const parts = path.split("/").filter((part) => part !== "");
  // A `..` segment starts with a dot, so `isHidden` also rejects paths that climb out of their
  // folder.
  return /^(?:\/|[A-Za-z]:)/.test(path) || parts.some(isHidden) ? null : parts.join("/");
}
