import { CFB, parse_zip, utils, type CellObject, type WorkSheet } from "@e965/xlsx";

import type { FileReading, ParsedTable } from "./parsed-table.ts";

declare module "@e965/xlsx" {
  /** What `read` does with an unpacked archive. */
  export function parse_zip(archive: { FileIndex: { content?: Uint8Array }[] }): WorkBook;
}

const UNREADABLE = "We couldn't read this spreadsheet. It might be a damaged or unsupported file.";

/** By the numbers of their columns. */
type Row = ReadonlyMap<number, string>;

/** Reads the first sheet of a workbook, whose first row names the columns. */
export function readSheet(bytes: Uint8Array): FileReading<ParsedTable> {
  // The reader would take any text for a sheet; a workbook is a ZIP archive.
  if (bytes[0] !== 0x50 || bytes[1] !== 0x4b) return { ok: false, error: UNREADABLE };
  let filled: Row[];
  try {
    const { SheetNames, Sheets } = parse_zip(withoutLinks(bytes));
    const sheet = Sheets[SheetNames[0] ?? ""];
    if (!sheet) return { ok: false, error: "This spreadsheet has no sheets we can read." };
    filled = filledRows(sheet);
  } catch (error) {
    console.warn("[devadidov] a spreadsheet could not be read:", error);
    return { ok: false, error: UNREADABLE };
  }
  const [head, ...others] = filled;
  if (!head) {
    return {
      ok: false,
      error: "We couldn't find any columns in this spreadsheet. It needs a first row that names each column.",
    };
  }
  const places = [...new Set(filled.flatMap((row) => [...row.keys()]))].toSorted((one, other) => one - other);
  const columns = uniqueNames(places.map((place) => head.get(place)?.trim() ?? ""));
  const names = new Map(places.map((place, index) => [place, columns[index]!]));
  const rows = others.map((row) =>
    Object.fromEntries(Array.from(row, ([place, text]) => [names.get(place), text])),
  );
  return { ok: true, content: { columns, rows } };
}

/** The reader would make a cell of every place that a link covers, and a link can cover a whole sheet. */
function withoutLinks(bytes: Uint8Array): Parameters<typeof parse_zip>[0] {
  const archive = CFB.read(bytes, { type: "buffer" }) as Parameters<typeof parse_zip>[0];
  const letters = new TextDecoder("latin1");
  for (const { content } of archive.FileIndex) {
    if (!content) continue;
    for (const { 0: link, index } of letters.decode(content).matchAll(/<(?:\w+:)?hyperlink\s[^<>]*>/g))
      content.fill(0x20, index, index + link.length);
  }
  return archive;
}

/**
 * Only what is filled counts: careless formatting can make a sheet reach to its last possible cell, with next to nothing in
 * it.
 */
function filledRows(sheet: WorkSheet): Row[] {
  const rows = new Map<number, Map<number, string>>();
  for (const [address, cell] of Object.entries(sheet) as [string, CellObject][]) {
    // A formula that failed says nothing.
    const text = address.startsWith("!") || cell.t === "e" ? "" : utils.format_cell(cell);
    if (text.trim() === "") continue;
    const { r: row, c: column } = utils.decode_cell(address);
    if (!rows.has(row)) rows.set(row, new Map());
    rows.get(row)!.set(column, text);
  }
  return [...rows].toSorted(([one], [other]) => one - other).map(([, cells]) => cells);
}

/** A name that comes again gets a number, so that no column hides another. */
function uniqueNames(names: readonly string[]): string[] {
  const uses = new Map<string, number>();
  const taken = new Set(names);
  return names.map((name) => {
    let use = uses.get(name) ?? 0;
    let unique = name;
    if (use > 0) {
      while (taken.has(`${name}_${use}`)) use += 1;
      unique = `${name}_${use}`;
    }
    uses.set(name, use + 1);
    taken.add(unique);
    return unique;
  });
}
