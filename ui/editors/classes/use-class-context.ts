import { useCallback, useMemo } from "react";

import type { FrontMatter } from "../../../common/entries.ts";
import type { EnumList } from "../../../common/one-file.ts";
import { isMapping, isText } from "../../../common/unknown-values.ts";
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
import { isEntryHidden, type Reader, withHiddenUnnamed } from "../../store/rules/visible-entries.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { useReader } from "../../store/use-visible-entries.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";

/** The classes, pick lists and entry names of the open world. What a class calls its parts names nothing hidden. */
export function useClassContext(): ClassContext {
  useLoaded(useEnumListsStore);
  const lists = useEnumListsStore((state) => state.lists);
  return contextFor(useReader(), lists);
}

interface KnownContext {
  lists: readonly EnumList[];
  threshold: Reader["threshold"];
  context: ClassContext;
}
const contexts = new WeakMap<readonly LoadedEntry[], KnownContext>();

/** Many small parts of one page ask; the world is walked once. */
function contextFor(reader: Reader, lists: readonly EnumList[]): ClassContext {
  const { entries, threshold } = reader;
  const known = contexts.get(entries);
  if (known?.lists === lists && known.threshold === threshold) return known.context;
  const whole = classContextOf(entries, lists);
  const shown = (entry: FrontMatter) =>
    threshold === "all" ? entry : (withPartsUnnamed(entry, reader) as FrontMatter);
  const classes = new Map([...whole.classes].map(([id, entry]) => [id, shown(entry)]));
  const context = { ...whole, classes };
  contexts.set(entries, { lists, threshold, context });
  return context;
}

/** The names of stats and features, the titles of levels and the words of questions. None of them is ever saved from here. */
function withPartsUnnamed(value: unknown, reader: Reader): unknown {
  if (Array.isArray(value)) return value.map((item) => withPartsUnnamed(item, reader));
  if (!isMapping(value)) return value;
  const parts = Object.entries(value).map(([key, part]) => [
    key,
    isText(part) && ["label", "name", "title"].includes(key)
      ? withHiddenUnnamed(part, reader)
      : withPartsUnnamed(part, reader),
  ]);
  return Object.fromEntries(parts);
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
