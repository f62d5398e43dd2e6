/** How a word is said. A word of the vocabulary keeps its pronunciation in its own file; any other is only told. */
import type { LanguageEntry } from "../../common/languages/language-entry.ts";
import type {
  AdHocPronunciationRequest,
  AdHocPronunciationResult,
  PronunciationBatchRequest,
  PronunciationRequest,
  PronunciationResult,
  StoredPronunciation,
  TranslatorOutcome,
} from "../../common/languages/translator.ts";
import type { VocabularyEntry } from "../../common/languages/vocabulary.ts";
import { hasText, isText, trimmedText } from "../../common/unknown-values.ts";
import type { SendMessage } from "../ai/client/send-message.ts";
import { lines, paragraphs } from "./prompt-layout.ts";
import { formatWritingSystem } from "./system-prompt.ts";
import { tryParseJson } from "./translator-answer.ts";
import { brokerFailure, collaboratorsOf, failure, type OperationOptions } from "./translator-operation.ts";

const ABOUT_SOUND =
  /phonolog|phonetic|consonant|vowel|stress|syllab|accent|pronounc|sound|diphthong|aspirat|glottal/i;

export async function generatePronunciation(
  options: OperationOptions<PronunciationRequest>,
): Promise<PronunciationResult> {
  const { worldRoot: root, languageId, wordId, force } = options;
  const { loadVocabulary, sendMessage } = collaboratorsOf(options);
  const gate = await enabledLanguage(options);
  if (!gate.ok) return gate;
  const word = await loadVocabulary(root, languageId, wordId);
  if (!word) return failure("word-not-found", `No vocabulary entry "${wordId}" in ${gate.language.name}.`);

  const { pronunciation: stored, headword } = word.frontmatter;
  if (!force && hasText(stored)) return { ok: true, pronunciation: stored, cached: true, model_used: null };
  const said = await askPronunciation(sendMessage, gate.language, isText(headword) ? headword : wordId);
  if (!said.ok) return said;

  // What could not be kept is still worth showing; it is asked for again the next time.
  try {
    await storePronunciation(options, word, said.pronunciation);
    if (pronunciationOf(await loadVocabulary(root, languageId, wordId)) !== said.pronunciation) {
      console.warn(
        `[devadidov] pronunciation save did not round-trip for "${wordId}"; the next click will regenerate it.`,
      );
    }
  } catch (error) {
    console.warn(`[devadidov] pronunciation save failed for "${wordId}":`, error);
  }
  return { ...said, cached: false };
}

/** Refused when the word was changed since it was read: the writer's edit wins. */
export async function storePronunciation(
  options: OperationOptions<PronunciationRequest>,
  { frontmatter, body, token }: VocabularyEntry,
  pronunciation: string,
): Promise<void> {
  const { worldRoot: root, languageId, wordId } = options;
  const { saveVocabulary } = collaboratorsOf(options);
  await saveVocabulary(root, languageId, wordId, { ...frontmatter, pronunciation }, body, token, {
    producedBy: "ai",
  });
}

export async function generateAdHocPronunciation(
  options: OperationOptions<AdHocPronunciationRequest>,
): Promise<AdHocPronunciationResult> {
  const word = options.word.trim();
  if (word === "") return failure("word-not-found", "No word provided to pronounce.");
  const gate = await enabledLanguage(options);
  if (!gate.ok) return gate;
  const said = await askPronunciation(collaboratorsOf(options).sendMessage, gate.language, word);
  return said.ok ? { ...said, persisted: false } : said;
}

/** From the files alone, by word id. */
export async function getPronunciationBatch(
  options: OperationOptions<PronunciationBatchRequest>,
): Promise<Record<string, StoredPronunciation>> {
  const { loadVocabulary } = collaboratorsOf(options);
  const found = new Map<string, StoredPronunciation>();
  for (const id of new Set(options.slugs)) {
    const word = await loadVocabulary(options.worldRoot, options.languageId, id).catch((error: unknown) => {
      console.warn(`[devadidov] pronunciation batch read failed for "${id}":`, error);
      return null;
    });
    found.set(id, { inVocabulary: word !== null, pronunciation: pronunciationOf(word) });
  }
  return Object.fromEntries(found);
}

export const pronunciationOf = (word: VocabularyEntry | null): string | null =>
  trimmedText(word?.frontmatter["pronunciation"]) || null;

async function enabledLanguage(
  options: OperationOptions<{ languageId: string }>,
): Promise<TranslatorOutcome<{ language: LanguageEntry }>> {
  const { worldRoot: root, languageId } = options;
  const language = await collaboratorsOf(options).loadLanguage(root, languageId);
  if (!language) return failure("language-not-found", `No Language entry with id "${languageId}" found.`);
  return language.translator_enabled
    ? { ok: true, language }
    : failure("language-not-enabled", `Language "${language.name}" is not translator-enabled.`);
}

async function askPronunciation(
  sendMessage: SendMessage,
  language: LanguageEntry,
  word: string,
): Promise<TranslatorOutcome<{ pronunciation: string; model_used: string }>> {
  const hints = phoneticHints(language);
  const content = lines(`Word: ${word}.`, hints && `Sound rules this language has recorded:\n${hints}`);
  const call = await sendMessage({
    operation: "translate-pronunciation",
    system: buildPronunciationSystemPrompt(language),
    messages: [{ role: "user", content }],
    maxTokens: 128,
  });
  if (!call.ok) return brokerFailure(call.error);
  const pronunciation = trimmedText(tryParseJson(call.content)?.["pronunciation"]);
  return pronunciation === ""
    ? failure("bad-json", "Pronunciation response was not valid JSON or lacked a pronunciation field.")
    : { ok: true, pronunciation, model_used: call.model };
}

/** Only the lines of a language's rules and grammar that speak of sound go with a word. */
function phoneticHints({ translation_rules, grammar_notes }: LanguageEntry): string {
  return [translation_rules, grammar_notes]
    .flatMap((text) => text.split("\n"))
    .filter((line) => ABOUT_SOUND.test(line))
    .map((line) => line.trim())
    .join("\n");
}

function buildPronunciationSystemPrompt(language: LanguageEntry): string {
  const sources = language.source_inspirations.join(", ");
  const inspiration = sources && `, which draws phonological inspiration from ${sources}`;
  return paragraphs(
    `You are a pronunciation guide generator for the constructed language ${language.name}${inspiration}. Generate a pronunciation guide in the style of 'GIG-ə-NOH-tə-SOR-əs': stressed syllables in CAPS, schwa as ə, syllables separated by hyphens. Keep the output compact; no prose.`,
    formatWritingSystem(language),
    "Return EXCLUSIVELY JSON, no prose, no markdown fences:",
    '{ "pronunciation": "..." }',
  );
}
