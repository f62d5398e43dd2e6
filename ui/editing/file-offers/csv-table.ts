import { parse } from "papaparse";

import type { FileReading, ParsedTable } from "./parsed-table.ts";

/** What spreadsheet programs write between cells, depending on the country. */
const DELIMITERS = [",", ";", "\t", "|"];

/** Reads a CSV file, whose first row names the columns. Cells beyond them belong to none and are dropped. */
export function parseCsvText(text: string): FileReading<ParsedTable> {
  const { data, meta } = parse<Record<string, unknown>>(text, {
    header: true,
    delimiter: delimiterOf(text),
    skipEmptyLines: "greedy",
    transformHeader: (name) => name.trim(),
  });
  const columns = meta.fields ?? [];
  if (columns.every((name) => name === "")) {
    return {
      ok: false,
      error: "We couldn't find any columns in this file. A CSV needs a first row that names each column.",
    };
  }
  const rows = data.map((row) =>
    Object.fromEntries(
      columns.filter((name) => Object.hasOwn(row, name)).map((name) => [name, cellText(row[name])]),
    ),
  );
  return { ok: true, content: { columns, rows } };
}

/** The header decides: in the other rows, such a sign may be part of what somebody wrote. */
function delimiterOf(text: string): string {
  const separates = (delimiter: string) =>
    (parse<string[]>(text, { delimiter, preview: 1, skipEmptyLines: "greedy" }).data[0]?.length ?? 0) > 1;
  return DELIMITERS.find(separates) ?? ",";
}

const cellText = (value: unknown): string => (typeof value === "string" ? value : "");
