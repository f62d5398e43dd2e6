import type { LoadedEntry } from "./loaded-entry.ts";
import { extractWikiLinks, frontmatterLinkIds } from "./rules/wiki-links.ts";

/** One entry that links to another, however often it does. */
export interface Backlink {
  sourceId: string;
  sourceType: string;
  sourceName: string;
  inFrontmatter: boolean;
  inBody: boolean;
}

interface OutgoingLink {
  targetId: string;
  /** How the target sees it. */
  backlink: Backlink;
}

/** Rows are never changed in place, so what a row links to is read once in its life. */
const linksByRow = new WeakMap<LoadedEntry, readonly OutgoingLink[]>();

/** The entries that one links to, each once and itself among them. */
export function outgoingLinksOf(row: LoadedEntry): readonly OutgoingLink[] {
  const known = linksByRow.get(row);
  if (known) return known;
  const inFrontmatter = frontmatterLinkIds(row.entry);
  const inBody = new Set(extractWikiLinks(row.body).map((link) => link.id));
  const links = [...new Set([...inFrontmatter, ...inBody])].map((targetId) => ({
    targetId,
    backlink: {
      sourceId: row.entry.id,
      sourceType: row.type,
      sourceName: row.entry.name,
      inFrontmatter: inFrontmatter.has(targetId),
      inBody: inBody.has(targetId),
    },
  }));
  linksByRow.set(row, links);
  return links;
}

/** The links that lead to each entry, by its id, sorted by the names of the entries they come from. */
export function computeBacklinks(rows: readonly LoadedEntry[]): Map<string, Backlink[]> {
  const byTarget = new Map<string, Backlink[]>();
  for (const row of inOrderOfNames(rows)) {
    for (const { targetId, backlink } of outgoingLinksOf(row)) {
      if (targetId === row.entry.id) continue;
      const list = byTarget.get(targetId);
      if (list) list.push(backlink);
      else byTarget.set(targetId, [backlink]);
    }
  }
  return byTarget;
}

const { compare: compareTexts } = new Intl.Collator();
let latestOrder: readonly LoadedEntry[] = [];

/** Begins with the order of the last time, in which a save has moved next to nothing: that is sorted in no time. */
function inOrderOfNames(rows: readonly LoadedEntry[]): readonly LoadedEntry[] {
  const remaining = new Set(rows);
  const known = latestOrder.filter((row) => remaining.delete(row));
  latestOrder = [...known, ...remaining].sort(
    (a, b) => compareTexts(a.entry.name, b.entry.name) || compareTexts(a.relativePath, b.relativePath),
  );
  return latestOrder;
}
