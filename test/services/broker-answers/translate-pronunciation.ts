import type { PlainAnswer } from "../broker.ts";

/** Parts the word after each vowel that another syllable follows, and stresses the first. */
const pronounce: PlainAnswer = ({ messages }) => {
  const word = /^Word: (.*)\.$/m.exec(messages[0]?.content ?? "")?.[1] ?? "";
  const [first = "", ...others] = word.toLowerCase().split(/(?<=[aeiou])(?=[^aeiou]+[aeiou])/);
  return { pronunciation: [first.toUpperCase(), ...others].join("-") };
};

export default pronounce;
