/*
 * Gathers what the data table needs for one entry type: its rows in order, its columns, the sort
 * and the selection. Entries come from the store already filtered for the reader, are ordered by
 * `orderRows` and pass through `useSteadyOrder`, which holds that order while cells are being
 * edited. Changes to columns or sort all go through `changeLayout`, which also stores them.
 * `moveRowsToBin` stands apart from the hook and works on whichever rows it is given.
 */
import { useCallback, useMemo, useRef, useState } from "react";

import { withReason } from "../../../common/display-words.ts";
import { isLinkField, linkedTypes, type Schema } from "../../../common/schemas.ts";
import { alertDialog, confirmDialog } from "../../services/dialogs.tsx";
import { useBinToastStore } from "../../store/bin-toast-store.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useReader, useVisibleEntriesOfType } from "../../store/use-visible-entries.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { useCalendarMath } from "../dates/use-calendar-math.ts";
import { firstColumns, pluralNameOf, tableFieldsOf } from "./table-fields.ts";
import { recallLayout, rememberLayout, type TableLayout } from "./table-layouts.ts";
import { orderRows, type TableSort } from "./table-order.ts";

/** The entries of one type as rows, the columns in view, and the rows that are selected. */
export function useDataTable(schema: Schema) {
  const world = useWorldStore((state) => state.path);
  const entries = useVisibleEntriesOfType(schema.id);
  const { calendar } = useCalendarMath();
  const fields = useMemo(() => tableFieldsOf(schema), [schema]);
  // The stored layout is read at mount only. A table for another entry type or world has to be
  // mounted anew, or it would keep the former arrangement.
  const [layout, setLayout] = useState(
    (): TableLayout => recallLayout(world, schema.id) ?? { columns: firstColumns(fields) },
  );
  // An id whose field no longer exists in the schema gets no column but stays in the layout, so
  // the column returns if the field does.
  const columns = useMemo(
    () => layout.columns.flatMap((id) => fields.find((field) => field.id === id) ?? []),
    [layout.columns, fields],
  );
  const { sort } = layout;
  const sortedField = fields.find(({ id }) => id === sort?.fieldId);
  const targets = useLinkTargets();
  const reader = useReader();
  const linked = sortedField && isLinkField(sortedField) ? linkedTypes(sortedField) : undefined;
  // An id without a known entry is its own name, so such links still have a place in the order.
  const reading = { ...reader, calendar, nameOf: (id: string) => targets.get(id, linked)?.name || id };
  // These are the reasons to sort again. Link names are not among them: renaming a linked entry
  // leaves the rows where they are.
  const rows = useSteadyOrder(entries, (all) => orderRows(all, sort, sortedField, reading), [
    sort,
    sortedField,
    calendar,
    reader.threshold,
  ]);
  const selection = useRowSelection(rows);

  const changeLayout = useCallback(
    (change: (before: TableLayout) => TableLayout) =>
      setLayout((before) => {
        const next = change(before);
        rememberLayout(world, schema.id, next);
        return next;
      }),
    [world, schema.id],
  );
  const sortBy = useCallback(
    (next: TableSort | undefined) => changeLayout((before) => ({ ...before, sort: next })),
    [changeLayout],
  );
  // A column that is switched on again goes to the end, not back to its former place.
  const toggleColumn = useCallback(
    (id: string) =>
      changeLayout((before) => ({
        ...before,
        columns: before.columns.includes(id)
          ? before.columns.filter((one) => one !== id)
          : [...before.columns, id],
      })),
    [changeLayout],
  );

  return { rows, columns, sort, sortBy, toggleColumn, selection };
}

/**
 * The rows in the order that they took when they were last sorted. A row that jumped away as soon as its cell is filled
 * would take the person's place in the table along.
 */
function useSteadyOrder(
  entries: readonly LoadedEntry[],
  arrange: (entries: readonly LoadedEntry[]) => readonly LoadedEntry[],
  reasons: readonly unknown[],
): readonly LoadedEntry[] {
  // The reasons are kept with the ids, so a later render can tell what this order was made for.
  const newOrder = () => ({ ids: arrange(entries).map(({ entry }) => entry.id), reasons });
  const [order, setOrder] = useState(newOrder);
  // Takes the fresh rows in the old order, so an edited value shows at once without moving its
  // row. Null means that an entry came or went. Both lengths are needed: after a, b, c, the
  // entries a, b, d leave 2 kept of 3, while a, b alone match the entries but not the order.
  const rows = useMemo(() => {
    const byId = new Map(entries.map((row) => [row.entry.id, row]));
    const kept = order.ids.flatMap((id) => byId.get(id) ?? []);
    return kept.length === entries.length && kept.length === order.ids.length ? kept : null;
  }, [order, entries]);
  // Compared by identity. A reason that is made anew in each render would never match, and the
  // hook would set state until React gives up.
  const isSorted = reasons.every((reason, index) => reason === order.reasons[index]);
  if (rows && isSorted) return rows;
  const next = newOrder();
  // Drawn again at once, before anything of this is shown.
  setOrder(next);
  // React discards this pass and renders again with the new order, so the rows returned here just
  // have to be complete.
  return rows ?? arrange(entries);
}

function useRowSelection(rows: readonly LoadedEntry[]) {
  const [ids, setIds] = useState<ReadonlySet<string>>(new Set());
  const lastToggled = useRef<string | null>(null);
  // Follows the order of the rows, not that of the clicks. Ids whose rows have gone may linger in
  // `ids` but are not in here.
  const selected = useMemo(
    () => (ids.size === 0 ? [] : rows.filter(({ entry }) => ids.has(entry.id))),
    [rows, ids],
  );
  const toggle = useCallback(
    (id: string, options: { upToLast: boolean }) => {
      // Must be read before `lastToggled` is set below, or the range would start and end at the
      // same row. Without a former row in view this is -1, and the row is toggled by itself.
      const from = options.upToLast ? rows.findIndex(({ entry }) => entry.id === lastToggled.current) : -1;
      const to = rows.findIndex(({ entry }) => entry.id === id);
      lastToggled.current = id;
      setIds((before) => {
        const next = new Set(before);
        // A range only ever adds, in either direction: from row 5 back to row 2 it takes `slice(2,
        // 6)`, which is rows 2 to 5. A single row is removed if it was selected and added if not.
        if (from >= 0) {
          for (const { entry } of rows.slice(Math.min(from, to), Math.max(from, to) + 1)) next.add(entry.id);
        } else if (!next.delete(id)) next.add(id);
        return next;
      });
    },
    [rows],
  );
  return {
    ids,
    selected,
    toggle,
    selectAll: useCallback(() => setIds(new Set(rows.map(({ entry }) => entry.id))), [rows]),
    clear: useCallback(() => setIds(new Set()), []),
  };
}

/** Answers whether the entries have gone. */
export async function moveRowsToBin(rows: readonly LoadedEntry[], schema: Schema): Promise<boolean> {
  if (rows.length === 0) return false;
  const isSure = await confirmDialog(
    `Move ${countOf(rows.length, schema)} to the Bin?\n\nYou can restore each one from the Bin.`,
    { title: "Move to the Bin", okLabel: "Move to Bin", cancelLabel: "Keep", danger: true },
  );
  if (!isSure) return false;
  try {
    const moved = await useWorldStore.getState().trashEntries(rows);
    // The notice counts what was really moved, which may be fewer than the rows asked for.
    if (moved.length > 0) {
      useBinToastStore.getState().show(
        moved.map(({ itemId, name }) => ({ id: itemId, label: name, scope: "world" })),
        `${countOf(moved.length, schema)} moved to the Bin.`,
      );
    }
    return true;
  } catch (error) {
    await alertDialog(withReason("Nothing was moved to the Bin:", error), { title: "Still here" });
    return false;
  }
}

/** "1 character", "3 characters". */
export const countOf = (count: number, schema: Schema): string =>
  `${count} ${(count === 1 ? schema.name : pluralNameOf(schema)).toLowerCase()}`;
