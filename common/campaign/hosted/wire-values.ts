/** The checks that the readers of a table's answers are made of. */

export function isWhole(value: unknown, atLeast = Number.MIN_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= atLeast;
}

export function isDateText(value: unknown): value is string {
  return typeof value === "string" && !Number.isNaN(Date.parse(value));
}

export function isFlag(value: unknown): value is boolean {
  return typeof value === "boolean";
}

export function isAbsent(value: unknown): value is null | undefined {
  return value === null || value === undefined;
}

const CONTROL_HANDLE = /^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

export function isHandle(value: unknown): value is string {
  return typeof value === "string" && CONTROL_HANDLE.test(value);
}

/** All rows or none: a roster one person short would hide somebody who still receives everything. */
export function everyRow<Row>(list: unknown, readRow: (row: unknown) => Row | null): Row[] | null {
  if (!Array.isArray(list)) return null;
  const rows: Row[] = [];
  for (const element of list) {
    const row = readRow(element);
    if (row === null) return null;
    rows.push(row);
  }
  return rows;
}
