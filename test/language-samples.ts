/** Words and answers for the tests of languages. */
import { NO_USAGE, type SendMessageError } from "../common/ai/ai-call.ts";
import type { VocabularyIndexEntry } from "../common/languages/vocabulary.ts";
import { slugify } from "../common/new-ids.ts";
import type { SendMessage, SendMessageOptions } from "../core/ai/client/send-message.ts";

export function row(
  headword: string,
  english = "",
  more: Partial<VocabularyIndexEntry> = {},
): VocabularyIndexEntry {
  return {
    id: slugify(headword),
    languageId: "wall",
    headword,
    primaryMeaning: english || null,
    primaryRegister: null,
    partOfSpeech: null,
    addedBy: null,
    relativePath: "",
    ...more,
  };
}

export const wordFile = (headword: string, english: string, more = ""): string =>
  `---\nheadword: ${headword}\nmeanings:\n  - english: ${english}\n${more}---\n`;

/** Answers each call with the next of these: a text as it is, a refusal, or anything else as JSON. */
export function scriptedModel(...answers: (string | { refuse: SendMessageError } | object)[]) {
  const calls: SendMessageOptions[] = [];
  const sendMessage: SendMessage = async (call) => {
    const answer = answers[calls.push(call) - 1];
    if (answer === undefined) throw new Error("the model was asked once too often");
    if (typeof answer === "object" && "refuse" in answer) return { ok: false, error: answer.refuse };
    const content = typeof answer === "string" ? answer : JSON.stringify(answer);
    return {
      ok: true,
      content,
      model: `model-${calls.length}`,
      usage: { ...NO_USAGE, input_tokens: 10, cache_creation_tokens: 3 },
    };
  };
  return { calls, sendMessage, asked: (call = 0) => calls[call]?.messages[0]?.content ?? "" };
}
