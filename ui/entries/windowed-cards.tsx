import { useRef, type ReactNode } from "react";

import { CardGrid } from "../widgets/card-grid.tsx";
import { CARD_SIZES, FIRST_CARDS, useWindowedGrid, windowedGridStyle } from "./home-grid-window.ts";

export interface WindowedCardsProps<Row> {
  rows: readonly Row[];
  draw: (row: Row) => ReactNode;
  className?: string | undefined;
}

/** A card for each row. Of thousands only those in view are drawn, and their pictures loaded. */
export function WindowedCards<Row>({ rows, draw, className }: WindowedCardsProps<Row>) {
  const grid = useRef<HTMLDivElement>(null);
  const windowed = useWindowedGrid(grid, rows.length, CARD_SIZES);
  const { isWindowed, view } = windowed;
  const drawn = isWindowed ? rows.slice(view?.startIndex ?? 0, view?.endIndex ?? FIRST_CARDS) : rows;
  return (
    <CardGrid ref={grid} className={className} style={windowedGridStyle(windowed, CARD_SIZES)}>
      {drawn.map(draw)}
    </CardGrid>
  );
}
