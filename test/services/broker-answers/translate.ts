/*
 * Answers a translation request by rearranging its text, in one of three ways. A request to redo a
 * selection is tested first and returns before any vocabulary is parsed. Otherwise the listed
 * vocabulary becomes a map, from headword to meaning for a text into English and the other way
 * round for the rest, and backwards supplies what the map lacks.
 */
import type { PlainAnswer } from "../broker.ts";

const WORD = /[\p{L}']+/gu;

const backwards = (word: string): string => Array.from(word).reverse().join("");

/** Word for word: from the vocabulary that the request lists, and else by coining the English word backwards. */
const translate: PlainAnswer = ({ messages }) => {
  const request = messages[0]?.content ?? "";
  const selected = /wants it redone:\n"([^]*?)"\n\n/.exec(request)?.[1];
  if (selected !== undefined) {
    // "the old gate" becomes "gate old the ya".
    const replacement = `${selected.trim().split(/\s+/).reverse().join(" ")} ya`;
    return {
      replacement,
      notes: "",
      new_words: [{ headword: "ya", english: "indeed", part_of_speech: "adverb" }],
    };
  }

  const [words = "", passage = ""] = request.split(/\nTranslate the following .*:\n\n/);
  // "- Mira · noun: water (fresh); river" gives the pair "mira" and "water": the meaning stops at
  // the first bracket or semicolon.
  const pairs = [...words.matchAll(/^- ([^:·\n]+?)(?: · [^:\n]+)?: ([^;([<\n]+)/gm)].map(
    ([, headword = "", english = ""]) => [headword.toLowerCase(), english.trim().toLowerCase()] as const,
  );
  if (/\nTranslate the following .* text into English:\n/.test(request)) {
    const meanings = new Map(pairs);
    const read = (word: string) => meanings.get(word) ?? backwards(word);
    return {
      translation: passage.toLowerCase().replace(WORD, read),
      literal_gloss: "",
      notes: "",
      new_words: [],
    };
  }
  // When two headwords share a meaning, the later one in the list wins.
  const headwords = new Map(pairs.map(([headword, english]) => [english, headword]));
  const english = passage.toLowerCase().match(WORD) ?? [];
  const coined = [...new Set(english)].filter((word) => !headwords.has(word));
  return {
    translation: passage.toLowerCase().replace(WORD, (word) => headwords.get(word) ?? backwards(word)),
    literal_gloss: english.join(" · "),
    notes:
      coined.length > 0 ? "Words that the language lacks were coined by turning the English ones round." : "",
    new_words: coined.map((word) => ({ headword: backwards(word), english: word, part_of_speech: "noun" })),
  };
};

export default translate;
