/**
 * A passage for one audience is a quote that opens with a tag: `> [audience:dm]`, `> [audience:player:UID]`, or with a
 * spoiler level after a space, `> [audience:party teased]`. What cannot be read is withheld, never guessed at.
 */
import { type Audience, audienceFromKey, audienceReaches, type Roster } from "./audiences.ts";
import { readLines } from "../marked-quotes.ts";
import type { SpoilerThreshold } from "../settings.ts";
import { SPOILER_LEVELS, spoilerVisible } from "../spoiler-levels.ts";
import { isOneOf } from "../unknown-values.ts";

export interface TagProblem {
  /** From 1. */
  line: number;
  text: string;
  reason:
    | "unparsable-tag"
    | "unknown-audience-kind"
    | "missing-audience-uid"
    | "unexpected-audience-uid"
    | "unknown-spoiler-level";
}

/** Anywhere in a line: whoever wrote it meant to keep something back. */
const LOOKS_LIKE_A_TAG = /\[\s*audience\s*:/i;
/** Editors of markdown may put a backslash before each bracket. */
const TAG = /^\s*>\s*\\?\[audience:([a-z]+)(?::([^\s\]\\]*))?(?:\s+([^\s\]\\]+))?\s*\\?\](.*)$/is;

export const linesOf = (text: string): string[] => text.split(/\r\n|[\r\n]/);

export function readTagAudience(kind: string, uid: string | undefined): Audience | null {
  return audienceFromKey(uid === undefined ? kind.toLowerCase() : `${kind.toLowerCase()}:${uid}`);
}

function readTag(line: string): { audience: Audience; level: string; rest: string } | TagProblem["reason"] {
  const [, kind, uid, level = "public", rest = ""] = TAG.exec(line) ?? [];
  if (kind === undefined || LOOKS_LIKE_A_TAG.test(rest)) return "unparsable-tag";
  const audience = readTagAudience(kind, uid);
  if (audience) {
    const known = level.toLowerCase();
    return isOneOf(SPOILER_LEVELS, known)
      ? { audience, level: known, rest: rest.trim() }
      : "unknown-spoiler-level";
  }
  if (/^(?:group|player)$/i.test(kind)) return "missing-audience-uid";
  return readTagAudience(kind, undefined) ? "unexpected-audience-uid" : "unknown-audience-kind";
}

export function audienceTagProblems(text: string): TagProblem[] {
  if (!LOOKS_LIKE_A_TAG.test(text)) return [];
  return linesOf(text).flatMap((line, index) => {
    const tag = LOOKS_LIKE_A_TAG.test(line) ? readTag(line) : null;
    return typeof tag === "string" ? [{ line: index + 1, text: line, reason: tag }] : [];
  });
}

/**
 * Keeps of each line what `judge` answers. Where it answers null, the lines that go on with its words go too. Comments are
 * left out: without those lines, the others can read as code, which shows the comments in it.
 */
export function withoutPassages(text: string, judge: (line: string) => readonly string[] | null) {
  const { lines, continuesQuote } = readLines(text);
  const kept: string[] = [];
  let isWithholding = false;
  let hidBytes = false;
  for (const [index, { words }] of lines.entries()) {
    if (isWithholding && continuesQuote(index)) continue;
    const judged = judge(words);
    isWithholding = judged === null;
    hidBytes ||= isWithholding;
    kept.push(...(judged ?? []));
  }
  return { text: kept.join("\n"), hidBytes };
}

export function textForAudience(
  text: string,
  audience: Audience,
  roster: Roster,
  threshold: SpoilerThreshold,
): { text: string; hidBytes: boolean } {
  // Nearly every text of a world is like this, and stays the same string.
  if (!text.includes("\r") && !LOOKS_LIKE_A_TAG.test(text)) return { text, hidBytes: false };
  return withoutPassages(text, (line) => {
    if (!LOOKS_LIKE_A_TAG.test(line)) return [line];
    const tag = readTag(line);
    if (typeof tag === "string") return null;
    if (!spoilerVisible(tag.level, threshold) || !audienceReaches(tag.audience, audience, roster))
      return null;
    return tag.rest === "" ? [] : [`> ${tag.rest}`];
  });
}

/** The text for its writer, who reads every passage: what `words` answers stands in place of each tag. */
export function withTagsInWords(text: string, words: (audience: Audience) => string): string {
  if (!LOOKS_LIKE_A_TAG.test(text)) return text;
  return linesOf(text)
    .map((line) => {
      const tag = readTag(line);
      return typeof tag === "string" ? line : `> ${words(tag.audience)}${tag.rest}`;
    })
    .join("\n");
}

export function isForTheGameMaster(line: string): boolean {
  const tag = readTag(line);
  return typeof tag !== "string" && tag.audience.kind === "dm";
}
