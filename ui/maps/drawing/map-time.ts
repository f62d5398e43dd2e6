/** When the things of a map exist. */
import type { DateResolution } from "../../store/rules/calendar.ts";
import type { KnownItem, MapDrawing } from "./drawing.ts";

type Resolve = (date: unknown) => DateResolution;

/**
 * Undefined stands both for a missing date and for one that does not resolve, so callers treat the
 * two alike.
 */
function daysOf(date: string | undefined, resolve: Resolve) {
  const days = date === undefined ? undefined : resolve(date);
  return days?.state === "resolved" ? days : undefined;
}

const itemsOf = ({ layers }: Pick<MapDrawing, "layers">): KnownItem[] =>
  layers.flatMap(({ items }) => items).filter((item) => item.kind !== "unknown");

/** From the day before the first thing comes to the day after the last one goes; null without dates. */
export function timeExtent(
  drawing: Pick<MapDrawing, "layers">,
  resolve: Resolve,
): { low: number; high: number } | null {
  // Starts inside out: the first resolved date sets both ends, and without any the low end stays
  // above the high one, which gives null below.
  const extent = { low: Infinity, high: -Infinity };
  function include(date: string | undefined, before: number, after: number): void {
    const days = daysOf(date, resolve);
    if (!days) return;
    extent.low = Math.min(extent.low, days.minDays - before);
    extent.high = Math.max(extent.high, days.maxDays + after);
  }
  // A thing from day 100 to day 200 gives 99 to 201, so both ends show the map without it. A
  // region's dated shapes count as arrivals.
  for (const item of itemsOf(drawing)) {
    include(item.from, 1, 0);
    include(item.to, 0, 1);
    if (item.kind === "region") for (const { at } of item.shapes ?? []) include(at, 1, 0);
  }
  return extent.low <= extent.high ? extent : null;
}

/**
 * First and last day both belong to the item: with days 100 to 200, it is out on 99 and 201. A
 * date that is missing or unresolved sets no bound on its side.
 */
export function outOfTime(drawing: Pick<MapDrawing, "layers">, day: number, resolve: Resolve): Set<string> {
  const isOut = ({ from, to }: KnownItem) =>
    day < (daysOf(from, resolve)?.minDays ?? -Infinity) || day > (daysOf(to, resolve)?.maxDays ?? Infinity);
  return new Set(
    itemsOf(drawing)
      .filter(isOut)
      .map(({ id }) => id),
  );
}

/**
 * Without tags the same drawing comes back, so nothing is painted again. Otherwise the items are
 * really gone from the result, and saving it would lose them.
 */
export function withoutItems(drawing: MapDrawing, tags: ReadonlySet<string>): MapDrawing {
  if (tags.size === 0) return drawing;
  return {
    ...drawing,
    layers: drawing.layers.map((layer) => ({
      ...layer,
      items: layer.items.filter(({ id }) => !tags.has(id)),
    })),
  };
}
