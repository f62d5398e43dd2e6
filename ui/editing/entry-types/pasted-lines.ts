import type { ClipboardEvent } from "react";

/** The lines of a pasted list. One line alone is nothing to take apart: it goes into the field as ever. */
export function pastedLines(event: ClipboardEvent): string[] | null {
  const lines = event.clipboardData
    .getData("text")
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== "");
  if (lines.length < 2) return null;
  event.preventDefault();
  return lines;
}
