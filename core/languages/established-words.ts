/** Which words of the vocabulary stand in a text of the language, also with a short prefix or ending. */
import type { VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { foldedTokens, normaliseToken } from "../../common/languages/word-folding.ts";

/** A shorter root would be found inside half of all words. */
const MIN_ROOT_FOR_AFFIX = 4;
const MAX_AFFIX_LENGTH = 3;

export function canonicalTermsInText(
  text: string,
  vocabulary: readonly VocabularyIndexEntry[],
): VocabularyIndexEntry[] {
  const ordered = foldedTokens(text);
  if (ordered.length === 0) return [];
  const tokens = new Set(ordered);
  const ownHeadwords = new Set(vocabulary.map(({ headword }) => normaliseToken(headword)));
  // A token that is a word in its own right is no form of another.
  const mayBeAffixed = [...tokens].filter((token) => !ownHeadwords.has(token));

  const found = new Map<string, VocabularyIndexEntry>();
  for (const word of vocabulary) {
    const parts = foldedTokens(word.headword);
    const [root] = parts;
    if (root === undefined || found.has(word.id)) continue;
    const isPresent =
      parts.length > 1
        ? tokens.has(root) && containsSequence(ordered, parts)
        : tokens.has(root) || mayBeAffixed.some((token) => isAffixedForm(token, root));
    if (isPresent) found.set(word.id, word);
  }
  return [...found.values()];
}

function containsSequence(tokens: readonly string[], run: readonly string[]): boolean {
  return tokens.some((_, start) => run.every((part, offset) => tokens[start + offset] === part));
}

function isAffixedForm(token: string, root: string): boolean {
  return (
    root.length >= MIN_ROOT_FOR_AFFIX &&
    token.length - root.length <= MAX_AFFIX_LENGTH &&
    (token.startsWith(root) || token.endsWith(root))
  );
}
