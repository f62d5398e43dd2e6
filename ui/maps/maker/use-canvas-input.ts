/** From the pointer, the wheel and the keys to the editor's gestures. */
import { useEffect, useRef, type FocusEvent, type PointerEvent, type RefObject } from "react";

import type { Point } from "../drawing/drawing.ts";
import type { Gesture, Pointer } from "../gestures/gesture.ts";
import { finishPenDraft } from "../gestures/pen.ts";
import { press } from "../gestures/press.ts";
import { actionOfKey } from "./map-keys.ts";
import { useMapEditor } from "./session-context.ts";
import { sheetPointAt, zoomedAt } from "./viewport.ts";

function screenPoint(canvas: Element, { clientX, clientY }: { clientX: number; clientY: number }): Point {
  const { left, top } = canvas.getBoundingClientRect();
  return [clientX - left, clientY - top];
}

const isTaken = ({ defaultPrevented }: KeyboardEvent): boolean =>
  defaultPrevented || document.querySelector("[role=dialog], [role=alertdialog], [role=menu]") !== null;

function isForOthers({ target, key, ctrlKey, metaKey }: KeyboardEvent): boolean {
  if (!(target instanceof Element)) return false;
  if (target.closest("[type=range], [type=checkbox], [type=color], select")) return !ctrlKey && !metaKey;
  if (target.closest("input, textarea, [contenteditable]")) return true;
  return (key === " " || key === "Enter") && target.closest("button, a, summary") !== null;
}

export function useCanvasInput(surface: RefObject<HTMLElement | null>, isReadOnly: boolean) {
  const editor = useMapEditor();
  const gesture = useRef<Required<Gesture> | null>(null);
  const isSpaceHeld = useRef(false);

  useEffect(() => {
    const canvas = surface.current;
    const listening = new AbortController();
    const { signal } = listening;
    function onKey(event: KeyboardEvent): void {
      if (isTaken(event)) return;
      // From the text of a label back to the map, where the next letter is a tool's key again.
      if (
        event.key === "Escape" &&
        event.target instanceof Element &&
        event.target.closest(".hvk-map__side :is(input, textarea)")
      )
        return canvas?.focus({ preventScroll: true });
      if (isForOthers(event)) return;
      if (event.key === " ") isSpaceHeld.current = true;
      // A drag goes on from the drawing as it was at the press, and would bring back what a key took away.
      const middle: Point = [(canvas?.clientWidth ?? 0) / 2, (canvas?.clientHeight ?? 0) / 2];
      const action = !isReadOnly && !gesture.current && actionOfKey(editor, event, middle);
      if (action || event.key === " ") event.preventDefault();
      if (action) action();
    }
    function onWheel(event: WheelEvent): void {
      event.preventDefault();
      if (!canvas || gesture.current) return;
      const factor = Math.exp(-event.deltaY * (event.ctrlKey ? 0.01 : 0.0015));
      editor.set({ viewport: zoomedAt(editor.get().viewport, screenPoint(canvas, event), factor) });
    }
    const letGo = () => (isSpaceHeld.current = false);
    window.addEventListener("keydown", onKey, { signal });
    window.addEventListener("keyup", ({ key }) => key === " " && letGo(), { signal });
    window.addEventListener("blur", letGo, { signal });
    canvas?.addEventListener("wheel", onWheel, { signal, passive: false });
    return () => listening.abort();
  }, [editor, surface, isReadOnly]);

  function pointerOf(event: PointerEvent): Pointer {
    const screen = screenPoint(event.currentTarget, event);
    return {
      screen,
      sheet: sheetPointAt(editor.get().viewport, screen),
      shift: event.shiftKey,
      alt: event.altKey,
    };
  }

  function release(): void {
    const ending = gesture.current;
    gesture.current = null;
    ending?.release();
  }

  return {
    onPointerDown(event: PointerEvent<HTMLElement>): void {
      if (event.button > 1 || gesture.current) return;
      // First, so that a field of the panel ends its change while its item is still the selected one.
      event.currentTarget.focus({ preventScroll: true });
      // After a tool's key the browser would draw the ring for a press of the mouse too.
      event.currentTarget.dataset["pressed"] = "";
      event.currentTarget.setPointerCapture(event.pointerId);
      const pin = (event.target as Element).closest<HTMLElement>("[data-pin]")?.dataset["pin"];
      gesture.current = press(editor, {
        ...pointerOf(event),
        pin,
        pans: isReadOnly || event.button === 1 || isSpaceHeld.current,
      });
    },
    // The browser would take the focus back from the field that a new label or pin has just given it to.
    onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
    onPointerMove: (event: PointerEvent) => gesture.current?.move(pointerOf(event)),
    onPointerUp: release,
    onBlur: ({ currentTarget }: FocusEvent<HTMLElement>) => delete currentTarget.dataset["pressed"],
    onLostPointerCapture: release,
    onDoubleClick(): void {
      if ((editor.get().penDraft?.points.length ?? 0) >= 2) finishPenDraft(editor, { close: false });
    },
  };
}
