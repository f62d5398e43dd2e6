/** Reads Fountain text. Every text is a screenplay: what is no other element is action. */
import type { ParsedScript, ScriptElement, ScriptElementType } from "./elements.ts";
import { beginsTitlePage } from "./title-page.ts";

export const SCENE_PREFIX = /^(?:INT\.?\/EXT|I\/E|INT|EXT|EST)(?:\.|(?= ))/i;

const isInCapitals = (text: string) => /\p{Lu}/u.test(text) && !/\p{Ll}/u.test(text);
const isTransition = (cue: string) => cue.endsWith("TO:") && isInCapitals(cue);
/** An extension such as "(cont'd)" may be in small letters. */
const isCharacterCue = (cue: string) => /^[\p{L}\p{N}]/u.test(cue) && isInCapitals(cue.split("(", 1)[0]!);

/** Takes the line as it is written: a space before the bracket makes it dialogue. */
export function isParenthetical(line: string): boolean {
  return line.startsWith("(") && line.trimEnd().endsWith(")");
}

export function withLineFeeds(text: string): string {
  return text.includes("\r") ? text.replace(/\r\n?/g, "\n") : text;
}

/** Behind the sign of another element, or a bracket, it would be hidden from nobody. */
export const HIDDEN_PASSAGE = /^[ \t]*(?:\\?>[ \t]*)+\\?\[(?:spoiler|audience):\w/m;

export interface BlockKind {
  /** Of the first line. Under a `character` the other lines are the speech. */
  type: ScriptElementType;
  /** The first line begins with a sign that says so. */
  isForced: boolean;
}

export function blockKind(firstLine: string, lineCount: number): BlockKind {
  const cue = firstLine.trim();
  if (cue.startsWith("!")) return { type: "action", isForced: true };
  if (cue.startsWith("@")) return { type: "character", isForced: true };
  if (lineCount > 1) return { type: isCharacterCue(cue) ? "character" : "action", isForced: false };
  if (/^\.[^.]/.test(cue)) return { type: "scene_heading", isForced: true };
  if (SCENE_PREFIX.test(cue)) return { type: "scene_heading", isForced: false };
  if (cue.startsWith(">") && !cue.endsWith("<")) return { type: "transition", isForced: true };
  return { type: isTransition(cue) ? "transition" : "action", isForced: false };
}

export interface ScriptTextBlock {
  text: string;
  /** The white space between the block before and this one. */
  before: string;
}

/** Cuts a text at its blank lines. */
export function splitScript(source: string): { titlePage: string | null; blocks: ScriptTextBlock[] } {
  const text = withLineFeeds(source).replace(/^\uFEFF/, "");
  const blocks: ScriptTextBlock[] = [];
  let done = 0;
  let start = 0;
  let at = 0;
  for (const line of [...text.split("\n"), ""]) {
    if (/^[ \t]*$/.test(line)) {
      const block = text.slice(start, at).trimEnd();
      if (block !== "") {
        blocks.push({ text: block, before: text.slice(done, start) });
        done = start + block.length;
      }
      start = at + line.length + 1;
    }
    at += line.length + 1;
  }
  const titlePage = beginsTitlePage(text.split("\n", 1)[0]!) ? blocks.shift()!.text : null;
  return { titlePage, blocks };
}

export function parseScript(source: string): ParsedScript {
  const { titlePage, blocks } = splitScript(source);
  return { titlePage, elements: blocks.flatMap(({ text }) => readBlock(text)) };
}

function readBlock(block: string): ScriptElement[] {
  const [first = "", ...others] = block.split("\n");
  const { type, isForced } = blockKind(first, others.length + 1);
  if (type === "action") return [{ type, text: isForced ? block.trimStart().slice(1) : block }];
  // Written by hand without the "!", it is no transition either.
  if (type === "transition" && HIDDEN_PASSAGE.test(block)) return [{ type: "action", text: block }];

  const elements: ScriptElement[] = [
    {
      type,
      text: first
        .trim()
        .slice(isForced ? 1 : 0)
        .trim(),
    },
  ];
  for (const line of others) {
    const text = line.trim();
    const last = elements.at(-1)!;
    if (isParenthetical(line)) elements.push({ type: "parenthetical", text });
    else if (last.type !== "dialogue") elements.push({ type: "dialogue", text });
    else elements[elements.length - 1] = { type: "dialogue", text: `${last.text}\n${text}` };
  }
  return elements;
}

export interface ScriptLineClass {
  /** In the text with line feeds only. */
  from: number;
  to: number;
  type: ScriptElementType | "blank" | "title";
  /** The length of the forcing sign with the indentation before it. */
  mark: number;
}

export function classifyScriptLines(source: string): ScriptLineClass[] {
  const lines = withLineFeeds(source).split("\n");
  let from = 0;
  const classes = lines.map((line): ScriptLineClass => {
    const place = { from, to: from + line.length };
    from = place.to + 1;
    return { ...place, type: "blank", mark: 0 };
  });

  for (let start = 0; start < lines.length; start += 1) {
    let end = start;
    while (lines[end]?.trim()) end += 1;
    if (end === start) continue;
    const first = lines[start]!;
    const isTitle = start === 0 && beginsTitlePage(first);
    const { type, isForced } = blockKind(first, end - start);
    for (let index = start; index < end; index += 1) {
      const spoken = isParenthetical(lines[index]!) ? "parenthetical" : "dialogue";
      classes[index]!.type = isTitle ? "title" : type === "character" && index > start ? spoken : type;
    }
    if (isForced) classes[start]!.mark = first.length - first.trimStart().length + 1;
    start = end;
  }
  return classes;
}

const SIGNS_READ_AS_TEXT: readonly (readonly [name: string, sign: RegExp])[] = [
  ["notes in [[double brackets]]", /\[\[/],
  ["passages struck out with /* */", /\/\*/],
  ["sections that begin with #", /^[ \t]*#/m],
  ["synopses that begin with =", /^[ \t]*=(?!==)/m],
  ["page breaks written ===", /^[ \t]*={3,}[ \t]*$/m],
  ["scene numbers written #1#", /#[\w.-]+#[ \t]*$/m],
  ["lyrics that begin with ~", /^[ \t]*~/m],
];

/** What other screenwriting programs keep off the page, and Tavro reads as text. */
export function signsReadAsText(source: string): string[] {
  return SIGNS_READ_AS_TEXT.filter(([, sign]) => sign.test(source)).map(([name]) => name);
}
