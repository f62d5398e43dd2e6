import type { FrontMatter } from "./entries.ts";
import type { SpoilerThreshold } from "./settings.ts";
import { spoilerVisible } from "./spoiler-levels.ts";
import { entryFieldsForThreshold, fieldVisible } from "./spoilers.ts";
import { isMapping, textOrEmpty } from "./unknown-values.ts";
import { replaceLinkTargets } from "./wiki-links.ts";

interface ListOfOthers {
  list: string;
  /** The only type of entries that has it. */
  in?: "character" | "faction";
  /** The key by which an item names the other one. */
  names: string;
  /** What the other one is, and which of its fields hides the item. */
  type: "character" | "faction";
  hiddenBy: string;
}

/**
 * What Tavro keeps in one entry though it is as much another one's: ties and memberships are written into both of their
 * ends, and an office into the faction. What the other one hides, the list would tell. What an entry says on its own
 * account, such as who took part in an event or who owns an item, is not among them.
 */
const LISTS_OF_OTHERS: readonly ListOfOthers[] = [
  { list: "relationships", names: "person", type: "character", hiddenBy: "relationships" },
  { list: "tenures", in: "faction", names: "character", type: "character", hiddenBy: "factions" },
  { list: "members", in: "faction", names: "character", type: "character", hiddenBy: "factions" },
  { list: "faction_memberships", in: "character", names: "faction", type: "faction", hiddenBy: "members" },
];

/** By list, the ids of those who hide what it says of them. */
export type ClosedLists = ReadonlyMap<string, ReadonlySet<string>>;

export const NO_CLOSED_LISTS: ClosedLists = new Map();

export function closedLists(
  entriesOf: (type: ListOfOthers["type"]) => readonly FrontMatter[],
  threshold: SpoilerThreshold,
): ClosedLists {
  const closed = new Map<string, ReadonlySet<string>>();
  for (const { list, type, hiddenBy } of LISTS_OF_OTHERS) {
    const hiding = entriesOf(type).filter((entry) => !fieldVisible(entry, hiddenBy, threshold));
    if (hiding.length > 0) closed.set(list, new Set(hiding.map(({ id }) => textOrEmpty(id))));
  }
  return closed;
}

function namesOneOf(ids: ReadonlySet<string>, value: unknown): boolean {
  const text = textOrEmpty(value);
  let isNamed = ids.has(text.trim());
  replaceLinkTargets(text, (id) => {
    isNamed ||= ids.has(id);
    return null;
  });
  return isNamed;
}

/** The same fields where nobody hides any of it. */
export function withoutItemsOfOthers<Fields extends FrontMatter>(
  fields: Fields,
  closed: ClosedLists,
): Fields {
  let open = fields;
  for (const { list, in: onlyIn, names } of LISTS_OF_OTHERS) {
    const ids = closed.get(list);
    // A type of the world's own may have a list of the same name, which is its own account.
    const isAnothers = onlyIn !== undefined && (fields["entry_type"] ?? onlyIn) !== onlyIn;
    if (ids && !isAnothers) open = withItems(open, list, (item) => !namesOneOf(ids, item[names]));
  }
  return open;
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
    isShown(isMapping(item) ? item : { path: item, person: item, character: item, faction: item }),
  );
  return shown.length < items.length ? { ...fields, [key]: shown } : fields;
}

/** What a reader may see of an entry's fields, also without its hidden pictures and ties, and without what others hide. */
export function shownFields(
  entry: FrontMatter,
  threshold: SpoilerThreshold,
  closed: ClosedLists,
): FrontMatter {
  return withoutHiddenItems(entryFieldsForThreshold(entry, threshold), threshold, closed);
}

export function withoutHiddenItems<Fields extends FrontMatter>(
  fields: Fields,
  threshold: SpoilerThreshold,
  closed: ClosedLists,
): Fields {
  const isShown = (item: FrontMatter) => spoilerVisible(item["spoiler_level"], threshold);
  const open = withItems(withItems(fields, "images", isShown), "relationships", isShown);
  return withoutItemsOfOthers(open, closed);
}
