/** Every change of a cell is a save of its entry like any other, and can be taken back until the entry changes again. */
import { counted } from "../../../common/display-words.ts";
import type { ByteToken } from "../../../common/persistence.ts";
import { messageOf, ownValue } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { EntryRecord, LoadedEntry } from "../../store/loaded-entry.ts";
import { isSame, isStale, newestOf, saveOnNewest } from "../../store/newest-rows.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { shownDateValue } from "../dates/date-text.ts";

export interface CellChange {
  type: string;
  id: string;
  fieldId: string;
  previous: unknown;
  /** Absent when the field was cleared. */
  written?: unknown;
  /** Of the entry's file after the save. */
  landedHash: ByteToken;
  fieldLabel: string;
  entryName: string;
}

export interface CellEdit {
  type: string;
  id: string;
  fieldId: string;
  fieldLabel: string;
  /** What stood in the cell when the person began. */
  basis: unknown;
  /** Nothing clears the field. */
  value: unknown;
}

/** An unquoted date comes out of its file as a moment; people write it as a text. */
export const editableValue = (value: unknown): unknown =>
  value instanceof Date ? shownDateValue(value) : value;

export type CellSave =
  | { kind: "unchanged" }
  | { kind: "saved"; change: CellChange }
  /** The cell got another value while the person was typing. */
  | { kind: "changed-elsewhere"; value: unknown }
  | { kind: "refused"; message: string; isStale: boolean };

export async function saveCell(edit: CellEdit): Promise<CellSave> {
  const { type, id, fieldId, fieldLabel, basis, value } = edit;
  const row = rowOf(type, id);
  if (!row) {
    return { kind: "refused", message: "This entry is not in the world any more.", isStale: false };
  }
  const previous = ownValue(row.entry, fieldId);
  const current = editableValue(previous);
  if (isSame(value, current)) return { kind: "unchanged" };
  if (!isSame(current, basis)) return { kind: "changed-elsewhere", value: current };
  try {
    await useWorldStore.getState().updateEntry(withFieldValue(row, fieldId, value));
  } catch (error) {
    return { kind: "refused", message: messageOf(error), isStale: isStale(error) };
  }
  const landedHash = rowOf(type, id)?.byteHash ?? "";
  const entryName = row.entry.name || id;
  const change: CellChange = { type, id, fieldId, previous, landedHash, fieldLabel, entryName };
  if (value !== undefined && value !== null) change.written = value;
  return { kind: "saved", change };
}

type FieldEdit = Pick<CellEdit, "fieldId" | "fieldLabel" | "value">;

/** Sets a field on many entries in one save. Answers what has changed. */
export const setOnAll = (rows: readonly LoadedEntry[], edit: FieldEdit): Promise<CellChange[]> =>
  saveOnNewest(() => setOnNewest(rows, edit));

async function setOnNewest(
  shown: readonly LoadedEntry[],
  { fieldId, fieldLabel, value }: FieldEdit,
): Promise<CellChange[]> {
  const rows = newestOf(shown, { fieldId, fieldLabel });
  const changed = rows.filter(({ entry }) => !isSame(ownValue(entry, fieldId), value));
  if (changed.length === 0) return [];
  const intent = `Set ${fieldLabel} on ${counted(changed.length, "entry", "entries")}`;
  await useWorldStore.getState().bulkUpdateEntries(changed, () => ({ [fieldId]: value }), intent);
  return changed.map(({ type, entry }) => ({
    type,
    id: entry.id,
    fieldId,
    previous: ownValue(entry, fieldId),
    written: value,
    landedHash: rowOf(type, entry.id)?.byteHash ?? "",
    fieldLabel,
    entryName: entry.name || entry.id,
  }));
}

/** Puts back what stood there before. Answers how many entries were changed again since and stay as they are. */
export const takeBack = (changes: readonly CellChange[]): Promise<{ left: number }> =>
  saveOnNewest(() => takeBackOnNewest(changes));

async function takeBackOnNewest(changes: readonly CellChange[]): Promise<{ left: number }> {
  const store = useWorldStore.getState();
  const back = changes.flatMap((change) => {
    const row = rowOf(change.type, change.id);
    return row && row.byteHash === change.landedHash ? [{ change, row }] : [];
  });
  const [first] = back;
  if (first && changes.length === 1) {
    await store.updateEntry(withFieldValue(first.row, first.change.fieldId, first.change.previous));
  } else if (first) {
    const previous = new Map<EntryRecord, CellChange>(back.map(({ change, row }) => [row.entry, change]));
    await store.bulkUpdateEntries(
      back.map(({ row }) => row),
      (entry) => ({ [first.change.fieldId]: previous.get(entry)!.previous }),
      `Take back ${first.change.fieldLabel} on ${back.length} entries`,
    );
  }
  return { left: changes.length - back.length };
}

const rowOf = (type: string, id: string): LoadedEntry | undefined =>
  findEntryById(useWorldStore.getState().entries, id, type);

function withFieldValue(row: LoadedEntry, fieldId: string, value: unknown): LoadedEntry {
  if (value !== undefined && value !== null) return { ...row, entry: { ...row.entry, [fieldId]: value } };
  const { [fieldId]: _cleared, ...rest } = row.entry;
  return { ...row, entry: rest as EntryRecord };
}
