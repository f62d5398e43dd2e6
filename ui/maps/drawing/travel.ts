/** From pixels to distances and days. */
import type { MapDrawing, TravelSpeed } from "./drawing.ts";

const MILES_A_DAY = [
  ["foot", "On foot", 20],
  ["horse", "On horseback", 35],
  ["wagon", "By wagon", 15],
  ["ship", "By ship", 80],
] as const;

export const unitOf = ({ scale }: MapDrawing): string => scale?.unit ?? "miles";

export function speedsOf(drawing: MapDrawing): readonly TravelSpeed[] {
  const unit = unitOf(drawing).trim();
  const factor = /^(km|kilomet)/i.test(unit) ? 1.6 : /^league/i.test(unit) ? 1 / 3 : 1;
  return (
    drawing.speeds ??
    MILES_A_DAY.map(([id, name, miles]) => ({ id, name, perDay: Math.round(miles * factor) }))
  );
}

/** Null while the map has no scale. A way of travelling that does not move has no days. */
export function journeyOf(drawing: MapDrawing, pixels: number) {
  if (!drawing.scale) return null;
  const distance = (pixels * drawing.scale.distance) / drawing.scale.pixels;
  const ways = speedsOf(drawing).map(({ name, perDay }) => ({
    name,
    days: perDay > 0 ? distance / perDay : null,
  }));
  return { distance, ways };
}

export const roundedText = (number: number): string =>
  number.toLocaleString("en-GB", { maximumFractionDigits: number < 1 ? 2 : number < 100 ? 1 : 0 });
