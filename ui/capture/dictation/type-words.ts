import { isForTyping } from "../../widgets/typing-target.ts";

export const withWords = (value: string, words: string) =>
  /\S$/.test(value) ? `${value} ${words}` : value + words;

/**
 * Puts words into a field as typing does, at the caret, so that Undo takes them back. Answers false when that would take
 * the keyboard from whatever the person writes in by now.
 */
export function typeWords(controlId: string, words: string): boolean {
  const control = document.getElementById(controlId);
  if (!(control instanceof HTMLInputElement || control instanceof HTMLTextAreaElement)) return false;
  const active = document.activeElement;
  if (active !== control && isForTyping(active)) return false;
  control.focus();
  // A dialog that has opened meanwhile keeps the keyboard to itself.
  if (document.activeElement !== control) return false;
  // Nobody has put a caret at the very start yet.
  if (control.selectionEnd === 0) control.setSelectionRange(control.value.length, control.value.length);
  const { value, selectionStart, selectionEnd } = control;
  const before = withWords(value.slice(0, selectionStart ?? undefined), words).slice(
    selectionStart ?? value.length,
  );
  const after = /^[\p{L}\p{N}]/u.test(value.slice(selectionEnd ?? value.length)) ? " " : "";
  // Nothing else writes into a field and leaves its history of changes whole.
  return document.execCommand?.("insertText", false, before + after) ?? false;
}
