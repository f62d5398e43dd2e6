import { useMemo } from "react";

import type { LoadedEntry } from "./loaded-entry.ts";
import { hiddenEntryFinder } from "./rules/names-hidden-entry.ts";
import { matchesWorldFilter, type SpoilerThreshold } from "./rules/spoilers.ts";
import { entriesForThreshold, visibleEntries } from "./rules/visible-entries.ts";
import { useSettingsStore } from "./settings-store.ts";
import { useWorldStore, useEntriesOfType } from "./world-store.ts";

export function useSpoilerThreshold(): SpoilerThreshold {
  return useSettingsStore((settings) => settings.view.spoilerThreshold);
}

/** The world's entries without those that the reader chose not to see. */
export function useVisibleEntries(): readonly LoadedEntry[] {
  return visibleEntries(
    useWorldStore((world) => world.entries),
    useSpoilerThreshold(),
  );
}

export function useVisibleEntriesOfType(type: string): readonly LoadedEntry[] {
  return visibleEntries(useEntriesOfType(type), useSpoilerThreshold());
}

/** Also without their hidden fields and passages. For showing only: saved, a row would lose them. */
export function useMaskedEntries(): readonly LoadedEntry[] {
  return entriesForThreshold(
    useWorldStore((world) => world.entries),
    useSpoilerThreshold(),
  );
}

/**
 * Of a folder that holds several worlds, the one to which the settings keep the views of a whole world. The setting stays
 * when another folder is opened; one that knows nothing of that world is shown whole, and this is undefined.
 */
export function useChosenWorld(): string | undefined {
  const chosen = useSettingsStore((settings) => settings.view.worldFilter);
  // By what the reader sees: the settings offer no other world, and could not lift a choice that they do not show.
  const shown = useMaskedEntries();
  return useMemo(
    () => (chosen !== "all" && shown.some(({ entry }) => entry["world"] === chosen) ? chosen : undefined),
    [shown, chosen],
  );
}

/** For the views that draw a whole world. */
export function useEntriesOfChosenWorld(rows: readonly LoadedEntry[]): readonly LoadedEntry[] {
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
