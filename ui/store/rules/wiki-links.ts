/**
 * Links between entries: `[[id]]`, or `[[id|shown text]]`. The id is what stands before the bar, without the spaces
 * around it; a link without an id is no link. In a table the bar is written `\|`, or it would end the cell.
 */
import type { FrontMatter } from "../../../common/entries.ts";
import { linkTargetIn, replaceLinkTargets, WIKI_LINK } from "../../../common/wiki-links.ts";

const LINK_HERE = new RegExp(WIKI_LINK.source, "y");
const LINK_ALONE = new RegExp(`^\\s*${WIKI_LINK.source}\\s*$`);

export interface WikiLink {
  id: string;
  /** The text to show; absent when the link gives none. */
  display?: string;
}

export interface WikiLinkInText extends WikiLink {
  /** The place of the whole link in the text. */
  start: number;
  end: number;
}

export function wikiLink(id: string, display?: string): string {
  return display ? `[[${id}|${display}]]` : `[[${id}]]`;
}

/** Reads a value that is one link and nothing else, as the link fields of an entry hold it. */
export function parseWikiLink(value: unknown): WikiLink | null {
  if (typeof value !== "string") return null;
  const found = LINK_ALONE.exec(value);
  const id = linkTargetIn(found?.[1]);
  const display = found?.[2]?.trim();
  if (!id) return null;
  return display ? { id, display } : { id };
}

export function wikiLinkTarget(value: unknown): string | null {
  return parseWikiLink(value)?.id ?? null;
}

/** The links of a text, in order. */
export function extractWikiLinks(text: string): WikiLinkInText[] {
  const links: WikiLinkInText[] = [];
  // A plain search finds where a link may begin many times quicker than the pattern, and a world has megabytes of text.
  let start = text.indexOf("[[");
  while (start >= 0) {
    LINK_HERE.lastIndex = start;
    const found = LINK_HERE.exec(text);
    const end = found ? start + found[0].length : start + 1;
    const id = linkTargetIn(found?.[1]);
    const display = found?.[2]?.trim();
    if (id) links.push(display ? { id, display, start, end } : { id, start, end });
    start = text.indexOf("[[", end);
  }
  return links;
}

/** The ids that a record links to in any text at any depth, each once. */
export function frontmatterLinkIds(value: FrontMatter): Set<string> {
  const ids = new Set<string>();
  collectLinkIds(value, ids);
  return ids;
}

function collectLinkIds(value: unknown, ids: Set<string>): void {
  if (typeof value === "string") {
    for (const link of extractWikiLinks(value)) ids.add(link.id);
  } else if (Array.isArray(value)) {
    for (const item of value) collectLinkIds(item, ids);
  } else if (typeof value === "object" && value !== null) {
    for (const key in value) collectLinkIds((value as FrontMatter)[key], ids);
  }
}

/** How often a body links to each entry, in the order of the first links. */
export function countMentions(body: string): Map<string, number> {
  const mentions = new Map<string, number>();
  for (const { id } of extractWikiLinks(body)) mentions.set(id, (mentions.get(id) ?? 0) + 1);
  return mentions;
}

export interface RewrittenLinks<Value> {
  /** The same value when no link was rewritten. */
  value: Value;
  rewrites: number;
}

/** Points every link to one entry at another, in a text or in all texts of a nested value. Shown texts stay. */
export const rewriteWikiLinks = <Value>(value: Value, fromId: string, toId: string): RewrittenLinks<Value> =>
  retargetWikiLinks(value, new Map([[fromId, toId]]));

/** The same for many entries at once, so that no link is led on from one new id to the next. Null leaves links alone. */
export function retargetWikiLinks<Value>(
  value: Value,
  newIds: ReadonlyMap<string, string | null>,
): RewrittenLinks<Value> {
  let rewrites = 0;
  function rewrite(part: unknown): unknown {
    if (typeof part === "string") return rewriteText(part);
    if (Array.isArray(part)) return keepUnchanged(part, part.map(rewrite));
    if (typeof part !== "object" || part === null || Object.getPrototypeOf(part) !== Object.prototype) {
      return part;
    }
    const pairs = Object.entries(part).map(([key, inner]) => [key, rewrite(inner)] as const);
    return pairs.every(([key, inner]) => (part as FrontMatter)[key] === inner)
      ? part
      : Object.fromEntries(pairs);
  }
  const rewriteText = (text: string): string =>
    replaceLinkTargets(text, (id) => {
      const toId = newIds.get(id) ?? null;
      if (toId !== null) rewrites += 1;
      return toId;
    });
  return { value: rewrite(value) as Value, rewrites };
}

function keepUnchanged(before: readonly unknown[], after: unknown[]): readonly unknown[] {
  return after.every((item, index) => item === before[index]) ? before : after;
}
