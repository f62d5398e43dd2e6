import { useMemo } from "react";

import { distance } from "../drawing/geometry.ts";
import { sheetFactor } from "../drawing/drawing.ts";
import { withoutItems } from "../drawing/map-time.ts";
import { buildRouteGraph, shortestRoute, type Route } from "../drawing/routes.ts";
import { useMapMakerStore } from "./session-context.ts";

/** How far from a road a journey may begin, on a sheet of the usual size. */
const SNAP = 40;

/** Along the routes that exist on the chosen day; straight across when none joins the two places. */
export function useMeasuredWay(): (Route & { isByRoute: boolean }) | null {
  const drawing = useMapMakerStore((state) => state.drawing);
  const hiddenItems = useMapMakerStore((state) => state.hiddenItems);
  const [from, to] = useMapMakerStore((state) => state.measured);
  return useMemo(() => {
    if (!from || !to) return null;
    const route = shortestRoute(
      buildRouteGraph(withoutItems(drawing, hiddenItems)),
      from,
      to,
      SNAP * sheetFactor(drawing),
    );
    return route
      ? { ...route, isByRoute: true }
      : { points: [from, to], length: distance(from, to), isByRoute: false };
  }, [drawing, hiddenItems, from, to]);
}
