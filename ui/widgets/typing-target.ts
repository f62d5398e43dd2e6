import type { MouseEvent, WheelEvent } from "react";

const NOT_TYPED_INTO = new Set(["button", "checkbox", "color", "file", "radio", "range", "reset", "submit"]);

/** Whether a key press on it writes something or chooses something. */
export function isForTyping(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !NOT_TYPED_INTO.has(target.type);
  if (target instanceof HTMLTextAreaElement || target instanceof HTMLSelectElement) return true;
  // In an open list the choices themselves get the letters.
  if (target instanceof HTMLOptionElement) return true;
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
 * For what stands around a long text: a press there leaves the caret in the text, and whoever wrote writes on. From anywhere
 * else, their next letters would go nowhere, or be taken for shortcuts.
 */
export function keepCaret(event: MouseEvent): void {
  const text = document.activeElement;
  const pressed = event.target as Element;
  // Some other fields take over what was typed only when they are left.
  if (!(text instanceof HTMLElement) || !text.matches("[contenteditable=true]") || text.contains(pressed))
    return;
  if (pressed.closest("button, a, summary")) {
    event.preventDefault();
    // Only a tool does something with selected words. Whoever looks somebody up writes on behind them.
    if (pressed.closest("aside")) getSelection()?.collapseToEnd();
    return;
  }
  // Words can be selected there and copied, so the text has to wait for what the press becomes.
  const goBack = () => {
    // A second press selects the empty space, too.
    if (isForTyping(document.activeElement) || getSelection()?.toString().trim()) return;
    text.focus({ preventScroll: true });
    // Who presses beside selected words lets go of them. Their next letter is not to replace a chapter.
    getSelection()?.collapseToEnd();
  };
  addEventListener("mouseup", goBack, { once: true });
}

/** For a native number field: the wheel would turn the number that the caret was left in, and not scroll the page. */
export const scrollPastNumber = ({ currentTarget }: WheelEvent<HTMLInputElement>): void =>
  currentTarget.blur();
