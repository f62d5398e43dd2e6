/*
 * Reads its answer out of the call's first message by pattern: the part above the catalogue
 * heading describes the source, and the part below it lists the entries whose titles are looked
 * for there.
 */
import { messageOfCall } from "../broker-passages.ts";
import type { PlainAnswer } from "../broker.ts";

/** Believes the scraper's era, and takes a source for a retelling of those whose titles it mentions. */
const tagPedigree: PlainAnswer = (call) => {
  const [source = "", library = ""] = messageOfCall(call).split(/^Existing library catalogue.*$/m);
  // Without a catalogue heading, library is empty, so no parent is found and the type is
  // "primary". Titles match by exact case.
  const parents = [...library.matchAll(/^- id: (.+)\n {2}title: "(.+)"$/gm)]
    .filter(([, , title = ""]) => source.includes(title))
    .map(([, id]) => id);
  return {
    era: /^- Era \(scraper guess\): (?!\(not detected\))(.+)$/m.exec(source)?.[1],
    type: parents.length > 0 ? "retelling" : "primary",
    derives_from: parents,
    topics:
      /^- Title: (?!\(not detected\))(.+)$/m
        .exec(source)?.[1]
        ?.toLowerCase()
        .match(/\p{L}{5,}/gu) ?? [],
    reasoning:
      parents.length > 0 ? "It mentions a source of the library." : "It mentions no source of the library.",
  };
};

export default tagPedigree;
