/** What a development build answers in place of the model while `DEVADIDOV_TRANSLATOR_STUB` is on. */
import { NO_USAGE } from "../../common/ai/ai-call.ts";
import { slugify } from "../../common/new-ids.ts";
import {
  type generateAdHocPronunciation,
  type generatePronunciation,
  pronunciationOf,
  storePronunciation,
} from "./pronunciation.ts";
import type { regeneratePhrase, regenerateWord } from "./regenerate.ts";
import type { translate } from "./translate.ts";
import { callFacts } from "./translator-operation.ts";
import { loadVocabularyEntry } from "./word-files.ts";

export interface Translator {
  translate: typeof translate;
  regenerateWord: typeof regenerateWord;
  regeneratePhrase: typeof regeneratePhrase;
  generatePronunciation: typeof generatePronunciation;
  generateAdHocPronunciation: typeof generateAdHocPronunciation;
}

const MODEL = "stub-model";

const stubFacts = () => callFacts({ sent: 0, total: 0, strategy: "full" }, MODEL, NO_USAGE);

const cannedPronunciation = (slug: string): string =>
  slug
    .split("-")
    .map((piece, position) => (position === 0 ? piece.toUpperCase() : `${piece}-${piece.toUpperCase()}`))
    .join("-");

export const TRANSLATOR_STUB: Translator = {
  translate: async ({ input, register = null, mode = null }) => ({
    ok: true,
    translation: `stubword is a stubword. ${input.slice(0, 40)}`,
    literal_gloss: `gloss of: ${input.slice(0, 40)}`,
    register_used: register,
    mode_used: mode,
    notes: "Stub translation: DEVADIDOV_TRANSLATOR_STUB=1 is active.",
    proposed_words: [{ id: "stubword", headword: "stubword", english: "stub meaning", context: "test-only" }],
    ...stubFacts(),
  }),

  async regenerateWord({ english }) {
    const headword = `stub-${english.replace(/\s+/g, "-")}`;
    return { ok: true, word: { id: headword, headword, english }, ...stubFacts() };
  },

  regeneratePhrase: async ({ selectedText }) => ({
    ok: true,
    replacement: `restubbed(${selectedText.trim()})`,
    notes: "Stub rewrite: DEVADIDOV_TRANSLATOR_STUB=1 is active.",
    proposed_words: [],
    ...stubFacts(),
  }),

  async generatePronunciation(options) {
    const { worldRoot, languageId, wordId, force } = options;
    const word = await loadVocabularyEntry(worldRoot, languageId, wordId).catch(() => null);
    const stored = pronunciationOf(word);
    if (stored && !force) return { ok: true, pronunciation: stored, cached: true, model_used: null };
    const pronunciation = cannedPronunciation(wordId);
    if (word) {
      await storePronunciation(options, word, pronunciation).catch((error: unknown) =>
        console.warn(`[devadidov] stub pronunciation save failed for ${wordId}:`, error),
      );
    }
    return { ok: true, pronunciation, cached: false, model_used: MODEL };
  },

  generateAdHocPronunciation: async ({ word }) => ({
    ok: true,
    pronunciation: cannedPronunciation(slugify(word)) || word.toUpperCase(),
    model_used: MODEL,
    persisted: false,
  }),
};
