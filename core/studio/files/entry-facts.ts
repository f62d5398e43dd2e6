/*
 * Reads and changes the writing status and category of a pack's entries, kept in one YAML file.
 * Salvage cleans the categories first, because an entry's category counts only if it is in that
 * list. A change goes through applyEntryFactsChange on the facts as read, and entries are sorted
 * by key when the document is made.
 */
import {
  applyEntryFactsChange,
  cleanCategory,
  type EntryFact,
  type EntryFacts,
  isEntryKey,
  isWritingStatus,
  saysNothing,
} from "../../../common/studio/entry-facts.ts";
import { isMapping, mappingOrEmpty } from "../../../common/unknown-values.ts";
import {
  type AuthorFile,
  type AuthorFolder,
  changeAuthorFile,
  noteOtherVersion,
  readAuthorFile,
  sortedBy,
} from "./author-files.ts";

const FILE: AuthorFile<EntryFacts> = {
  path: "_author/entry-facts.yaml",
  name: "entry-facts",
  lineWidth: -1,
  empty: () => ({ version: 1, categories: [], entries: {} }),
  salvage(document, lose) {
    noteOtherVersion(document, lose);
    const { categories: names = [], entries: stored = {} } = document;
    // `[null]` stands for a value that is no list, so the one check below reports both cases.
    const cleaned = Array.isArray(names) ? names.map(cleanCategory) : [null];
    if (cleaned.includes(null)) lose("dropped malformed categories");
    const categories = [...new Set(cleaned.filter((name) => name !== null))];

    if (!isMapping(stored)) lose("`entries` is not a mapping");
    const entries: Record<string, EntryFact> = {};
    for (const [key, value] of Object.entries(mappingOrEmpty(stored))) {
      const { writing = "empty", category = null } = mappingOrEmpty(value);
      const fact: EntryFact = {
        writing: isWritingStatus(writing) ? writing : "empty",
        category: categories.find((name) => name === cleanCategory(category)) ?? null,
      };
      // The fact is whole only if nothing had to be replaced. A category missing from the list is
      // a reported loss, though the writing status may still be kept.
      const isWhole =
        isMapping(value) && fact.writing === writing && (category === null || fact.category !== null);
      if (!isEntryKey(key) || !isWhole) lose(`malformed facts of ${key}`);
      // A fact that says nothing is left out without a report of its own.
      if (isEntryKey(key) && !saysNothing(fact)) entries[key] = fact;
    }
    return { version: 1, categories, entries };
  },
  document: (facts) => ({
    ...facts,
    entries: Object.fromEntries(sortedBy(Object.entries(facts.entries), ([key]) => key)),
  }),
};

export const readEntryFacts = (base: AuthorFolder): Promise<EntryFacts> => readAuthorFile(base, FILE);

export function updateEntryFacts(base: AuthorFolder, change: unknown): Promise<EntryFacts> {
  return changeAuthorFile(base, FILE, (before) => {
    const after = applyEntryFactsChange(before, mappingOrEmpty(change));
    return JSON.stringify(after) === JSON.stringify(before) ? before : after;
  });
}
