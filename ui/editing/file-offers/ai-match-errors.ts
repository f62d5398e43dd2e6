/**
 * Turns the kind of a failed AI helper call into a sentence to show, by looking it up in a fixed
 * map that has one general sentence to fall back on.
 */
const SENTENCES: ReadonlyMap<string, string> = new Map([
  [
    "no-key",
    "You need to be signed in to your Tavro account for the AI helper to suggest matches. You can still fill these in yourself.",
  ],
  ["rate-limit", "The AI helper is busy right now. Try again in a moment, or fill these in yourself."],
  ["network", "I couldn't reach the AI helper - check your connection, or fill these in yourself."],
  ["timeout", "The AI helper took too long to answer. Try again, or fill these in yourself."],
  ["bad-json", "The AI helper's answer didn't come back cleanly. Try again, or fill these in yourself."],
]);

/** Why the AI helper did not suggest how columns match fields. */
export function aiMatchErrorSentence(kind: string): string {
  // The map need not know every kind: `broker-failed`, which `readMatchingAnswer` gives when an
  // answer names no kind, ends at the general sentence.
  return (
    SENTENCES.get(kind) ??
    "The AI helper couldn't suggest matches this time. You can still fill these in yourself."
  );
}
