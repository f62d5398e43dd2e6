import { addTo } from "../../common/groups.ts";
import { lazyValues } from "./lazy-map.ts";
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

/** The ids that an entry links to, its own among them. */
interface OutgoingLinks {
  inFrontmatter: readonly string[];
  inBody: readonly string[];
}

/** Rows are never changed in place, so what a row links to is read once in its life. */
const linksByRow = new WeakMap<LoadedEntry, OutgoingLinks>();

export function outgoingLinksOf(row: LoadedEntry): OutgoingLinks {
  const known = linksByRow.get(row);
  if (known) return known;
  const links = {
    inFrontmatter: [...frontmatterLinkIds(row.entry)],
    inBody: [...new Set(extractWikiLinks(row.body).map((link) => link.id))],
  };
  linksByRow.set(row, links);
  return links;
}

/**
 * The links that lead to each entry, by its id, sorted by the names of the entries they come from. A large world has
 * many times more links than entries, so a `Backlink` is made only when somebody asks for those of its target.
 */
export function computeBacklinks(rows: readonly LoadedEntry[]): ReadonlyMap<string, readonly Backlink[]> {
  const sources = new Map<string, LoadedEntry[]>();
  for (const row of inOrderOfNames(rows)) {
    const { inFrontmatter, inBody } = outgoingLinksOf(row);
    for (const id of new Set([...inFrontmatter, ...inBody])) {
      if (id !== row.entry.id) addTo(sources, id, row);
    }
  }
  return lazyValues(sources, (linking, id) => linking.map((row) => backlinkFrom(row, id)));
}

function backlinkFrom(row: LoadedEntry, id: string): Backlink {
  const { inFrontmatter, inBody } = outgoingLinksOf(row);
  return {
    sourceId: row.entry.id,
    sourceType: row.type,
    sourceName: row.entry.name,
    inFrontmatter: inFrontmatter.includes(id),
    inBody: inBody.includes(id),
  };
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
