import { useCallback, useEffect, useMemo, useRef, useState } from "react";

import { recallView, rememberView } from "../../store/view-memory.ts";
import { wantsStillness } from "../../widgets/wants-stillness.ts";

export interface TimelineView {
  /** The day at the left edge; a part of a day counts. */
  start: number;
  /** Pixels a day. */
  scale: number;
}

export interface DayRange {
  from: number;
  to: number;
}

const MEMORY_KEY = "timeline";
const NEAREST = 120;
const GLIDE_MS = 240;
/** Beside the events when all are shown; their names stand to the right of them. */
const ROOM_LEFT = 48;
const ROOM_RIGHT = 220;

/** Which stretch of time is in sight, on a canvas of this width. */
export function useTimelineView(width: number, all: DayRange, yearDays: number, textScale: number) {
  const [view, setView] = useState<TimelineView | null>(() => recallView(MEMORY_KEY) ?? null);
  useEffect(() => {
    if (view) rememberView(MEMORY_KEY, view);
  }, [view]);

  const roomRight = ROOM_RIGHT * textScale;
  const wholeView = useMemo(
    () => viewOf(all, width, roomRight, yearDays / 4),
    [all, width, roomRight, yearDays],
  );
  const farthest = wholeView.scale / 4;
  const glide = useRef(0);
  const stop = useCallback(() => cancelAnimationFrame(glide.current), []);
  useEffect(() => stop, [stop]);

  const shown = view ?? wholeView;
  const latest = useRef(shown);
  useEffect(() => void (latest.current = shown), [shown]);

  const glideTo = useCallback(
    (target: TimelineView) => {
      stop();
      if (wantsStillness()) return setView(target);
      const from = latest.current;
      const began = performance.now();
      const step = (now: number) => {
        const share = Math.min(1, Math.max(0, (now - began) / GLIDE_MS));
        setView(share === 1 ? target : between(from, target, 1 - (1 - share) ** 3));
        if (share < 1) glide.current = requestAnimationFrame(step);
      };
      glide.current = requestAnimationFrame(step);
    },
    [stop],
  );

  const actions = useMemo(() => {
    const zoomed = (factor: number, x: number): TimelineView => {
      const { start, scale } = latest.current;
      const next = Math.min(NEAREST, Math.max(farthest, scale * factor));
      return { start: start + x / scale - x / next, scale: next };
    };
    /** More than one step can come before the next drawing. */
    const show = (next: TimelineView) => {
      stop();
      latest.current = next;
      setView(next);
    };
    return {
      dragBy: (x: number) => {
        const { start, scale } = latest.current;
        show({ start: start - x / scale, scale });
      },
      zoomAt: (factor: number, x: number) => show(zoomed(factor, x)),
      zoomBy: (factor: number) => glideTo(zoomed(factor, width / 2)),
      fit: () => glideTo(wholeView),
      fitRange: (range: DayRange) => glideTo(viewOf(range, width, roomRight, 1)),
      glideTo,
    };
  }, [farthest, wholeView, width, roomRight, glideTo, stop]);
  return { view: shown, ...actions };
}

function viewOf({ from, to }: DayRange, width: number, roomRight: number, leastDays: number): TimelineView {
  const room = Math.max(120, width - ROOM_LEFT - roomRight);
  const scale = Math.min(NEAREST, room / Math.max(leastDays, to - from));
  const spare = Math.max(0, room - (to - from) * scale) / 2;
  return { start: from - (ROOM_LEFT + spare) / scale, scale };
}

/** Zooming feels even when each step multiplies; the middle of the canvas moves evenly. */
function between(from: TimelineView, to: TimelineView, share: number): TimelineView {
  const scale = from.scale * (to.scale / from.scale) ** share;
  // Where both views show the same place, it stays put; else the move follows the zoom.
  const moved =
    Math.abs(to.scale - from.scale) < 1e-9 * to.scale
      ? share
      : (1 / from.scale - 1 / scale) / (1 / from.scale - 1 / to.scale);
  return { start: from.start + (to.start - from.start) * moved, scale };
}
