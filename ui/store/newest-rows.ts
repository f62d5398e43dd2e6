/** Saves of several entries that another program may have changed since the person was shown them. */
import { dequal } from "dequal";

import type { FrontMatter } from "../../common/entries.ts";
import { isFilledText, ownValue } from "../../common/unknown-values.ts";
import { entryIndexOf } from "./entry-index.ts";
import { type AnyEntry, isRowOf, isSameFile, type LoadedEntry } from "./loaded-entry.ts";
import { changedElsewhere } from "./world-saves.ts";
import { useWorldStore } from "./world-store.ts";

export const isStale = (error: unknown): boolean => (error as { status?: unknown }).status === "editor-stale";

/** An absent field and an empty one say the same. */
export const isSame = (one: unknown, other: unknown): boolean => dequal(one ?? null, other ?? null);

/** A save that finds newer files than are shown has them read, and is tried once more. */
export async function saveOnNewest<Answer>(save: () => Promise<Answer>): Promise<Answer> {
  const { path } = useWorldStore.getState();
  try {
    return await save();
  } catch (error) {
    if (!isStale(error)) throw error;
    await useWorldStore.getState().takeInChanges();
    // A copy of this world has the same entries, and would take the change.
    if (useWorldStore.getState().path !== path) throw error;
    return save();
  }
}

/** The entry as it is by now, under whatever name. What has its old name may be another one. */
export function newestRow(row: AnyEntry): LoadedEntry | undefined {
  const { type, entry } = row;
  const { entries, getEntryById } = useWorldStore.getState();
  const { id, object_uid: uid } = entry;
  const named = getEntryById(id, type);
  // A copy that was given an identity of its own is still itself. What has its earlier one is the original.
  if (named && (isRowOf(entry, named) || isSameFile(row, named))) return named;
  const ofType = entryIndexOf(entries).byType.get(type) ?? [];
  return (
    // A copy is shown under the id of its original as soon as that one has gone.
    ofType.find((other) => isSameFile(row, other)) ??
    // Without one, every entry would seem to be it.
    (isFilledText(uid) ? ofType.find((other) => other.entry["object_uid"] === uid) : undefined)
  );
}

export interface NamedField {
  fieldId: string;
  fieldLabel: string;
}

/** The rows as they are by now. Throws when one has gone, or when the field that is to be set was changed elsewhere. */
export function newestOf(shown: readonly LoadedEntry[], field?: NamedField): LoadedEntry[] {
  return shown.map((row) => {
    const newest = newestRow(row);
    const isAsShown = ({ fieldId }: NamedField) =>
      isSame(ownValue(newest?.entry, fieldId), ownValue(row.entry, fieldId));
    if (newest && (!field || isAsShown(field))) return newest;
    const name = `“${row.entry.name || row.entry.id}”`;
    const what = newest && field ? `${field.fieldLabel} of ${name}` : name;
    throw new Error(changedElsewhere(what));
  });
}

/** Changes many entries in one save; what another program has written into them stays. */
export const changeNewest = (
  shown: readonly LoadedEntry[],
  patch: (entry: LoadedEntry["entry"]) => FrontMatter | null,
  intent: string,
  field?: NamedField,
): Promise<number> =>
  saveOnNewest(() => useWorldStore.getState().bulkUpdateEntries(newestOf(shown, field), patch, intent));
