import type { MouseEvent, WheelEvent } from "react";

const NOT_TYPED_INTO = new Set(["button", "checkbox", "color", "file", "radio", "range", "reset", "submit"]);

/** Whether a key press on it writes something or chooses something. */
export function isForTyping(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !NOT_TYPED_INTO.has(target.type);
  if (target instanceof HTMLTextAreaElement || target instanceof HTMLSelectElement) return true;
  return target instanceof HTMLElement && target.isContentEditable;
}

/** Some fields take over what was typed only when they are left. Whoever saves or leaves by a key has not done so. */
export function finishField(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLInputElement)) return;
  field.blur();
  field.focus({ preventScroll: true });
}

/**
 * For buttons beside a long text: a press leaves the caret there, and whoever wrote writes on. From a button, their next
 * letters would go nowhere, or be taken for shortcuts.
 */
export function keepCaret(event: MouseEvent): void {
  const pressed = event.target as Element;
  // A button that has nothing to do lets the press through to the bar that it stands in.
  if (!pressed.closest("button") && !pressed.matches("footer")) return;
  // Some other fields take over what was typed only when they are left.
  if (document.activeElement?.matches("[contenteditable=true]")) event.preventDefault();
}

/** For a native number field: the wheel would turn the number that the caret was left in, and not scroll the page. */
export const scrollPastNumber = ({ currentTarget }: WheelEvent<HTMLInputElement>): void =>
  currentTarget.blur();
