/** Asks for another word, or for another wording of a part of a translation. Both only propose. */
import { typedName } from "../../common/plain-punctuation.ts";
import type {
  PhraseRegenerationResult,
  RegeneratePhraseRequest,
  RegenerateWordRequest,
  WordRegenerationResult,
} from "../../common/languages/translator.ts";
import { byHeadword } from "../../common/languages/word-folding.ts";
import { hasText, trimmedText } from "../../common/unknown-values.ts";
import { canonicalTermsInText } from "./established-words.ts";
import { type LanguageContext, loadLanguageContext } from "./language-context.ts";
import { lines, paragraphs } from "./prompt-layout.ts";
import { composeSystemPrompt } from "./system-prompt.ts";
import { normaliseNewWords, readProposedWord, tryParseJson } from "./translator-answer.ts";
import {
  brokerFailure,
  callFacts,
  collaboratorsOf,
  failure,
  type OperationOptions,
  retrieveVocabulary,
  type VocabularySizeOverrides,
} from "./translator-operation.ts";
import {
  composeCanonicalTermsBlock,
  composePinnedBlock,
  composeVocabularyBlock,
} from "./vocabulary-blocks.ts";

export async function regenerateWord(
  options: OperationOptions<RegenerateWordRequest & VocabularySizeOverrides>,
): Promise<WordRegenerationResult> {
  const { worldRoot: root, languageId, pinnedWords } = options;
  const { loadLanguage, listVocabulary, sendMessage } = collaboratorsOf(options);
  const gate = await loadLanguageContext(loadLanguage, root, languageId, options.register, options.mode);
  if (!gate.ok) return failure(gate.kind, gate.message);

  const { entries, usage, all } = await retrieveVocabulary(listVocabulary, root, languageId, {
    passage: lines(options.english, options.translationContext, options.sourceInput),
    direction: "to-language",
    register: options.register,
    pinnedWords,
    budget: options.vocabularyBudget,
    fullListThreshold: options.vocabularyFullListThreshold,
  });
  const rejections = options.rejectionList.filter(hasText);
  const content = paragraphs(
    composePinnedBlock(pinnedWords),
    composeVocabularyBlock(entries, usage, "to-language"),
    coiningRequest(options, gate.context, rejections),
  );
  const call = await sendMessage({
    operation: "translate-regenerate-word",
    system: composeSystemPrompt(gate.context.language, { ...gate.context, task: "coin-word" }),
    messages: [{ role: "user", content }],
    maxTokens: 512,
  });
  if (!call.ok) return brokerFailure(call.error);

  const answer = tryParseJson(call.content);
  if (!answer)
    return failure("bad-json", "Regenerate returned a response that was not valid JSON. Try again.");
  const word = readProposedWord(answer);
  if (!word) return failure("bad-json", "Regenerate response missed headword or english.");
  const { headword } = word;
  if (rejections.some((form) => typedName(form) === typedName(headword))) {
    return failure(
      "no-alternative",
      `The model suggested "${headword}" again, which you already turned down. Try Regenerate once more.`,
    );
  }
  if (byHeadword(all)(headword)) {
    return failure(
      "no-alternative",
      `"${headword}" is already a word in this language. Use the existing word, or click Regenerate for a different form.`,
    );
  }
  return { ok: true, word, ...callFacts(usage, call.model, call.usage) };
}

function coiningRequest(
  { english, translationContext, sourceInput }: RegenerateWordRequest,
  { language, register }: LanguageContext,
  rejections: readonly string[],
): string {
  return paragraphs(
    "## The word to coin",
    `Coin one word in ${language.name} meaning: "${english}".`,
    hasText(translationContext) && `It has to work in this sentence:\n${translationContext.trim()}`,
    hasText(sourceInput) && `Which translates:\n${sourceInput.trim()}`,
    register && `It is being used in the ${register.name} register.`,
    rejections.length > 0 &&
      lines(
        `These forms have already been tried and rejected. Do not return any of them, or a trivial respelling of one: ${rejections.join(", ")}.`,
        "Produce a genuinely different formation, not a variant of the same root.",
      ),
    "If an existing word in the vocabulary above already carries this meaning, say so in notes and return that word rather than coining a rival form.",
  );
}

export async function regeneratePhrase(
  options: OperationOptions<RegeneratePhraseRequest & VocabularySizeOverrides>,
): Promise<PhraseRegenerationResult> {
  const { worldRoot: root, languageId, selectedText, direction, pinnedWords } = options;
  const { loadLanguage, listVocabulary, sendMessage } = collaboratorsOf(options);
  if (!hasText(selectedText)) {
    return failure("empty-input", "Select the part of the translation you want redone first.");
  }
  const gate = await loadLanguageContext(loadLanguage, root, languageId, options.register, options.mode);
  if (!gate.ok) return failure(gate.kind, gate.message);

  const { entries, usage, all } = await retrieveVocabulary(listVocabulary, root, languageId, {
    passage: `${selectedText}\n${options.sourceInput}`,
    direction,
    register: options.register,
    pinnedWords,
    budget: options.vocabularyBudget,
    fullListThreshold: options.vocabularyFullListThreshold,
  });
  const writes = direction === "to-language";
  const settled = writes ? canonicalTermsInText(selectedText, all) : [];
  const sent = [...new Set([...entries, ...settled])];
  const content = paragraphs(
    composePinnedBlock(pinnedWords),
    composeCanonicalTermsBlock(settled, "the selected phrase", pinnedWords, "writing"),
    composeVocabularyBlock(sent, { ...usage, sent: sent.length }, direction),
    rewritingRequest(options),
  );
  const call = await sendMessage({
    operation: "translate",
    system: composeSystemPrompt(gate.context.language, { ...gate.context, direction, task: "revise-phrase" }),
    messages: [{ role: "user", content }],
    maxTokens: 1024,
  });
  if (!call.ok) return brokerFailure(call.error);

  const answer = tryParseJson(call.content) ?? {};
  const replacement = trimmedText(answer["replacement"]);
  if (replacement === "") {
    return failure(
      "bad-json",
      "The rewrite came back without a replacement. Try again, or select a shorter phrase.",
    );
  }
  return {
    ok: true,
    replacement,
    notes: trimmedText(answer["notes"]) || null,
    proposed_words: writes ? normaliseNewWords(answer["new_words"]) : [],
    ...callFacts(usage, call.model, call.usage),
  };
}

function rewritingRequest({
  sourceInput,
  fullTranslation,
  selectedText,
  instruction,
}: RegeneratePhraseRequest): string {
  return paragraphs(
    "## The text",
    `Original source text:\n${sourceInput}`,
    `Current full translation:\n${fullTranslation}`,
    `The writer selected this part of the translation and wants it redone:\n"${selectedText}"`,
    hasText(instruction)
      ? `What they want changed: ${instruction.trim()}`
      : "They did not say what is wrong with it. Produce a genuinely different rendering of the same meaning, not a restatement of the same choice.",
    lines(
      "Redo the phrasing, not the writer's choice of words: a settled word named above stays THAT word. You may inflect it as the grammar of the new phrasing requires. Everything else is open to change: word order, connectives, function words and anything newly invented for this draft.",
      "Return a replacement for the SELECTED part only. It must fit grammatically where it sits and must not repeat the surrounding text.",
    ),
  );
}
