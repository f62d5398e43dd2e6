/** Finds the wiki links of a text, or of a whole front matter. */
import { isMapping, isText } from "../../../common/unknown-values.ts";

export interface WikiLink {
  /** Brackets included. */
  raw: string;
  id: string;
  display: string | null;
}

/** In order, repeats included. No pattern is used: on a text of nothing but brackets one would take minutes. */
export function findWikiLinksInString(text: unknown): WikiLink[] {
  if (!isText(text)) return [];
  const links: WikiLink[] = [];
  let start = text.indexOf("[[");
  while (start >= 0) {
    if (text[start + 2] === "|") {
      start = text.indexOf("[[", start + 2);
      continue;
    }
    const close = text.indexOf("]", start);
    if (close < 0) break;
    const link = text[close + 1] === "]" ? readLink(text.slice(start, close + 2)) : null;
    if (link) links.push(link);
    start = text.indexOf("[[", close);
  }
  return links;
}

function readLink(raw: string): WikiLink | null {
  const bar = raw.indexOf("|");
  // In a table the bar is written `\|`, or it would end the cell.
  const id = (bar < 0 ? raw.slice(2, -2) : raw.slice(2, bar).replace(/\\$/, "")).trim();
  const label = bar < 0 ? null : raw.slice(bar + 1, -2);
  return id === "" || label === "" ? null : { raw, id, display: label?.trim() ?? null };
}

/** Adds the id of every link at any depth of the value. The keys of a map are not read. */
export function collectLinkIds(value: unknown, ids = new Set<string>()): Set<string> {
  if (Array.isArray(value)) for (const item of value) collectLinkIds(item, ids);
  else if (isMapping(value)) for (const item of Object.values(value)) collectLinkIds(item, ids);
  else for (const { id } of findWikiLinksInString(value)) ids.add(id);
  return ids;
}

/** The id in a value that may be a link or a bare id; empty when it names none. */
export function bareLinkId(value: string): string {
  const inner = value.trim().replace(/^\[\[/, "").replace(/\]\]$/, "");
  return (inner.split("|", 1)[0] ?? "").trim();
}
