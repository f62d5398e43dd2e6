/*
 * Turns points into the text of an SVG path, straight or curved. taperOutline gives the outline of
 * a widening line as points, to be written by pathData as a closed shape.
 */
import { formatMapNumber, type Point } from "../drawing/drawing.ts";
import { curvesThrough, minus, samplePoints } from "../drawing/geometry.ts";

const written = (...points: Point[]) => points.flat().map(formatMapNumber).join(" ");

export function pathData(points: readonly Point[], { smooth = false, closed = false } = {}): string {
  const [first, ...rest] = points;
  if (!first) return "";
  // A lone point gives a bare move, with no Z even if closed.
  if (rest.length === 0) return `M${written(first)}`;
  // The start of a curve is dropped, as it is where the last step ended.
  const steps = smooth
    ? curvesThrough(points, closed).map(([, ...curve]) => `C${written(...curve)}`)
    : rest.map((point) => `L${written(point)}`);
  return `M${written(first)}${steps.join("")}${closed ? "Z" : ""}`;
}

const SOURCE_WIDTH = 0.6;

/** The two banks of a line that grows from a thread at its start to its full width at its end. */
export function taperOutline(
  points: readonly Point[],
  { smooth }: { smooth: boolean },
  width: number,
): Point[] {
  const samples = samplePoints(points, { smooth, closed: false }, 10);
  if (samples.length < 2) return [];
  const bank = (side: number) =>
    samples.map((sample, place): Point => {
      // The direction runs from the neighbour before to the one after. At either end the sample
      // stands in for the missing one.
      const [dx, dy] = minus(samples[place + 1] ?? sample, samples[place - 1] ?? sample);
      // Half the width here: for a width of 6 it grows evenly from 0.3 to 3.
      const half = (SOURCE_WIDTH + ((width - SOURCE_WIDTH) * place) / (samples.length - 1)) / 2;
      // Coinciding neighbours have length 0. Dividing by 1 instead leaves the point in place.
      const reach = (side * half) / (Math.hypot(dx, dy) || 1);
      return [sample[0] - dy * reach, sample[1] + dx * reach];
    });
  // The second bank runs back, so the outline goes round without crossing itself.
  return [...bank(1), ...bank(-1).toReversed()];
}
