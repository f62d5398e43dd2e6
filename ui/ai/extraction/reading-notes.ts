/** What the person is told about a reading that did not cover the whole document. */
import type { ExtractionRun } from "./extraction-run.ts";

/**
 * A failure kind without an entry here gets the general sentence in `extractionErrorText`, so a
 * new kind still yields a readable note.
 */
const SENTENCES: ReadonlyMap<string, string> = new Map([
  [
    "no-key",
    "You need to be signed in to your Tavro account for the AI helper to read documents. The document is still stored as it is.",
  ],
  ["rate-limit", "The AI helper is busy right now. Try again in a moment."],
  ["network", "I couldn't reach the AI helper. Check your connection and try again."],
  ["timeout", "The AI helper took too long to answer. Try again, perhaps with a shorter document."],
  ["bad-json", "The AI helper's answer didn't come back cleanly. Try again."],
]);

export function extractionErrorText(kind: string): string {
  return SENTENCES.get(kind) ?? "The AI helper couldn't read this document this time. Try again in a moment.";
}

/** `reached` passages were asked about, whatever came of them. */
export function readingNotes({ plan, failures, cancelled }: ExtractionRun, reached: number): string[] {
  const total = plan.chunks.length;
  // With 3 passages reached and 3 failures nothing was read, and the notes then leave out the
  // passage numbers and the remark about length. With 2 failures something was read.
  const wasAnyRead = failures.length < reached;
  // The set makes one note for each kind, in the order in which the kinds first occurred.
  const notes = [...new Set(failures.map(({ kind }) => kind))].map((kind) => {
    const numbers = failures
      .filter((failure) => failure.kind === kind)
      .map(({ chunkIndex }) => String(chunkIndex + 1));
    // Failures at the indexes 0 and 2 of five passages give “Passages 1 and 3 of 5”.
    const which = `${numbers.length === 1 ? "Passage" : "Passages"} ${new Intl.ListFormat("en-GB").format(numbers)} of ${total}`;
    return `${wasAnyRead ? `${which} could not be read. ` : ""}${extractionErrorText(kind)}`;
  });
  // At most one closing note is added. A stop comes first, since it already says how far the
  // reading went.
  if (cancelled) notes.push(`You stopped the reading after ${reached} of ${total} passages.`);
  else if (wasAnyRead && reached < total) notes.push("The passages after it were not read.");
  else if (wasAnyRead && plan.truncated) {
    notes.push(
      `This document is too long for one reading. Tavro read the first ${plan.includedWords.toLocaleString("en-GB")} of its ${plan.totalWords.toLocaleString("en-GB")} words.`,
    );
  }
  return notes;
}
