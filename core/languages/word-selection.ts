/** Which words go with a request: all of a small language, and of a large one those that the passage needs. */
import type {
  TranslationDirection,
  VocabularyDepth,
  VocabularyUsage,
} from "../../common/languages/translator.ts";
import type { VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { sortedByHeadword } from "./word-index.ts";
import { isGlue, registersOf, scoreEntry, tokenisePassage } from "./word-scoring.ts";

const RETRIEVAL_BUDGET = 140;
const FULL_LIST_THRESHOLD = 160;
const FEWEST_CORE_WORDS = 8;

interface VocabularySizes {
  /** The most words that are sent of a language that is not sent whole. */
  budget: number;
  /** A language of at most so many words is sent whole. */
  fullListThreshold: number;
}

const VOCABULARY_DEPTHS: Readonly<Record<VocabularyDepth, VocabularySizes>> = {
  quick: { budget: 60, fullListThreshold: 60 },
  standard: { budget: RETRIEVAL_BUDGET, fullListThreshold: FULL_LIST_THRESHOLD },
  thorough: { budget: 400, fullListThreshold: 450 },
};

export function vocabularyDepthSettings(depth: unknown): VocabularySizes {
  return VOCABULARY_DEPTHS[depth === "quick" || depth === "thorough" ? depth : "standard"];
}

export interface VocabularySelectionOptions {
  passage?: string | undefined;
  direction: TranslationDirection;
  register?: string | null | undefined;
  /** Words that are sent before all others. */
  pinnedIds?: readonly string[] | undefined;
  budget?: number | undefined;
  fullListThreshold?: number | undefined;
}

type Rows = readonly VocabularyIndexEntry[];

export interface VocabularySelection {
  entries: Rows;
  totalAvailable: number;
  truncated: boolean;
  strategy: VocabularyUsage["strategy"];
}

/** Never throws: a translation with the wrong words at hand is better than none. */
export function selectVocabulary(rows: Rows, options: VocabularySelectionOptions): VocabularySelection {
  const budget = Math.max(1, options.budget ?? RETRIEVAL_BUDGET);
  const threshold = Math.max(0, options.fullListThreshold ?? FULL_LIST_THRESHOLD);
  const selection = (entries: Rows, strategy: VocabularySelection["strategy"]) => ({
    entries,
    totalAvailable: rows.length,
    truncated: entries.length < rows.length,
    strategy,
  });
  if (rows.length <= threshold) return selection(rows, "full");
  try {
    return selection(retrieve(rows, options, budget), "retrieved");
  } catch (error) {
    console.warn("[devadidov] vocabulary retrieval failed, using fallback:", error);
    return selection(rows.slice(0, budget), "fallback");
  }
}

function retrieve(rows: Rows, options: VocabularySelectionOptions, budget: number): Rows {
  const { passage = "", direction, register = null } = options;
  const pinned = new Set(options.pinnedIds);
  const tokens = tokenisePassage(passage);
  const { compare } = new Intl.Collator();
  const scored = rows
    .filter(({ id }) => !pinned.has(id))
    .map((row) => ({ row, score: scoreEntry(row, tokens, direction, register) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || compare(one.row.headword, other.row.headword));

  const chosen = new Map<string, VocabularyIndexEntry>();
  const choose = (candidates: Rows) => {
    for (const row of candidates) if (chosen.size < budget && !chosen.has(row.id)) chosen.set(row.id, row);
  };
  choose(rows.filter(({ id }) => pinned.has(id)));
  choose(scored.map(({ row }) => row));
  choose(rows.filter(({ compoundsOf }) => compoundsOf?.some((root) => chosen.has(root))));
  choose(coreEntries(rows, register, Math.max(FEWEST_CORE_WORDS, Math.floor(budget / 4))));
  return sortedByHeadword([...chosen.values()]);
}

/** What any sentence may need: the glue of the grammar, then the register's words, the writer's own first. */
function coreEntries(rows: Rows, register: string | null, limit: number): Rows {
  const ofRegister = sortedByHeadword(
    register ? rows.filter((row) => !isGlue(row) && registersOf(row).includes(register)) : [],
  );
  return [
    ...rows.filter(isGlue),
    ...ofRegister.filter(({ addedBy }) => addedBy === "user"),
    ...ofRegister.filter(({ addedBy }) => addedBy !== "user"),
  ].slice(0, limit);
}
