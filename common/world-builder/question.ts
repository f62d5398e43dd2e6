/** A question of the World Builder, and the closed lists that its files choose from. */

/** In the order in which a world is asked about them: the ground first, then who lives on it, then their stories. */
export const CATEGORIES = [
  "foundations",
  "geography",
  "nature",
  "species",
  "cultures",
  "history",
  "politics",
  "factions",
  "religion",
  "economy",
  "technology",
  "conflict",
  "characters",
  "items",
  "narrative",
  "campaign",
] as const;
export type QuestionCategory = (typeof CATEGORIES)[number];

export const DEPTHS = ["foundation", "development", "deep"] as const;
export type QuestionDepth = (typeof DEPTHS)[number];

export const ANSWER_TYPES = [
  "short-text",
  "long-text",
  "number",
  "date",
  "yes-no",
  "single-choice",
  "multi-choice",
  "entry",
  "entries",
] as const;

export interface AnswerSpec {
  type: (typeof ANSWER_TYPES)[number];
  options?: string[];
  /** A choice also takes the person's own words. */
  custom?: boolean;
  /** What may be picked. A new entry takes the first. */
  entry_types?: string[];
}

export type QuestionCondition = { answer: string } & (
  | { is: string }
  | { in: string[] }
  | { answered: boolean }
  | { yes: boolean }
);

export interface WorldBuilderQuestion {
  id: string;
  text: string;
  category: QuestionCategory;
  depth: QuestionDepth;
  hint?: string | undefined;
  answer: AnswerSpec;
  /** An empty or missing list does not restrict. */
  applies: Partial<Record<"subjects" | "world_types" | "genres" | "packs", string[]>>;
  when: QuestionCondition[];
  follow_ups: string[];
  /** The subject's field that the answer fills, or the type of relationship from the subject to the entries it names. */
  effects: { field?: string; relationship?: string };
  library: string;
}

export interface QuestionLibrary {
  questions: readonly WorldBuilderQuestion[];
  byId: ReadonlyMap<string, WorldBuilderQuestion>;
  versions: Readonly<Record<string, number>>;
}

export function libraryOf(
  questions: readonly WorldBuilderQuestion[],
  versions: QuestionLibrary["versions"],
): QuestionLibrary {
  return { questions, byId: new Map(questions.map((question) => [question.id, question])), versions };
}

export function questionText({ text }: Pick<WorldBuilderQuestion, "text">, subjectName: string): string {
  return text.split("{subject}").join(subjectName);
}
