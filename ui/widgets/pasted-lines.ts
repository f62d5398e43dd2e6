import type { ClipboardEvent } from "react";

export interface PastedLines {
  lines: string[];
  /** They come in place of what the field holds: all of it was selected, or there is nothing. */
  replaces: boolean;
}

/** The lines of a pasted list. One line alone is nothing to take apart: it goes into the field as ever. */
export function pastedLines(event: ClipboardEvent<HTMLInputElement>): PastedLines | null {
  const lines = event.clipboardData
    .getData("text")
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== "");
  if (lines.length < 2) return null;
  event.preventDefault();
  const { value, selectionStart, selectionEnd } = event.currentTarget;
  const isSelected = selectionStart === 0 && selectionEnd === value.length;
  return { lines, replaces: isSelected || value.trim() === "" };
}
