const NOT_TYPED_INTO = new Set(["button", "checkbox", "color", "file", "radio", "range", "reset", "submit"]);

/** Whether a key press on it writes something or chooses something. */
export function isForTyping(target: EventTarget | null): boolean {
  if (target instanceof HTMLInputElement) return !NOT_TYPED_INTO.has(target.type);
  if (target instanceof HTMLTextAreaElement || target instanceof HTMLSelectElement) return true;
  return target instanceof HTMLElement && target.isContentEditable;
}
