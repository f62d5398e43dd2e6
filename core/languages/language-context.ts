/** Reads a language's entry, and lets through only one that its writer has opened to the translator. */
import {
  type LanguageEntry,
  type LanguageRegister,
  readLanguageEntry,
  type TranslationMode,
} from "../../common/languages/language-entry.ts";
import type { VocabularyIndexEntry } from "../../common/languages/vocabulary.ts";
import { withoutComments } from "../../common/markdown-comments.ts";
import { parseMarkdownUncached } from "../../common/markdown-text.ts";
import type { SpoilerThreshold } from "../../common/settings.ts";
import { HIDDEN_ENTRY } from "../../common/spoiler-levels.ts";
import { entryFieldsForThreshold, stripSpoilerBlocks } from "../../common/spoilers.ts";
import { mappingOrEmpty, mapStringsDeep } from "../../common/unknown-values.ts";
import { hiddenEntryIds, withoutLinks } from "../ai/lore/shown-entries.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { listVocabulary } from "./word-index.ts";

export type LoadLanguage = (root: string, languageId: string) => Promise<LanguageEntry | null>;

/** The words of a language as the reader sees them: a meaning may name a hidden entry. */
export function wordLoaderFor(threshold: SpoilerThreshold): typeof listVocabulary {
  return async (root, languageId) => {
    const hiddenIds = await hiddenEntryIds(root, threshold);
    const shown = (text: string) =>
      withoutLinks(withoutComments(stripSpoilerBlocks(text, threshold)), hiddenIds);
    return mapStringsDeep(await listVocabulary(root, languageId), shown) as VocabularyIndexEntry[];
  };
}

/**
 * Its loader answers null when there is no such language, and throws for a file that cannot be read or understood. What
 * the filter hides is left out, since the model's notes may repeat any of it.
 */
export function languageLoaderFor(threshold: SpoilerThreshold): LoadLanguage {
  return async (root, languageId) => {
    if (languageId === "." || languageId === ".." || /[/\\\0]/.test(languageId)) return null;
    const text = await readEntryFile(root, `languages/${languageId}.md`);
    if (text === null) return null;
    const hiddenIds = await hiddenEntryIds(root, threshold);
    const { data, parseErrors } = parseMarkdownUncached(text);
    if (parseErrors.length > 0) throw new Error(parseErrors[0]);
    const shown = threshold === "all" ? data : entryFieldsForThreshold(data, threshold);
    // Hiding the switch must not turn it off.
    const fields = {
      ...mappingOrEmpty(mapStringsDeep(shown, (part) => withoutLinks(withoutComments(part), hiddenIds))),
      translator_enabled: data["translator_enabled"],
    };
    const language = readLanguageEntry(fields, languageId);
    const isNamed = (speaker: string) => speaker !== HIDDEN_ENTRY && !hiddenIds.has(speaker);
    return { ...language, speakers: language.speakers.filter(isNamed) };
  };
}

export const defaultLoadLanguage = languageLoaderFor("all");

export interface LanguageContext {
  language: LanguageEntry;
  register: LanguageRegister | null;
  mode: TranslationMode | null;
}

export type LanguageGate =
  | { ok: true; context: LanguageContext }
  | { ok: false; kind: "language-not-found" | "language-not-enabled"; message: string };

/** An id that names none of the language's registers or modes is no error: the request goes on without it. */
export async function loadLanguageContext(
  loadLanguage: LoadLanguage,
  root: string,
  languageId: string,
  registerId?: string | null,
  modeId?: string | null,
): Promise<LanguageGate> {
  const language = await loadLanguage(root, languageId);
  if (!language) {
    const message = `No Language entry with id "${languageId}" found in the doverodiz.`;
    return { ok: false, kind: "language-not-found", message };
  }
  if (!language.translator_enabled) {
    const message = `Language "${language.name}" does not have translator_enabled set. Flip the toggle in its Language editor first.`;
    return { ok: false, kind: "language-not-enabled", message };
  }
  const register = language.registers.find(({ id }) => id === registerId) ?? null;
  const mode = language.translation_modes.find(({ id }) => id === modeId) ?? null;
  return { ok: true, context: { language, register, mode } };
}
