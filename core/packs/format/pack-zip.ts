/**
 * The ZIP file of a pack, which is a stranger's. It opens only when every name in it is one that may become a path, and
 * no file is ever unpacked past the size that it declared or handed out with a wrong checksum.
 */
import { isUtf8 } from "node:buffer";
import { buffer as collected } from "node:stream/consumers";
import { promisify } from "node:util";
import { crc32, inflateRaw, inflateRawSync } from "node:zlib";

import type { Entry } from "yauzl";

import { hasGitSegment } from "../../disk/real-place.ts";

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
  const files = new Map<string, Entry>();
  const folded = new Set<string>();
  let unpackedSize = 0;
  for (const entry of await listEntries(archive)) {
    const name = checkedName(entry);
    if (name.endsWith("/")) continue;
    // Many disks do not tell these apart, and one file would silently become the other.
    const key = name.normalize("NFC").toLowerCase();
    if (folded.has(key)) throw untrusted(name, "has the same name as another one");
    folded.add(key);
    files.set(name, entry);
    unpackedSize += entry.uncompressedSize;
  }
  if (unpackedSize > MAX_PACK_BYTES) throw new UntrustedPackError(PACK_TOO_LARGE);

  const bytes = async (name: string): Promise<Buffer> => {
    const entry = files.get(name);
    const content = entry && (await unpack(archive, entry).catch(() => null));
    if (content && content.length === entry.uncompressedSize && crc32(content) === entry.crc32)
      return content;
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

async function listEntries(archive: Buffer): Promise<Entry[]> {
  const { fromBuffer } = await import("yauzl");
  return new Promise((resolve, reject) => {
    // Left to decode the names, the reader would also repair some of those that must be refused.
    fromBuffer(archive, { decodeStrings: false }, (error, zip) => {
      if (error) return reject(error);
      if (zip.entryCount > MAX_FILES) return reject(new UntrustedPackError(PACK_TOO_LARGE));
      const entries: Entry[] = [];
      zip.on("entry", (entry: Entry) => entries.push(entry));
      zip.on("error", reject).on("end", () => resolve(entries));
    });
  });
}

const KIND_OF_FILE = 0o170000;
const SYMBOLIC_LINK = 0o120000;

function checkedName({ fileNameRaw, externalFileAttributes }: Entry): string {
  const name = fileNameRaw.toString("utf8");
  if (!isUtf8(fileNameRaw) || !isSafeRelativePath(name.replace(/\/$/, ""))) {
    throw untrusted(name, "has a name that could lead to a place where no pack may write");
  }
  if (((externalFileAttributes >>> 16) & KIND_OF_FILE) === SYMBOLIC_LINK) {
    throw untrusted(name, "is a link to another place");
  }
  return name;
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

const STORED = 0;
const DEFLATED = 8;
/** Below this, handing the work to another thread costs more than doing it. */
const UNPACKED_ON_THE_SPOT = 64 * 1024;

/** From the bytes in memory: a stream for each of a thousand small files takes several times as long. */
async function unpack(archive: Buffer, entry: Entry): Promise<Buffer | null> {
  const { relativeOffsetOfLocalHeader: header, compressedSize, uncompressedSize, compressionMethod } = entry;
  // The data follow a header of 30 bytes, which ends with the lengths of a name and of extra fields.
  const start = header + 30 + archive.readUInt16LE(header + 26) + archive.readUInt16LE(header + 28);
  const packed = archive.subarray(start, start + compressedSize);
  if (compressionMethod === STORED) return packed;
  if (compressionMethod !== DEFLATED) return null;
  const options = { maxOutputLength: uncompressedSize + 1, chunkSize: Math.max(uncompressedSize + 1, 64) };
  return uncompressedSize <= UNPACKED_ON_THE_SPOT
    ? inflateRawSync(packed, options)
    : promisify(inflateRaw)(packed, options);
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
