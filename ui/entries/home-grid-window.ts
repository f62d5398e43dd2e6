/** Draws only the part of a long grid of equally high rows that is in view, and leaves empty space for the rest. */
import {
  useCallback,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  type CSSProperties,
  type RefObject,
} from "react";
import { flushSync } from "react-dom";

export interface GridWindow {
  columns: number;
  totalRows: number;
  /** The items to draw: from this one up to, but without, `endIndex`. */
  startIndex: number;
  endIndex: number;
  /** Pixels in place of the rows that are not drawn. */
  paddingTop: number;
  paddingBottom: number;
}

export interface GridWindowInput {
  itemCount: number;
  width: number;
  minColumnWidth: number;
  gap: number;
  /** 0 until a row was measured. */
  rowHeight: number;
  /** Where the visible part begins, from the grid's top; negative while the grid starts below it. */
  viewportTop: number;
  viewportHeight: number;
  overscanRows?: number;
}

export function computeGridWindow(input: GridWindowInput): GridWindow {
  const { itemCount, width, minColumnWidth, gap, rowHeight, viewportTop, overscanRows = 2 } = input;
  const columns = Math.max(1, Math.floor((width + gap) / (minColumnWidth + gap)));
  const totalRows = Math.ceil(Math.max(0, itemCount) / columns);
  const none = { columns, totalRows, startIndex: 0, endIndex: 0, paddingTop: 0, paddingBottom: 0 };
  if (totalRows === 0) return none;
  if (rowHeight <= 0) {
    const rows = Math.min(totalRows, 1 + 2 * overscanRows);
    return { ...none, endIndex: Math.min(itemCount, rows * columns) };
  }
  const stride = rowHeight + gap;
  const top = Math.max(0, viewportTop);
  const bottom = Math.max(0, viewportTop + Math.max(0, input.viewportHeight));
  const first = clamp(Math.floor(top / stride) - overscanRows, 0, totalRows - 1);
  const end = clamp(Math.ceil(bottom / stride) + overscanRows, first + 1, totalRows);
  return {
    columns,
    totalRows,
    startIndex: first * columns,
    endIndex: Math.min(itemCount, end * columns),
    paddingTop: first * stride,
    paddingBottom: (totalRows - end) * stride,
  };
}

const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(most, value));

/** Of cards. */
export const CARD_SIZES: GridSizes = { minColumnWidth: 272, gap: 10 };
/** Cards drawn before the grid has been measured. */
export const FIRST_CARDS = 30;

/** Up to here all items are drawn: that is quick, and the browser's own search finds them. */
const MOST_UNWINDOWED = 200;

export interface GridSizes {
  minColumnWidth: number;
  gap: number;
}

export interface WindowedGrid {
  isWindowed: boolean;
  /** Null until the grid was measured. */
  view: GridWindow | null;
  rowHeight: number;
  /** Looks again at once, after the caller has scrolled. */
  update: () => void;
}

export function useWindowedGrid(
  grid: RefObject<HTMLElement | null>,
  itemCount: number,
  { minColumnWidth, gap }: GridSizes,
): WindowedGrid {
  const isWindowed = itemCount > MOST_UNWINDOWED;
  const [view, setView] = useState<GridWindow | null>(null);
  const [rowHeight, setRowHeight] = useState(0);
  const shown = useRef({ view, rowHeight });

  const measure = useCallback(() => {
    const element = grid.current;
    if (!isWindowed || !element) return;
    const height = heightOfCards(element);
    if (height > 0 && Math.abs(height - shown.current.rowHeight) > 1) {
      shown.current.rowHeight = height;
      setRowHeight(height);
    }
    const { top, width } = element.getBoundingClientRect();
    const scroller = scrollerOf(element);
    const next = computeGridWindow({
      itemCount,
      width,
      minColumnWidth,
      gap,
      rowHeight: shown.current.rowHeight,
      viewportTop: (scroller ? scroller.getBoundingClientRect().top : 0) - top,
      viewportHeight: scroller ? scroller.clientHeight : window.innerHeight,
    });
    if (isSameWindow(shown.current.view, next)) return;
    shown.current.view = next;
    setView(next);
  }, [grid, isWindowed, itemCount, minColumnWidth, gap]);

  // After every change of the layout, so that no frame is painted with the cards of another place.
  useLayoutEffect(measure);

  // Drawn within the frame that asks for it: left to React's own time, a quick scroll would show a frame of nothing.
  const update = useCallback(() => flushSync(measure), [measure]);

  useEffect(() => {
    const element = grid.current;
    if (!isWindowed || !element) return;
    let frame = 0;
    const schedule = () => {
      frame ||= requestAnimationFrame(() => {
        frame = 0;
        update();
      });
    };
    const scroller: HTMLElement | Window = scrollerOf(element) ?? window;
    const sizes = typeof ResizeObserver === "undefined" ? null : new ResizeObserver(schedule);
    scroller.addEventListener("scroll", schedule, { passive: true });
    window.addEventListener("resize", schedule);
    sizes?.observe(element);
    return () => {
      cancelAnimationFrame(frame);
      scroller.removeEventListener("scroll", schedule);
      window.removeEventListener("resize", schedule);
      sizes?.disconnect();
    };
  }, [grid, isWindowed, update]);

  return { isWindowed, view: isWindowed ? view : null, rowHeight, update };
}

/** For the element around the cards. Without `overflow-anchor: none` the browser scrolls to make up for the padding. */
export function windowedGridStyle(
  { isWindowed, view, rowHeight }: WindowedGrid,
  { minColumnWidth, gap }: GridSizes,
): CSSProperties {
  return {
    gridTemplateColumns: view
      ? `repeat(${view.columns}, minmax(0, 1fr))`
      : `repeat(auto-fill, minmax(min(${minColumnWidth}px, 100%), 1fr))`,
    gap,
    paddingTop: view?.paddingTop,
    paddingBottom: view?.paddingBottom,
    gridAutoRows: isWindowed && rowHeight > 0 ? rowHeight : undefined,
  };
}

/** Cards have a height of their own, so the first one speaks for all. */
function heightOfCards(grid: HTMLElement): number {
  return grid.firstElementChild instanceof HTMLElement ? grid.firstElementChild.offsetHeight : 0;
}

function isSameWindow(one: GridWindow | null, other: GridWindow): boolean {
  return (
    one !== null && (Object.keys(other) as (keyof GridWindow)[]).every((part) => one[part] === other[part])
  );
}

/** The element that scrolls the given one; null when the window does. */
export function scrollerOf(element: HTMLElement): HTMLElement | null {
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (/auto|scroll|overlay/.test(getComputedStyle(parent).overflowY)) return parent;
  }
  return null;
}

const COVERED_TOP = "--covered-top";

/** The line around a focused card, which a toolbar must not cover either. */
const RING = 3;

/** Whatever is scrolled into view must stop below a toolbar that stays there, not behind it. */
export function useRoomForToolbar(toolbar: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = toolbar.current;
    const scroller = element && scrollerOf(element);
    if (!scroller || typeof ResizeObserver === "undefined") return;
    const sizes = new ResizeObserver(() =>
      scroller.style.setProperty(COVERED_TOP, `${element.offsetHeight + RING}px`),
    );
    sizes.observe(element);
    return () => sizes.disconnect();
  }, [toolbar]);
}

/** How many pixels at the top of a scrolling part lie behind such a toolbar. */
export function coveredTopOf(scroller: HTMLElement): number {
  return Number.parseFloat(scroller.style.getPropertyValue(COVERED_TOP)) || 0;
}
