import type { FrontMatter } from "./entries.ts";
import type { SpoilerThreshold } from "./settings.ts";
import { spoilerVisible } from "./spoiler-levels.ts";
import { entryFieldsForThreshold, fieldVisible } from "./spoilers.ts";
import { isMapping, textOrEmpty } from "./unknown-values.ts";
import { replaceLinkTargets } from "./wiki-links.ts";

/** The ids of the characters who hide their ties. Tavro writes each tie into both of its ends, and the other one would tell. */
export const closedFamilies = (
  characters: readonly FrontMatter[],
  threshold: SpoilerThreshold,
): ReadonlySet<string> =>
  new Set(
    characters
      .filter((character) => !fieldVisible(character, "relationships", threshold))
      .map(({ id }) => textOrEmpty(id)),
  );

export function isTieShown(
  { person, spoiler_level }: FrontMatter,
  threshold: SpoilerThreshold,
  families: ReadonlySet<string>,
): boolean {
  const named = textOrEmpty(person);
  let isClosed = families.has(named.trim());
  replaceLinkTargets(named, (id) => {
    isClosed ||= families.has(id);
    return null;
  });
  return !isClosed && spoilerVisible(spoiler_level, threshold);
}

/**
 * Only those items of a list that are to be seen. The same fields where all of them are. An item that another program wrote
 * as a bare text is judged by what it names.
 */
export function withItems<Fields extends FrontMatter>(
  fields: Fields,
  key: string,
  isShown: (item: FrontMatter) => boolean,
): Fields {
  const items: unknown = fields[key];
  if (!Array.isArray(items)) return fields;
  const shown = items.filter((item: unknown) =>
    isShown(isMapping(item) ? item : { path: item, person: item }),
  );
  return shown.length < items.length ? { ...fields, [key]: shown } : fields;
}

/** What a reader may see of an entry's fields, also without its hidden pictures and ties. */
export function shownFields(
  entry: FrontMatter,
  threshold: SpoilerThreshold,
  families: ReadonlySet<string>,
): FrontMatter {
  return withoutHiddenItems(entryFieldsForThreshold(entry, threshold), threshold, families);
}

export function withoutHiddenItems<Fields extends FrontMatter>(
  fields: Fields,
  threshold: SpoilerThreshold,
  families: ReadonlySet<string>,
): Fields {
  const open = withItems(fields, "images", (image) => spoilerVisible(image["spoiler_level"], threshold));
  return withItems(open, "relationships", (tie) => isTieShown(tie, threshold, families));
}
