/** Spelling in the text fields: one language at a time, and the names of the open world are known words. */

import type { SpellStatus } from "../../../common/bridge/settings.ts";
import type { Spelling } from "../../../runtime/index.ts";
import { startDictionaryServer } from "./dictionary-server.ts";
import type { DictionaryServer, FetchDictionary } from "./dictionary-server.ts";
import { canReach } from "../../base/file-presence.ts";

/** Their dictionaries ship with the program. */
export const BUNDLED_DICTIONARY_LANGUAGES = ["en-GB", "en-US", "en-AU", "en-CA"] as const;
export const MAX_WORDS_PER_LEARN = 500;

export interface SpellcheckOptions {
  readonly spelling: Spelling;
  /** "darwin" has a checker of its own, which follows the system's settings. */
  readonly platform: string;
  readonly locale: string;
  readonly dictionariesFolder: string;
  readonly fetchMissing: FetchDictionary | null;
  /** Empty for the computer's language. */
  readonly setting: string;
}

export interface Spellcheck {
  status(): Promise<SpellStatus>;
  /** In which language a wrong word is likely to be meant. */
  suggestionLanguage(): string | undefined;
  /** False when its dictionary cannot be had; the language then stays as it is. */
  setLanguage(setting: unknown): Promise<boolean>;
  learnWords(words: unknown): Promise<{ added: number; total: number }>;
}

/** Must be done before the first window: the browser reads its dictionaries at its start. */
export async function startSpellcheck(options: SpellcheckOptions): Promise<Spellcheck> {
  const { spelling, platform, locale, dictionariesFolder, fetchMissing } = options;
  const choosesLanguage = platform !== "darwin";
  let { setting } = options;

  async function applyLanguage(next: string): Promise<boolean> {
    const chosen = choosesLanguage ? chooseSpellLanguages(next, spelling.availableLanguages(), locale) : [];
    try {
      if (chosen.length > 0 && !(await spelling.setLanguages(chosen))) return false;
    } catch (error) {
      console.warn("[devadidov] spelling: could not set the language", error);
    }
    setting = next;
    return true;
  }

  let server: DictionaryServer | undefined;
  if (choosesLanguage && (await canReach(dictionariesFolder))) {
    try {
      server = await startDictionaryServer(dictionariesFolder, fetchMissing);
      spelling.useDictionaries(server.address);
    } catch (error) {
      console.warn(
        "[devadidov] spelling: dictionary server did not start; Chromium will fetch dictionaries itself",
        error,
      );
    }
  }
  await applyLanguage(setting);

  return {
    async status() {
      return {
        platform,
        setting,
        languages: choosesLanguage ? spelling.languages() : [],
        available: spelling.availableLanguages(),
        bundled: BUNDLED_DICTIONARY_LANGUAGES,
        learnedCount: (await spelling.words()).length,
        dictionarySource: server ? { address: server.address, ...server.counters } : null,
        locale,
      };
    },
    suggestionLanguage() {
      if (choosesLanguage) return spelling.languages()[0];
      // macOS does not tell which languages it checks, but the computer's own is among them.
      return /^en\b/i.test(locale)
        ? chooseSpellLanguages("", BUNDLED_DICTIONARY_LANGUAGES, locale)[0]
        : undefined;
    },
    setLanguage: (next) => applyLanguage(typeof next === "string" ? next : ""),
    async learnWords(words) {
      const known = await spelling.words();
      const added = await spelling.addNames(wordsToLearn(words, new Set(known)));
      return { added, total: known.length + added };
    },
  };
}

/** At most one language, spelled as the checker lists it. */
export function chooseSpellLanguages(
  setting: string,
  available: readonly string[],
  locale: string,
): readonly string[] {
  const wanted = (setting.trim() || locale.trim()).toLowerCase();
  const language = wanted.split(/[-_]/)[0] ?? "";
  const find = (matches: (tag: string) => boolean) => available.find((tag) => matches(tag.toLowerCase()));
  const exactly = (tag: string) => find((other) => other === tag.toLowerCase());
  const ofLanguage = (tag: string) => tag.toLowerCase().startsWith(`${language}-`);

  const chosen =
    exactly(wanted) ??
    (language === ""
      ? undefined
      : (BUNDLED_DICTIONARY_LANGUAGES.filter(ofLanguage).map(exactly).find(Boolean) ??
        find((tag) => tag === language || ofLanguage(tag)))) ??
    exactly("en-GB") ??
    exactly("en-US") ??
    available[0];
  return chosen === undefined ? [] : [chosen];
}

/** Names worth learning: one word each, with at least two letters of any script. */
export function wordsToLearn(candidates: unknown, known: ReadonlySet<string>): string[] {
  if (!Array.isArray(candidates)) return [];
  const picked = new Set<string>();
  for (const candidate of candidates as unknown[]) {
    if (picked.size === MAX_WORDS_PER_LEARN) break;
    if (typeof candidate !== "string") continue;
    const word = candidate.trim();
    const fits = word.length >= 2 && word.length <= 64 && !/\s/.test(word) && /\p{L}.*\p{L}/u.test(word);
    if (fits && !known.has(word)) picked.add(word);
  }
  return [...picked];
}
