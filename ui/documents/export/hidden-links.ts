/**
 * An id says as much as a name. So what travels does not name the entries that stay behind for being hidden: a link in a
 * text becomes the words that stand for them everywhere, and a field that only refers to one goes.
 */
import type { BundleEntry } from "../../../common/documents/export-bundle.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { bareReferencesOf } from "../../../common/entry-references.ts";
import { withLinksHidden } from "../../../common/page-links.ts";
import { isLinkField, type SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { entriesMeantBy } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { extractWikiLinks, frontmatterLinkIds, wikiLinkTarget } from "../../store/rules/wiki-links.ts";

export function linkedIds({ frontmatter, body }: BundleEntry): string[] {
  return [...new Set([...frontmatterLinkIds(frontmatter), ...extractWikiLinks(body).map(({ id }) => id)])];
}

/**
 * The ids by which something hidden can be named. A link tells no type: where an open entry shares the id, the words of the
 * link may still be about the hidden one.
 */
export function idsNaming(hidden: readonly LoadedEntry[], entries: readonly LoadedEntry[]): Set<string> {
  const named = hidden.filter((row) => entriesMeantBy(entries, row.entry.id).includes(row));
  return new Set(named.map(({ entry }) => entry.id));
}

/** `fields` are those of the entry's type. In its links, an id that somebody wrote by hand may stand bare. */
export function withoutLinksTo(
  hiddenIds: ReadonlySet<string>,
  entry: BundleEntry,
  fields: readonly SchemaFieldDef[] = [],
): BundleEntry {
  if (hiddenIds.size === 0) return entry;

  const inText = (text: string): string => withLinksHidden(text, (id) => hiddenIds.has(id));
  const isHiddenLink = (value: unknown) => hiddenIds.has(wikiLinkTarget(value) ?? "");
  /** A pin, a relationship, a member: its label, role and notes are about the hidden one. */
  const standsForHidden = (item: unknown): boolean => {
    if (!isMapping(item)) return false;
    const bare = bareReferencesOf(item, null);
    return Object.entries(item).some(
      ([key, part]) =>
        isHiddenLink(part) || (typeof part === "string" && Object.hasOwn(bare, key) && hiddenIds.has(part)),
    );
  };
  const inValue = (value: unknown): unknown => {
    if (typeof value === "string") return isHiddenLink(value) ? undefined : inText(value);
    if (Array.isArray(value))
      return value
        .filter((item) => !standsForHidden(item))
        .map(inValue)
        .filter((item) => item !== undefined);
    if (!isMapping(value)) return value;
    const bare = bareReferencesOf(value, null);
    return inFields(value, (part, key) => (Object.hasOwn(bare, key) ? inIds(part) : inValue(part)));
  };
  const inIds = (value: unknown): unknown => {
    if (Array.isArray(value)) return value.map(inIds).filter((item) => item !== undefined);
    return typeof value === "string" && hiddenIds.has(value) ? undefined : inValue(value);
  };

  const links = new Set(fields.filter(isLinkField).map(({ id }) => id));
  const frontmatter = inFields(entry.frontmatter, (value, key) =>
    links.has(key) ? inIds(value) : inValue(value),
  );
  return { ...entry, frontmatter, body: inText(entry.body) };
}

function inFields(record: FrontMatter, change: (value: unknown, key: string) => unknown): FrontMatter {
  const pairs = Object.entries(record).map(([key, value]) => [key, change(value, key)] as const);
  return Object.fromEntries(pairs.filter(([, value]) => value !== undefined));
}
