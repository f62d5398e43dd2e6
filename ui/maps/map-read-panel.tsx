/*
 * Shows a map entry for reading; the figure's code is fetched at first render, with nothing shown
 * meanwhile.
 */
import { lazy, Suspense } from "react";

import type { ShownEntry } from "../store/rules/visible-entries.ts";

const MapFigure = lazy(async () => ({ default: (await import("./map-figure.tsx")).MapFigure }));

export function MapReadPanel({ row }: { row: ShownEntry }) {
  return (
    <Suspense>
      <MapFigure row={row} />
    </Suspense>
  );
}
