import { createContext, useContext } from "react";

import { groupBy } from "../../common/groups.ts";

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
  /** Of several that share the id, one of the types is meant. */
  get: (id: string, types?: readonly string[]) => EntryReference | undefined;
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
  let byId: ReadonlyMap<string, readonly EntryReference[]> | undefined;
  return {
    get(id, types) {
      byId ??= groupBy(entries, (entry) => entry.id);
      const namesakes = byId.get(id) ?? [];
      return namesakes.find(({ type }) => types?.includes(type)) ?? namesakes[0];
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
