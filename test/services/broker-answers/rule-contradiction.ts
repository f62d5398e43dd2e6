import type { PlainAnswer } from "../broker.ts";

/** Doubts the first sentence of the entry that shares a long word with the rule's constraint. */
const checkRule: PlainAnswer = ({ system }) => {
  const constraint = /^CONSTRAINT: (?!\(none stated\))(.*)$/m.exec(system)?.[1] ?? "";
  const words = constraint.toLowerCase().match(/\p{L}{5,}/gu) ?? [];
  const evidence = (system.split("\nENTRY BODY:\n")[1] ?? "")
    .match(/[^.!?\n]+[.!?]?/g)
    ?.find((sentence) => words.some((word) => sentence.toLowerCase().includes(word)));
  if (!evidence) return { findings: [] };
  const description = "The entry speaks of what the rule forbids.";
  return { findings: [{ severity: "high", title: "Against the rule", description, evidence }] };
};

export default checkRule;
