/** The answer that the model is told to give for each task. `translator-answer.ts` reads it. */
import type { TranslationDirection } from "../../common/languages/translator.ts";
import { PARTS_OF_SPEECH } from "../../common/languages/vocabulary.ts";
import { paragraphs } from "./prompt-layout.ts";

export type PromptTask = "translate" | "revise-phrase" | "coin-word";

const NOTES = "your explanations, doubts and conflicts, or an empty string";

export function outputFormatBlock(task: PromptTask, direction: TranslationDirection): string {
  const word = {
    headword: "the word in its dictionary form, in Latin letters",
    english: "its English meaning",
    context: "when it is used, or an empty string",
    register: "the id of the register it belongs to, or an empty string",
    part_of_speech: `one of: ${PARTS_OF_SPEECH.join(", ")}`,
    compounds_of: ["the headword of each established word it is built from"],
  };
  const coins = direction === "to-language";
  const new_words = coins ? [word] : [];
  const template = {
    translate: {
      translation: "the whole passage, translated",
      literal_gloss: "a word-by-word English gloss of the text in the constructed language",
      register_used: "the register you used, or an empty string",
      mode_used: "the mode you used, or an empty string",
      notes: NOTES,
      new_words,
    },
    "revise-phrase": { replacement: "the new wording of the selected part only", notes: NOTES, new_words },
    "coin-word": { ...word, notes: NOTES },
  }[task];
  return paragraphs(
    "Answer with exactly one JSON object and nothing else: no prose before or after it, no markdown fences.",
    JSON.stringify(template, null, 2),
    task !== "coin-word" &&
      (coins
        ? "List in new_words every word you had to coin, once each, and no word of the established vocabulary. Leave it empty when you coined none."
        : "Leave new_words empty: you are reading the language, not adding to it."),
  );
}
