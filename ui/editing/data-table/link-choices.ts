/*
 * Works out what a link cell can offer and what its value becomes when a link is added or removed.
 * Nothing here changes the value passed in: the caller gets a new one to store. Stored links are
 * compared by the id that `linkedId` takes from them, and new ones are written with `wikiLink`.
 */
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { linkedTypes, type LinkField, type LinkListField } from "../../../common/schemas.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { linkedId, textsOf } from "../../store/rules/stored-shapes.ts";

type TableLinkField = LinkField | LinkListField;

const MOST_OFFERED = 40;

export const linksOf = (value: unknown): string[] => textsOf(value) ?? [];

/** The type whose entries the field names; undefined when it may name several. */
export function targetTypeOf(field: TableLinkField): string | undefined {
  // `["place"]` gives "place". Two types, no types or a blank name give undefined.
  const [only, ...others] = linkedTypes(field) ?? [];
  return others.length === 0 ? only?.trim() || undefined : undefined;
}

/** The entries that can still be linked and whose name holds the text. */
export function linkChoices(
  field: TableLinkField,
  value: unknown,
  entries: readonly AnyEntry[],
  text: string,
): AnyEntry[] {
  // An empty search folds to an empty text, which every name includes, so the first entries up to
  // the limit are offered.
  const wanted = foldForSearch(text.trim());
  const linked = new Set(linksOf(value).map(linkedId));
  const found: AnyEntry[] = [];
  for (const row of allowedEntries(field, entries)) {
    if (linked.has(row.entry.id) || !foldForSearch(row.entry.name).includes(wanted)) continue;
    found.push(row);
    if (found.length === MOST_OFFERED) break;
  }
  return found;
}

function allowedEntries(field: TableLinkField, entries: readonly AnyEntry[]): readonly AnyEntry[] {
  const { source_mode, allowed_entries = [] } = field;
  const { byType, byId } = entryIndexOf(entries);
  // Keeps the order in which the field lists its entries; ids without an entry drop out.
  if (source_mode === "entries") return allowed_entries.flatMap((id) => byId.get(id) ?? []);
  return linkedTypes(field)?.flatMap((type) => byType.get(type) ?? []) ?? entries;
}

export function withLink(field: TableLinkField, value: unknown, id: string): unknown {
  // A list is not checked for duplicates here; `linkChoices` already leaves out what is linked.
  return field.type === "link_list" ? [...linksOf(value), wikiLink(id)] : wikiLink(id);
}

/** An emptied field has no value at all. */
export function withoutLink(field: TableLinkField, value: unknown, position: number): unknown {
  if (field.type === "link") return undefined;
  const left = linksOf(value).toSpliced(position, 1);
  return left.length === 0 ? undefined : left;
}
