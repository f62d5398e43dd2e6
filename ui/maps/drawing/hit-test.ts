/** Where items are on the sheet. */
import {
  isClosed,
  isLine,
  type KnownItem,
  type LineItem,
  type MapItem,
  type Point,
  type Size,
} from "./drawing.ts";
import {
  boxAround,
  cornersOf,
  isInside,
  nearestOnLine,
  outlineOf,
  stretchesOf,
  toFrame,
  toSheet,
  type Box,
} from "./geometry.ts";

/** Unscaled. A label's is reckoned from its letters, since the drawing stores only their size. */
export function sizeOf(item: Exclude<KnownItem, LineItem>): Size {
  if (item.kind !== "label") return item;
  const lines = item.text.split("\n");
  const letters = lines.reduce((most, line) => Math.max(most, line.length), 0);
  const letterWidth = item.size * (item.uppercase ? 0.64 : 0.47) + item.letterSpacing;
  // Room around them, so that the frame of a small name does not cross it out.
  return { width: letters * letterWidth + 0.8 * item.size, height: (lines.length * 1.2 + 0.3) * item.size };
}

/** In the item's own frame. */
export function frameBox(item: KnownItem): Box {
  if (isLine(item)) return boxAround(outlineOf(item));
  const { width, height } = sizeOf(item);
  return { left: -width / 2, top: -height / 2, right: width / 2, bottom: height / 2 };
}

export const sheetCorners = (item: KnownItem): Point[] =>
  cornersOf(frameBox(item)).map((corner) => toSheet(item, corner));

const meanScale = ({ scaleX, scaleY }: KnownItem) =>
  Math.max(1e-6, (Math.abs(scaleX) + Math.abs(scaleY)) / 2);

export const nearestOnItem = (line: LineItem, point: Point) =>
  nearestOnLine(toFrame(line, point), stretchesOf(outlineOf(line), isClosed(line)));

export function mapHitTest(
  item: MapItem,
  point: Point,
  tolerance = 0,
  guideByTag: (tag: string) => MapItem | undefined = () => undefined,
): boolean {
  if (item.kind === "unknown") return false;
  // A label whose line is gone is drawn at its own place, and must be found there.
  const guide = item.kind === "label" && item.pathId !== undefined ? guideByTag(item.pathId) : undefined;
  if (item.kind === "label" && isLine(guide))
    return nearestOnItem(guide, point).distance <= (item.size / 2 + tolerance) / meanScale(guide);
  const slack = tolerance / meanScale(item);
  if (item.kind === "path") {
    const reach = (item.style.width + (item.style.outline?.width ?? 0)) / 2 + slack;
    return nearestOnItem(item, point).distance <= Math.max(reach, 3 / meanScale(item));
  }
  const [x, y] = toFrame(item, point);
  if (item.kind === "region")
    return (
      isInside([x, y], outlineOf(item)) || nearestOnItem(item, point).distance <= item.strokeWidth / 2 + slack
    );
  const { width, height } = sizeOf(item);
  const across = width / 2 + tolerance / Math.abs(item.scaleX);
  const down = height / 2 + tolerance / Math.abs(item.scaleY);
  if (item.kind === "shape" && item.shape === "ellipse")
    return across > 0 && down > 0 && Math.hypot(x / across, y / down) <= 1;
  return Math.abs(x) <= across && Math.abs(y) <= down;
}
