/** The shape of a question, which decides how widely the world is searched for it. */

export type QuestionKind =
  | { kind: "single-fact" | "comparison" | "general" }
  | { kind: "broad-scan"; targetType: string };

const SINGLE_FACT_LEADS =
  /^\s*(?:(?:how\s+old|where\s+(?:did|was|is)|when\s+(?:did|was)|what\s+(?:year|faction|culture|species|language))\b|who\s+(?:is|was)\s+\S)/i;
const COMPARISON_LEADS = /\b(?:compare|vs|versus|compared\s+to|(?:more|less)\s+\w+\s+than)\b/i;
const BROAD_SCAN_LEAD = /\b(?:which|what|list|all|every|show\s+me|name|who\s+are|give\s+me)\b/i;

/** The first row that the question holds decides, wherever its word stands. */
const TYPE_PLURALS: readonly (readonly [words: RegExp, type: string])[] = [
  [/\bstory[ -]arcs?\b/i, "story-arc"],
  [/\bcharacters?\b/i, "character"],
  [/\bspecies\b/i, "species"],
  [/\bcultures?\b/i, "culture"],
  [/\bplaces?\b/i, "place"],
  [/\bevents?\b/i, "event"],
  [/\bfactions?\b/i, "faction"],
  [/\b(?:item|artifact|artefact)s?\b/i, "artifact"],
  [/\bspells?\b/i, "spell"],
  [/\blanguages?\b/i, "language"],
];

export function detectQuestionType(question: string): QuestionKind {
  if (SINGLE_FACT_LEADS.test(question)) return { kind: "single-fact" };
  if (COMPARISON_LEADS.test(question)) return { kind: "comparison" };
  const row = BROAD_SCAN_LEAD.test(question) && TYPE_PLURALS.find(([words]) => words.test(question));
  return row ? { kind: "broad-scan", targetType: row[1] } : { kind: "general" };
}
