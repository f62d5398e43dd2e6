/*
 * Reads the bytes of an office file into a table or a plain text, on the worker's thread.
 */
import type { FileReading } from "./parsed-table.ts";
import { type OfficeReadings, tooLarge, type ToOfficeWorker } from "./read-apart.ts";
import { readSheet } from "./sheet-cells.ts";
import { unpacksToTooMuch } from "./unpacked-size.ts";
import { readWordFile } from "./word-text.ts";

export async function readOfficeFile({
  kind,
  bytes,
}: ToOfficeWorker): Promise<FileReading<OfficeReadings[keyof OfficeReadings]>> {
  // Measured first, because both readers unpack the archive.
  if (await unpacksToTooMuch(bytes)) return tooLarge(kind);
  return kind === "spreadsheet" ? readSheet(bytes) : readWordFile(bytes);
}
