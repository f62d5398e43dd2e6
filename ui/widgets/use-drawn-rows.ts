import { type RefCallback, useCallback, useState } from "react";

/**
 * How many rows of a long list are drawn: a first handful, and more whenever the edge of what is drawn comes near the
 * view. Put `edge` on an element at that end, and only while rows are missing. For rows of unknown height, which are
 * too heavy to draw all at once.
 */
export function useDrawnRows(total: number, atATime: number): [drawn: number, edge: RefCallback<Element>] {
  const [most, setMost] = useState(atATime);
  // A new callback for each step has the edge observed anew. It may be in view still, and only a change is reported.
  const edge = useCallback(
    (element: Element | null) => {
      if (!element) return undefined;
      const observer = new IntersectionObserver(
        (sightings) => {
          if (sightings.some(({ isIntersecting }) => isIntersecting)) setMost(most + atATime);
        },
        { scrollMargin: "1200px" },
      );
      observer.observe(element);
      return () => observer.disconnect();
    },
    [most, atATime],
  );
  return [Math.min(total, most), edge];
}
