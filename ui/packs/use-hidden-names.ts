import type { NameInPack } from "../../common/packs/import.ts";
import { spoilerVisible } from "../../common/spoiler-levels.ts";
import { findEntryById } from "../store/entry-index.ts";
import { HIDDEN_ENTRY, isEntryHidden } from "../store/rules/visible-entries.ts";
import { useSpoilerThreshold } from "../store/use-visible-entries.ts";
import { useWorldStore } from "../store/world-store.ts";

interface NamedEntry extends NameInPack {
  entry_type: string;
  /** In the world; null for one that is not there. */
  entry_id: string | null;
}

/** The core names every entry that a pack brings or meets. This takes the name from one that the spoiler setting hides. */
export function useHiddenNames(): <Item extends NamedEntry>(item: Item) => Item {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  return (item) => {
    const row = item.entry_id === null ? undefined : findEntryById(entries, item.entry_id, item.entry_type);
    const isHidden = row && isEntryHidden(row, threshold);
    return isHidden || !spoilerVisible(item.spoiler_level, threshold)
      ? { ...item, name: HIDDEN_ENTRY }
      : item;
  };
}
