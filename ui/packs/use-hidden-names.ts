import { findEntryById } from "../store/entry-index.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useDoverodizStore } from "../store/world-store.ts";

interface NamedEntry {
  entry_type: string;
  /** In the world; null for one that is not there. */
  entry_id: string | null;
  name?: string;
}

/** The core names every entry that a pack meets. This takes the name from one that the spoiler setting hides. */
export function useHiddenNames(): <Item extends NamedEntry>(item: Item) => Item {
  const entries = useDoverodizStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  return (item) => {
    const row = item.entry_id === null ? undefined : findEntryById(entries, item.entry_id, item.entry_type);
    return row && isEntryHidden(row, threshold) ? { ...item, name: HIDDEN_ENTRY } : item;
  };
}
