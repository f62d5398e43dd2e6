/**
 * Lays a screenplay on pages. The PDF prints these pages and the editor draws these breaks, so the two agree.
 * Widths and indents are counted in characters, which are a tenth of an inch each.
 */
import type { PageSize } from "../page-sizes.ts";
import {
  centredText,
  groupDualDialogue,
  isSpoken,
  type PlacedElement,
  type ScriptElement,
  type ScriptElementType,
} from "./elements.ts";
import { lineText, wrapScriptText, type ScriptLine } from "./script-lines.ts";

const WIDTHS: Readonly<Record<ScriptElementType, number>> = {
  scene_heading: 60,
  action: 60,
  character: 38,
  dialogue: 35,
  parenthetical: 25,
  transition: 60,
};
const DUAL_WIDTHS: Readonly<Partial<Record<ScriptElementType, number>>> = {
  character: 20,
  parenthetical: 22,
};
const DUAL_COLUMN_WIDTH = 28;

export const INDENTS: Readonly<Partial<Record<PrintLineKind, number>>> = {
  character: 22,
  more: 22,
  dialogue: 10,
  parenthetical: 16,
};
export const DUAL_COLUMN_STARTS = { left: 0, right: 32 } as const;
export const DUAL_OFFSETS: Readonly<Partial<Record<ScriptElementType, number>>> = {
  character: 8,
  parenthetical: 4,
};

const LINES_PER_PAGE: Readonly<Record<PageSize, number>> = { letter: 54, a4: 58 };
/** No fewer lines of a divided block stand at the foot of one page, or at the head of the next. */
const FEWEST_LINES = 2;

export interface ScriptBlockPart {
  element: number;
  type: ScriptElementType;
  lines: ScriptLine[];
}

/** What the layout keeps together where it can. */
export type ScriptBlock = { first: number; parts: ScriptBlockPart[] } & (
  | { type: "heading" | "transition" | "action" | "speech" }
  | { type: "dual"; left: ScriptBlockPart[]; right: ScriptBlockPart[] }
);

export type PrintLineKind = ScriptElementType | "blank" | "more" | "dual";

export interface PrintCell {
  kind: ScriptElementType;
  runs: ScriptLine;
}

export interface PrintLine {
  kind: PrintLineKind;
  text: string;
  runs: ScriptLine;
  dual?: { left: PrintCell | undefined; right: PrintCell | undefined };
}

export interface PrintPage {
  number: number;
  lines: PrintLine[];
}

export interface PageBreak {
  element: number;
  page: number;
  /** The page begins inside a block that began on the page before. */
  split: boolean;
}

export function buildScriptBlocks(elements: readonly ScriptElement[]): ScriptBlock[] {
  const partOf = ({ element: { type, text }, index }: PlacedElement, width: number): ScriptBlockPart => ({
    element: index,
    type,
    lines:
      type === "action"
        ? text.split("\n").flatMap((line) => actionLines(line, width))
        : wrapScriptText(text, width),
  });
  const columnOf = (speech: PlacedElement[]) =>
    speech.map((item) => partOf(item, DUAL_WIDTHS[item.element.type] ?? DUAL_COLUMN_WIDTH));

  const blocks: ScriptBlock[] = [];
  for (const group of groupDualDialogue(elements)) {
    if (group.kind === "dual") {
      const left = columnOf(group.left);
      const right = columnOf(group.right);
      blocks.push({ type: "dual", first: left[0]!.element, left, right, parts: [...left, ...right] });
      continue;
    }
    const part = partOf(group.item, WIDTHS[group.item.element.type]);
    const last = blocks.at(-1);
    if (isSpoken(part.type) && last?.type === "speech") last.parts.push(part);
    else blocks.push({ type: BLOCK_TYPES[part.type] ?? "action", first: part.element, parts: [part] });
  }
  return blocks;
}

/** Centred text that is too long for its line goes on centred. */
function actionLines(line: string, width: number): ScriptLine[] {
  const centred = centredText(line);
  if (centred === null) return wrapScriptText(line, width);
  return wrapScriptText(centred, width).map((runs) => [{ text: "> " }, ...runs, { text: " <" }]);
}

const BLOCK_TYPES: Readonly<Partial<Record<ScriptElementType, "heading" | "transition" | "speech">>> = {
  scene_heading: "heading",
  transition: "transition",
  character: "speech",
};

const printLine = (kind: PrintLineKind, runs: ScriptLine): PrintLine => ({
  kind,
  text: lineText(runs),
  runs,
});

function linesOf(block: ScriptBlock): PrintLine[] {
  const cellsOf = (parts: ScriptBlockPart[]) =>
    parts.flatMap(({ type, lines }) => lines.map((runs) => ({ kind: type, runs })));
  if (block.type !== "dual") return cellsOf(block.parts).map(({ kind, runs }) => printLine(kind, runs));
  const left = cellsOf(block.left);
  const right = cellsOf(block.right);
  return Array.from({ length: Math.max(left.length, right.length) }, (_, row) => ({
    ...printLine("dual", []),
    dual: { left: left[row], right: right[row] },
  }));
}

/** How many of the lines may stay on a page that has `room` for more; 0 when the block must not be divided there. */
function linesBeforeBreak(type: ScriptBlock["type"], lines: readonly PrintLine[], room: number): number {
  if (type !== "action" && type !== "speech") return 0;

  // A speech needs a line for "(MORE)", and never breaks off at a direction.
  let count = Math.min(type === "speech" ? room - 1 : room, lines.length - FEWEST_LINES);
  const endsInDialogue = () =>
    lines.slice(count - FEWEST_LINES, count).every(({ kind }) => kind === "dialogue");
  while (type === "speech" && count >= FEWEST_LINES && !endsInDialogue()) count -= 1;
  return count >= FEWEST_LINES ? count : 0;
}

/** The fewest lines in which a block can begin. */
function leastRoom(type: ScriptBlock["type"], lines: readonly PrintLine[], pageLines: number): number {
  const most = Math.min(lines.length, pageLines);
  for (let room = 1; room < most; room += 1) if (linesBeforeBreak(type, lines, room) > 0) return room;
  return most;
}

function continuedCue({ parts: [cue] }: ScriptBlock): PrintLine[] {
  const name = cue!.lines
    .map(lineText)
    .join(" ")
    .replace(/\(CONT['’]D\)$/i, "");
  // However long the cue is, the next page must have room for the speech.
  const lines = wrapScriptText(`${name} (CONT'D)`, WIDTHS.character).slice(-3);
  return lines.map((runs) => printLine("character", runs));
}

export function paginateScript(
  elements: readonly ScriptElement[],
  size: PageSize,
): { pages: PrintPage[]; breaks: PageBreak[] } {
  const pageLines = LINES_PER_PAGE[size];
  const blocks = buildScriptBlocks(elements).map((block) => ({ block, lines: linesOf(block) }));
  const pages: PrintPage[] = [{ number: 1, lines: [] }];
  const breaks: PageBreak[] = [];
  let page = pages[0]!.lines;
  const turnPage = (element: number, split: boolean) => {
    page = [];
    pages.push({ number: pages.length + 1, lines: page });
    breaks.push({ element, page: pages.length, split });
  };

  for (const [index, { block, lines }] of blocks.entries()) {
    const next = blocks[index + 1];
    let needed = leastRoom(block.type, lines, pageLines);
    // A scene heading never stands alone at the foot of a page.
    if (block.type === "heading" && next) needed += 1 + leastRoom(next.block.type, next.lines, pageLines);
    if (page.length > 0 && page.length + 1 + needed > pageLines) turnPage(block.first, false);
    if (page.length > 0) page.push(printLine("blank", []));

    let rest = lines;
    while (page.length + rest.length > pageLines) {
      const room = pageLines - page.length;
      const count = linesBeforeBreak(block.type, rest, room);
      const goesOn = count > 0 && block.type === "speech";
      // What is taller than a page and has no good place to break is cut where the page ends.
      page.push(...rest.slice(0, count || room));
      if (goesOn) page.push(printLine("more", [{ text: "(MORE)" }]));
      rest = [...(goesOn ? continuedCue(block) : []), ...rest.slice(count || room)];
      turnPage(block.first, true);
    }
    page.push(...rest);
  }
  return { pages, breaks };
}
