import type { PlainAnswer } from "../broker.ts";

/** The meaning's first letters, with one more syllable for each form that was turned down. */
const coinWord: PlainAnswer = ({ messages }) => {
  const request = messages[0]?.content ?? "";
  const english = /^Coin one word in .* meaning: "(.*)"\.$/m.exec(request)?.[1] ?? "word";
  const tried = /a trivial respelling of one: (.*)\.$/m.exec(request)?.[1]?.split(", ") ?? [];
  return { headword: `${english.replace(/\s/g, "").slice(0, 3)}u${"la".repeat(tried.length)}`, english };
};

export default coinWord;
