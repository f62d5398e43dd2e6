/**
 * Reads a stranger's ZIP file from memory. Judging the names is the caller's task: `fileNameRaw` is exactly what is
 * stored, and `fileName` what a person reads.
 */
import { isUtf8 } from "node:buffer";
import { promisify } from "node:util";
import { crc32, inflateRaw, inflateRawSync } from "node:zlib";

import type { Entry } from "yauzl";

export type ZipEntry = Entry;

/** Null when there are more than `most`. Throws for what is no ZIP file. */
export async function listZipEntries(archive: Buffer, most: number): Promise<ZipEntry[] | null> {
  const { fromBuffer, getFileNameLowLevel } = await import("yauzl");
  return new Promise((resolve, reject) => {
    // Left to decode the names, the reader would also repair some of those that must be refused.
    fromBuffer(archive, { decodeStrings: false }, (error, zip) => {
      if (error) return reject(error);
      if (zip.entryCount > most) return resolve(null);
      const entries: Entry[] = [];
      zip.on("entry", (entry: Entry) => {
        // Many programs write UTF-8 without saying so. Windows itself writes the letters of old DOS.
        entry.fileName = isUtf8(entry.fileNameRaw)
          ? entry.fileNameRaw.toString("utf8")
          : getFileNameLowLevel(0, entry.fileNameRaw, entry.extraFields, false);
        entries.push(entry);
      });
      zip.on("error", reject).on("end", () => resolve(entries));
    });
  });
}

export function isSymbolicLinkEntry({ externalFileAttributes }: ZipEntry): boolean {
  return ((externalFileAttributes >>> 16) & KIND_OF_FILE) === SYMBOLIC_LINK;
}

const KIND_OF_FILE = 0o170000;
const SYMBOLIC_LINK = 0o120000;

/** Never unpacks past the size that the file declared. Null for a file of another size or with a wrong checksum. */
export async function unpackZipEntry(archive: Buffer, entry: ZipEntry): Promise<Buffer | null> {
  const content = await unpack(archive, entry).catch(() => null);
  return content?.length === entry.uncompressedSize && crc32(content) === entry.crc32 ? content : null;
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
