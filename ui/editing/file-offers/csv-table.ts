import { parse } from "papaparse";

import type { FileReading, ParsedTable } from "./parsed-table.ts";

/** What spreadsheet programs write between cells, depending on the country. */
const DELIMITERS = [",", ";", "\t", "|"];

/** Reads a CSV file, whose first row names the columns. Cells beyond them belong to none and are dropped. */
export function parseCsvText(written: string): FileReading<ParsedTable> {
  const text = written.replace(NAMED_DELIMITER, "");
  const { data, meta } = parse<Record<string, unknown>>(text, {
    header: true,
    delimiter: NAMED_DELIMITER.exec(written)?.[1] ?? delimiterOf(text),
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

/** A line that spreadsheet programs put above the header: it only names the delimiter. */
const NAMED_DELIMITER = /^\uFEFF?sep=([,;\t|])[ \t]*\r?\n/i;

/**
 * The header decides: in the other rows, such a sign may be part of what somebody wrote. Where two signs could part the
 * header, it is the one that parts more of the rows below alike.
 */
function delimiterOf(text: string): string {
  const fitting = DELIMITERS.map((delimiter) => {
    const rows = parse<string[]>(text, { delimiter, preview: 20, skipEmptyLines: "greedy" }).data;
    const width = rows[0]?.length ?? 0;
    return { delimiter, alike: width > 1 ? rows.filter((row) => row.length === width).length : 0 };
  });
  const most = Math.max(...fitting.map(({ alike }) => alike));
  return fitting.find(({ alike }) => alike === most)!.delimiter;
}

const cellText = (value: unknown): string => (typeof value === "string" ? value : "");
