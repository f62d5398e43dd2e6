/** Small pieces of the sentences that people read. */
import { AT_NEXT_OPENING, CANNOT_PLACE_BACK } from "./persistence.ts";
import { messageOf } from "./unknown-values.ts";

/** "1 entry", "2 entries", "1,200 entries". */
export function counted(count: number, one: string, many = `${one}s`): string {
  return `${count.toLocaleString("en-GB")} ${count === 1 ? one : many}`;
}

/** "a", "a and b", "a, b and c". */
export function inWords(parts: readonly string[]): string {
  return parts.length < 2 ? parts.join("") : `${parts.slice(0, -1).join(", ")} and ${parts.at(-1)}`;
}

/** Far more than a line shows. */
const LONGEST_LINE = 300;

/** A text of any length where a screen draws it in one line. The browser can take minutes to lay out a stranger's longest ones. */
export function forOneLine(text: string): string {
  return text.length <= LONGEST_LINE ? text : `${text.slice(0, LONGEST_LINE)}…`;
}

/** Line breaks and the spaces around them read as one space. */
export function withoutLineBreaks(text: string): string {
  // From the first space of a row only, or a long row would be read anew from each of its spaces.
  return text.replace(/(?<!\s)\s*\n\s*/g, " ");
}

/** A code word such as `in-progress` as it reads inside a sentence. */
export function displayWords(code: string): string {
  // The type that files call `artifact` has another name on every screen.
  return code === "artifact" ? "item" : code.replace(/[-_]+/g, " ");
}

/** "Nothing was saved: …" and "… Nothing was written.", where another sentence says it already. */
const SAID_TWICE = /^Nothing was [^.:]+: | Nothing was [^.:]+\.$/g;

/** Whether a save that failed has begun, so that nobody may say that nothing was saved. What it says tells the rest. */
export const mayYetBeSaved = (error: unknown): boolean => messageOf(error).includes(AT_NEXT_OPENING);

/** What did not happen, such as "Nothing was saved:", and why. A save that may yet be finished has its reason alone. */
export function withReason(notDone: string, error: unknown): string {
  const reason = messageOf(error).replace(/(?<![.!?])$/, ".");
  if (mayYetBeSaved(error)) return reason;
  const wayOut = reason.includes(CANNOT_PLACE_BACK)
    ? " First take that out of its file in the world’s folder, with a text editor or the program that wrote it."
    : "";
  return `${notDone} ${reason.replace(SAID_TWICE, "")}${wayOut}`;
}
