/** Reads what the model answered. Only the answer's text is required; whatever else is unusable is dropped. */
import {
  type AssistantAnswer,
  MAX_PROPOSAL_DESCRIPTION,
  type MissingEntity,
  PROPOSABLE_TYPES,
  type ProposedEntry,
} from "../../../common/ai/assistant.ts";
import { hasText, isMapping, isOneOf, isText, messageOf } from "../../../common/unknown-values.ts";
import { bareLinkId } from "../lore/link-finder.ts";

const MAX_PROPOSAL_FIELDS = 16;
const MAX_PROPOSAL_LINKS = 32;
const FENCE = "```";

export type AssistantPayload =
  | Pick<AssistantAnswer, "ok" | "answer" | "missingEntities" | "reasoningNote" | "proposedEntry">
  | { ok: false; reason: string };

export function parseAssistantPayload(raw: string): AssistantPayload {
  let parsed: unknown;
  try {
    // Broken JSON is returned as a reason instead of being thrown, and askAssistant turns that
    // into a bad-response failure.
    parsed = JSON.parse(withoutOuterFence(raw));
  } catch (error) {
    return { ok: false, reason: `JSON parse failed: ${messageOf(error)}` };
  }
  if (!isMapping(parsed) || !hasText(parsed["answer"])) {
    return { ok: false, reason: "answer field missing or empty" };
  }
  const { answer, reasoningNote } = parsed;
  // Has to be read before the proposal, which depends on this list being empty. Only usable items
  // count: one without a suggestedType is dropped and does not block a proposal.
  const missingEntities = readMissingEntities(parsed["missingEntities"]);
  // Nothing is proposed on top of what the world lacks, whatever the model sent.
  const proposedEntry = missingEntities.length === 0 ? readProposedEntry(parsed["proposedEntry"]) : null;
  return {
    ok: true,
    answer,
    missingEntities,
    ...(hasText(reasoningNote) && { reasoningNote }),
    ...(proposedEntry && { proposedEntry }),
  };
}

/** A fence inside the object belongs to the answer. */
function withoutOuterFence(raw: string): string {
  // Only a fence at the very start or very end is cut, with "json" in any case, so backticks
  // within the answer's text survive.
  const text = raw.trim().replace(/^```(?:json)?/i, "");
  return (text.endsWith(FENCE) ? text.slice(0, -FENCE.length) : text).trim();
}

function readMissingEntities(value: unknown): MissingEntity[] {
  if (!Array.isArray(value)) return [];
  return value
    .filter(isMapping)
    .flatMap(({ name, suggestedType }) =>
      isText(name) && isText(suggestedType) ? [{ name, suggestedType }] : [],
    );
}

function readProposedEntry(raw: unknown): ProposedEntry | null {
  if (!isMapping(raw)) return null;
  const { type, links, description } = raw;
  if (!isOneOf(PROPOSABLE_TYPES, type)) return null;
  // The limit counts the fields as sent, before the unusable ones are dropped, so a seventeenth
  // field is ignored even if the first sixteen all fail. The name "__proto__" fits the pattern and
  // needs its own test.
  const fields = Object.entries(isMapping(links) ? links : {})
    .slice(0, MAX_PROPOSAL_FIELDS)
    .filter(([field]) => /^[a-z_]{1,64}$/.test(field) && field !== "name" && field !== "__proto__")
    .map(([field, value]) => [field, readLinkIds(value)] as const)
    .filter(([, ids]) => ids.length > 0);
  return {
    type,
    links: Object.fromEntries(fields),
    ...(hasText(description) && { description: description.trim().slice(0, MAX_PROPOSAL_DESCRIPTION) }),
  };
}

function readLinkIds(value: unknown): string[] {
  // Wrapping and flattening lets a single id and a list of ids take the same path: "a" and ["a"]
  // both give ["a"]. Lists nested deeper are not text and fall out.
  const ids = [value]
    .flat()
    .filter(isText)
    .map(bareLinkId)
    .filter((id) => /^[\w-]{1,128}$/.test(id));
  // The limit is applied before duplicates are removed, so repeated ids use up places.
  return [...new Set(ids.slice(0, MAX_PROPOSAL_LINKS))];
}
