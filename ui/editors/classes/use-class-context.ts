import { useCallback, useMemo } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { EnumList } from "../../../common/one-file.ts";
import { findEntryById } from "../../store/entry-index.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import {
  classContextOf,
  classIdOf,
  readClassRows,
  type ClassContext,
} from "../../store/rules/classes/class-data.ts";
import { evaluateClasses } from "../../store/rules/classes/class-evaluation.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";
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
    (id) => {
      const row = findEntryById(entries, id, type);
      return !row || !isEntryHidden(row, threshold);
    },
    [entries, threshold, type],
  );
}

/** The sheet without the classes that the reader chose not to see: their names stand in every line that they touch. */
export function useShownSheet(character: FrontMatter, context: ClassContext) {
  const isShown = useIsEntryShown("class");
  return useMemo(() => {
    const rows = readClassRows(character);
    const shown = rows.filter(({ assignment }) => !assignment || isShown(classIdOf(assignment)));
    const sheet = evaluateClasses({ ...character, classes: shown.map(({ stored }) => stored) }, context);
    return { sheet, hiddenCount: rows.length - shown.length };
  }, [character, context, isShown]);
}
