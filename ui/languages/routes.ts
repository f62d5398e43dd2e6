export const VOCABULARY_ROUTE = "/vocabulary";
export const TRANSLATOR_ROUTE = "/translator";

/** A language's words, with one of them open if it is named. */
export function vocabularyRoute(languageId: string, wordId?: string): string {
  const route = `${VOCABULARY_ROUTE}/${encodeURIComponent(languageId)}`;
  return wordId === undefined ? route : `${route}?word=${encodeURIComponent(wordId)}`;
}

export const translatorRoute = (languageId: string): string =>
  `${TRANSLATOR_ROUTE}?language=${encodeURIComponent(languageId)}`;
