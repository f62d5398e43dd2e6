/**
 * What a lore review tells the model. The opening is the same for every scan and fields are sorted, so that prompts share
 * as long a beginning as they can for the broker to reuse.
 */
import { bodyLines, entryHeading, isWorthTelling, MATERIAL, renderValue } from "../lore/prompt-text.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

export const LORE_REVIEW_USER_MESSAGE =
  "Review the target entry above for lore consistency. Return the JSON object per the output format spec.";
/**
 * Goes out after the model's own unreadable answer, as the last message of the second call.
 */
export const LORE_REVIEW_RETRY_USER_MESSAGE =
  "Your previous response was not valid JSON. Return ONLY the JSON object with no preamble or markdown fence.";

/**
 * Nothing of the scanned entry may be put in here, or the shared beginning would end at that
 * point. The classes and severities must be spelt as in DETECTION_CLASSES and FINDING_SEVERITIES,
 * since readFinding drops a finding with another value, even "High" for "high".
 */
const OPENING = `You are a consistency reviewer of the user's fictional setting. ${MATERIAL}

CRITICAL RULES:
1. Flag only contradictions inside the provided entries. Use no real-world mythology, history, religion, language or other outside knowledge.
2. This world uses its own calendar. Date fields are signed integers, or strings of a year and an era suffix. Reason about them as plain numbers, and never read them as the real-world AD or BC.
3. There are two detection classes:
   a. frontmatter-body: the target's prose contradicts its own structured fields, which count as the truth.
   b. body-cross-entry: the target's prose says something about one of the cross-referenced entries that disagrees with that entry's own record.
4. The severity scale:
   high: a direct factual contradiction, such as wrong lifespan arithmetic, a stated status against a structured value, or two entries disagreeing on a checkable fact.
   medium: a strong inference from prose that could be argued away.
   low: a soft mismatch that the author may have meant.
5. Quote the evidence word for word from the target entry's body. Do not paraphrase.
6. Suggest a concrete next step for each finding.
7. If there is no contradiction, answer an empty findings list. Invent nothing.`;

/**
 * These keys are the ones that readFinding takes out of an element, so a key renamed here must be
 * renamed there too. A fence is forbidden, yet readFencedJson still copes with one.
 */
const CLOSING = `Never write em dashes or en dashes. Use commas, colons, full stops or brackets instead.

Output format: respond with a JSON object:
{
  "findings": [
    {
      "detection_class": "frontmatter-body | body-cross-entry",
      "severity": "high | medium | low",
      "title": "one-line summary",
      "description": "paragraph explanation",
      "evidence": "direct quote from the TARGET entry's body",
      "related_entry_ids": ["entry-id-1", "entry-id-2", ...],
      "suggested_action": "concrete next step"
    }
  ]
}
With no findings, answer {"findings": []}. Answer only the JSON object, with no preamble and no markdown fence around it.`;

/** The target's body goes whole, since the evidence is quoted from it. */
export function composeLoreReviewSystemPrompt(
  target: RetrievalEntry,
  crossReferences: readonly RetrievalEntry[],
): string {
  // The parts run from the fixed opening to the target and then its neighbours, in the order that
  // pickCrossReferences gave them. The count in the heading is taken after its cap, so it may be
  // lower than the number of links in the target.
  return [
    OPENING,
    `TARGET ENTRY (the one being scanned; full body):\n${formatEntryForLoreReview(target, { excerpt: false })}`,
    crossReferences.length === 0
      ? "CROSS-REFERENCED ENTRIES: (none; the target has no forward links to other entries)"
      : `CROSS-REFERENCED ENTRIES (${crossReferences.length} forward-linked entries; bodies excerpted):`,
    ...crossReferences.map((entry) => formatEntryForLoreReview(entry, { excerpt: true })),
    CLOSING,
  ].join("\n\n");
}

/**
 * Both kinds of entry take the same form, and `excerpt` decides whether bodyLines may cut the
 * body. A neighbour's body of 1501 characters is sent as its first 1500 and a mark that it was
 * truncated.
 */
function formatEntryForLoreReview(entry: RetrievalEntry, body: { excerpt: boolean }): string {
  const { frontmatter } = entry;
  // Sorting makes the text independent of the order in which the fields were written. The default
  // sort goes by character code, so "B" comes before "b". Fields not worth telling go: an empty
  // text is left out, while false stays.
  const fields = Object.keys(frontmatter)
    .sort()
    .filter((key) => isWorthTelling(frontmatter[key]))
    .map((key) => `    ${key}: ${renderValue(frontmatter[key])}`);
  // The "frontmatter:" line goes too when no field is left, so the model sees no empty heading.
  return [
    entryHeading(entry),
    ...(fields.length > 0 ? ["  frontmatter:", ...fields] : []),
    ...bodyLines(entry.body, body),
  ].join("\n");
}
