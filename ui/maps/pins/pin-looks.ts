/** Where thousands of marks stand, most would only cover each other: such a one is a dot until there is room for it. */
import type { MapPin } from "../../store/rules/map-pins.ts";
import type { Point, Size } from "../drawing/drawing.ts";

export type PinLook = "dot" | "mark" | "named";

/** With a little air around them. */
const MARK = { width: 36, height: 44 };
const NAMED = { width: 130, height: 64 };
/** So much is drawn beside the window, and a pan uncovers no dots. */
const BESIDE = 400;

/** In pixels of the screen, counted from the sheet's own corner. */
export interface SheetPart {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** What of a sheet is near a window that begins there; the same for a while during a pan. */
export function partNear(x: number, y: number, { width, height }: Size): SheetPart {
  const [left, top] = [x, y].map((place) => Math.floor(place / BESIDE) * BESIDE) as [number, number];
  return {
    left: left - BESIDE,
    top: top - BESIDE,
    right: left + width + 2 * BESIDE,
    bottom: top + height + 2 * BESIDE,
  };
}

/** How each pin is drawn on a sheet as large as on the screen. One that is not in there is a dot, as are all beside the `part`. */
export function pinLooks(
  pins: readonly MapPin[],
  sheet: Size,
  part?: SheetPart,
): ReadonlyMap<string, PinLook> {
  const placed = pins.map(({ id, position: { x, y } }): Placed => ({
    id,
    at: [x * sheet.width, y * sheet.height],
  }));
  const marks = apart(part ? placed.filter(({ at }) => isIn(at, part)) : placed, MARK);
  const looks = new Map<string, PinLook>(marks.map(({ id }) => [id, "mark"]));
  for (const { id } of apart(marks, NAMED)) looks.set(id, "named");
  return looks;
}

const isIn = ([x, y]: Point, { left, top, right, bottom }: SheetPart) =>
  x >= left && x <= right && y >= top && y <= bottom;

interface Placed {
  id: string;
  at: Point;
}

/** Those that no earlier one comes too near to. */
function apart(pins: readonly Placed[], { width, height }: Size): Placed[] {
  const taken = new Map<string, Point>();
  return pins.filter(({ at }) => {
    const [column, row] = [Math.floor(at[0] / width), Math.floor(at[1] / height)];
    for (const x of [column - 1, column, column + 1]) {
      for (const y of [row - 1, row, row + 1]) {
        const other = taken.get(`${x} ${y}`);
        if (other && Math.abs(other[0] - at[0]) < width && Math.abs(other[1] - at[1]) < height) return false;
      }
    }
    taken.set(`${column} ${row}`, at);
    return true;
  });
}
