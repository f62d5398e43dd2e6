/** What a development build answers in place of an extraction while its switch is on. The passage chooses the case. */
import type {
  CandidateType,
  ExtractionRequest,
  ExtractionResult,
  ProposedEntity,
  ProposedFact,
} from "../../../common/ai/proposals/extraction.ts";
import { fieldsFromFacts } from "./extraction-answer.ts";
import { STUB_SUCCESS, stubFailure } from "./proposal-call.ts";
import { collapseWhiteSpace } from "./source-grounding.ts";

/** The first words of the passage, so that it would pass as a real quote must. */
export const stubQuote = (text: string): string => collapseWhiteSpace(text).split(" ", 8).join(" ");

/**
 * Builds its entities straight from the request's own types and fields, without going through the
 * answer parser. Their shape therefore has to be kept in step with parseProposedEntities by hand.
 */
export function stubExtractionResponse({ text, candidateTypes }: ExtractionRequest): ExtractionResult {
  // Trimmed, so a passage that names a failure case still matches with a line break at its end.
  const failure = stubFailure(text.trim());
  if (failure) return failure;
  const [first, second] = candidateTypes;
  // Without a type nothing can be built, so this is a success with no entities.
  if (!first) return { ...STUB_SUCCESS, entities: [] };

  const quote = stubQuote(text);
  // With an alias, only the type's first two fields are filled; without one, all of them. A field
  // with options takes its first option, so the value is a permitted one. If the quote is empty,
  // the facts are "unverified" and the entity has no `quote` key.
  const entity = (type: CandidateType, name: string, reasoning: string, alias?: string): ProposedEntity => {
    const facts = (alias ? type.fields.slice(0, 2) : type.fields).map((field): ProposedFact => ({
      field: field.id,
      value: field.options?.[0] ?? `Stubbed ${field.name}`,
      support: quote ? "stated" : "unverified",
      quote,
    }));
    const aliases = alias ? [alias] : [];
    return {
      type: type.id,
      name,
      aliases,
      facts,
      fields: fieldsFromFacts(facts),
      ...(quote && { quote }),
      reasoning,
    };
  };
  // One exact passage text gives two entities, and any other gives one. If the user has a single
  // type, the second entity falls back to it.
  const entities =
    text.trim() === "stub-multi-entity"
      ? [
          entity(
            first,
            "Stubbed Entity",
            "Stubbed extraction - first of two entities, with one alias.",
            "Stub the Elder",
          ),
          entity(
            second ?? first,
            "Stubbed Second Entity",
            "Stubbed extraction - second of two entities, with one alias.",
            "Second Stub",
          ),
        ]
      : [
          entity(
            first,
            "Stubbed Entity",
            "Stubbed extraction - one entity built from the first candidate type with every field filled.",
          ),
        ];
  return { ...STUB_SUCCESS, entities };
}
