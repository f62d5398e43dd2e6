/** The tables in a note's text, and the lists in its properties that are tables. */
import { isMapping } from "../../../../common/unknown-values.ts";
import { asText } from "../../../store/rules/stored-values.ts";

/**
 * A row finds its cells by column name, not by place, and may lack a column that another row has.
 */
export interface ListTable {
  name: string;
  columns: string[];
  rows: Map<string, string>[];
  /** A row goes on beyond the last column, as after a bar that somebody wrote in a cell. */
  isRagged?: boolean;
}

/**
 * Both line numbers count from zero and are part of the table. Before the first heading of the
 * text, heading is null and the name empty.
 */
export interface FoundTable extends ListTable {
  heading: string | null;
  startLine: number;
  endLine: number;
}

/**
 * The bar of a link and an escaped bar do not end a cell: "| a | [[x|y]] | b\|c |" gives "a",
 * "[[x|y]]" and "b|c".
 */
export function splitTableRow(line: string): string[] {
  const inner = line
    .trim()
    .replace(/^\|/, "")
    .replace(/(?<!\\)\|$/, "");
  const cells = [""];
  let isInLink = false;
  // The group in the pattern makes split return the separators too, so joining the pieces loses
  // nothing.
  for (const piece of inner.split(/(\[\[|\]\]|\\\||\|)/)) {
    if (piece === "[[" || piece === "]]") isInLink = piece === "[[";
    if (piece === "|" && !isInLink) cells.push("");
    else cells[cells.length - 1] += piece === "\\|" ? "|" : piece;
  }
  return cells.map((cell) => cell.trim());
}

// A quoted table is left alone: it may be a hidden one.
const isRow = (line = "") => line.includes("|") && !/^\s*>/.test(line);
const isDelimiterRow = (line = "") =>
  isRow(line) && splitTableRow(line).every((cell) => /^:?-+:?$/.test(cell));

/**
 * A table takes the name of the nearest heading above it, so two tables under one heading share a
 * name. Fenced code is passed over, both its bars and its "#" lines.
 */
export function findMarkdownTables(text: string): FoundTable[] {
  const lines = text.split("\n");
  const tables: FoundTable[] = [];
  let heading: string | null = null;
  let isFenced = false;
  for (let at = 0; at < lines.length; at += 1) {
    const line = lines[at]!;
    if (/^\s*(?:```|~~~)/.test(line)) isFenced = !isFenced;
    else if (isFenced) continue;
    else if (/^#{1,6}\s/.test(line))
      heading = line
        .trim()
        .replace(/^#+|\s#+$/g, "")
        .trim();
    else if (isRow(line) && isDelimiterRow(lines[at + 1])) {
      const [startLine, columns] = [at, splitTableRow(line)];
      const rows = [];
      let isRagged = false;
      for (at += 1; isRow(lines[at + 1]); at += 1) {
        const cells = splitTableRow(lines[at + 1]!);
        isRagged ||= cells.slice(columns.length).some((cell) => cell !== "");
        // A short row is filled up with empty cells.
        rows.push(new Map(columns.map((column, index) => [column, cells[index] ?? ""])));
      }
      tables.push({ name: heading ?? "", heading, columns, rows, isRagged, startLine, endLine: at });
    }
  }
  return tables;
}

/**
 * One nested cell is enough to refuse the whole list. An old row_id is no column, since stored
 * rows are given new ones.
 */
export function jsonListTable(name: string, value: unknown): ListTable | null {
  if (!Array.isArray(value) || value.length === 0 || !value.every(isMapping)) return null;
  const records = value.map((record) => Object.entries(record).filter(([key]) => key !== "row_id"));
  if (records.flat().some(([, cell]) => isMapping(cell) || Array.isArray(cell))) return null;
  const rows = records.map((cells) => new Map(cells.map(([key, cell]) => [key, asText(cell ?? "")])));
  return { name, columns: [...new Set(records.flat().map(([key]) => key))], rows };
}

/** In a table, quoted or not, the bar of a link would end its cell. */
export function withLinksFitForTables(text: string): string {
  if (!/[-:] *\|/.test(text)) return text;
  const lines = text.split("\n");
  // Quote marks are taken off for the search alone. No line goes away, so the numbers still fit
  // the untouched lines.
  for (const { startLine, endLine } of findMarkdownTables(text.replaceAll(/^[> ]+/gm, ""))) {
    for (let at = startLine; at <= endLine; at += 1) {
      // "[[a|b]]" becomes "[[a\|b]]". A bar that is already escaped does not match, so a second
      // run changes nothing.
      lines[at] = lines[at]!.replaceAll(/(\[\[[^[\]|\\]+)\|(?=[^\]|]*\]\])/g, "$1\\|");
    }
  }
  return lines.join("\n");
}
