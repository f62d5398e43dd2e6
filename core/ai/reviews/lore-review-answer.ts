/** Reads the findings in the answer to a lore review. */
import {
  DETECTION_CLASSES,
  FINDING_SEVERITIES,
  type LoreReviewFinding,
} from "../../../common/review-findings.ts";
import { hasText, isMapping, isOneOf, messageOf } from "../../../common/unknown-values.ts";
import { readFencedJson } from "./fenced-answer.ts";
import type { ParseResult } from "./scan-procedure.ts";

/**
 * An ignore meets a later scan only through this id, so the same contradiction quoted the same way must always get the
 * same one. Worlds keep these ids, and a rename rewrites their middle part: the form cannot change.
 */
export function computeFindingId(entryId: string, detectionClass: string, evidence: string): string {
  // The cut comes before the trim, so leading spaces count towards the 200 characters, and quotes
  // that differ only after that point share an id. For entry "mira" the evidence " E " gives
  // "frontmatter-body::mira::E".
  return `${detectionClass}::${entryId}::${evidence.slice(0, 200).trim()}`;
}

/**
 * A reason is returned only when the answer as a whole is of no use, and runScan then asks once
 * more. A bad element costs no retry: it is left out, and one warning names what was dropped.
 */
export function parseLoreReviewResponse(
  answer: string,
  entryId: string,
  scanId: string,
): ParseResult<LoreReviewFinding> {
  let parsed: unknown;
  try {
    parsed = readFencedJson(answer);
  } catch (error) {
    return { ok: false, reason: `JSON parse failed: ${messageOf(error)}` };
  }
  // An array gets past this check, but it has no `findings`, so the next one refuses it.
  if (typeof parsed !== "object" || parsed === null)
    return { ok: false, reason: "response is not a JSON object" };
  const elements = isMapping(parsed) ? parsed["findings"] : undefined;
  if (!Array.isArray(elements)) return { ok: false, reason: "`findings` field is missing or not an array" };

  const findings: LoreReviewFinding[] = [];
  const dropped: string[] = [];
  for (const [index, element] of elements.entries()) {
    // An element that is no mapping is read as one without fields. It is then dropped like other
    // malformed ones, where destructuring null would throw.
    const fields = isMapping(element) ? element : {};
    const finding = readFinding(fields, entryId, scanId);
    // The number is the element's place in the answer, counted from 0, so #1 is the second one.
    if (finding) findings.push(finding);
    else dropped.push(hasText(fields["title"]) ? `#${index} "${fields["title"].slice(0, 40)}"` : `#${index}`);
  }
  if (dropped.length > 0) {
    const what = dropped.length === 1 ? "malformed finding" : "malformed findings";
    console.warn(`[devadidov] lore-review parse: dropped ${dropped.length} ${what}: ${dropped.join("; ")}`);
  }
  return { ok: true, findings };
}

/**
 * Takes the entry id and scan id from the caller, so an `entry_id` written by the model has no
 * effect.
 */
function readFinding(
  fields: Record<string, unknown>,
  entryId: string,
  scanId: string,
): LoreReviewFinding | null {
  const { detection_class, severity, title, description, evidence, related_entry_ids, suggested_action } =
    fields;
  if (!isOneOf(DETECTION_CLASSES, detection_class) || !isOneOf(FINDING_SEVERITIES, severity)) return null;
  if (!hasText(title) || !hasText(description) || !hasText(evidence) || !hasText(suggested_action))
    return null;
  // Evidence stays untrimmed here, though its id is trimmed. Related ids are optional: a value
  // that is no array becomes an empty list, and ["a", "", 3, " b"] leaves ["a", " b"].
  return {
    id: computeFindingId(entryId, detection_class, evidence),
    scan_id: scanId,
    entry_id: entryId,
    detection_class,
    severity,
    title,
    description,
    evidence,
    related_entry_ids: Array.isArray(related_entry_ids) ? related_entry_ids.filter(hasText) : [],
    suggested_action,
    detected_at: new Date().toISOString(),
  };
}
