/** Changes to the stored list of pins. Rows and keys that we cannot read stay as they are. */
import { isMapping, itemsOf } from "../../../common/unknown-values.ts";
import { salvageMapPins, type MapPin } from "../../store/rules/map-pins.ts";
import { freshTag, type Point, type Size } from "../drawing/drawing.ts";
import { clampUnitPoint, toSheetFraction } from "../drawing/normalised-coords.ts";

export type PinChange = { [Key in keyof MapPin]?: MapPin[Key] | undefined };

/**
 * Rows that salvageMapPins gives no pin for are missing here, so the edits below work on the raw
 * stored value instead; saving this list back would drop them.
 */
export const pinsOf = (stored: unknown): MapPin[] => salvageMapPins(stored).pins;

const isPin = (row: unknown, id: string): row is Record<string, unknown> =>
  isMapping(row) && row["id"] === id;

/**
 * Turns a point on the sheet into the fractions that are stored, held within the sheet first. Five
 * decimals are kept, so 0.1234567 becomes 0.12346, and Number drops the zeros that toFixed pads
 * with.
 */
export function positionAt(point: Point, sheet: Size): MapPin["position"] {
  const { x, y } = clampUnitPoint(toSheetFraction(point, sheet));
  return { x: Number(x.toFixed(5)), y: Number(y.toFixed(5)) };
}

export function addPin(stored: unknown, position: MapPin["position"]): { pins: unknown[]; id: string } {
  const rows = itemsOf(stored);
  // The new id is checked against the raw rows, so it also keeps clear of rows that pinsOf would
  // leave out.
  const id = freshTag("pin", { has: (tag) => rows.some((row) => isPin(row, tag)) });
  return { pins: [...rows, { id, label: "", icon: "custom", linked_entry: "", position }], id };
}

/** An absent value removes its key. */
export function changePin(stored: unknown, id: string, change: PinChange): unknown[] {
  const rows = itemsOf(stored);
  // Where two rows share an id, only the first is changed. With no match this is -1, and every row
  // is passed on as it was.
  const place = rows.findIndex((row) => isPin(row, id));
  return rows.map((row, at) =>
    at === place && isPin(row, id)
      ? Object.fromEntries(Object.entries({ ...row, ...change }).filter(([, value]) => value !== undefined))
      : row,
  );
}

/**
 * Takes out every row with this id, and answers undefined rather than an empty list once nothing
 * is left.
 */
export function removePin(stored: unknown, id: string): unknown[] | undefined {
  const rest = itemsOf(stored).filter((row) => !isPin(row, id));
  return rest.length > 0 ? rest : undefined;
}
