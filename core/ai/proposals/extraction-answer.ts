/** Reads the entities of an answer. No type, field, option, alias or quote that the model invented gets through. */
import type {
  CandidateField,
  ExtractionRequest,
  ProposedEntity,
  ProposedFact,
} from "../../../common/ai/proposals/extraction.ts";
import { hasText, isMapping, isText } from "../../../common/unknown-values.ts";
import {
  decodeJson,
  keepUpTo,
  type Reading,
  sameIgnoringCase,
} from "../../../common/ai/proposals/model-json.ts";
import { normaliseForSourceMatch, occursInSource, verifyQuote } from "./source-grounding.ts";

/**
 * The limits hold down what a runaway answer can bring in: entities for each passage, then facts
 * and aliases for each entity.
 */
const MAX_ENTITIES_PER_RESPONSE = 40;
const MAX_FACTS_PER_ENTITY = 40;
const MAX_ALIASES_PER_ENTITY = 8;

type Passage = Pick<ExtractionRequest, "text" | "candidateTypes">;

/**
 * The passage as sent and its normalised form travel together, because verifyQuote needs both
 * while the alias check uses only the second.
 */
interface Source {
  text: string;
  normalised: string;
}

/**
 * Decodes the answer, finds the one list in it and hands that to parseProposedEntities. Only an
 * undecodable answer or an unclear list is a failure; a bad entity is just dropped.
 */
export function parseExtractionAnswer(
  answer: string,
  passage: Passage,
): Reading<{ entities: ProposedEntity[] }> {
  const decoded = decodeJson(answer);
  if (!decoded.ok) return decoded;
  // Models sometimes wrap the list under a key.
  const lists = (isMapping(decoded.value) ? Object.values(decoded.value) : [decoded.value]).filter(
    Array.isArray,
  );
  // Exactly one list must turn up. A bare array and {"entities":[...]} both pass, but an object
  // with two lists is refused, since nothing tells which of them holds the entities.
  if (lists.length !== 1) return { ok: false, reason: "Model response was not a JSON array." };
  return { ok: true, entities: parseProposedEntities(lists[0], passage) };
}

export function parseProposedEntities(list: unknown, { text, candidateTypes }: Passage): ProposedEntity[] {
  // Normalised once for the passage, as every quote and alias of every entity is checked against
  // it.
  const source = { text, normalised: normaliseForSourceMatch(text) };
  return keepUpTo<ProposedEntity>(MAX_ENTITIES_PER_RESPONSE, list, (item) => {
    if (!isMapping(item)) return undefined;
    const { name, aliases, quote, reasoning } = item;
    // The id has to match exactly. Should two types share an id, the last one counts, and the same
    // goes for fields in parseFacts.
    const type = candidateTypes.findLast(({ id }) => id === item["type"]);
    // Without a known type or a name there is nothing to propose, so the whole entity goes, facts
    // included.
    if (!type || !hasText(name)) return undefined;
    const facts = parseFacts(factsOf(item), type.fields, source);
    // The introducing quote passes the same check as a fact's quote, but its support is ignored.
    // When the check leaves it empty, the key is left out below.
    const introduction = isText(quote) ? verifyQuote(quote, undefined, text, source.normalised).quote : "";
    return {
      type: type.id,
      name: name.trim(),
      aliases: parseAliases(aliases, name.trim(), source),
      facts,
      fields: fieldsFromFacts(facts),
      ...(introduction !== "" && { quote: introduction }),
      ...(hasText(reasoning) && { reasoning: reasoning.trim() }),
    };
  });
}

/** The older shape is a flat map of values. It has no quotes, so they all end unverified. */
function factsOf({ facts, fields }: Record<string, unknown>): unknown {
  // A `facts` list wins over `fields`. Otherwise {"rank":"Knight"} under `fields` becomes
  // [{field:"rank",value:"Knight"}], and parseFacts reads both shapes alike.
  if (Array.isArray(facts) || !isMapping(fields)) return facts;
  return Object.entries(fields).map(([field, value]) => ({ field, value }));
}

function parseFacts(list: unknown, fields: readonly CandidateField[], source: Source): ProposedFact[] {
  return keepUpTo<ProposedFact>(MAX_FACTS_PER_ENTITY, list, (item, kept) => {
    if (!isMapping(item)) return undefined;
    const field = fields.findLast(({ id }) => id === item["field"]);
    // The value is trimmed and, for a field with options, swapped for the listed spelling. This
    // has to precede the duplicate check, which compares final values.
    const value =
      field && hasText(item["value"]) ? resolveOptionValue(field, item["value"].trim()) : undefined;
    if (!field || value === undefined) return undefined;
    // Only a repeat of the same field and value is dropped. "Knight" and "knight" for one field
    // leave one fact, while "Squire" beside them stays as a second.
    if (kept.some((fact) => fact.field === field.id && sameIgnoringCase(fact.value, value))) return undefined;
    const quote = isText(item["quote"]) ? item["quote"] : "";
    // Of the model's own claim only "inferred" is passed on. A claim of "stated" counts for
    // nothing by itself; the quote is checked against the passage.
    const claim = item["support"] === "inferred" ? "inferred" : undefined;
    return { field: field.id, value, ...verifyQuote(quote, claim, source.text, source.normalised) };
  });
}

/** Models change the case freely, but only the world's own spelling may be written. */
function resolveOptionValue({ options }: CandidateField, value: string): string | undefined {
  // A field without options takes the value as it is. With options, "knight" returns the listed
  // "Knight", and a value that matches none returns undefined, which drops the fact.
  if (!options?.length) return value;
  return options.find((option) => isText(option) && sameIgnoringCase(option.trim(), value));
}

/** An alias that the passage lacks is dropped: it would merge the entity into the wrong entry. */
function parseAliases(list: unknown, name: string, source: Source): string[] {
  return keepUpTo<string>(MAX_ALIASES_PER_ENTITY, list, (item, kept) => {
    const alias = isText(item) ? item.trim() : "";
    // Compared with the name and with the aliases kept so far, ignoring case, so neither the name
    // nor an earlier alias appears twice.
    const isNew = ![name, ...kept].some((one) => sameIgnoringCase(one, alias));
    return isNew && occursInSource(alias, source.normalised) ? alias : undefined;
  });
}

/**
 * Reduces the facts to one value for each field, and the first fact wins. Rank "Knight" followed
 * by rank "Squire" gives only "Knight" here, while the list of facts keeps both.
 */
export function fieldsFromFacts(facts: readonly ProposedFact[]): Record<string, string> {
  const first = new Map<string, string>();
  for (const { field, value } of facts) if (!first.has(field)) first.set(field, value);
  return Object.fromEntries(first);
}
