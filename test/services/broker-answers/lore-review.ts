/*
 * Reviews an entry by reporting at most one finding, quoted from the entry's own body.
 */
import type { PlainAnswer } from "../broker.ts";

/** Doubts the first sentence of the target that has a number in it. */
const reviewEntry: PlainAnswer = ({ system }) => {
  // The headings split the prompt in three: what precedes the target, the target, and its
  // neighbours. A missing part becomes empty text, which leads to no findings.
  const [, target = "", others = ""] = system.split(/^(?:TARGET ENTRY|CROSS-REFERENCED ENTRIES).*$/m);
  const body = target.split("\n  body:\n")[1] ?? "";
  const evidence = body
    .match(/[^.!?\n]+[.!?]?/g)
    ?.find((sentence) => /\d/.test(sentence))
    ?.trim();
  if (!evidence) return { findings: [] };
  // The first neighbour listed, if there is one, turns the finding into a cross-entry one of low
  // severity.
  const related = /^\[[\w-]+\] .+ \(id: (.+)\)$/m.exec(others)?.[1];
  return {
    findings: [
      {
        detection_class: related ? "body-cross-entry" : "frontmatter-body",
        severity: related ? "low" : "high",
        title: "A number that nothing else bears out",
        description: "The text gives a number that the entry's fields and its neighbours do not confirm.",
        evidence,
        related_entry_ids: related ? [related] : [],
        suggested_action: "Check the number, and correct the text or the field.",
      },
    ],
  };
};

export default reviewEntry;
