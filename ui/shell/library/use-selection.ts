/*
 * Keeps the keys of the chosen entries and works out from them which entries are chosen now. A key
 * whose entry leaves `entries` stays in the state but drops out of both `keys` and `rows`, and
 * counts again if the entry returns.
 */
import { useCallback, useMemo, useState } from "react";

import { entryIndexOf } from "../../store/entry-index.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";

export interface Selection {
  keys: ReadonlySet<string>;
  /** The chosen entries that still exist. */
  rows: readonly LoadedEntry[];
  select: (key: string, isSelected: boolean) => void;
  clear: () => void;
}

/**
 * One shared object, so clearing twice changes no state.
 */
const none: ReadonlySet<string> = new Set();

/** Among the entries that are on show. */
export function useSelection(entries: readonly LoadedEntry[]): Selection {
  const [chosen, setChosen] = useState(none);
  const rows = useMemo(() => {
    const { byKey } = entryIndexOf(entries);
    // Rows stand in the order they were chosen; a key without an entry adds nothing.
    return [...chosen].flatMap((key) => byKey.get(key) ?? []);
  }, [entries, chosen]);
  const keys = useMemo(() => new Set(rows.map(rowKey)), [rows]);
  const select = useCallback((key: string, isSelected: boolean) => {
    setChosen((before) => {
      // Copied, as React would take the same set for no change.
      const after = new Set(before);
      if (isSelected) after.add(key);
      else after.delete(key);
      return after;
    });
  }, []);
  const clear = useCallback(() => setChosen(none), []);
  return { keys, rows, select, clear };
}
