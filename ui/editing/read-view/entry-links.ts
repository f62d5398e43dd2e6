/** What an entry is linked with, as far as the reader may know. */
import type { Backlink } from "../../store/backlinks.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  entryFieldsForThreshold,
  spoilerVisible,
  stripSpoilerBlocks,
  type SpoilerThreshold,
} from "../../store/rules/spoilers.ts";
import { extractWikiLinks, frontmatterLinkIds } from "../../store/rules/wiki-links.ts";

export interface LinkedEntry {
  id: string;
  /** Null when no entry has the id. */
  type: string | null;
  name: string;
  /** The reader chose not to see this entry; its name and type are not to be drawn. */
  hidden: boolean;
}

/** The entry without the fields and passages that the reader chose not to see. */
export function entryForThreshold(row: LoadedEntry, threshold: SpoilerThreshold): LoadedEntry {
  const { id, name, entry_type } = row.entry;
  return {
    ...row,
    entry: { ...entryFieldsForThreshold(row.entry, threshold), id, name, entry_type },
    body: stripSpoilerBlocks(row.body, threshold),
  };
}

/** The entries that this one links to, by name. */
export function linksOf(
  row: LoadedEntry,
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): LinkedEntry[] {
  // That there is a link gives away as much as the passage it stands in.
  const { entry, body } = entryForThreshold(row, threshold);
  const ids = new Set([...frontmatterLinkIds(entry), ...extractWikiLinks(body).map(({ id }) => id)]);
  ids.delete(entry.id);
  return inReadingOrder(
    [...ids].map((id) => {
      const target = findEntryById(entries, id);
      return {
        id,
        type: target?.type ?? null,
        name: target?.entry.name || id,
        hidden: target !== undefined && !spoilerVisible(target.entry["spoiler_level"], threshold),
      };
    }),
  );
}

/** The entries whose fields name this one. A mention in running text is not among them. */
export function mentionsOf(
  entryId: string,
  backlinks: readonly Backlink[],
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): LinkedEntry[] {
  const rows = backlinks.flatMap(({ sourceId, sourceType, sourceName, inBody }) => {
    const source = findEntryById(entries, sourceId, sourceType);
    if (inBody || !source) return [];
    if (!frontmatterLinkIds(entryFieldsForThreshold(source.entry, threshold)).has(entryId)) return [];
    const hidden = !spoilerVisible(source.entry["spoiler_level"], threshold);
    return { id: sourceId, type: sourceType, name: sourceName || sourceId, hidden };
  });
  return inReadingOrder(rows);
}

const { compare } = new Intl.Collator();

/** By name. Where a hidden entry stood among the others would tell how its name begins. */
function inReadingOrder(links: readonly LinkedEntry[]): LinkedEntry[] {
  return links.toSorted(
    (one, other) => Number(one.hidden) - Number(other.hidden) || compare(one.name, other.name),
  );
}
