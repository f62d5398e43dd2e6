import { useMemo } from "react";

import type { AnyEntry, LoadedEntry } from "./loaded-entry.ts";
import { hiddenEntryFinder } from "./rules/names-hidden-entry.ts";
import { matchesWorldFilter, type SpoilerThreshold } from "./rules/spoilers.ts";
import {
  shownEntries,
  shownEntry,
  type Reader,
  type ShownEntry,
  visibleEntries,
} from "./rules/visible-entries.ts";
import { useSettingsStore } from "./settings-store.ts";
import { useEntriesOfType, useWorldStore } from "./world-store.ts";

export function useSpoilerThreshold(): SpoilerThreshold {
  return useSettingsStore((settings) => settings.view.spoilerThreshold);
}

/** Whole, to be edited where they are listed: those that are not hidden. */
export function useVisibleEntriesOfType(type: string): readonly LoadedEntry[] {
  return visibleEntries(useEntriesOfType(type), useSpoilerThreshold());
}

export function useReader(): Reader {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  return useMemo(() => ({ entries, threshold }), [entries, threshold]);
}

/** The entry as the reader sees it. For showing only: saved, it would lose what it does not show. */
export function useShownEntry(row: AnyEntry): ShownEntry {
  const threshold = useSpoilerThreshold();
  return useWorldStore(({ entries }) => shownEntry(row, { entries, threshold }));
}

/** The world's entries as the reader sees them, or those of one type. */
export const useShownEntries = (type?: string): readonly ShownEntry[] => shownEntries(useReader(), type);

/**
 * Of a folder that holds several worlds, the one to which the settings keep the views of a whole world. The setting stays
 * when another folder is opened; one that knows nothing of that world is shown whole, and this is undefined.
 */
export function useChosenWorld(): string | undefined {
  const chosen = useSettingsStore((settings) => settings.view.worldFilter);
  // By what the reader sees: the settings offer no other world, and could not lift a choice that they do not show.
  const shown = useShownEntries();
  return useMemo(
    () => (chosen !== "all" && shown.some(({ entry }) => entry["world"] === chosen) ? chosen : undefined),
    [shown, chosen],
  );
}

/** For the views that draw a whole world. */
export function useEntriesOfChosenWorld<Row extends AnyEntry>(rows: readonly Row[]): readonly Row[] {
  const chosen = useChosenWorld();
  return useMemo(
    () =>
      chosen === undefined ? rows : rows.filter(({ entry }) => matchesWorldFilter(entry["world"], chosen)),
    [rows, chosen],
  );
}

/** For sentences of the core, which knows nothing of the filter. */
export function useHiddenEntryFinder(): (sentence: string) => boolean {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  return useMemo(() => hiddenEntryFinder(entries, threshold), [entries, threshold]);
}
