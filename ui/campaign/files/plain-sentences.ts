/** What a person reads when a campaign file could not be reached. Paths and error codes go to the log instead. */

const BY_REASON: Readonly<Record<string, string>> = {
  "no-world": "No world is open, so Tavro has nowhere to keep campaigns. Open a world first.",
  "world-unidentified":
    "Tavro could not tell which world this is, so it changed nothing. Open the world again, then try once more.",
  refused:
    "Tavro did not change anything, because the campaign file was not as it expected. Try again; if it keeps happening, contact support.",
  "unreadable-reply":
    "Tavro could not understand the answer about your campaign files, so it changed nothing. Tavro may need updating; if it keeps happening, contact support.",
};

const ANY_OTHER =
  "Tavro could not reach your campaign files, so it changed nothing. Try again; if it keeps happening, contact support.";

/**
 * One match anywhere makes the whole text technical. It errs on the strict side: a start in lower
 * case, any slash, or a capitalised word such as "EVERY" is enough.
 */
const TECHNICAL =
  /[/\\{}]|\bE[A-Z]{3,}\b|Error:|\bat \S+ \(|^[a-z]|[0-9a-f]{8}-[0-9a-f]{4}|\b(?:undefined|null|NaN)\b|\[object /;

export function isPlainSentence(detail: string): boolean {
  return detail.trim() !== "" && !TECHNICAL.test(detail.trim());
}

/**
 * A plain detail wins over the general wording for its reason. A reason not in the table gets
 * ANY_OTHER.
 */
export function campaignFilesSentence(because: string, detail: string): string {
  // "The disk may only be read (EROFS)." loses its code here; with it, the sentence would count as
  // technical.
  const withoutCode = detail.trim().replace(/ \(E[A-Z]+\)\.$/, ".");
  if (isPlainSentence(withoutCode)) return withoutCode;
  // The original detail is logged before the general sentence replaces it.
  console.warn(`[Campaign CAMPAIGN-FILES] ${because}: ${detail}`);
  return BY_REASON[because] ?? ANY_OTHER;
}
