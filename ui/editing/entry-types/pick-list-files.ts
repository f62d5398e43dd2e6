/** Reading the values of a pick list from a file that some other program wrote. */
import { parse } from "papaparse";

export interface PickListFileRead {
  format: "json" | "csv" | "text";
  /** In file order. */
  values: string[];
  /** Items or rows that gave no text. */
  blankLines: number;
  /** Of a CSV file: its columns, which of them was read, and whether the first row names them. */
  columns?: { index: number; label: string; sample: string }[];
  selectedColumn?: number;
  hasHeader?: boolean;
  /** One line on what was read. */
  note: string;
}

export function readPickListFile(name: string, text: string): PickListFileRead {
  if (/\.json$/i.test(name)) return readPickListJson(text);
  // Spreadsheets save a table as .txt too, with tabs between its cells.
  return /\.txt$/i.test(name) && !text.includes("\t") ? readPickListLines(text) : readPickListCsv(text);
}

export function readPickListJson(text: string): PickListFileRead {
  const nothing = (note: string): PickListFileRead => ({ format: "json", values: [], blankLines: 0, note });
  let list: unknown;
  try {
    list = JSON.parse(text);
  } catch {
    return nothing("not valid JSON, so nothing was read");
  }
  if (!Array.isArray(list)) return nothing("the JSON is not a list, so nothing was read");

  const values = list.map(textOfItem).filter((value) => value !== null);
  const skipped = list.length - values.length;
  const ignored = skipped > 0 ? ` · ${skipped} non-text ${skipped === 1 ? "item" : "items"} ignored` : "";
  return { format: "json", values, blankLines: skipped, note: `read as a JSON list${ignored}` };
}

/** Null for what has no text. */
function textOfItem(item: unknown): string | null {
  if (typeof item === "string") return item.trim() || null;
  if (typeof item !== "object" || item === null) return null;
  const { value, name } = item as { value?: unknown; name?: unknown };
  if (typeof value === "string") return value.trim();
  return typeof name === "string" ? name.trim() : null;
}

/** One value a line: a comma or a quotation mark in it is part of the value. */
function readPickListLines(text: string): PickListFileRead {
  const lines = text
    .replace(/^\uFEFF/, "")
    .trim()
    .split(/\r\n?|\n/)
    .map((line) => line.trim());
  const values = lines.filter((line) => line !== "");
  return {
    format: "text",
    values,
    blankLines: lines.length - values.length,
    note: "read as one value a line",
  };
}

/** Without `header` the rows themselves tell whether the first one names the columns. */
export function readPickListCsv(text: string, column?: number, header?: boolean): PickListFileRead {
  const { data } = parse<string[]>(text.replace(/^\uFEFF/, ""), { skipEmptyLines: "greedy" });
  if (data.length === 0) {
    return { format: "csv", values: [], blankLines: 0, columns: [], note: "nothing was read" };
  }
  const width = Math.max(...data.map((row) => row.length));
  const hasHeader = header ?? looksLikeHeader(data, width);
  const [first] = data;
  const rows = hasHeader ? data.slice(1) : data;
  const cell = (row: readonly string[] | undefined, index: number): string => (row?.[index] ?? "").trim();

  const columns = Array.from({ length: width }, (_, index) => {
    const title = hasHeader ? cell(first, index) : "";
    const sample = rows.map((row) => cell(row, index)).find((value) => value !== "") ?? "";
    return { index, label: `Column ${index + 1}${title && `: ${title}`}`, sample };
  });
  const selectedColumn = column !== undefined && column < width ? column : 0;
  const cells = rows.map((row) => cell(row, selectedColumn));
  const values = cells.filter((value) => value !== "");
  const named = hasHeader ? " (first row is a header)" : "";
  return {
    format: "csv",
    values,
    blankLines: cells.length - values.length,
    columns,
    selectedColumn,
    hasHeader,
    note:
      width === 1 ? "read as a single CSV column" : `read column ${selectedColumn + 1} of ${width}${named}`,
  };
}

function looksLikeHeader([first = [], second]: readonly string[][], width: number): boolean {
  if (width < 2 || !second || first.length < width) return false;
  const isTitle = (text: string) => text.trim() !== "" && Number.isNaN(Number(text));
  return first.every(isTitle) && first.join("\0") !== second.join("\0");
}
