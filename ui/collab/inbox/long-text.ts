/**
 * A collaborator can write two million characters into one paragraph, or into no paragraph at all. The window would lay
 * that out for minutes, and nothing on it would move meanwhile.
 */
import { type ComparedParagraph, compareTexts } from "../../entries/text-comparison.ts";

const LONGEST_HEADING = 200;
const LONGEST_COMPARED_PARAGRAPH = 20_000;

export function asHeading(text: string): string {
  return text.length > LONGEST_HEADING ? `${text.slice(0, LONGEST_HEADING).trimEnd()}…` : text;
}

/** A paragraph beyond all measure is another text: looking for its words in every other one would take too long. */
export function compareSides(yours: string, theirs: string): readonly ComparedParagraph[] {
  const isEndless = [yours, theirs].some((text) =>
    text.split("\n").some((line) => line.length > LONGEST_COMPARED_PARAGRAPH),
  );
  if (!isEndless) return compareTexts(yours, theirs);
  if (yours === theirs) return [[{ kind: "same", text: yours }]];
  return [
    [
      { kind: "removed", text: yours },
      { kind: "added", text: theirs },
    ],
  ];
}

/** As much of the paragraphs as holds `limit` characters on either side. */
export function beginningOf(
  paragraphs: readonly ComparedParagraph[],
  limit: number,
): { shown: readonly ComparedParagraph[]; isCut: boolean } {
  const room = { removed: limit, added: limit };
  let isCut = false;
  const shown = paragraphs.map((parts) =>
    parts.flatMap((part) => {
      const left = part.kind === "same" ? Math.min(room.removed, room.added) : room[part.kind];
      const text = part.text.slice(0, left);
      isCut ||= text.length < part.text.length;
      if (part.kind !== "added") room.removed -= text.length;
      if (part.kind !== "removed") room.added -= text.length;
      return text === "" ? [] : [{ ...part, text }];
    }),
  );
  return { shown: shown.filter((parts) => parts.length > 0), isCut };
}
