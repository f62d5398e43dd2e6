/** Which lines of a text readers do not get, what keeps them back, and how more of it is hidden. */
import { commentsIn } from "./markdown-comments.ts";
import { readLines } from "./marked-quotes.ts";
import { rankOf, SPOILER_LEVEL_RANK } from "./spoiler-levels.ts";
import { HIDDEN_BLOCK_MARKER, spoilerBlockAt, spoilerBlocks } from "./spoilers.ts";

export interface Verdict {
  marker: string | null;
  /** Whether the passage begins with this line. */
  opens: boolean;
}

/** Judges the lines of a text by where they start. Ask from the first to the last. */
export function judge(text: string): (start: number) => Verdict {
  const spoilers = spoilerBlocks(text).map((found) => ({ ...found, marker: `[spoiler:${found.level}]` }));
  const spoilerAt = passageOf(spoilers);
  const tagAt = passageOf(taggedPassages(text));
  return (start) => {
    const spoiler = spoilerAt(start);
    const tag = tagAt(start);
    // What is kept back twice is for nobody who is kept from either.
    const marker = spoiler && tag ? HIDDEN_BLOCK_MARKER : (spoiler ?? tag)?.marker;
    return { marker: marker ?? null, opens: spoiler?.start === start || tag?.start === start };
  };
}

interface Passage {
  start: number;
  end: number;
  marker: string;
}

/** Tells which of them a place is in. */
function passageOf(passages: readonly Passage[]): (place: number) => Passage | null {
  let next = 0;
  return (place) => {
    while (next < passages.length && passages[next]!.end < place) next += 1;
    const passage = passages[next];
    return passage && passage.start <= place ? passage : null;
  };
}

const TAG = /^(?:[\s>]|[-*+]\s|\d+[.)]\s)*(?:!+\s*)?>\s*(\[audience:[^\]]+\])/i;

/** What is for one audience only. */
export function taggedPassages(text: string): Passage[] {
  if (!/\[audience:/i.test(text)) return [];
  const { lines, continuesQuote } = readLines(text);
  const passages: Passage[] = [];
  let isOpen = false;
  for (const [index, { start, text: line }] of lines.entries()) {
    const end = start + line.length;
    isOpen &&= continuesQuote(index);
    const marker = TAG.exec(line)?.[1];
    if (isOpen) passages.at(-1)!.end = end;
    else if (marker !== undefined) passages.push({ start, end, marker });
    isOpen ||= marker !== undefined;
  }
  return passages;
}

/** Whoever is kept from one passage must not read the other. */
export const isAsSecret = (marker: string | null, other: string): boolean =>
  marker === other || (isSpoiler(marker) && rankOfMarker(marker!) >= rankOfMarker(other));

/** In place of one marker, what hides the words of both. */
export const markerInPlaceOf = (before: string | null, marker: string): string =>
  !before || isAsSecret(marker, before) ? marker : HIDDEN_BLOCK_MARKER;

/** What is for one audience is hidden from all others. */
const rankOfMarker = (marker: string): number =>
  Math.min(SPOILER_LEVEL_RANK.hidden, isSpoiler(marker) ? rankOf(marker.slice(9, -1)) : Infinity);

export const isSpoiler = (marker: string | null): boolean => marker?.startsWith("[spoiler:") === true;

export interface TextSelection {
  start: number;
  end: number;
}

export interface SelectedText extends TextSelection {
  text: string;
}

/** The text with the selected part as a hidden passage of its own; null when nothing is selected. */
export function hideSelected(
  text: string,
  selection: TextSelection,
  marker = HIDDEN_BLOCK_MARKER,
): SelectedText | null {
  const selected = text.slice(selection.start, selection.end);
  const words = selected.trim();
  if (words === "") return null;
  const from = selection.start + selected.indexOf(words);
  // Without one of its ends, a comment would be read.
  const cut = commentsIn(text).filter(({ start, end }) => start < from + words.length && from < end);
  const start = Math.min(from, ...cut.map((comment) => comment.start));
  const last = Math.max(from + words.length, ...cut.map((comment) => comment.end));
  // The rest of a hidden passage that the selection cuts would be without a mark.
  const passage = text.slice(start, Math.max(last, spoilerBlockAt(text, last - 1)?.end ?? 0));
  const before = text.slice(0, start).replace(/[ \t]+$/, "");
  const after = text.slice(start + passage.length).replace(/^[ \t]+/, "");
  // An empty line belongs to the passage too. Without its own mark it would end the passage, and show all below it.
  const block = `${marker} ${passage}`
    .split("\n")
    .map((line) => (line.trim() === "" ? ">" : `> ${line}`))
    .join("\n");
  const head = before + (before === "" || before.endsWith("\n") ? "" : "\n\n");
  // A line right below would be read as one more line of the passage.
  const gap = after === "" || /^\n[ \t]*\n/.test(after) ? "" : after.startsWith("\n") ? "\n" : "\n\n";
  return { text: head + block + gap + after, start: head.length, end: head.length + block.length };
}
