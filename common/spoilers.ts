/**
 * What the audience must not see yet: whole entries by their spoiler level, passages of prose by spoiler blocks, single
 * fields by the entry's `field_spoilers`.
 */

import type { FrontMatter } from "./entries.ts";
import { BEAT_LINE } from "./markdown-comments.ts";
import { readLines, type WrittenLine } from "./marked-quotes.ts";
import type { SpoilerThreshold } from "./settings.ts";
import { rankOf, SPOILER_LEVELS, type SpoilerLevel, spoilerVisible } from "./spoiler-levels.ts";
import { isMapping } from "./unknown-values.ts";

export const FIELD_SPOILERS_KEY = "field_spoilers";

/** Keys the user is never offered to hide one by one. */
export const UNHIDEABLE_FIELDS: ReadonlySet<string> = new Set([
  "id",
  "name",
  "entry_type",
  "object_uid",
  "spoiler_level",
  "spoiler_reveal",
  "images",
  FIELD_SPOILERS_KEY,
  "updated",
  "stub",
  "pack_origin",
]);

/** Fields without an eye of their own, and the one whose eye hides them too: they would tell what it keeps. */
const HIDDEN_WITH: ReadonlyMap<string, string> = new Map([
  ["class_stats", "classes"],
  ["class_values", "classes"],
  ["class_entries", "classes"],
  ["class_show_total", "classes"],
  ["faction_memberships", "factions"],
  ["recurrence", "date_start"],
  ["tenures", "roles"],
  ["members", "roles"],
]);

export const HIDDEN_BLOCK_MARKER = "[spoiler:hidden]";

/** Whether an entry's `world` passes the world filter; "all" and an empty filter let every entry pass. */
export function matchesWorldFilter(world: unknown, filter: string | null | undefined): boolean {
  return !filter || filter === "all" || world === filter;
}

export function filterBySpoiler<Item extends { spoiler_level?: unknown }>(
  items: readonly Item[] | null | undefined,
  threshold: SpoilerThreshold,
): Item[] {
  return (items ?? []).filter((item) => spoilerVisible(item.spoiler_level, threshold));
}

/** A spoiler block in a text, from its marker line to the end of its last line. */
export interface SpoilerBlock {
  start: number;
  end: number;
  level: string;
}

export type SpoilerPart =
  | { kind: "prose"; markdown: string }
  | { kind: "spoiler"; level: string; markdown: string };

/**
 * However far in it stands, also in an item, a footnote or another quote. In a screenplay, a passage of one line stands
 * behind a "!", and behind two where one was typed. Editors of markdown may put a backslash before each bracket, and go on
 * showing the passage as hidden. A heading is one also by the line below it, which the writer may have meant as a line
 * across the page.
 */
const MARKER =
  /^(\s*(?:(?:>|[-*+]|\d+[.)]|\[\^[^\s[\]]+\]:)\s*)*)(?:!+\s*(?:>\s*)*)?\\?>\s*(#{1,6}\s+)?\\?\[spoiler:(\w+)\\?\] ?/;
/** Of a footnote, too, when a passage is the first that stands in it. */
const SIGN_OF_ITEM = /^\s*(?:(?:[-*+]|\d+[.)]|\[\^[^\s[\]]+\]:)[ \t]+)+(?=>)/;
/** In a quote that goes on without a ">". */
const BARE_MARKER = /^(\s*)()\\?\[spoiler:(\w+)\\?\] ?/;
const QUOTE_PREFIX = /^([ \t]*)()(?:!+[ \t]*)?> ?/;

interface Line extends WrittenLine {
  /** The level of the block the line belongs to; null in prose. */
  level: string | null;
  opens: boolean;
}

/**
 * The lines of a text, each with the block it is in. A quote that goes on after a marker belongs to its block, except
 * that a marker which hides more starts a block of its own: nothing is shown because of what stands above it.
 */
function linesOf(text: string): Line[] {
  const { lines, isQuoted, continuesQuote } = readLines(text);
  let level: string | null = null;
  return lines.map((line, index) => {
    if (level !== null && !continuesQuote(index)) level = null;
    const bare = BARE_MARKER.exec(line.words);
    const [, , , marker] = (bare && isQuoted(index) ? bare : MARKER.exec(line.words)) ?? [];
    const marked = marker?.toLowerCase();
    const opens = marked !== undefined && (level === null || rankOf(marked) > rankOf(level));
    if (opens) level = marked;
    return { ...line, level, opens };
  });
}

/** What the quote is in stays around its words. A passage that was put into another one can still have its marker. */
const withoutPrefix = (line: string): string =>
  line.replace([MARKER, BARE_MARKER].find((marker) => marker.test(line)) ?? QUOTE_PREFIX, "$1$2");

/**
 * The lines that show. Where an item begins with a hidden passage, its sign passes on to what follows in it, which would
 * read as code without.
 */
function shownLines(lines: readonly Line[], threshold: SpoilerThreshold): Line[] {
  const shown: Line[] = [];
  let sign = "";
  for (const line of lines) {
    const { level, opens, words } = line;
    // What belongs to a footnote stands four spaces in.
    const width = sign.replace(/\[\S+\s+/g, "    ").length;
    const isInItem = words.slice(0, width).trim() === "";
    if (level !== null && !spoilerVisible(level, threshold)) {
      const own = opens ? (SIGN_OF_ITEM.exec(words)?.[0] ?? "") : "";
      if (opens) sign = isInItem ? sign + own.slice(width) : own;
    } else if (sign === "" || words.trim() === "") shown.push(line);
    else {
      const text = isInItem ? sign + words.slice(width) : line.text;
      shown.push({ ...line, text, words: isInItem ? text : words });
      sign = "";
    }
  }
  return shown;
}

/** The text without the blocks that do not show. Carriage returns are not kept. */
export function stripSpoilerBlocks(text: string, threshold: SpoilerThreshold): string {
  if (!text.includes("[spoiler:")) return text.replaceAll("\r\n", "\n");
  const lines = linesOf(text);
  const shown = shownLines(lines, threshold);
  // Without the hidden lines, the others can read as code, which shows the comments in it.
  const isCut = shown.length < lines.length;
  // Nor do all who show the text take its comments out, and one may hold a whole passage.
  const markersIn = (words: string) => words.split("[spoiler:").length;
  const holdsPassage = (line: Line) => markersIn(line.text) > markersIn(line.words);
  return shown
    .map((line) =>
      threshold !== "all" && (isCut || holdsPassage(line)) && line.text.search(BEAT_LINE) < 0
        ? line.words
        : line.text,
    )
    .join("\n");
}

export function splitSpoilerBlocks(text: string): SpoilerPart[] {
  const parts: { level: string | null; lines: string[] }[] = [];
  for (const line of linesOf(text)) {
    const current = parts.at(-1);
    const content = line.level === null ? line.text : withoutPrefix(line.text.trimStart());
    if (current && !line.opens && current.level === line.level) current.lines.push(content);
    else parts.push({ level: line.level, lines: [content] });
  }
  return parts.map(({ level, lines }) => {
    const markdown = lines.join("\n");
    return level === null ? { kind: "prose", markdown } : { kind: "spoiler", level, markdown };
  });
}

export function spoilerBlocks(text: string): SpoilerBlock[] {
  if (!text.includes("[spoiler:")) return [];
  const blocks: SpoilerBlock[] = [];
  for (const line of linesOf(text)) {
    if (line.level === null) continue;
    const end = line.start + line.text.length;
    if (line.opens) blocks.push({ start: line.start, end, level: line.level });
    else blocks.at(-1)!.end = end;
  }
  return blocks;
}

/** The block that holds the whole range, or null. */
export function spoilerBlockAt(text: string, from: number, to = from): SpoilerBlock | null {
  return spoilerBlocks(text).find(({ start, end }) => start <= from && to <= end) ?? null;
}

/** The text with one block turned back into plain prose. What a quote in it hides by a marker of its own stays hidden. */
export function unwrapSpoilerBlock(text: string, block: Pick<SpoilerBlock, "start" | "end">): string {
  const shown = (line: string, index: number) => {
    const inner = line.replace(QUOTE_PREFIX, "$1");
    return index > 0 && MARKER.test(inner) ? inner : withoutPrefix(line);
  };
  return text.slice(0, block.start) + proseOf(text, block, shown) + text.slice(block.end);
}

export function unwrapSpoilerBlocks(text: string): string {
  let open = "";
  let from = 0;
  for (const block of spoilerBlocks(text)) {
    open += text.slice(from, block.start) + proseOf(text, block);
    from = block.end;
  }
  return open + text.slice(from);
}

function proseOf(
  text: string,
  { start, end }: Pick<SpoilerBlock, "start" | "end">,
  shown: (line: string, index: number) => string = withoutPrefix,
): string {
  const prose = text.slice(start, end).split("\n").map(shown);
  if (prose[0]!.trim() === "") prose.shift();
  return prose.join("\n");
}

/** A field's own level; "unreadable" when something is stored that is no level, and null when nothing is. */
export function fieldSpoilerLevel(entry: FrontMatter, key: string): SpoilerLevel | "unreadable" | null {
  const levels = entry[FIELD_SPOILERS_KEY];
  if (!isMapping(levels) || !Object.hasOwn(levels, key)) return null;
  const stored = levels[key];
  const text = typeof stored === "string" ? stored.toLowerCase() : stored;
  return SPOILER_LEVELS.find((level) => level === text) ?? "unreadable";
}

export function isHiddenLevel(level: ReturnType<typeof fieldSpoilerLevel>): boolean {
  return level !== null && level !== "public";
}

/** The new `field_spoilers` after hiding a field, or showing a hidden one; null when the entry needs none. */
export function toggleFieldHidden(entry: FrontMatter, key: string): Record<string, unknown> | null {
  const stored = entry[FIELD_SPOILERS_KEY];
  const others = Object.entries(isMapping(stored) ? stored : {}).filter(([field]) => field !== key);
  if (!isHiddenLevel(fieldSpoilerLevel(entry, key))) others.push([key, "hidden"]);
  return others.length === 0 ? null : Object.fromEntries(others);
}

export function fieldVisible(entry: FrontMatter, key: string, threshold: SpoilerThreshold): boolean {
  const level = fieldSpoilerLevel(entry, key);
  const leader = HIDDEN_WITH.get(key);
  return (
    level !== "unreadable" &&
    spoilerVisible(level, threshold) &&
    (leader === undefined || fieldVisible(entry, leader, threshold))
  );
}

/**
 * The value with `strip` applied to every text in it that holds spoiler or audience markup. What is blank afterwards is
 * dropped: from its list or record, or altogether, which answers undefined. An untouched value is returned as it is.
 */
export function stripAudienceMarkup(value: unknown, strip: (text: string) => string): unknown {
  if (typeof value === "string") {
    if (!value.includes("[spoiler:") && !value.includes("[audience:")) return value;
    const shown = strip(value);
    return shown.trim() === "" ? undefined : shown;
  }
  if (Array.isArray(value)) {
    const items = value.map((item: unknown) => stripAudienceMarkup(item, strip));
    if (items.every((item, index) => item === value[index])) return value;
    return items.filter((item, index) => item !== undefined || value[index] === undefined);
  }
  if (isMapping(value)) {
    const fields = Object.entries(value).map(
      ([key, field]) => [key, stripAudienceMarkup(field, strip)] as const,
    );
    if (fields.every(([key, field]) => field === value[key])) return value;
    return Object.fromEntries(
      fields.filter(([key, field]) => field !== undefined || value[key] === undefined),
    );
  }
  return value;
}

/** An entry's front matter as a viewer with this threshold may see it. */
export function entryFieldsForThreshold(entry: FrontMatter, threshold: SpoilerThreshold): FrontMatter {
  const shown: [string, unknown][] = [];
  const levels: [string, unknown][] = [];
  const stored = entry[FIELD_SPOILERS_KEY];
  for (const [key, value] of Object.entries(entry)) {
    if (key === FIELD_SPOILERS_KEY || !fieldVisible(entry, key, threshold)) continue;
    const stripped = stripAudienceMarkup(value, (text) => stripSpoilerBlocks(text, threshold));
    if (stripped === undefined && value !== undefined) continue;
    shown.push([key, stripped]);
    if (isMapping(stored) && Object.hasOwn(stored, key)) levels.push([key, stored[key]]);
  }
  if (levels.length > 0) shown.push([FIELD_SPOILERS_KEY, Object.fromEntries(levels)]);
  return Object.fromEntries(shown);
}
