/** Which part of the board is in sight. */
import { useEffect, useLayoutEffect, useMemo, useState, type RefObject } from "react";
import type { Cell, GridSize } from "../../../common/campaign/board/cells.ts";

export interface Size {
  width: number;
  height: number;
}

/** Where the board's top left corner lies in its frame, and a cell's side, in pixels. */
export interface BoardView {
  x: number;
  y: number;
  cell: number;
}

/** The tools float over the frame's top and bottom. */
const MARGIN = { across: 12, down: 56 };
const LARGEST_CELL = 160;

export function fittedView({ width, height }: Size, { cols, rows }: GridSize): BoardView {
  const cell = Math.max(
    1,
    Math.min((width - 2 * MARGIN.across) / cols, (height - 2 * MARGIN.down) / rows, LARGEST_CELL),
  );
  return { x: (width - cols * cell) / 2, y: (height - rows * cell) / 2, cell };
}

/** What lies under `about` stays there. */
export function zoomedView(view: BoardView, factor: number, about: { x: number; y: number }): BoardView {
  const cell = Math.max(1, Math.min(LARGEST_CELL, view.cell * factor));
  const ratio = cell / view.cell;
  return { x: about.x - (about.x - view.x) * ratio, y: about.y - (about.y - view.y) * ratio, cell };
}

/** Moves no further than it must; the same view when the cell is in sight. */
export function viewShowing(view: BoardView, { cx, cy }: Cell, { width, height }: Size): BoardView {
  const shift = (start: number, length: number, margin: number) =>
    Math.max(0, margin - start - 0.5) - Math.max(0, start + view.cell - (length - margin) - 0.5);
  const across = shift(view.x + cx * view.cell, width, MARGIN.across);
  const down = shift(view.y + cy * view.cell, height, MARGIN.down);
  return across === 0 && down === 0 ? view : { ...view, x: view.x + across, y: view.y + down };
}

const WHEEL_ZOOM = 0.0015;

/** The board fits its frame, at any size of the window, until somebody moves it. */
export function useBoardView(frame: RefObject<HTMLElement | null>, { cols, rows }: GridSize) {
  const [size, setSize] = useState<Size>({ width: 0, height: 0 });
  const [moved, setView] = useState<BoardView | null>(null);
  const fitted = useMemo(() => fittedView(size, { cols, rows }), [size, cols, rows]);

  useLayoutEffect(() => {
    const element = frame.current!;
    const observer = new ResizeObserver(() =>
      setSize({ width: element.clientWidth, height: element.clientHeight }),
    );
    observer.observe(element);
    return () => observer.disconnect();
  }, [frame]);

  useEffect(() => {
    const element = frame.current!;
    // React's own wheel listener may not keep the window from zooming with it.
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      const { left, top } = element.getBoundingClientRect();
      const about = { x: event.clientX - left, y: event.clientY - top };
      setView((view) => zoomedView(view ?? fitted, Math.exp(-event.deltaY * WHEEL_ZOOM), about));
    };
    element.addEventListener("wheel", onWheel, { passive: false });
    return () => element.removeEventListener("wheel", onWheel);
  }, [frame, fitted]);

  const view = moved ?? fitted;
  return {
    size,
    view,
    setView,
    fit: () => setView(null),
    zoom: (factor: number) => setView(zoomedView(view, factor, { x: size.width / 2, y: size.height / 2 })),
    bringIntoSight: (cell: Cell) => setView((now) => now && viewShowing(now, cell, size)),
  };
}

export type BoardViewport = ReturnType<typeof useBoardView>;
