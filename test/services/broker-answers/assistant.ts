/*
 * Answers a question about a world by pattern matching alone, from the entries listed in the
 * system prompt and the last message.
 */
import type { PlainAnswer } from "../broker.ts";

/** Cites the first entries of the prompt, proposes a character when asked to make one, and misses what it was not given. */
const answerQuestion: PlainAnswer = ({ system, messages }) => {
  const question = messages.at(-1)?.content ?? "";
  // A line `[culture] Reed Folk (id: reeds)` becomes the link `[[reeds|Reed Folk]]`.
  const entries = [...system.matchAll(/^\[([\w-]+)\] (.+) \(id: (.+)\)$/gm)].map(([, type, name, id]) => ({
    type,
    id,
    link: `[[${id}|${name}]]`,
  }));
  const [first, ...others] = entries;
  if (!first) {
    // The capital must follow a space, which skips the first word: "Who is Mara Venn?" gives "Mara
    // Venn".
    const name = /(?<=\s)\p{Lu}[\p{L}'-]*(?: \p{Lu}[\p{L}'-]*)*/u.exec(question)?.[0];
    return {
      answer: "Your world says nothing about that yet.",
      missingEntities: name ? [{ name, suggestedType: "character" }] : [],
    };
  }
  const culture = entries.find(({ type }) => type === "culture");
  if (culture && /\b(make|create|invent)\b/i.test(question)) {
    return {
      answer: `Here is somebody of ${culture.link}.`,
      proposedEntry: {
        type: "character",
        links: { cultures: [culture.id] },
        description: `Raised among ${culture.link}, and has never left.`,
      },
    };
  }
  const more = others.slice(0, 3).map(({ link }) => link);
  return {
    answer: `Your world tells of ${first.link}.${more.length > 0 ? `\n\nYou may also want ${more.join(", ")}.` : ""}`,
    missingEntities: [],
  };
};

export default answerQuestion;
