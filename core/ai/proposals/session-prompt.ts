/** What the model is told about a transcript, and about merging its summary. */
import type { PassageRequest, ReduceRequest } from "../../../common/ai/proposals/session-analysis.ts";
import { buildPassageMessage, EXTRACTION_RULES } from "./extraction-prompt.ts";
import { collapseWhiteSpace } from "./source-grounding.ts";

/**
 * The extraction rules come first because the output section refers back to "the rules above". The
 * key names must match what parsePassageResponse reads. Some requests are also enforced there:
 * quotes are checked against the transcript, and at most twelve points are kept, which leaves room
 * above the 3 to 8 asked for. The model's own "pointId" is replaced. In the example, the quotes
 * leave out "Jo:" and "Sam:", as the rule on speaker names demands, so an edit to the rules must
 * keep the example in step.
 */
export const PASSAGE_SYSTEM_PROMPT = `${EXTRACTION_RULES}

THIS PASSAGE IS A TRANSCRIPT OF PEOPLE TALKING
- Every paragraph is one person's turn: the speaker's name, a colon, and their words. The name says who spoke and is not part of what was said.
- A line in square brackets, such as "[Recording gap 0:12:03 to 0:13:10, everyone: audio overload]", is the tool's note that something was not recorded. It is nobody's speech: never quote it and never take it as a fact.
- Table talk is loose, with jokes, guesses and contradictions. Only what the transcript actually settles counts, quoted from the words that settle it. Jokes and guesses are not facts about the world.
- The speakers' own names are entities only where the passage describes them as characters in the world.

SUMMARY
- In addition to the entities, give 3 to 8 short points of what happened in this passage, in chronological order.
- Each point is one plain sentence in your own words, about an event, a decision, a discovery or an open question.
- Give each point at least one short quote, copied exactly from what was said: no paraphrase, no tidying, no speaker name.
- No point goes beyond the passage or brings in background, history, mythology or other outside knowledge. Small talk with nothing to record yields an empty list.
- Use no em or en dashes in your own words; use commas, colons, full stops or brackets. Quotes stay exactly as spoken.

OUTPUT
Answer with exactly one JSON object and nothing around it: no preamble, commentary or code fences. It has exactly two keys:
- "summary": an array of objects with the keys "pointId" (a short label of your choice, such as "1", "2"), "text" and "quotes" (an array of verbatim spans).
- "proposedEntities": an array of entities with the keys "type", "name", "aliases", "facts", "quote" (a short verbatim span that names or introduces the entity) and "reasoning" (one short plain sentence for the user), as the rules above describe them.
Either array may be empty.

EXAMPLE - shape only; never reuse its content
Passage:
Jo: You reach Fenwick Mill. It stands on the north bank.

Sam: Then we rest there until dawn.
Types: place (Place): location (Location, text)
Answer: {"summary":[{"pointId":"1","text":"The party reaches Fenwick Mill and rests there.","quotes":["You reach Fenwick Mill","we rest there until dawn"]}],"proposedEntities":[{"type":"place","name":"Fenwick Mill","aliases":[],"facts":[{"field":"location","value":"The north bank","support":"stated","quote":"It stands on the north bank"}],"quote":"You reach Fenwick Mill","reasoning":"The party visits it and learns where it stands."}]}`;

/**
 * The warning that a point without citations is thrown away is literally true: parseReduceResponse
 * drops it, along with one that cites only unknown ids. The example lists its points as "p1.1:
 * text", the same form that buildReduceUserMessage writes, so the two should change together.
 * Disagreements are to be stated because the model sees only the points and has no transcript by
 * which to settle them. The reader keeps up to 40 points, well above the 15 asked for.
 */
export const REDUCE_SYSTEM_PROMPT = `You are the summary step of a worldbuilding tool. You are given points that were written passage by passage about one recorded session of play, each with an id. Merge them into one ordered summary of the whole session.

RULES
- Use nothing beyond the given points: no new event, name, detail or conclusion, and no outside knowledge such as real-world facts, mythology or history.
- Keep the order of the session.
- Merge points about the same thing; keep distinct things apart.
- Each output point lists in "mergedFrom" the exact ids of the input points behind it. A point that cites none is thrown away.
- Write 5 to 15 points for a long session and fewer for a short one, one plain sentence each.
- Where points disagree, say so openly; do not pick a side.
- Use no em or en dashes.

OUTPUT
Answer with exactly one JSON object and nothing around it: no preamble, commentary or code fences. Its one key, "summary", holds an array of objects with the keys "text" and "mergedFrom".

EXAMPLE - shape only; never reuse its content
p1.1: The party sets out for the mill.
p1.2: The party reaches the mill at dusk.
p2.1: The party rests at the mill.
Answer: {"summary":[{"text":"The party travels to the mill and rests there.","mergedFrom":["p1.1","p1.2","p2.1"]}]}`;

/**
 * Hands the request to the message builder of the extraction prompt and changes only the wording.
 * The layout of the message is therefore shared, and a change to that builder reaches transcripts
 * too.
 */
export function buildPassageUserMessage(request: PassageRequest): string {
  // The closing line asks for an object, since a transcript's answer has two parts, whereas plain
  // extraction expects an array.
  return buildPassageMessage(request, {
    sourceNoun: "session transcript",
    heading: "Transcript passage:",
    closing:
      "Summarise this passage and extract the entities it describes, per the system instructions. Return the JSON object only.",
  });
}

/**
 * Puts one point on each line with its id in front, which is what the model must copy into
 * "mergedFrom". The points keep the order of the request, and the prompt tells the model to hold
 * to it, so the caller has to supply them in the order of the session.
 */
export function buildReduceUserMessage({ points }: ReduceRequest): string {
  // White space inside a point is collapsed so that a line break in its text cannot look like the
  // start of another point: "A\n b" with the id p1.1 is written as "p1.1: A b". Blank lines part
  // the heading, the list and the closing request. The count in the heading is that of the points
  // given.
  return [
    `Summary points from one session, in order (${points.length}):`,
    points.map(({ pointId, text }) => `${pointId}: ${collapseWhiteSpace(text)}`).join("\n"),
    "Merge these into one ordered session summary, per the system instructions. Return the JSON object only.",
  ].join("\n\n");
}
