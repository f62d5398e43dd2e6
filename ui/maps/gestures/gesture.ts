import type { Point } from "../drawing/drawing.ts";

export interface Pointer {
  sheet: Point;
  /** From the canvas's top left corner. */
  screen: Point;
  shift: boolean;
  alt: boolean;
}

/** Lives from the press to the release. Whatever it changes in between is one step of the history. */
export interface Gesture {
  move(pointer: Pointer): void;
  release?(): void;
}

/** In sheet pixels: a shorter drag is a click. */
export const LEAST_DRAG = 3;
/** In screen pixels: how near a press must be to a handle, a point or a line. */
export const REACH = 6;
