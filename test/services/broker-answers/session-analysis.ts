import { messageOfCall, passageOf, plainEntities, sentencesOf } from "../broker-passages.ts";
import type { PlainAnswer } from "../broker.ts";

/** A point for each of a passage's first three turns; merging keeps every point as it is. */
const analyseSession: PlainAnswer = (call) => {
  const message = messageOfCall(call);
  if (message.startsWith("Summary points from one session")) {
    const points = [...(message.split("\n\n")[1] ?? "").matchAll(/^(.+?): (.+)$/gm)];
    return { summary: points.map(([, id, text]) => ({ text, mergedFrom: [id] })) };
  }
  const turns = [...passageOf(call).matchAll(/^([^[\n].*?): (.+)$/gm)].slice(0, 3);
  return {
    summary: turns.map(([, speaker, words = ""]) => {
      const [quote] = sentencesOf(words);
      return { text: `${speaker} says: ${quote}`, quotes: [quote] };
    }),
    proposedEntities: plainEntities(call),
  };
};

export default analyseSession;
