import { useCallback, useMemo, useState } from "react";

import { entryIndexOf } from "../../store/entry-index.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { useDoverodizStore } from "../../store/world-store.ts";

export interface Selection {
  keys: ReadonlySet<string>;
  /** The chosen entries that still exist. */
  rows: readonly LoadedEntry[];
  select: (key: string, isSelected: boolean) => void;
  /** Undefined for entries that cannot be chosen. */
  toggleOf: (row: LoadedEntry) => (() => void) | undefined;
  clear: () => void;
}

/** What can be done with several entries at once, tags and licences, is about files only. */
export const isSelectable = (row: LoadedEntry): boolean => row.type === "asset";

const none: ReadonlySet<string> = new Set();

export function useSelection(): Selection {
  const entries = useDoverodizStore((world) => world.entries);
  const [chosen, setChosen] = useState(none);
  const rows = useMemo(() => {
    const { byKey } = entryIndexOf(entries);
    return [...chosen].flatMap((key) => byKey.get(key) ?? []);
  }, [entries, chosen]);
  const keys = useMemo(() => new Set(rows.map(rowKey)), [rows]);
  const select = useCallback((key: string, isSelected: boolean) => {
    setChosen((before) => {
      const after = new Set(before);
      if (isSelected) after.add(key);
      else after.delete(key);
      return after;
    });
  }, []);
  const toggleOf = (row: LoadedEntry) => {
    const key = rowKey(row);
    return isSelectable(row) ? () => select(key, !keys.has(key)) : undefined;
  };
  return { keys, rows, select, toggleOf, clear: () => setChosen(none) };
}
