/*
 * Sorts the rows of the table by one field, or by name if there is no sort or its field is
 * unknown. The values are taken from each entry as the reader may see it, so a hidden value does
 * not give itself away by its place.
 */
import { ownValue } from "../../../common/unknown-values.ts";
import type { Reading } from "../../entries/field-kinds.ts";
import { placeInOrder } from "../../entries/field-values.ts";
import { byName, comparePlaces } from "../../entries/sort-keys.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { shownEntry, type Reader } from "../../store/rules/visible-entries.ts";
import type { TableField } from "./table-fields.ts";

export interface TableSort {
  fieldId: string;
  direction: "asc" | "desc";
}

/** A sorted copy: by name without a sort. Entries without the value come last in both directions. */
export function orderRows(
  rows: readonly LoadedEntry[],
  sort: Pick<TableSort, "direction"> | undefined,
  field: TableField | undefined,
  reading: Reading & Reader,
): LoadedEntry[] {
  if (!sort || !field) return rows.toSorted(byName);
  const valued: { row: LoadedEntry; value: string | number }[] = [];
  // Kept apart from the sorted rows, because the sign below would otherwise bring them to the top
  // when descending.
  const without: LoadedEntry[] = [];
  for (const row of rows) {
    // Read once: comparing needs each value some fifteen times.
    const { entry } = shownEntry(row, reading);
    const value = placeInOrder(field, ownValue(entry, field.id), reading);
    if (value === undefined) without.push(row);
    else valued.push({ row, value });
  }
  const sign = sort.direction === "asc" ? 1 : -1;
  // The sign applies to the values alone. Rows with equal values stand by name from first to last
  // in both directions.
  valued.sort((one, other) => sign * comparePlaces(one.value, other.value) || byName(one.row, other.row));
  return [...valued.map(({ row }) => row), ...without.sort(byName)];
}
