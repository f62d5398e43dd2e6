import { useState } from "react";

import { useUnsavedEntriesStore } from "../../store/editing-stores.ts";
import { rowKey, type LoadedEntry } from "../../store/loaded-entry.ts";

/** The entry, or its last known version while there are unsaved changes to it: its file may be removed meanwhile. */
export function useEntryWhileEdited(id: string, found: LoadedEntry | undefined): LoadedEntry | undefined {
  const [last, setLast] = useState(found);
  if (found && found !== last) setLast(found);
  const isEdited = useUnsavedEntriesStore(({ dirty }) => last !== undefined && dirty.has(rowKey(last)));
  return found ?? (isEdited && last?.entry.id === id ? last : undefined);
}
