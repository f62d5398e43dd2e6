/** Places as fractions of the sheet, which hold when its size changes. */
import { clamp, type Point, type Size } from "./drawing.ts";

interface Fraction {
  x: number;
  y: number;
}

/**
 * NaN and both infinities become 0, so positive Infinity does not end up at 1.
 */
export const clampUnit = (number: number): number => (Number.isFinite(number) ? clamp(number, 0, 1) : 0);
export const clampUnitPoint = ({ x, y }: Fraction): Fraction => ({ x: clampUnit(x), y: clampUnit(y) });
export const toSheetPixels = ({ x, y }: Fraction, { width, height }: Size): Point => [x * width, y * height];

/**
 * Not clamped: 2500 on a width of 2000 gives 1.25. A sheet without extent gives 0 instead of
 * dividing by 0.
 */
export function toSheetFraction([x, y]: Point, { width, height }: Size): Fraction {
  return { x: width > 0 ? x / width : 0, y: height > 0 ? y / height : 0 };
}
