import { useEffect, useState } from "react";

import { slugify } from "../../common/new-ids.ts";
import { bridge } from "../bridge/devadidov.ts";

/**
 * The file name that a new entry of the type gets, as `choose` makes it. A language's words lie in a folder named after
 * its file and stay there when it is deleted, so `choose` is given the names where such words were found.
 */
export function useNewEntryId(type: string, choose: (taken: readonly string[]) => string) {
  const [withWords, setWithWords] = useState<readonly string[]>([]);
  const isLanguage = type === "language";
  const id = choose(isLanguage ? withWords : []);
  useEffect(() => {
    if (!isLanguage || id === "" || slugify(id) !== id) return;
    void hasWords(id).then((has) => has && setWithWords((known) => [...known, id]));
  }, [isLanguage, id]);
  return { id, getsOldWords: isLanguage && withWords.includes(id) };
}

async function hasWords(languageId: string): Promise<boolean> {
  const words = await bridge()
    .listVocabulary(languageId)
    .catch(() => []);
  return words.length > 0;
}

export const GETS_OLD_WORDS = "A deleted language had this file name. The new one gets its words.";
