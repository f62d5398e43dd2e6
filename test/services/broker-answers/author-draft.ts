import { messageOfCall } from "../broker-passages.ts";
import type { PlainAnswer } from "../broker.ts";

/** The broker is not told the stage, so it is known by its answer cap: each stage has its own. */
const draftForStudio: PlainAnswer = (call) => {
  const message = messageOfCall(call);
  const names = [...new Set(message.match(/\p{Lu}\p{Ll}+(?: \p{Lu}\p{Ll}+)+/gu))];
  const name = /^Subject: (.+)/.exec(message)?.[1] ?? names[0] ?? "Nameless One";
  switch (call.maxOutputTokens ?? 0) {
    case 32_768: {
      const listed = { entry_type: "character", tier: "major", rationale: "The request names them." };
      return {
        entities: (names.length > 0 ? names : [name]).slice(0, 5).map((one) => ({ name: one, ...listed })),
      };
    }
    case 8192:
      return { name, body: `${name} is known from the sources.`, drafting_confidence: "medium" };
    case 6144:
      return { agreements: [], augmentations: [], disagreements: [] };
    case 512:
      return name.split(" ", 1);
    default:
      return { value: `A new wording about ${name}.` };
  }
};

export default draftForStudio;
