import { useEffect, useRef, type RefObject } from "react";

import { letGoOfSelectedText } from "../../widgets/selected-text.ts";

/** How far a pressed pointer moves before it drags the canvas and is no click any more. */
const DRAG_BEGINS = 4;

export interface CanvasGestures {
  /** By so many pixels; `turning` with the right button or Shift held. */
  onDrag: (x: number, y: number, turning: boolean) => void;
  /** Around a place of the canvas; a factor above 1 brings it nearer. */
  onZoom: (factor: number, x: number, y: number) => void;
}

/** Dragging moves a canvas and the wheel zooms it; sideways, the wheel moves it too. Both handlers must be stable. */
export function useCanvasGestures(
  canvas: RefObject<HTMLElement | SVGElement | null>,
  { onDrag, onZoom }: CanvasGestures,
): void {
  const last = useRef({ x: 0, y: 0, isPressed: false, isDragging: false });
  useEffect(() => {
    const element = canvas.current;
    if (!element) return;
    const listeners = new AbortController();
    const { signal } = listeners;
    const on = <Kind extends keyof HTMLElementEventMap>(
      kind: Kind,
      listener: (event: HTMLElementEventMap[Kind]) => void,
      options: AddEventListenerOptions = {},
    ) => element.addEventListener(kind, listener as EventListener, { signal, ...options });

    on("pointerdown", ({ clientX: x, clientY: y }) => {
      letGoOfSelectedText();
      last.current = { x, y, isPressed: true, isDragging: false };
    });
    on("pointermove", (event) => {
      const from = last.current;
      // The press may have ended elsewhere, or have begun there: on a slider that floats over the canvas.
      if (event.buttons === 0) from.isPressed = false;
      if (!from.isPressed) return;
      const [x, y] = [event.clientX - from.x, event.clientY - from.y];
      if (!from.isDragging) {
        if (Math.hypot(x, y) < DRAG_BEGINS) return;
        element.setPointerCapture(event.pointerId);
        element.dataset["dragging"] = "";
      }
      last.current = { x: event.clientX, y: event.clientY, isPressed: true, isDragging: true };
      onDrag(x, y, event.buttons !== 1 || event.shiftKey);
    });
    const endPress = () => {
      last.current.isPressed = false;
      element.removeAttribute("data-dragging");
    };
    on("pointerup", endPress);
    on("pointercancel", endPress);
    // The press that ends a drag chooses nothing.
    on("click", (event) => last.current.isDragging && event.stopPropagation(), { capture: true });
    // The right button turns.
    on("contextmenu", (event) => event.preventDefault());
    on(
      "wheel",
      (event) => {
        event.preventDefault();
        const sideways = event.shiftKey ? event.deltaX || event.deltaY : event.deltaX;
        if (Math.abs(sideways) > Math.abs(event.deltaY) || event.shiftKey) return onDrag(-sideways, 0, false);
        const box = element.getBoundingClientRect();
        const pixels = event.deltaY * (event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 25 : 1);
        // Two fingers drawn apart arrive as small steps with Ctrl.
        const factor = 2 ** (-pixels * (event.ctrlKey ? 0.02 : 0.002));
        onZoom(factor, event.clientX - box.left, event.clientY - box.top);
      },
      { passive: false },
    );
    return () => listeners.abort();
  }, [canvas, onDrag, onZoom]);
}
