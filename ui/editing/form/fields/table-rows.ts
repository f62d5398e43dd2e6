/** Changes to the rows of a data table. Each answers the value to store; undefined removes the field. */
import type { DataTableField } from "../../../../common/schemas.ts";
import { isBlank, type TableRow } from "../../../store/rules/stored-shapes.ts";

/** Whoever types a zero too many, or opens a stranger's world, must still be able to open its entries. */
const MOST_ROWS_FROM_THE_START = 1000;

/** The rows as they are shown: a fixed table has all of its rows from the start. */
export function shownRows(field: DataTableField, rows: readonly TableRow[]): readonly TableRow[] {
  const fixed = field.row_mode === "fixed" ? Math.min(field.fixed_rows ?? 0, MOST_ROWS_FROM_THE_START) : 0;
  const missing = Math.max(0, fixed - rows.length);
  return missing === 0 ? rows : [...rows, ...Array.from({ length: missing }, (): TableRow => ({}))];
}

export function withCell(
  rows: readonly TableRow[],
  index: number,
  column: string,
  value: unknown,
): TableRow[] {
  return rows.map((row, at) => {
    if (at !== index) return row;
    const { [column]: _before, ...others } = row;
    // A cell that is changed keeps its place in the file.
    return value === undefined ? others : { ...row, [column]: value };
  });
}

export function movedRow(rows: readonly TableRow[], index: number, by: -1 | 1): readonly TableRow[] {
  const [row, other] = [rows[index], rows[index + by]];
  return row && other ? rows.with(index, other).with(index + by, row) : rows;
}

export function clearedRow(field: DataTableField, rows: readonly TableRow[], index: number): TableRow[] {
  return field.row_mode === "fixed" ? rows.with(index, {}) : rows.filter((_, at) => at !== index);
}

export function storedRows(
  field: DataTableField,
  rows: readonly TableRow[],
): readonly TableRow[] | undefined {
  // Rows of a table that can grow were added by the person; those of a fixed one are there by themselves.
  const isEmpty = field.row_mode === "fixed" ? rows.every(isBlankRow) : rows.length === 0;
  return isEmpty ? undefined : rows;
}

function isBlankRow(row: TableRow): boolean {
  return Object.values(row).every(isBlank);
}
