/** Translates one passage into a language of the world, or out of it. It writes nothing: new words are only proposed. */
import { addUsage, type AiMessage } from "../../common/ai/ai-call.ts";
import {
  ENGLISH,
  type TranslateRequest,
  type TranslationDirection,
  type TranslationResult,
} from "../../common/languages/translator.ts";
import { hasText, messageOf, trimmedText } from "../../common/unknown-values.ts";
import { canonicalTermsInText } from "./established-words.ts";
import { type LanguageGate, loadLanguageContext } from "./language-context.ts";
import { paragraphs, section } from "./prompt-layout.ts";
import { composeSystemPrompt } from "./system-prompt.ts";
import { normaliseNewWords, tryParseJson } from "./translator-answer.ts";
import {
  brokerFailure,
  callFacts,
  collaboratorsOf,
  failure,
  type OperationOptions,
  type RetrievedVocabulary,
  retrieveVocabulary,
  type VocabularySizeOverrides,
} from "./translator-operation.ts";
import {
  composeCanonicalTermsBlock,
  composePinnedBlock,
  composeVocabularyBlock,
} from "./vocabulary-blocks.ts";
import { vocabularyDepthSettings } from "./word-selection.ts";

const MAX_TOKENS = 2048;

const ASK_FOR_JSON =
  "That response was not valid JSON. Return ONLY the JSON object, no prose before or after, no markdown fences.";

export async function translate(
  options: OperationOptions<TranslateRequest & VocabularySizeOverrides>,
): Promise<TranslationResult> {
  const { worldRoot: root, sourceLanguage, targetLanguage, input } = options;
  const { loadLanguage, listVocabulary, sendMessage } = collaboratorsOf(options);
  if (!hasText(input)) return failure("empty-input", "Input cannot be empty.");
  const direction = sourceLanguage === ENGLISH ? "to-language" : "to-english";
  const languageId = direction === "to-language" ? targetLanguage : sourceLanguage;

  let gate: LanguageGate;
  try {
    gate = await loadLanguageContext(loadLanguage, root, languageId, options.register, options.mode);
  } catch (error) {
    return failure("unknown", "Could not load the target language entry.", messageOf(error));
  }
  if (!gate.ok) return failure(gate.kind, gate.message);
  const { language, register, mode } = gate.context;

  const sizes = vocabularyDepthSettings(options.depth);
  const vocabulary = await retrieveVocabulary(listVocabulary, root, languageId, {
    passage: input,
    direction,
    register: options.register,
    pinnedWords: options.pinnedWords,
    budget: options.vocabularyBudget ?? sizes.budget,
    fullListThreshold: options.vocabularyFullListThreshold ?? sizes.fullListThreshold,
  });
  const system = composeSystemPrompt(language, { register, mode, direction, task: "translate" });
  const content = buildTranslateUserMessage(options, language.name, direction, vocabulary);
  const ask = (...later: AiMessage[]) =>
    sendMessage({
      operation: "translate",
      system,
      messages: [{ role: "user", content }, ...later],
      maxTokens: MAX_TOKENS,
    });

  const first = await ask();
  if (!first.ok) return brokerFailure(first.error);
  let answer = tryParseJson(first.content);
  let { usage } = first;
  if (!answer) {
    const retry = await ask(
      { role: "assistant", content: first.content },
      { role: "user", content: ASK_FOR_JSON },
    );
    if (retry.ok) {
      answer = tryParseJson(retry.content);
      usage = addUsage(usage, retry.usage);
    }
  }
  if (!answer) {
    return failure(
      "bad-json",
      "The translator returned a response that was not valid JSON even after a retry. Try again, or shorten the passage.",
    );
  }
  const translation = trimmedText(answer["translation"]);
  if (translation === "") {
    return failure(
      "bad-json",
      "The translator returned a JSON response but the translation field was empty.",
    );
  }
  return {
    ok: true,
    translation,
    literal_gloss: textOrNull(answer["literal_gloss"]),
    register_used: textOrNull(answer["register_used"]),
    mode_used: textOrNull(answer["mode_used"]),
    notes: textOrNull(answer["notes"]),
    proposed_words: direction === "to-language" ? normaliseNewWords(answer["new_words"]) : [],
    ...callFacts(vocabulary.usage, first.model, usage),
  };
}

const textOrNull = (value: unknown): string | null => (hasText(value) ? value : null);

function buildTranslateUserMessage(
  { input, pinnedWords }: TranslateRequest,
  languageName: string,
  direction: TranslationDirection,
  { entries, usage, all }: RetrievedVocabulary,
): string {
  const reads = direction === "to-english";
  return paragraphs(
    composePinnedBlock(pinnedWords),
    reads &&
      composeCanonicalTermsBlock(canonicalTermsInText(input, all), "the passage", pinnedWords, "reading"),
    composeVocabularyBlock(entries, usage, direction),
    section(
      "Passage",
      input,
      reads
        ? `Translate the following ${languageName} text into English:`
        : `Translate the following English text into ${languageName}:`,
    ),
  );
}
