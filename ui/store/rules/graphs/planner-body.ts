/**
 * How a narrative planner keeps the texts of its beats in the entry's body. Each text stands under a line that names
 * its beat and that does not show on the page:
 *
 *     <!-- beat: arrival -->
 *     The ship comes in at dawn.
 *
 * Below such a line stands exactly what was typed, so a place in a text is also a place in the body. When a text holds
 * a line of this kind itself, the lines that count are written with one colon more; the first line of the body tells
 * how many colons that is.
 */
import { BEAT_LINE } from "../../../../common/markdown-comments.ts";

export interface PlannerBody {
  /** What stands before the first beat's text. */
  opening: string;
  /** By beat id, in the order of the body; a beat without text is not in it. */
  texts: ReadonlyMap<string, string>;
}

export interface TextRange {
  start: number;
  end: number;
}

/** Can the id stand in the line above a beat's text? */
export function canNameBeat(id: string): boolean {
  return /^[\w-]+$/.test(id);
}

export function readPlannerBody(body: string): PlannerBody {
  const lines = beatLines(body);
  const texts = new Map<string, string>();
  for (const [id, { start, end }] of textRanges(body)) texts.set(id, body.slice(start, end));
  return { opening: body.slice(0, lines[0]?.start).trimEnd(), texts };
}

/** Where a beat's text stands in the body; null when the beat has none. */
export function findBeatText(body: string, beatId: string): TextRange | null {
  return textRanges(body).get(beatId) ?? null;
}

export function writePlannerBody({ opening, texts }: PlannerBody): string {
  const written = [...texts].filter(([, text]) => text.trim() !== "");
  const colonsInTexts = written.flatMap(([, text]) =>
    [...text.matchAll(BEAT_LINE)].map(([, colons]) => colons!.length),
  );
  const colons = ":".repeat(1 + Math.max(0, ...colonsInTexts));
  const parts = written.map(([id, text]) => `<!-- beat${colons} ${id} -->\n${text}`);
  if (opening !== "") parts.unshift(opening);
  return parts.length === 0 ? "" : `${parts.join("\n\n")}\n`;
}

interface BeatLine extends TextRange {
  id: string;
}

/** A second line for the same beat is no beat line but part of the text it stands in, so its text is not lost. */
function beatLines(body: string): BeatLine[] {
  const lines = new Map<string, BeatLine>();
  let colonsThatCount: string | undefined;
  for (const { 0: line, 1: colons, 2: id, index } of body.matchAll(BEAT_LINE)) {
    colonsThatCount ??= colons;
    if (colons === colonsThatCount && !lines.has(id!)) {
      lines.set(id!, { id: id!, start: index, end: index + line.length });
    }
  }
  return [...lines.values()];
}

/** The texts without the blank lines around them. */
function textRanges(body: string): Map<string, TextRange> {
  const ranges = new Map<string, TextRange>();
  const lines = beatLines(body);
  lines.forEach(({ id, end: lineEnd }, index) => {
    const below = body.slice(lineEnd, lines[index + 1]?.start);
    if (below.trim() === "") return;
    const blankLines = /^(?:[^\S\n]*\n)*/.exec(below)![0];
    ranges.set(id, { start: lineEnd + blankLines.length, end: lineEnd + below.trimEnd().length });
  });
  return ranges;
}
