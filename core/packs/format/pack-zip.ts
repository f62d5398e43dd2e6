/**
 * The ZIP file of a pack, which is a stranger's. It opens only when every name in it is one that may become a path, and
 * no file is ever unpacked past the size that it declared or handed out with a wrong checksum.
 */
import { isUtf8 } from "node:buffer";
import { posix } from "node:path";
import { buffer as collected } from "node:stream/consumers";

import { hasGitSegment } from "../../disk/real-place.ts";
import {
  isSymbolicLinkEntry,
  listZipEntries,
  unpackZipEntry,
  type ZipEntry,
} from "../../formats/zip-entries.ts";

/** Something in a pack cannot be trusted. The message is a whole sentence for the person. */
export class UntrustedPackError extends Error {
  override readonly name = "UntrustedPackError";
}

export interface PackZip {
  /** The files, in the archive's order. Folders mean nothing and are left out. */
  readonly names: readonly string[];
  has(name: string): boolean;
  /** Throws `UntrustedPackError` for a file that is damaged or not there. */
  bytes(name: string): Promise<Buffer>;
  /** As `bytes`, and also for a file that is not UTF-8 or is too large to be a text. */
  text(name: string): Promise<string>;
}

const MEBIBYTE = 1024 * 1024;
// All of a pack is held in memory while it lands. No pack that people make comes near these.
export const MAX_PACK_BYTES = 1536 * MEBIBYTE;
const MAX_FILES = 100_000;
const MAX_BYTES_OF_ONE_TEXT = 16 * MEBIBYTE;
const MAX_BYTES_OF_ALL_TEXTS = 256 * MEBIBYTE;
export const PACK_TOO_LARGE = "This pack is larger than Tavro can unpack safely.";

/** Throws `UntrustedPackError`, or the reader's own error for what is no ZIP file at all. */
export async function openPackZip(archive: Buffer): Promise<PackZip> {
  const entries = await listZipEntries(archive, MAX_FILES);
  if (!entries) throw new UntrustedPackError(PACK_TOO_LARGE);
  const files = new Map<string, ZipEntry>();
  const folded = new Set<string>();
  let unpackedSize = 0;
  for (const entry of entries) {
    const name = checkedName(entry);
    if (name.endsWith("/")) continue;
    const key = asDisksCompare(name);
    if (folded.has(key)) throw untrusted(name, "has the same name as another one");
    folded.add(key);
    files.set(name, entry);
    unpackedSize += entry.uncompressedSize;
  }
  if (unpackedSize > MAX_PACK_BYTES) throw new UntrustedPackError(PACK_TOO_LARGE);
  for (const name of files.keys()) {
    for (let folder = posix.dirname(asDisksCompare(name)); folder !== "."; folder = posix.dirname(folder)) {
      if (folded.has(folder)) throw untrusted(name, "lies in a folder that has the name of another file");
    }
  }

  const bytes = async (name: string): Promise<Buffer> => {
    const entry = files.get(name);
    const content = entry && (await unpackZipEntry(archive, entry));
    if (content) return content;
    throw untrusted(name, "is damaged");
  };
  let textSize = 0;
  return {
    names: [...files.keys()],
    has: (name) => files.has(name),
    bytes,
    async text(name) {
      const size = files.get(name)?.uncompressedSize ?? 0;
      textSize += size;
      if (size > MAX_BYTES_OF_ONE_TEXT || textSize > MAX_BYTES_OF_ALL_TEXTS) {
        throw new UntrustedPackError(PACK_TOO_LARGE);
      }
      const content = await bytes(name);
      if (!isUtf8(content)) throw untrusted(name, "is not text that Tavro can read");
      return content.toString("utf8");
    },
  };
}

/** Many disks do not tell names apart that are alike in this form, and one file would silently become the other. */
export function asDisksCompare(name: string): string {
  return name.normalize("NFC").toLowerCase();
}

function checkedName(entry: ZipEntry): string {
  const { fileNameRaw } = entry;
  const name = fileNameRaw.toString("utf8");
  if (!isUtf8(fileNameRaw) || !isSafeRelativePath(name.replace(/\/$/, ""))) {
    throw untrusted(name, "has a name that could lead to a place where no pack may write");
  }
  if (!fitsOnDisks(name)) throw untrusted(name, "has a name that is too long for a disk");
  if (isSymbolicLinkEntry(entry)) {
    throw untrusted(name, "is a link to another place");
  }
  return name;
}

// A disk takes 255 bytes, and a save first writes each file under a longer name.
const MAX_BYTES_OF_A_NAME = 230;
const MAX_BYTES_OF_A_PATH = 1024;

export function fitsOnDisks(path: string): boolean {
  const fits = (name: string) => Buffer.byteLength(name) <= MAX_BYTES_OF_A_NAME;
  return Buffer.byteLength(path) <= MAX_BYTES_OF_A_PATH && path.split("/").every(fits);
}

/** A path with forward slashes that stays below the folder it is joined to, on every system, and keeps out of git's files. */
export function isSafeRelativePath(path: string): boolean {
  if (/[\\\p{Cc}]|^[a-z]:/iu.test(path)) return false;
  // After a colon Windows reads the name of a hidden part of another file.
  if (process.platform === "win32" && path.includes(":")) return false;
  // Windows drops the dots and blanks at the end of a name. Files such as `.gitattributes` tell git what to run.
  return !hasGitSegment(path) && !path.split("/").some((segment) => /^[. ]*$|^\.git/i.test(segment));
}

function untrusted(name: string, fault: string): UntrustedPackError {
  const readable = name.replaceAll(/\p{Cc}/gu, "?").slice(0, 200);
  return new UntrustedPackError(
    `File '${readable}' in this archive ${fault}, so its contents cannot be trusted.`,
  );
}

/** The archive of these files, in their order. With the same `date`, the same files give the same bytes. */
export async function writePackZip(
  files: Iterable<readonly [name: string, content: string | Uint8Array]>,
  date = new Date(),
): Promise<Buffer> {
  const { ZipFile } = await import("yazl");
  const zip = new ZipFile();
  for (const [name, content] of files) {
    zip.addBuffer(Buffer.from(content), name, { mtime: date, compressionLevel: 6 });
  }
  zip.end();
  return collected(zip.outputStream);
}
