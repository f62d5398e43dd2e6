/** What the assistant tells the model: the rules, the entries that fit the budget, the last turns and the question. */
import type { AiMessage } from "../../../common/ai/ai-call.ts";
import type { ContextBudgetMode } from "../../../common/ai/assistant.ts";
import {
  bodyLines,
  entryHeading,
  indented,
  isWorthTelling,
  MATERIAL,
  renderValue,
} from "../lore/prompt-text.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";
import type { AmbiguityMatch } from "./name-search.ts";
import { RETRIEVAL_CAP } from "./retrieval-planner.ts";

/**
 * Estimated tokens for the entries alone; the rules, the history and the question are not counted.
 */
const CONTEXT_BUDGET_TOKENS: Readonly<Record<ContextBudgetMode, number>> = {
  tight: 4000,
  balanced: 8000,
  wide: 16_000,
};
const CHARS_PER_TOKEN = 4;

/** In this order. Every other field stays out of the prompt. */
const TOLD_FIELDS =
  `aliases tags spoiler_level date_start date_end born died parent_place birthplace current_location
  factions faction divinity species stats cultures relationships participants location places_involved factions_involved
  artifacts_present caused_by consequences outcome type leader notable_members allies rivals`.split(/\s+/);

/**
 * Used both for the prompt and for the cost estimate, so a change to the format also changes how
 * many entries fit.
 */
export function formatEntryForPrompt(entry: RetrievalEntry): string {
  const { frontmatter, aliases, tags, stats } = entry;
  // The entry's own aliases, tags and stats are spread last and replace whatever the frontmatter
  // holds under those keys.
  const values: Record<string, unknown> = { ...frontmatter, aliases, tags, stats };
  const fields = TOLD_FIELDS.filter((key) => isWorthTelling(values[key])).map(
    (key) => `  ${key}: ${renderValue(values[key])}`,
  );
  return [entryHeading(entry), ...fields, ...bodyLines(entry.body, { excerpt: true })].join("\n");
}

/**
 * Measures the finished text with its body already cut, so a very long body costs no more than its
 * excerpt. Fractions round up: 4001 characters count as 1001 tokens.
 */
const estimateEntryTokens = (entry: RetrievalEntry): number =>
  Math.ceil(formatEntryForPrompt(entry).length / CHARS_PER_TOKEN);

/** The guaranteed ones are taken whatever they cost. Of the others, a short one may fit after a long one did not. */
export function selectEntriesForBudget(
  guaranteed: readonly RetrievalEntry[],
  retrieved: readonly RetrievalEntry[],
  mode: ContextBudgetMode,
): RetrievalEntry[] {
  // A set keeps the order of insertion and compares by identity, so the same entry object is taken
  // once while two entries that share an id both fit in.
  const chosen = new Set<RetrievalEntry>();
  let tokens = 0;
  const offer = (entry: RetrievalEntry, budget: number) => {
    // The cap holds for guaranteed entries too; only the token budget is lifted for them.
    if (chosen.size >= RETRIEVAL_CAP || chosen.has(entry)) return;
    const withIt = tokens + estimateEntryTokens(entry);
    // Returns without ending the loop, so later entries still get their chance. In tight mode with
    // 3900 tokens used, an entry of 200 is passed over and a following one of 60 brings the total
    // to 3960.
    if (withIt > budget) return;
    chosen.add(entry);
    tokens = withIt;
  };
  // These must be offered first. What they cost stays in the running total, so a focused entry of
  // 5000 tokens leaves no room for retrieved ones in tight mode.
  for (const entry of guaranteed) offer(entry, Infinity);
  for (const entry of retrieved) offer(entry, CONTEXT_BUDGET_TOKENS[mode]);
  return [...chosen];
}

const ROLE = `You are a worldbuilding assistant for the user's own fictional setting. ${MATERIAL}`;

/**
 * The field names in rules 4 and 8 are the keys that parseAssistantPayload reads. Rule 8 is also
 * enforced there: a proposal that arrives along with missing entities is dropped. The output
 * contract refers to rule 8 by its number, so renumbering the list means changing that text as
 * well.
 */
const RULES = `CRITICAL RULES:
1. Use only the entries given below. Bring in no real-world mythology, history, religion, language or other outside knowledge, even when a name resembles one you know.
2. When asked about something the entries do not hold, say so plainly. Invent no detail.
3. Cite every factual claim inline with the wiki-link form [[entry-id|display text]].
4. List every thing that was asked about and that the entries lack in the output field "missingEntities", each with the suggested type that fits best among "character", "place", "event", "faction", "artifact", "spell", "language", "culture", "species", "story-arc".
5. Keep reasoning about hypotheticals or consequences apart from canon, with wording that marks it as inference from a named entry.
6. This world uses its own configurable calendar with its own eras and month names. An era suffix on a date is an opaque in-world marker with no real-world meaning.
7. Write no em dash and no en dash anywhere. Use commas, colons, full stops or brackets.
8. When asked to make, create or invent a character, an item or a place, first check that everything it is built from (its culture, species, faction, place or owner) is among the entries. If anything is missing, list each missing one in "missingEntities", say what to add first and propose nothing. Otherwise propose it in the output field "proposedEntry": its type ("character", "artifact" for an item, or "place"), links to entries by id, and a short description that cites only those entries. Never give it a name (the user rolls the name from the culture's own name lists) and never propose any other type.`;

/**
 * The keys must agree with parseAssistantPayload, and "answer" also with the key that the stream
 * preview looks for. A link field added here must be in lower-case letters and underscores, or the
 * reader discards it.
 */
const OUTPUT_CONTRACT = `Respond with a JSON object:
{
  "answer": "your answer in markdown, with [[entity-id|display]] citations",
  "missingEntities": [{ "name": "what was asked about", "suggestedType": "character|event|place|..." }],
  "reasoningNote": "optional: a short note on what you inferred",
  "proposedEntry": { "type": "character|artifact|place", "links": { "field": ["entity-id"] }, "description": "a short description" }
}
Include "proposedEntry" only under rule 8, and never with a name. Link fields: a character has species, cultures, factions, birthplace, current_location; an artifact has creator, current_owner, current_location; a place has parent_place, inhabitant_species, inhabitant_cultures.
Return the JSON object only, with no preamble and no markdown fence around it.`;

/**
 * Takes the place of the entries, so the model is told that the list is empty instead of finding a
 * bare heading.
 */
const NOTHING_MATCHED =
  "  (No entry matched this question. Say honestly that you have no information, and suggest entries the user could create.)";

export interface PromptParts {
  question: string;
  entries: readonly RetrievalEntry[];
  history: readonly AiMessage[];
  focusedEntry: RetrievalEntry | undefined;
  detectedAmbiguity: readonly AmbiguityMatch[] | null;
}

/**
 * Builds the sections in a fixed order, with the question after the entries and the output
 * contract last.
 */
export function composeSystemPrompt(parts: PromptParts): string {
  const { question, entries, history, focusedEntry, detectedAmbiguity } = parts;
  // Optional sections yield undefined, null or false when they do not apply. The filter removes
  // those, so no stray word or extra blank line reaches the prompt.
  return [
    ROLE,
    RULES,
    focusedEntry && focusSection(focusedEntry),
    detectedAmbiguity && ambiguitySection(detectedAmbiguity),
    history.length > 0 && historySection(history),
    entriesSection(entries),
    `USER QUESTION:\n${question}`,
    OUTPUT_CONTRACT,
  ]
    .filter((section) => typeof section === "string")
    .join("\n\n");
}

/**
 * The name is passed through indented because it is free text: a line break in it must not start a
 * line that looks like a section heading.
 */
function focusSection({ name, id, type }: RetrievalEntry): string {
  return `FOCUSED MODE: this conversation is about "${indented(name)}" (id: ${id}, type: ${type}). Use that entry as the primary context. You may use the other listed entries where they help, and the user may ask follow-up questions about other entries.`;
}

/**
 * Gives each candidate's id and type beside its name, since namesakes could not be told apart by
 * name alone.
 */
function ambiguitySection(matches: readonly AmbiguityMatch[]): string {
  const named = ({ name, id, type }: RetrievalEntry) => `${indented(name)} (id: ${id}, type: ${type})`;
  return [
    "AMBIGUITY: the question names something that matches several entries.",
    ...matches.map(({ query, candidates }) => `  - "${query}" → ${candidates.map(named).join("; ")}`),
    "If you cannot tell which one is meant, ask rather than guess.",
  ].join("\n");
}

/**
 * The number is the length of the history handed in, which askAssistant has already cut to its
 * limit.
 */
function historySection(history: readonly AiMessage[]): string {
  return [
    `CONVERSATION SO FAR (the most recent ${history.length} turns):`,
    ...history.map(({ role, content }) => `  ${role}: ${indented(content)}`),
  ].join("\n");
}

/**
 * The count covers the entries chosen for the budget, not everything that matched.
 */
function entriesSection(entries: readonly RetrievalEntry[]): string {
  const heading = `ENTRIES (${entries.length} available for this question):`;
  if (entries.length === 0) return `${heading}\n${NOTHING_MATCHED}`;
  return [heading, ...entries.map(formatEntryForPrompt)].join("\n\n");
}
