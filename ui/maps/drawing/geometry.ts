/** Points, curves and the frames of items. */
import { clamp, isClosed, type ItemFrame, type LineItem, type Point } from "./drawing.ts";

export const distance = (a: Point, b: Point): number => Math.hypot(a[0] - b[0], a[1] - b[1]);
export const minus = (a: Point, b: Point): Point => [a[0] - b[0], a[1] - b[1]];

/**
 * Turns about the origin. As y grows downwards on the sheet, positive degrees go clockwise: [1, 0]
 * turned by 90 becomes [0, 1].
 */
export function turned([x, y]: Point, degrees: number): Point {
  const angle = (degrees * Math.PI) / 180;
  return [x * Math.cos(angle) - y * Math.sin(angle), x * Math.sin(angle) + y * Math.cos(angle)];
}

/**
 * Scales, turns, then moves; another order would put turned or unevenly scaled items elsewhere.
 * With the item at [100, 50], rotation 90 and both scales 2, the point [10, 0] becomes [20, 0],
 * then [0, 20], then [100, 70].
 */
export function toSheet(item: ItemFrame, [x, y]: Point): Point {
  const [dx, dy] = turned([x * item.scaleX, y * item.scaleY], item.rotation);
  return [item.x + dx, item.y + dy];
}

/**
 * Undoes toSheet step by step in reverse, so [100, 70] in that example comes back as [10, 0]. Both
 * scales must differ from 0, as they are divided by.
 */
export function toFrame(item: ItemFrame, point: Point): Point {
  const [x, y] = turned(minus(point, [item.x, item.y]), -item.rotation);
  return [x / item.scaleX, y / item.scaleY];
}

/**
 * Neighbouring points in pairs. Open, n points give n - 1 stretches; closed, they give n, the last
 * leading back to the first. A single point gives none when open and one of no length when closed.
 */
export function stretchesOf(points: readonly Point[], closed: boolean): [Point, Point][] {
  return points
    .slice(0, closed ? undefined : -1)
    .map((point, place) => [point, points[(place + 1) % points.length] ?? point]);
}

/** The Catmull-Rom curve through the points, as cubic pieces: start, two controls, end. */
export function curvesThrough(points: readonly Point[], closed: boolean): [Point, Point, Point, Point][] {
  // On a closed line, place -1 reads the last point and places past the end wrap round. On an open
  // line both are undefined, and the end of the stretch stands in for the missing neighbour.
  const at = (place: number) => (closed ? points.at(place % points.length) : points[place]);
  return stretchesOf(points, closed).map(([start, end], place) => {
    // The tangent at a point is half the way between its neighbours, and a cubic's control lies a
    // third of the tangent away, hence the sixths below.
    const leaving = minus(end, at(place - 1) ?? start);
    const arriving = minus(at(place + 2) ?? end, start);
    return [
      start,
      [start[0] + leaving[0] / 6, start[1] + leaving[1] / 6],
      [end[0] - arriving[0] / 6, end[1] - arriving[1] / 6],
      end,
    ];
  });
}

/** A smooth line gives `density` points for each stretch. A closed one does not repeat its first. */
export function samplePoints(
  points: readonly Point[],
  { smooth, closed }: { smooth: boolean; closed: boolean },
  density: number,
): readonly Point[] {
  // Straight lines come back as the very same array, whatever the density.
  if (!smooth) return points;
  const samples = curvesThrough(points, closed).flatMap(([a, b, c, d]) =>
    Array.from({ length: density }, (_, step): Point => {
      // Runs from 0 to just short of 1, as the end of a stretch is the first sample of the next.
      const t = step / density;
      const u = 1 - t;
      const on = (axis: 0 | 1) =>
        u ** 3 * a[axis] + 3 * u * t * (u * b[axis] + t * c[axis]) + t ** 3 * d[axis];
      return [on(0), on(1)];
    }),
  );
  // An open line still lacks its last point. Three points at density 8 give 2 × 8 + 1 = 17 samples
  // when open and 24 when closed.
  return closed ? samples : [...samples, ...points.slice(-1)];
}

export const OUTLINE_DENSITY = 8;

/** A line as it is seen, in its own frame. */
export const outlineOf = (line: LineItem): readonly Point[] =>
  samplePoints(line.points, { smooth: line.smooth, closed: isClosed(line) }, OUTLINE_DENSITY);

/**
 * Drops the point at right angles onto the stretch and clamps it to the ends. For [3, 4] and a
 * stretch from [0, 0] to [10, 0], share is 30 / 100 and the result [3, 0]. A stretch without
 * length would divide by 0; the 1 in its place gives the start.
 */
export function nearestOnStretch(point: Point, start: Point, end: Point): Point {
  const [dx, dy] = minus(end, start);
  const share = clamp(
    ((point[0] - start[0]) * dx + (point[1] - start[1]) * dy) / (dx * dx + dy * dy || 1),
    0,
    1,
  );
  return [start[0] + dx * share, start[1] + dy * share];
}

/** Which stretch of a line passes closest, where, and how far off. */
export function nearestOnLine(point: Point, stretches: readonly (readonly [Point, Point])[]) {
  // Without stretches this is the answer: place -1 at an infinite distance, which no finite
  // tolerance reaches. Of equally near stretches the first wins.
  let best = { place: -1, point, distance: Infinity };
  stretches.forEach(([start, end], place) => {
    const near = nearestOnStretch(point, start, end);
    if (distance(point, near) < best.distance) best = { place, point: near, distance: distance(point, near) };
  });
  return best;
}

export function isInside([x, y]: Point, outline: readonly Point[]): boolean {
  // Counts the edges that a ray to the right would cross; an odd count means inside. An edge
  // counts only if its ends lie on different sides of y, which also rules out level edges and so a
  // division by 0. In a square from 0 to 10, [5, 5] crosses only the right edge.
  const crossings = stretchesOf(outline, true).filter(
    ([a, b]) => a[1] > y !== b[1] > y && x < a[0] + ((b[0] - a[0]) * (y - a[1])) / (b[1] - a[1]),
  );
  return crossings.length % 2 === 1;
}

export interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export function boxAround(points: readonly Point[]): Box {
  // Starts inside out, so that the first point sets all four sides. Without points it stays that
  // way, with infinite sides.
  const box = { left: Infinity, top: Infinity, right: -Infinity, bottom: -Infinity };
  for (const [x, y] of points) {
    box.left = Math.min(box.left, x);
    box.right = Math.max(box.right, x);
    box.top = Math.min(box.top, y);
    box.bottom = Math.max(box.bottom, y);
  }
  return box;
}

/**
 * In order around the box, so that neighbours in the list share an edge.
 */
export const cornersOf = ({ left, top, right, bottom }: Box): Point[] => [
  [left, top],
  [right, top],
  [right, bottom],
  [left, bottom],
];
