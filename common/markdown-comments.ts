import { type Token, walkTokens } from "marked";

import { topLevelBlocks } from "./markdown-reader.ts";

/**
 * The beginning of a comment. The second form is a link's definition that leads nowhere, which some writers use for their
 * notes: `[//]: # (mend this)`.
 */
const COMMENT =
  /\\?<!--|^(?:[ \t>]|[-*+][ \t]|\d{1,9}[.)][ \t])*\[[^\]\n]+\]:[ \t]*(?:#|<>)[ \t]+(?:"[^"\n]*"|'[^'\n]*'|\([^()\n]*\))[ \t]*$(?:\r?\n)?/gm;

/** In a planner's body, such a line says which beat the text below it belongs to. Its colons and the beat's id are kept. */
export const BEAT_LINE = /^<!-- beat(:+) ([\w-]+) -->[ \t]*$/gm;
const BREAK_BEFORE_BEAT = new RegExp(`\\r?\\n(?=${BEAT_LINE.source.slice(1)})`, "m");

/** The same for a body that stays an entry, in which a planner's texts have to find their beats again. */
export function withoutCommentsBetweenBeats(body: string): string {
  let open = "";
  let from = 0;
  for (const { 0: line, index } of body.matchAll(BEAT_LINE)) {
    open += withoutComments(body.slice(from, index)) + line;
    from = index + line.length;
  }
  return open + withoutComments(body.slice(from));
}

/**
 * A comment is the writer's note to themselves, and no reader of the text sees it, be it a person or a model. One that
 * never ends hides all that follows: what should have been hidden is worse shown than the rest is missed.
 */
export function withoutComments(markdown: string): string {
  let open = "";
  let from = 0;
  for (const { start, end } of commentsIn(markdown)) {
    open += markdown.slice(from, start);
    from = end;
  }
  return open + markdown.slice(from);
}

/**
 * A comment that began above a hidden passage and ends within it has taken the passage's mark, but not its secret. The next
 * beat is none of it.
 */
const HIDES_MARK = /\n[ \t\d.)*+>-]*>[ \t]*\\?\[(?:spoiler|audience):/i;
const REST_OF_PASSAGE = /(?:[ \t]*(?:\r?\n[ \t]*>|\S)[^\n]*(?:\n(?!<!-- beat:)[ \t]*\S[^\n]*)*)?/y;
const REST_BELOW_WORDS = /[^\n]*(?:\n(?!<!-- beat:)[ \t]*\S[^\n]*)*/y;

interface Comment {
  start: number;
  end: number;
}

export function commentsIn(markdown: string): Comment[] {
  if (!/<!--|\]:[ \t]*[#<]/.test(markdown)) return [];
  const code = signsInCode(markdown);
  const comments: Comment[] = [];
  let from = 0;
  let close = 0;
  for (const { 0: found, index } of markdown.matchAll(COMMENT)) {
    if (index < from || code.has(index + found.search(SIGN))) continue;
    let end = index + found.length;
    if (found.endsWith("<!--")) {
      // Looked for only where the last one lies behind: ten thousand signs without an end would take minutes.
      if (close >= 0 && close < end) close = markdown.indexOf("-->", end);
      // The editor writes what is typed as signs: a whole comment is meant as one, a lone beginning is not.
      if (close < 0 && found.startsWith("\\")) continue;
      end = close < 0 ? markdown.length : close + 3;
      // One that was never closed hides no other beat.
      const beat = markdown.slice(index, end).search(BREAK_BEFORE_BEAT);
      if (beat >= 0) end = index + beat;
      if (HIDES_MARK.test(markdown.slice(index, end))) {
        // Unless the comment stands apart, the passage may go on without a ">".
        const standsApart = /^\n?<!--[^]*\n[ \t]*-->$/.test(markdown.slice(Math.max(0, index - 1), end));
        const rest = standsApart ? REST_OF_PASSAGE : REST_BELOW_WORDS;
        rest.lastIndex = end;
        end += rest.exec(markdown)?.[0].length ?? 0;
      }
    }
    comments.push({ start: index, end });
    from = end;
  }
  return comments;
}

const SIGN = /!--|\]:/;

/**
 * The places of the signs that stand in code, where they are what somebody shows. The reader of markdown decides; where
 * its answer cannot be traced back to the text, nothing counts as code.
 */
function signsInCode(markdown: string): ReadonlySet<number> {
  const code = new Set<number>();
  if (!/`|~~~/.test(markdown)) return code;
  // As long as before, so that the places stay true.
  const text = markdown.replaceAll("\r\n", " \n").replaceAll("\r", "\n");
  for (const { start, token: block } of topLevelBlocks(text)) {
    const signs = Array.from(block.raw.matchAll(new RegExp(SIGN, "g")), ({ index }) => start + index);
    const comments = signs.filter((place) => text[place] === "!");
    const shown = commentsShownIn(block);
    const isKnown = shown.length === comments.length;
    if (isFenced(block)) signs.forEach((place) => code.add(place));
    else if (isKnown) comments.filter((_place, index) => shown[index]).forEach((place) => code.add(place));
    // A comment that goes on below this block hides what the reader takes for the beginning of code there.
    const last = comments.filter((place) => !code.has(place)).at(-1);
    if (last !== undefined && !block.raw.includes("-->", last - start)) break;
  }
  return code;
}

const isFenced = (token: Token): boolean => token.type === "code" && token["codeBlockStyle"] !== "indented";

/** For each sign of a comment in a block, whether it stands in code. */
function commentsShownIn(block: Token): boolean[] {
  const shown: boolean[] = [];
  void walkTokens([block], (token) => {
    // What holds others is read through them.
    if (token.type === "list" || token.type === "table" || ("tokens" in token && token.tokens)) return;
    const isShown = token.type === "codespan" || isFenced(token);
    shown.push(...Array.from(token.raw.matchAll(/!--/g), () => isShown));
  });
  return shown;
}
