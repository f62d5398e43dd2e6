/** Reads the contradictions in the answer to a check of a rule. */
import { FINDING_SEVERITIES, type RuleContradictionFinding } from "../../../common/review-findings.ts";
import { isMapping, isOneOf, trimmedText } from "../../../common/unknown-values.ts";
import { readFencedJson } from "./fenced-answer.ts";
import type { ParseResult } from "./scan-procedure.ts";

/** Worlds keep these ids, and a rename splits them at the colons: the form cannot change. */
export function composeRuleContradictionId(ruleId: string, entryId: string, position: number): string {
  // `position` is the finding's place among those kept, from 0: the first for rule "no-iron" and
  // entry "quay" is "rule-contra:no-iron:quay:0".
  return `rule-contra:${ruleId}:${entryId}:${position}`;
}

/**
 * Either failure makes runScan ask a second time, whereas unusable elements are passed over
 * without a warning.
 */
export function parseRuleContradictionResponse(
  answer: string,
  ruleId: string,
  entryId: string,
  scanId: string,
): ParseResult<RuleContradictionFinding> {
  let parsed: unknown;
  try {
    parsed = readFencedJson(answer);
  } catch {
    return { ok: false, reason: "not valid JSON" };
  }
  if (typeof parsed !== "object" || parsed === null)
    return { ok: false, reason: "top-level value is not an object" };
  const elements = isMapping(parsed) ? parsed["findings"] : undefined;
  if (!Array.isArray(elements)) return { ok: false, reason: "findings is not an array" };

  const findings: RuleContradictionFinding[] = [];
  for (const element of elements.filter(isMapping)) {
    const { severity } = element;
    const written = trimmedText(element["title"]);
    const description = trimmedText(element["description"]);
    const evidence = trimmedText(element["evidence"]);
    // A known severity and one text out of three are enough. A "low" with only evidence is kept
    // under the stock title, while a bare "low" says nothing and is skipped.
    if (!isOneOf(FINDING_SEVERITIES, severity) || written + description + evidence === "") continue;
    const title = written || "Possible contradiction";
    // The length is read before the push, so ids have no gaps: if the second and third of four
    // elements are skipped, the fourth gets position 1. `message` is put on one line, "One\n two"
    // becoming "One two", while `description` keeps its break.
    findings.push({
      id: composeRuleContradictionId(ruleId, entryId, findings.length),
      scan_id: scanId,
      rule_id: ruleId,
      entry_id: entryId,
      severity,
      title,
      description,
      evidence,
      message: (description || title).replace(/\s+/g, " "),
      detected_at: scanId,
    });
  }
  return { ok: true, findings };
}
