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
 * The links that lead to an entry, sorted by the names of the entries they come from; undefined when there are none.
 * Once the rows' links have been read, looking through a large world takes a few milliseconds, and an index of all links
 * would have to be made anew after every save.
 */
export interface Backlinks {
  get(id: string): readonly Backlink[] | undefined;
}

export function computeBacklinks(rows: readonly LoadedEntry[]): Backlinks {
  const known = new Map<string, readonly Backlink[]>();
  return {
    get(id) {
      let links = known.get(id);
      if (!links) {
        links = rows
          .flatMap((row) => backlinkFrom(row, id) ?? [])
          .toSorted(({ sourceName: one }, { sourceName: other }) => compareNames(one, other));
        known.set(id, links);
      }
      return links.length > 0 ? links : undefined;
    },
  };
}

const { compare: compareNames } = new Intl.Collator();

function backlinkFrom(row: LoadedEntry, id: string): Backlink | null {
  if (!linksByRow.has(row) && !mayLinkTo(row, id)) return null;
  const links = outgoingLinksOf(row);
  const inFrontmatter = links.inFrontmatter.includes(id);
  const inBody = links.inBody.includes(id);
  if (row.entry.id === id || !(inFrontmatter || inBody)) return null;
  return { sourceId: row.entry.id, sourceType: row.type, sourceName: row.entry.name, inFrontmatter, inBody };
}

/** Just after its opening, the links of a large world have not been read yet, and take longer than a look at the texts. */
function mayLinkTo(row: LoadedEntry, id: string): boolean {
  // In a text, an accent may stand apart from its letter.
  return !/^[\0-\x7f]*$/.test(id) || row.body.includes(id) || frontmatterLinkIds(row.entry).has(id);
}
