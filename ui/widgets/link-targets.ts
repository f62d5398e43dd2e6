import { createContext, useContext } from "react";

export interface EntryReference {
  id: string;
  type: string;
  name: string;
  /** The reader chose not to see it: the name then says no more than that, and it is never offered. */
  isHidden?: boolean;
}

export interface LinkTargetLimits {
  types?: readonly string[] | undefined;
  excludedIds?: readonly string[] | undefined;
}

/** The entries that a field can link to. The frame hands in those of the open world. */
export interface LinkTargets {
  get: (id: string) => EntryReference | undefined;
  /** The best matches first, and no more than a person would read. */
  find: (text: string, limits: LinkTargetLimits) => EntryReference[];
}

const LinkTargetsContext = createContext<LinkTargets>({ get: () => undefined, find: () => [] });
export const LinkTargetsProvider = LinkTargetsContext.Provider;
export const useLinkTargets = () => useContext(LinkTargetsContext);

const MOST_MATCHES = 40;

/**
 * Make it once for each state of the world: its lists are put together when the first field needs them, and not at every
 * key press.
 */
export function linkTargetsOf(
  entries: readonly EntryReference[],
  fold: (text: string) => string,
): LinkTargets {
  let indexed: { entry: EntryReference; text: string }[] | undefined;
  let byId: ReadonlyMap<string, EntryReference> | undefined;
  return {
    get(id) {
      // The first of several with one id, as on every page.
      byId ??= new Map(entries.toReversed().map((entry) => [entry.id, entry]));
      return byId.get(id);
    },
    find(text, { types, excludedIds }) {
      indexed ??= entries
        .map((entry) => ({ entry, text: fold(entry.name || entry.id) }))
        .toSorted((a, b) => (a.text < b.text ? -1 : 1));
      const wanted = fold(text.trim());
      const starting: EntryReference[] = [];
      const containing: EntryReference[] = [];
      for (const { entry, text: name } of indexed) {
        const at = name.indexOf(wanted);
        if (at < 0 || (types && !types.includes(entry.type)) || excludedIds?.includes(entry.id)) continue;
        (at === 0 ? starting : containing).push(entry);
        if (starting.length === MOST_MATCHES) break;
      }
      return [...starting, ...containing].slice(0, MOST_MATCHES);
    },
  };
}
