import { useMemo } from "react";

import type { LoadedEntry } from "./loaded-entry.ts";
import { hiddenEntryFinder } from "./rules/names-hidden-entry.ts";
import type { SpoilerThreshold } from "./rules/spoilers.ts";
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

/** For sentences of the core, which knows nothing of the filter. */
export function useHiddenEntryFinder(): (sentence: string) => boolean {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSpoilerThreshold();
  return useMemo(() => hiddenEntryFinder(entries, threshold), [entries, threshold]);
}
