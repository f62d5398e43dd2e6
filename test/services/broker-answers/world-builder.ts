import type { PlainAnswer } from "../broker.ts";

/** Asks the same of each of the first entries that it was sent. */
const suggestQuestions: PlainAnswer = ({ system }) => ({
  suggestions: [...system.matchAll(/^### (.+) \((.+), file name: (.+)\)$/gm)]
    .slice(0, 4)
    .map(([, name, type, id]) => ({
      kind: "gap",
      question: `Who would be the first to notice if ${name} were gone?`,
      why: `The entry does not say who depends on ${name}.`,
      entries: [`${type}/${id}`],
      follow_ups: ["What would they do about it?"],
    })),
});

export default suggestQuestions;
