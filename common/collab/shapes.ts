/** Says in one expression what an answer must hold. */
import { isMapping } from "../unknown-values.ts";

export type Guard<Value> = (value: unknown) => value is Value;
export type Shaped<Shape> = { [Key in keyof Shape]: Shape[Key] extends Guard<infer Value> ? Value : never };

export const isNumber = (value: unknown): value is number => typeof value === "number";
export const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

/** Only the named members, or null when one of them does not fit. */
export function readShape<Shape extends Record<string, Guard<unknown>>>(
  value: unknown,
  shape: Shape,
): Shaped<Shape> | null {
  if (!isMapping(value)) return null;
  const members = Object.entries(shape);
  if (!members.every(([key, fits]) => fits(value[key]))) return null;
  return Object.fromEntries(members.map(([key]) => [key, value[key]])) as Shaped<Shape>;
}

/** Null for what is no list, and for a list with one bad row: without that row it would be taken for complete. */
export function readRows<Row>(value: unknown, readRow: (row: unknown) => Row | null): Row[] | null {
  if (!Array.isArray(value)) return null;
  const rows = value.map((row) => readRow(row));
  return rows.every((row) => row !== null) ? rows : null;
}
