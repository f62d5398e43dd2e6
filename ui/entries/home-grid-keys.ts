import { ownValue } from "../../common/unknown-values.ts";

export interface GridPlace {
  /** The current item; -1 for none. */
  place: number;
  count: number;
  columns: number;
  /** How many rows one page is. */
  rowsInView: number;
}

/** Where a key leads in a grid; null for keys that mean nothing here, or that lead nowhere. */
export function nextPlace(key: string, { place, count, columns, rowsInView }: GridPlace): number | null {
  const last = count - 1;
  const steps: Readonly<Record<string, number>> = {
    ArrowRight: 1,
    ArrowLeft: -1,
    ArrowDown: columns,
    ArrowUp: -columns,
    PageDown: columns * rowsInView,
    PageUp: -columns * rowsInView,
    Home: -Infinity,
    End: Infinity,
  };
  const step = ownValue(steps, key);
  if (step === undefined || count === 0) return null;
  if (place < 0) return 0;
  const wanted = place + step;
  // A step beyond the edge stays where it is, except that Page Down, and a step into a shorter last row, reach the end.
  if (wanted > last) {
    const isOnLastRow = Math.floor(place / columns) === Math.floor(last / columns);
    return isOnLastRow && step !== Infinity ? null : last;
  }
  if (wanted < 0) return Math.abs(step) > columns ? 0 : null;
  return wanted;
}
