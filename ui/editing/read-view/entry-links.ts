/** What an entry is linked with, as far as the reader may know. */
import type { FrontMatter } from "../../../common/entries.ts";
import { isLinkField, linkedTypes, type Schema } from "../../../common/schemas.ts";
import type { Backlink } from "../../store/backlinks.ts";
import { findEntryById, findLinkedEntry } from "../../store/entry-index.ts";
import { entryKey } from "../../store/loaded-entry.ts";
import { CONNECTED_TYPES } from "../../store/rules/connection-types.ts";
import { salvageMapPins } from "../../store/rules/map-pins.ts";
import { entryFieldsForThreshold } from "../../store/rules/spoilers.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import {
  isEntryHidden,
  leadsToHidden,
  shownEntry,
  type Reader,
  type ShownEntry,
} from "../../store/rules/visible-entries.ts";
import { extractWikiLinks, frontmatterLinkIds } from "../../store/rules/wiki-links.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import { pickExcerpt } from "./pick-excerpt.ts";

export interface LinkedEntry {
  id: string;
  /** Null when no entry has the id. */
  type: string | null;
  name: string;
  /** The reader chose not to see this entry; its name and type are not to be drawn. */
  hidden: boolean;
  /** The passage of one of its long texts in which it names the entry at hand. */
  passage?: string | undefined;
}

/** A map's pins name their entries by bare ids, which are no links to anything else that reads its fields. */
function pinnedIds(type: string, fields: FrontMatter): string[] {
  if (type !== "map") return [];
  return salvageMapPins(fields["pins"])
    .pins.flatMap(({ linked_entry, linked_entries = [] }) => [linked_entry, ...linked_entries])
    .map(linkedId)
    .filter(Boolean);
}

export interface LinkedWorld extends Reader {
  schemas: readonly Schema[];
}

/** The types that the links of a field are for, where it says so: entries of two types can share an id. */
function typesLinkedBy(type: string, fieldId: string, schemas: readonly Schema[]) {
  const field = schemaOf(schemas, type)?.fields.find(({ id }) => id === fieldId);
  if (field?.type === "relationship_list") return CONNECTED_TYPES;
  return field && isLinkField(field) ? linkedTypes(field) : undefined;
}

/** The entries that this one links to, by name. */
export function linksOf(row: ShownEntry, { entries, schemas, threshold }: LinkedWorld): LinkedEntry[] {
  const { entry, body } = row;
  const links = new Map<string, LinkedEntry>();
  const isHidden = leadsToHidden({ entries, threshold });
  const add = (ids: Iterable<string>, types?: readonly string[]) => {
    for (const id of ids) {
      const target = findLinkedEntry(entries, id, types);
      const type = target?.type ?? null;
      if (id === entry.id && (type === null || type === row.type)) continue;
      const hidden = isHidden(id, types);
      links.set(entryKey(type ?? "", id), { id, type, name: target?.entry.name || id, hidden });
    }
  };
  for (const [fieldId, value] of Object.entries(entry))
    add(frontmatterLinkIds({ value }), typesLinkedBy(row.type, fieldId, schemas));
  add(pinnedIds(row.type, entry));
  add(extractWikiLinks(body).map(({ id }) => id));
  return inReadingOrder([...links.values()]);
}

/** The entries whose fields or pins name this one. A mention in running text is not among them. */
export function mentionsOf(
  { type: ownType, entry: { id: entryId } }: ShownEntry,
  backlinks: readonly Backlink[],
  world: LinkedWorld,
): LinkedEntry[] {
  const { entries, schemas, threshold } = world;
  const isMeantBy = (sourceType: string, fieldId: string): boolean => {
    const types = typesLinkedBy(sourceType, fieldId, schemas);
    return types === undefined || findLinkedEntry(entries, entryId, types)?.type === ownType;
  };
  const rows = backlinks.flatMap(({ sourceId, sourceType, sourceName, inBody }) => {
    const source = findEntryById(entries, sourceId, sourceType);
    if (inBody || !source) return [];
    const hidden = isEntryHidden(source, threshold);
    // That a hidden entry names this one is told, without its name.
    const shown = hidden ? entryFieldsForThreshold(source.entry, threshold) : shownEntry(source, world).entry;
    const naming = Object.entries(shown).filter(([, value]) => frontmatterLinkIds({ value }).has(entryId));
    if (!naming.some(([fieldId]) => isMeantBy(sourceType, fieldId))) return [];
    const passage = hidden ? undefined : passageNaming(entryId, shown);
    return { id: sourceId, type: sourceType, name: sourceName || sourceId, hidden, passage };
  });
  const maps = entries.flatMap((map) => {
    const { type, entry } = map;
    if (type !== "map" || entry.id === entryId) return [];
    const isListed = rows.some((row) => row.type === type && row.id === entry.id);
    if (isListed || !pinnedIds(type, entryFieldsForThreshold(entry, threshold)).includes(entryId)) return [];
    const hidden = isEntryHidden(map, threshold);
    return { id: entry.id, type, name: entry.name || entry.id, hidden };
  });
  return inReadingOrder([...rows, ...maps]);
}

/** A field that holds nothing but the link has no passage. */
function passageNaming(id: string, fields: FrontMatter): string | undefined {
  for (const text of textsIn(Object.values(fields))) {
    const link = extractWikiLinks(text).find((one) => one.id === id);
    const written = link && text.slice(link.start, link.end);
    if (written && written !== text.trim()) return pickExcerpt(text, written).text;
  }
  return undefined;
}

const { compare } = new Intl.Collator();

/** By name. Where a hidden entry stood among the others would tell how its name begins. */
function inReadingOrder(links: readonly LinkedEntry[]): LinkedEntry[] {
  return links.toSorted(
    (one, other) => Number(one.hidden) - Number(other.hidden) || compare(one.name, other.name),
  );
}
