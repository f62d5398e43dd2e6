import { readApart } from "./read-apart.ts";
import type { FileReading, ParsedTable } from "./parsed-table.ts";

/** Reads the first sheet of a workbook, whose first row names the columns. */
export const parseXlsx = (bytes: Uint8Array): Promise<FileReading<ParsedTable>> =>
  readApart("spreadsheet", bytes);
