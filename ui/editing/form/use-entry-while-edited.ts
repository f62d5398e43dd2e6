import { useEffect, useState } from "react";

import { useUnsavedEntriesStore } from "../../store/editing-stores.ts";
import { isRowOf, rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";
import { followFile } from "../../store/outside-changes.ts";

/**
 * The entry as its file is by now, or its last known version while there are unsaved changes to it: its file may be removed
 * meanwhile, and another entry take the name.
 */
export function useEntryWhileEdited(id: string, found: LoadedEntry | undefined): LoadedEntry | undefined {
  const [last, setLast] = useState(found);
  const isEdited = useUnsavedEntriesStore(({ dirty }) => last !== undefined && dirty.has(rowKey(last)));
  const edited = isEdited && last?.entry.id === id ? last : undefined;
  const type = found?.type;
  // What is written already is put on top of a newer file when it is saved.
  useEffect(() => (type && !isEdited ? followFile(type, id) : undefined), [type, id, isEdited]);
  if (!found || !isRowOf(edited?.entry, found)) return edited;
  if (found !== last) setLast(found);
  return found;
}
