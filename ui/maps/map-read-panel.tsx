import { lazy, Suspense } from "react";

import type { LoadedEntry } from "../store/loaded-entry.ts";

const MapFigure = lazy(async () => ({ default: (await import("./map-figure.tsx")).MapFigure }));

export function MapReadPanel({ row }: { row: LoadedEntry }) {
  return (
    <Suspense>
      <MapFigure row={row} />
    </Suspense>
  );
}
