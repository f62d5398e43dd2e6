/** The arrow keys' way through a table. */

export interface Place {
  /** -1 for the head of the table. */
  row: number;
  /** 0 for the names. */
  column: number;
}

export interface TableExtent {
  rows: number;
  columns: number;
  /** As many rows as are in view at once. */
  page: number;
}

/** Where a key leads; null when the table has no use for it. `toEnd`: Ctrl or the Command key is held. */
export function placeAfterKey(
  key: string,
  { row, column }: Place,
  { rows, columns, page }: TableExtent,
  toEnd: boolean,
): Place | null {
  const last = rows - 1;
  const inRows = (next: number) => Math.max(-1, Math.min(last, next));
  const inColumns = (next: number) => Math.max(0, Math.min(columns - 1, next));
  switch (key) {
    case "ArrowUp":
      return { row: toEnd ? Math.min(0, last) : inRows(row - 1), column };
    case "ArrowDown":
      return { row: toEnd ? last : inRows(row + 1), column };
    case "ArrowLeft":
      return { row, column: toEnd ? 0 : inColumns(column - 1) };
    case "ArrowRight":
      return { row, column: toEnd ? columns - 1 : inColumns(column + 1) };
    case "Home":
      return { row: toEnd ? Math.min(0, last) : row, column: 0 };
    case "End":
      return { row: toEnd ? last : row, column: columns - 1 };
    case "PageUp":
      return { row: Math.max(Math.min(0, last), row - page), column };
    case "PageDown":
      return { row: inRows(row + page), column };
    default:
      return null;
  }
}
