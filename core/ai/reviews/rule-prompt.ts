/** What a check of a rule tells the model: the rule, the one entry it governs, and nothing else of the world. */
import type { FrontMatter } from "../../../common/entries.ts";
import { hasText, isFilledText } from "../../../common/unknown-values.ts";
import { indented, MATERIAL, renderValue } from "../lore/prompt-text.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

export const RULE_CONTRADICTION_USER_MESSAGE =
  "Check the entry against the rule and report only real contradictions in the provided text. Respond with the JSON object described in your instructions.";
/**
 * Repeats the whole shape, since valid JSON without a `findings` array also leads to this retry.
 */
export const RULE_CONTRADICTION_RETRY_USER_MESSAGE =
  'Your previous reply was not valid JSON in the required shape. Respond again with ONLY a JSON object of the form {"findings": [...]} and nothing else: no prose, no markdown code fences. If there is no contradiction in the provided text, return {"findings": []}.';

/**
 * The severities and the four keys are those that parseRuleContradictionResponse reads, so both
 * sides have to change together.
 */
const OPENING = `You are Highscribe, an assistant that checks a worldbuilding entry against a rule, a declared law of the fictional world, to find contradictions. ${MATERIAL}

You are given one rule and one entry that the rule governs. Judge only whether the provided entry content contradicts the provided rule fields (constraint, scope and consequence).

CRITICAL RULES:
1. Report a contradiction only where the entry text actually states something that conflicts with the rule, and quote that text as evidence.
2. If there is no contradiction in the provided text, answer an empty findings list. Silence is the correct and common answer.
3. Invent nothing from outside knowledge, real-world facts or assumptions about the world.
4. Missing or unstated information is no contradiction. An entry that does not mention the rule does not contradict it.
5. Severity: "high" for a direct, explicit violation of the rule's constraint; "medium" for a strong tension or partial conflict; "low" for a minor or ambiguous inconsistency worth a second look.
6. Write the title and the description without em dashes or en dashes (use commas, colons, full stops or brackets instead). Quote the evidence exactly.

Respond with only a JSON object of this exact shape and nothing else (no prose, no markdown code fences):
{"findings": [{"severity": "high | medium | low", "title": "short label", "description": "one or two sentences explaining the contradiction", "evidence": "the exact conflicting text quoted from the entry"}]}`;

/**
 * Both bodies go in uncut, unlike the neighbours in a lore review. Of the rule's fields only the
 * four named here are told, so a `status` on the rule does not reach the model, whereas the
 * entry's fields go through a general filter.
 */
export function composeRuleContradictionSystemPrompt(rule: RetrievalEntry, entry: RetrievalEntry): string {
  const { maxim, constraint, scope, consequence } = rule.frontmatter;
  // The opening tells the model to judge by these three fields, so a blank one is declared as not
  // stated and its line remains. A blank maxim simply loses its line.
  const stated = (value: unknown) => (isFilledText(value) ? indented(value) : "(none stated)");
  // The empty strings become blank lines in the join, setting the opening, the rule and the entry
  // apart.
  return [
    OPENING,
    "",
    "--- RULE ---",
    `RULE NAME: ${indented(rule.name)}`,
    ...(isFilledText(maxim) ? [`MAXIM: ${indented(maxim)}`] : []),
    `CONSTRAINT: ${stated(constraint)}`,
    `SCOPE: ${stated(scope)}`,
    `CONSEQUENCE: ${stated(consequence)}`,
    ...section("RULE NOTES:", rule.body.trim()),
    "",
    "--- ENTRY ---",
    `ENTRY NAME: ${indented(entry.name)}`,
    `ENTRY TYPE: ${entry.type}`,
    ...section("ENTRY FIELDS:", renderEntryFrontmatter(entry.frontmatter)),
    ...section("ENTRY BODY:", entry.body.trim()),
  ].join("\n");
}

/**
 * Gives no lines at all for an empty text, so no heading stands alone. The four spaces are for the
 * first line, and `indented` sets in those that follow, which keeps an entry's own lines away from
 * the margin where the headings stand.
 */
const section = (heading: string, text: string): string[] =>
  text === "" ? [] : [heading, indented(`    ${text}`)];

/**
 * Fields keep the entry's own order here and are not sorted. When none can be told the result is
 * "", on which `section` drops the heading.
 */
function renderEntryFrontmatter(frontmatter: FrontMatter): string {
  return Object.entries(frontmatter)
    .flatMap(([key, value]) => {
      // Name and body have their own places in the prompt and would otherwise be told twice.
      const text = key === "name" || key === "body" ? null : fieldText(value);
      return text === null ? [] : [`${key}: ${text}`];
    })
    .join("\n");
}

/**
 * Null means that the field is left out. Mappings, null and blank texts end that way.
 */
function fieldText(value: unknown): string | null {
  if (Array.isArray(value)) {
    // Items other than texts and numbers are passed over one by one: [1, true, "big"] gives "1,
    // big". A list with nothing left counts as no value.
    const items = value.filter((item) => typeof item === "string" || typeof item === "number");
    return items.length > 0 ? items.join(", ") : null;
  }
  // Numbers and booleans are tested by type, so 0 and false are still told.
  const isPlain =
    hasText(value) || typeof value === "number" || typeof value === "boolean" || value instanceof Date;
  return isPlain ? renderValue(value) : null;
}
