/** Which cells a spell or a blast covers. A cell is covered when its centre is. */
import type { Cell, GridSize } from "./cells.ts";

export interface AreaTemplate {
  kind: "circle" | "square" | "cone" | "line";
  origin: Cell;
  sizeFt: number;
  /** From the direction of rising columns towards that of rising rows. */
  rotationDeg?: number;
  apertureDeg?: number;
  widthFt?: number;
}

interface Point {
  x: number;
  y: number;
}

type MeasuredGrid = GridSize & { feetPerCell: number };

/** A centre that lies exactly on the edge is inside, whatever the rounding of a sine makes of it. */
const TOLERANCE = 1e-9;

export const centreOf = ({ cx, cy }: Cell): Point => ({ x: cx + 0.5, y: cy + 0.5 });
const radians = (degrees: number) => (degrees * Math.PI) / 180;

export function templateContains(
  template: AreaTemplate,
  origin: Point,
  size: number,
  { feetPerCell }: MeasuredGrid,
): (point: Point) => boolean {
  const rotation = radians(template.rotationDeg ?? 0);
  const halfAperture = radians(template.apertureDeg ?? 45) / 2;
  const halfWidth = (template.widthFt ?? feetPerCell) / feetPerCell / 2;
  const within = (value: number, limit: number) => Math.abs(value) <= limit + TOLERANCE;
  return (point) => {
    const [x, y] = [point.x - origin.x, point.y - origin.y];
    const along = x * Math.cos(rotation) + y * Math.sin(rotation);
    const across = y * Math.cos(rotation) - x * Math.sin(rotation);
    const distance = Math.hypot(x, y);
    switch (template.kind) {
      case "circle":
        return within(distance, size);
      case "square":
        return within(along, size) && within(across, size);
      case "cone":
        return (
          within(distance, size) && (within(distance, 0) || within(Math.atan2(across, along), halfAperture))
        );
      case "line":
        return along >= -TOLERANCE && within(along, size) && within(across, halfWidth);
      default:
        return template.kind satisfies never;
    }
  };
}

/** Row by row from the top, left to right in each. */
export function templateCells(template: AreaTemplate, grid: MeasuredGrid): Cell[] {
  const { origin } = template;
  const size = template.sizeFt / grid.feetPerCell;
  const halfWidth = (template.widthFt ?? 0) / grid.feetPerCell / 2;
  const reach = Math.ceil(Math.hypot(size, Math.max(size, halfWidth))) + 1;
  const contains = templateContains(template, centreOf(origin), size, grid);
  const cells: Cell[] = [];
  for (let cy = Math.max(0, origin.cy - reach); cy <= Math.min(grid.rows - 1, origin.cy + reach); cy += 1) {
    for (let cx = Math.max(0, origin.cx - reach); cx <= Math.min(grid.cols - 1, origin.cx + reach); cx += 1) {
      if (contains(centreOf({ cx, cy }))) cells.push({ cx, cy });
    }
  }
  return cells;
}
