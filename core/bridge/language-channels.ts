/** What the page asks about a language's words, and of the translator. */
import { languageCalls } from "../../common/bridge/languages.ts";
import type { FrontMatter } from "../../common/entries.ts";
import type { AcceptWordRequest, PinnedWord, Steering } from "../../common/languages/translator.ts";
import type { WordSaveAnswer } from "../../common/languages/vocabulary.ts";
import type { SpoilerThreshold } from "../../common/settings.ts";
import { mappingOrEmpty, textOrEmpty, textsOf } from "../../common/unknown-values.ts";
import type { MessageSender } from "../../runtime/index.ts";
import { testSwitchOn } from "../base/development-switches.ts";
import { PathEscapeError } from "../disk/world-file-access.ts";
import { InvalidSlugError, VocabularyTargetUnreadableError } from "../formats/vocabulary-word-format.ts";
import { acceptWord } from "../languages/accept-word.ts";
import { languageLoaderFor, wordLoaderFor } from "../languages/language-context.ts";
import {
  generateAdHocPronunciation,
  generatePronunciation,
  getPronunciationBatch,
} from "../languages/pronunciation.ts";
import { regeneratePhrase, regenerateWord } from "../languages/regenerate.ts";
import { translate } from "../languages/translate.ts";
import type { TranslatorHistory } from "../languages/translator-history.ts";
import { type Translator, TRANSLATOR_STUB } from "../languages/translator-stub.ts";
import { loadVocabularyEntry, saveVocabularyEntry, vocabularyWordExists } from "../languages/word-files.ts";
import { listAllVocabulary, listVocabulary } from "../languages/word-index.ts";
import { OneFileIntentRefused } from "../entries/one-file-saves.ts";
import { textItems, textOrUndefined } from "./argument-checks.ts";
import { sentInPortions } from "./long-lists.ts";
import type { BridgeRegistry } from "./registry.ts";
import { requireWorldRoot } from "./world-helpers.ts";

/**
 * What the channels need from the rest of the program. The threshold is a function so that a
 * changed setting counts from the next request on, without registering again.
 */
export interface LanguageChannelServices {
  history: TranslatorHistory;
  spoilerThreshold: () => SpoilerThreshold;
  recordAchievementCandidate: (event: "language_word_coined") => Promise<void>;
}

/**
 * A list of 2500 words goes out as portions of 1000, 1000 and 500.
 */
const WORDS_A_PORTION = 1000;

export function registerLanguageChannels(registry: BridgeRegistry, services: LanguageChannelServices): void {
  registerVocabularyChannels(registry, services);
  registerTranslatorChannels(registry, services);
  registerHistoryChannels(registry, services.history);
}

/**
 * A refused place has a different answer on each channel: an empty list, null, or `ok: false` with
 * a message. Any other error is passed on, so a real fault is not mistaken for an empty language.
 */
function registerVocabularyChannels(registry: BridgeRegistry, services: LanguageChannelServices): void {
  registry.handleFrom(languageCalls.listVocabulary, async (sender, languageId) => {
    // Only a failure of the listing itself can become an empty list. With no world open,
    // `requireWorldRoot` throws before there is a promise to catch, and the request fails.
    const listing = listVocabulary(requireWorldRoot(), textOrEmpty(languageId));
    return sendWords(sender, await listing.catch(whenRefused("list", [])));
  });
  registry.handleFrom(languageCalls.listAllVocabulary, async (sender) =>
    sendWords(sender, await listAllVocabulary(requireWorldRoot())),
  );
  registry.handle(languageCalls.loadVocabularyEntry, (languageId, wordId) =>
    loadVocabularyEntry(requireWorldRoot(), textOrEmpty(languageId), textOrEmpty(wordId)).catch(
      whenRefused("load", null),
    ),
  );

  registry.handle(
    languageCalls.saveVocabularyEntry,
    async (languageId, wordId, frontmatter, body, token): Promise<WordSaveAnswer> => {
      // Stands outside the `try` so that a missing world rejects the request instead of being
      // handled as a refused save.
      const place = [requireWorldRoot(), textOrEmpty(languageId), textOrEmpty(wordId)] as const;
      try {
        // Must be asked before the save, since afterwards the word exists in any case. A bad slug
        // that already fails here is answered like one that fails while saving.
        const existed = await vocabularyWordExists(...place);
        // The word's writer refuses what is no front matter or no text.
        const saved = await saveVocabularyEntry(
          ...place,
          frontmatter as FrontMatter,
          body as string,
          textOrUndefined(token),
        );
        // A word counts as coined only if it is new and not marked as generated. Saving `karn`
        // twice counts once, and a new word with `added_by: ai-generated` does not count.
        if (!existed && mappingOrEmpty(frontmatter)["added_by"] !== "ai-generated") {
          // The word is already on disk here, so a failure to record the achievement must not make
          // the save look failed.
          await services.recordAchievementCandidate("language_word_coined").catch(() => undefined);
        }
        return { ok: true, ...saved };
      } catch (error) {
        // These are refusals the person can act on, so their message goes back as an answer.
        // Everything else is thrown on, such as front matter that is no mapping.
        const isRefusal =
          isBadPlace(error) ||
          error instanceof VocabularyTargetUnreadableError ||
          error instanceof OneFileIntentRefused;
        if (!isRefusal) throw error;
        console.warn(`[devadidov] refusing vocabulary save: ${error.message}`);
        return { ok: false, error: error.message };
      }
    },
  );
}

/**
 * As a type guard it also lets the callers read `message` from a value that was caught as unknown.
 */
const isBadPlace = (error: unknown): error is Error =>
  error instanceof InvalidSlugError || error instanceof PathEscapeError;

/**
 * Builds the handler for a `catch`: a bad slug or a path that leaves the world is logged and
 * replaced by `answer`, and any other error is thrown again, so it still rejects.
 */
function whenRefused<Answer>(what: "list" | "load", answer: Answer): (error: unknown) => Answer {
  return (error) => {
    if (!isBadPlace(error)) throw error;
    console.warn(`[devadidov] refusing vocabulary ${what}: ${error.message}`);
    return answer;
  };
}

/**
 * The words are cut only when the next portion is asked for. An empty list yields no portion at
 * all, and the last portion may be shorter than the others.
 */
function sendWords<Word>(sender: MessageSender, words: readonly Word[]): Promise<Word[]> {
  async function* portions() {
    for (let first = 0; first < words.length; first += WORDS_A_PORTION)
      yield words.slice(first, first + WORDS_A_PORTION);
  }
  return sentInPortions(sender, portions());
}

const TRANSLATOR: Translator = {
  translate,
  regenerateWord,
  regeneratePhrase,
  generatePronunciation,
  generateAdHocPronunciation,
};

/**
 * Chosen anew at each request, so the switch also works when it is set after registration.
 */
const translator = (): Translator =>
  testSwitchOn("DEVADIDOV_TRANSLATOR_STUB") ? TRANSLATOR_STUB : TRANSLATOR;

/** Each request is copied field by field: a page must not be able to name a world or replace a collaborator. */
function registerTranslatorChannels(registry: BridgeRegistry, services: LanguageChannelServices): void {
  /** The open world as the reader sees it, and these texts of the request. */
  const inOpenWorld = <Key extends string>(request: unknown, ...keys: Key[]) => ({
    ...textsOf(request, ...keys),
    worldRoot: requireWorldRoot(),
    loadLanguage: languageLoaderFor(services.spoilerThreshold()),
    listVocabulary: wordLoaderFor(services.spoilerThreshold()),
  });

  // Only the texts named here and the steering get through. A `worldRoot` in the request is
  // dropped, because `inOpenWorld` copies the named keys and then sets the open world itself.
  registry.handle(languageCalls.translatorTranslate, (request) =>
    translator().translate({
      ...inOpenWorld(request, "sourceLanguage", "targetLanguage", "depth", "input"),
      ...readSteering(request),
    }),
  );
  registry.handle(languageCalls.translatorRegenerateWord, (request) =>
    translator().regenerateWord({
      ...inOpenWorld(request, "languageId", "english", "translationContext", "sourceInput"),
      ...readSteering(request),
      rejectionList: textItems(mappingOrEmpty(request)["rejectionList"]),
    }),
  );
  // Exactly `to-english` selects that direction; a missing or unknown value falls back to
  // `to-language`.
  registry.handle(languageCalls.translatorRegeneratePhrase, (request) =>
    translator().regeneratePhrase({
      ...inOpenWorld(request, "languageId", "sourceInput", "fullTranslation", "selectedText", "instruction"),
      ...readSteering(request),
      direction: mappingOrEmpty(request)["direction"] === "to-english" ? "to-english" : "to-language",
    }),
  );
  // Calls `acceptWord` directly and not through `translator()`, so even with the stub switched on
  // an accepted word is really written to the world. Only a literal `true` counts as edited, not
  // `"true"` or 1.
  registry.handle(languageCalls.translatorAcceptWord, (request) =>
    acceptWord({
      ...inOpenWorld(request, "languageId", "sourceInput"),
      word: readWordToAccept(mappingOrEmpty(request)["word"]),
      edited: mappingOrEmpty(request)["edited"] === true,
    }),
  );
  // `force` must be literally `true`; anything else, also a missing field, leaves a stored
  // pronunciation usable.
  registry.handle(languageCalls.translatorGeneratePronunciation, (request) =>
    translator().generatePronunciation({
      ...inOpenWorld(request, "languageId", "wordId"),
      force: mappingOrEmpty(request)["force"] === true,
    }),
  );
  // Takes the word itself as text, where the channel above takes the id of a saved word.
  registry.handle(languageCalls.translatorGenerateAdHocPronunciation, (request) =>
    translator().generateAdHocPronunciation(inOpenWorld(request, "languageId", "word")),
  );
  // Like accepting a word, this bypasses the stub and asks the real function. `slugs` goes through
  // `textItems` because the page may send something that is no list of texts.
  registry.handle(languageCalls.translatorGetPronunciationBatch, (request) =>
    getPronunciationBatch({
      ...inOpenWorld(request, "languageId"),
      slugs: textItems(mappingOrEmpty(request)["slugs"]),
    }),
  );
}

/**
 * None of these asks for the open world, so the history can be read and changed while no world is
 * open.
 */
function registerHistoryChannels(registry: BridgeRegistry, history: TranslatorHistory): void {
  registry.handle(languageCalls.translatorHistoryList, () => history.listHistory());
  registry.handle(languageCalls.translatorHistoryAdd, (entry) => history.addHistoryEntry(entry));
  registry.handle(languageCalls.translatorHistoryRecordAccepted, (accepted) => {
    const { id, wordIds } = mappingOrEmpty(accepted);
    return history.recordAcceptedWords(textOrEmpty(id), textItems(wordIds));
  });
  // Deleting answers `ok` whatever was found; `removed` carries what the history reports about the
  // entry itself.
  registry.handle(languageCalls.translatorHistoryDelete, async (id) => ({
    ok: true as const,
    removed: await history.deleteHistoryEntry(textOrEmpty(id)),
  }));
  registry.handle(languageCalls.translatorHistoryClear, async () => {
    await history.clearHistory();
    return { ok: true as const };
  });
}

/**
 * Turns whatever the page sent into a complete `Steering`: a register or mode that is no text
 * becomes null, pinned words that are no list become an empty one, and each pinned word keeps just
 * its three texts.
 */
function readSteering(request: unknown): Steering {
  const { register, mode, pinnedWords } = mappingOrEmpty(request);
  return {
    register: textOrUndefined(register) ?? null,
    mode: textOrUndefined(mode) ?? null,
    pinnedWords: (Array.isArray(pinnedWords) ? pinnedWords : []).map((word): PinnedWord =>
      textsOf(word, "headword", "english", "register"),
    ),
  };
}

/**
 * Copies a fixed set of fields, so anything else on the word is left behind. An `added_by` sent by
 * the page, for example, does not get through here.
 */
function readWordToAccept(word: unknown): AcceptWordRequest["word"] {
  return {
    ...textsOf(
      word,
      "headword",
      "english",
      "context",
      "register",
      "part_of_speech",
      "pronunciation",
      "notes",
    ),
    compounds_of: textItems(mappingOrEmpty(word)["compounds_of"]),
  };
}
