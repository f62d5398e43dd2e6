/** What the model is told about a passage. Terse, since every word is paid again for every passage. */
import type {
  CandidateField,
  CandidateType,
  ChunkPosition,
  ExtractionRequest,
} from "../../../common/ai/proposals/extraction.ts";
import { hasText } from "../../../common/unknown-values.ts";
import { MATERIAL } from "../lore/prompt-text.ts";
import { keepUpTo, sameIgnoringCase } from "../../../common/ai/proposals/model-json.ts";

/**
 * Keeps the list of names from growing with the length of the document, as it is sent again with
 * each passage.
 */
const MAX_KNOWN_NAMES_IN_PROMPT = 150;

/**
 * The rules without the output format, which EXTRACTION_SYSTEM_PROMPT adds. The keys "field",
 * "value", "support" and "quote" are the ones parseFacts reads, so a renamed key has to change in
 * both places. Much of what is asked here is also enforced afterwards: unknown types and fields,
 * foreign options and aliases missing from the passage are dropped by the parser.
 */
export const EXTRACTION_RULES = `You are the extraction step of a world-building tool. You read a single passage of the user's own document and report, in the user's entry types, only the entities that this passage itself names or describes. ${MATERIAL}

PRECISION BEATS RECALL
A missed entity costs little: the user adds one entry by hand. An invented entity, value or alias damages their world and may be merged into material they rely on. When in doubt, leave it out.

WHAT TO EXTRACT
Only entities with real substance in the passage, never passing allusions. Fold all mentions of one entity into a single object. An empty array is a valid answer.

CHOOSING A TYPE
"type" is one of the listed type ids, picked by the types' names and descriptions. Omit an entity that fits none; never force it into the closest type.

NO OUTSIDE KNOWLEDGE - THE MOST IMPORTANT RULE
Nothing may come from outside the passage: not from the real world, myth, history or literature, and not from recognising a name. If the passage says "Excalibur hung above the hearth, its edge notched", you may report where it hangs and that its edge is notched. You may not report that it was Arthur's or came from a lake: legend says so, the passage does not. Omit every value the passage does not support.

NAME AND ALIASES
"name" copies the passage's own spelling. "aliases" lists the other names, titles or epithets that the passage itself uses for the same entity: never the name again, never an invented short or probable form. Aliases decide whether an entity is merged with the user's existing entries, so a false alias is the worst error you can make.

FACTS
Each value is an object with exactly these keys:
- "field": a field id of the chosen type.
- "value": a string, taken from the passage.
- "support": "stated" when the passage says it outright, "inferred" when it follows from the passage.
- "quote": a short span copied exactly from the passage that backs the value. No paraphrase, tidying, translation or summary.
Leave out a fact for which you have no honest quote. A field that lists "options" takes one of them verbatim or no fact at all, never a new option. Omit unsupported fields; sparse entities are expected.`;

/**
 * The element keys listed here are those that parseProposedEntities picks out. In the example each
 * quote is a literal span of the sample passage, and "Knight" is marked as inferred because the
 * passage says only "Sir". An edit to the sample passage has to keep both true, or the example
 * teaches the model to break the rules above it.
 */
export const EXTRACTION_SYSTEM_PROMPT = `${EXTRACTION_RULES}

OUTPUT
Answer with one JSON array and nothing around it: no preamble, commentary or code fences. Each element has the keys "type", "name", "aliases", "facts", "quote", "reasoning". The element's "quote" is a short verbatim span that introduces the entity; "reasoning" is a single plain sentence addressed to the user.

EXAMPLE - shape only; never reuse its content
Passage: Sir Corwen Hale is Warden of the East Gate. The guards call him the Grey Key.
Types: character (Character): title (Title, text); rank (Rank, choice) options: ["Knight","Squire"]
Answer: [{"type":"character","name":"Corwen Hale","aliases":["the Grey Key"],"facts":[{"field":"title","value":"Warden of the East Gate","support":"stated","quote":"is Warden of the East Gate"},{"field":"rank","value":"Knight","support":"inferred","quote":"Sir Corwen Hale"}],"quote":"Sir Corwen Hale is Warden of the East Gate","reasoning":"The passage names him and gives his office."}]`;

/**
 * The parts of the message that depend on the caller. The rest of the text is the same whoever
 * asks.
 */
export interface PassageWording {
  /** What the passage is a part of. */
  sourceNoun: string;
  /**
   * Stands directly above the quoted passage.
   */
  heading: string;
  /**
   * Ends the message, after the types and the known names, and so is the last instruction the
   * model reads.
   */
  closing: string;
}

/**
 * Joins up to five sections with blank lines: position, passage, types, known names and closing.
 * The position and the known names may be missing; they are then undefined and filtered out, so
 * they leave no gap. The filter removes nothing but undefined, so a section to be skipped must not
 * be an empty string or null.
 */
export function buildPassageMessage(request: ExtractionRequest, wording: PassageWording): string {
  const { text, candidateTypes, chunkPosition, knownNames } = request;
  return [
    chunkPosition && buildChunkPositionBlock(chunkPosition, wording.sourceNoun),
    `${wording.heading}\n"""\n${text}\n"""`,
    `Entry types the user has (${candidateTypes.length}). Use these ids only; fields are listed as "id (Name, type)":\n${buildCandidateTypesBlock(candidateTypes)}`,
    buildKnownNamesBlock(knownNames),
    wording.closing,
  ]
    .filter((section) => section !== undefined)
    .join("\n\n");
}

/**
 * Both numbers are printed as they come, so the caller has to count from 1 for the sentence to
 * read well: index 2 and total 5 give "part 2 of 5".
 */
function buildChunkPositionBlock({ index, total }: ChunkPosition, sourceNoun: string): string {
  return `This passage is part ${index} of ${total} of one ${sourceNoun}. An entity introduced elsewhere may reappear here, and the passage may begin or end mid-thought. Report only what this passage says.`;
}

/**
 * Gives each type a line of its own with its fields indented below. With no types at all the model
 * is told to return an empty array, and the parser would drop any entity in that case anyway, for
 * want of a matching type.
 */
function buildCandidateTypesBlock(types: readonly CandidateType[]): string {
  if (types.length === 0) return "  (the user has no entry types - return an empty array)";
  // A blank description adds nothing to the line, not even the dash. A type without fields says
  // that a name is enough, so that the model doesn't invent fields for it.
  return types
    .flatMap(({ id, name, description, fields }) => [
      `- ${id} (${name})${hasText(description) ? ` - ${description.trim()}` : ""}`,
      ...(fields.length === 0 ? ["    (no fields - name only)"] : fields.map(renderFieldLine)),
    ])
    .join("\n");
}

/**
 * Gives lines such as: rank (Rank, choice) options: ["Knight","Squire"]. This is the form the
 * system prompt's example shows. Options are written as JSON so that one containing a comma still
 * reads as a single option.
 */
function renderFieldLine({ id, name, type, options }: CandidateField): string {
  return `    ${id} (${name}, ${type})${options?.length ? ` options: ${JSON.stringify(options)}` : ""}`;
}

/**
 * The request check proves only that the names are a list, so each item is tested here and those
 * without text are dropped. Names are trimmed and compared ignoring case: "Corwen" followed by "
 * corwen " leaves only "Corwen", the earlier spelling.
 */
function buildKnownNamesBlock(knownNames: unknown): string | undefined {
  const names = keepUpTo<string>(MAX_KNOWN_NAMES_IN_PROMPT, knownNames, (name, kept) =>
    hasText(name) && !kept.some((one) => sameIgnoringCase(one, name.trim())) ? name.trim() : undefined,
  );
  // Undefined rather than an empty block: buildPassageMessage then skips the section, and the
  // model sees no heading without names.
  if (names.length === 0) return undefined;
  // The wording asks for the earlier spelling, so that one entity keeps one name across passages,
  // yet forbids reporting a name just because it is listed.
  return [
    "Names already found in EARLIER parts of THIS SAME document:",
    ...names.map((name) => `  - ${name}`),
    "These are bare names, without any facts. When an entity of this passage is one of them, use the earlier spelling as its name, but extract it from this passage alone, values and quotes included. Do not report a listed name that this passage does not mention.",
  ].join("\n");
}
