import { clamp, type Point, type Size } from "../drawing/drawing.ts";
import type { Viewport } from "./map-editor.ts";

export const sheetPointAt = ({ x, y, zoom }: Viewport, screen: Point): Point => [
  (screen[0] - x) / zoom,
  (screen[1] - y) / zoom,
];

const held = (zoom: number) => clamp(zoom, 0.02, 8);

/** What lies under the screen point stays there. */
export function zoomedAt(viewport: Viewport, screen: Point, factor: number): Viewport {
  const [x, y] = sheetPointAt(viewport, screen);
  const zoom = held(viewport.zoom * factor);
  return { x: screen[0] - x * zoom, y: screen[1] - y * zoom, zoom };
}

/** The whole sheet, in the middle of a part of the canvas. */
export function fitted(sheet: Size, room: Size & { left: number; top: number }): Viewport {
  const zoom = held(Math.min(room.width / sheet.width, room.height / sheet.height));
  return {
    x: Math.round(room.left + (room.width - sheet.width * zoom) / 2),
    y: Math.round(room.top + (room.height - sheet.height * zoom) / 2),
    zoom,
  };
}
