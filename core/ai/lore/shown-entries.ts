/** A model may repeat whatever it is given, so under the spoiler filter it is given only what the reader sees. */
import type { FrontMatter, ParsedEntry } from "../../../common/entries.ts";
import type { SpoilerThreshold } from "../../../common/settings.ts";
import { HIDDEN_ENTRY, spoilerVisible } from "../../../common/spoiler-levels.ts";
import { entryFieldsForThreshold, stripSpoilerBlocks } from "../../../common/spoilers.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
import { findWikiLinksInString } from "./link-finder.ts";

export function shownEntries(
  entries: readonly ParsedEntry[],
  threshold: SpoilerThreshold,
): readonly ParsedEntry[] {
  if (threshold === "all") return entries;
  const isShown = ({ frontmatter }: ParsedEntry) => spoilerVisible(frontmatter["spoiler_level"], threshold);
  const hiddenIds = new Set(entries.filter((entry) => !isShown(entry)).map(({ id }) => id));
  return entries.filter(isShown).map((entry) => ({
    ...entry,
    frontmatter: withoutLinksInFields(entryFieldsForThreshold(entry.frontmatter, threshold), hiddenIds),
    body: withoutLinks(stripSpoilerBlocks(entry.body, threshold), hiddenIds),
  }));
}

/** A link's id and its words both name what it leads to. */
function withoutLinks(text: string, ids: ReadonlySet<string>): string {
  const links = findWikiLinksInString(text).filter(({ id }) => ids.has(id));
  return [...new Set(links.map(({ raw }) => raw))].reduce(
    (rest, link) => rest.replaceAll(link, HIDDEN_ENTRY),
    text,
  );
}

function withoutLinksInFields(fields: FrontMatter, ids: ReadonlySet<string>): FrontMatter {
  const masked = (value: unknown): unknown => {
    // A field may refer to an entry by its bare id.
    if (isText(value)) return ids.has(value) ? HIDDEN_ENTRY : withoutLinks(value, ids);
    if (Array.isArray(value)) return value.map(masked);
    return isMapping(value) ? withoutLinksInFields(value, ids) : value;
  };
  return Object.fromEntries(Object.entries(fields).map(([key, value]) => [key, masked(value)]));
}
