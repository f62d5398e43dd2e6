import { useCallback } from "react";

import type { EnumList } from "../../../common/one-file.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { classContextOf, type ClassContext } from "../../store/rules/classes/class-data.ts";
import { spoilerVisible } from "../../store/rules/spoilers.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** The classes, pick lists and entry names of the open world. */
export function useClassContext(): ClassContext {
  useLoaded(useEnumListsStore);
  const lists = useEnumListsStore((state) => state.lists);
  const entries = useWorldStore((world) => world.entries);
  return contextFor(entries, lists);
}

const contexts = new WeakMap<readonly LoadedEntry[], { lists: readonly EnumList[]; context: ClassContext }>();

/** Many small parts of one page ask; the world is walked once. */
function contextFor(entries: readonly LoadedEntry[], lists: readonly EnumList[]): ClassContext {
  const known = contexts.get(entries);
  if (known?.lists === lists) return known.context;
  const context = classContextOf(entries, lists);
  contexts.set(entries, { lists, context });
  return context;
}

/** Whether the reader chose to see an entry, of one type or as links mean it. One that does not exist has nothing to hide. */
export function useIsEntryShown(type?: string): (id: string) => boolean {
  const entries = useWorldStore((world) => world.entries);
  const threshold = useSettingsStore((settings) => settings.view.spoilerThreshold);
  return useCallback(
    (id) => spoilerVisible(findEntryById(entries, id, type)?.entry["spoiler_level"], threshold),
    [entries, threshold, type],
  );
}
