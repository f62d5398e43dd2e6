/** The last resort for a question that names nothing: entries whose text has its words. */
import { asciiFold } from "../lore/name-folding.ts";
import type { RetrievalEntry } from "../lore/retrieval-entry.ts";

const STOP_WORDS: ReadonlySet<string> = new Set(
  `the and but for are was were has had have who what when where why how which this that with from into onto
   about tell show give list find all any some one two`.split(/\s+/),
);

/** Most words first; entries with as many keep their order. */
export function searchByKeyword(
  entries: readonly RetrievalEntry[],
  query: string,
  { limit = 25 } = {},
): RetrievalEntry[] {
  // Patterns that ignore case spare a copy of the whole world in small letters.
  const tokens = significantTokens(query).map((token) => new RegExp(token, "i"));
  if (tokens.length === 0) return [];
  return entries
    .map((entry) => {
      const fields = JSON.stringify(Object.values(entry.frontmatter));
      return { entry, score: tokens.filter((token) => token.test(entry.body) || token.test(fields)).length };
    })
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score)
    .slice(0, limit)
    .map(({ entry }) => entry);
}

function significantTokens(query: string): string[] {
  return (
    query
      .normalize("NFC")
      .toLowerCase()
      .split(/[^\p{L}\p{N}]+/u)
      // In other scripts a letter with its mark is often a letter of its own.
      .map((token) => (/\p{Script=Latin}/u.test(token) ? asciiFold(token) : token))
      .filter((token) => token.length >= 3 && !STOP_WORDS.has(token))
  );
}
