/*
 * Shows the table of the type named in the address, or the choice of types when there is none to
 * show. Rows, columns, sorting and selection come from `useDataTable`, and the panels for a cell,
 * the columns and a bulk change share one slot in `useOnePanel`. Opening a panel first settles the
 * one before: a cell is saved, other unsaved work is asked about. Saved changes from a cell or a
 * bulk change go to `useChangeOffer`, which feeds the undo toast and the undo keys alike.
 */
import { useCallback, useLayoutEffect, useRef, useState } from "react";
import { useNavigate, useSearchParams } from "react-router";

import { withReason } from "../../../common/display-words.ts";
import type { Schema } from "../../../common/schemas.ts";
import { confirmLeave } from "../../services/close-guard.ts";
import { alertDialog } from "../../services/dialogs.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { useEditingLockStore } from "../../store/editing-stores.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { newestRow } from "../../store/newest-rows.ts";
import { schemaOf, useSchemasStore } from "../../store/schemas-store.ts";
import { useLoaded } from "../../store/world-data.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { EntryTypeIcon } from "../../widgets/entry-type-icon.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { LockIcon } from "../../widgets/lock-icon.tsx";
import { SelectionDock } from "../../widgets/selection-dock.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { Toast, ToastPlace } from "../../widgets/toast.tsx";
import { EntryLockToggle } from "../form/entry-lock-toggle.tsx";
import { entryRoute } from "../../store/entry-route.ts";
import { AnchoredPopover } from "./anchored-popover.tsx";
import { BulkSetFieldEditor } from "./bulk-set-field-editor.tsx";
import { CellEditor, type CellEditorHandle } from "./cell-editor.tsx";
import { setOnAll, type CellChange } from "./cell-saves.ts";
import { ColumnPicker } from "./column-picker.tsx";
import { DataTableGrid, type DataTableGridHandle } from "./data-table-grid.tsx";
import { DataTableLanding } from "./data-table-landing.tsx";
import type { Anchor } from "./popover-placement.ts";
import { fieldColumnLabel, pluralNameOf, type TableField } from "./table-fields.ts";
import { changeSentence, useChangeOffer } from "./use-change-offer.ts";
import { moveRowsToBin, useDataTable } from "./use-data-table.ts";

export const DATA_TABLE_ROUTE = "/data-table";

/**
 * Encoding keeps an id from breaking the query: `a&b` gives `/data-table?type=a%26b`. The route
 * has no leading `#`; whoever uses it as a link adds that.
 */
const addressOf = (type: string): string => `${DATA_TABLE_ROUTE}?type=${encodeURIComponent(type)}`;

/** All entries of one type, side by side and open to changes. */
export function DataTable() {
  const [address] = useSearchParams();
  useLoaded(useSchemasStore);
  const type = address.get("type");
  const world = useWorldStore((state) => state.path);
  // A missing `type` and one without a schema end the same way, at the landing page below.
  const schema = useSchemasStore(({ schemas }) => (type === null ? undefined : schemaOf(schemas, type)));
  if (!schema) return <DataTableLanding addressOf={addressOf} />;
  // The key joins world and type, so a change of either mounts a new table. Otherwise an open
  // panel or an offered undo could carry over to entries it doesn't belong to.
  return <TypeTable key={`${world} ${schema.id}`} schema={schema} />;
}

/**
 * A cell panel carries the row and field to edit; the other two carry the button that opened them.
 * `useOnePanel` relies on `opener` being absent for a cell to decide where the focus goes.
 */
type OpenPanel =
  | { kind: "cell"; row: LoadedEntry; field: TableField; anchor: Anchor }
  | { kind: "columns" | "bulk-set"; anchor: Anchor; opener: HTMLElement };

/** A panel that hangs from the button that opened it. */
const panelOf = (kind: "columns" | "bulk-set", opener: HTMLElement): OpenPanel => ({
  kind,
  anchor: opener.getBoundingClientRect(),
  opener,
});

function TypeTable({ schema }: { schema: Schema }) {
  const { rows, columns, sort, sortBy, toggleColumn, selection } = useDataTable(schema);
  const { offered, takingBack, offer, dismiss, undo } = useChangeOffer();
  const navigate = useNavigate();
  const grid = useRef<DataTableGridHandle>(null);
  // With no rows there is no grid and the ref is null, hence the optional call.
  const { panel, openPanel, closePanel, editor } = useOnePanel(() => grid.current?.focus());
  const [isSetting, setSetting] = useState(false);
  const isLocked = useEditingLockStore((state) => state.locked);

  const openCell = useCallback(
    (row: LoadedEntry, field: TableField, cell: HTMLElement) => {
      if (isLocked) return;
      // The panel is described in a callback, which runs after the previous cell is saved. Both
      // the row and the cell's rectangle are thus read late, when a save may have re-sorted the
      // table.
      void openPanel(() => {
        // The cell before was perhaps this one.
        const now = newestRow(row) ?? row;
        // With 1150 in `row` and 1160 just saved, `now` holds 1160. It also brings the new byte
        // hash, part of the editor's key, so the editor mounts afresh instead of keeping its old
        // state.
        return { kind: "cell", row: now, field, anchor: cell.getBoundingClientRect() };
      });
    },
    [openPanel, isLocked],
  );
  const openEntry = useCallback(
    ({ entry, type }: LoadedEntry) => void navigate(entryRoute(entry.id, type)),
    [navigate],
  );
  // The ref lets `undoByKeys` stay the same function across renders and still call the latest
  // `undo`. The layout effect has no dependency list, so it refreshes the ref after each commit.
  const undoLast = useRef(undo);
  useLayoutEffect(() => void (undoLast.current = undo));
  const undoByKeys = useCallback(() => void undoLast.current(), []);

  // The editor passes a change only if there is one to take back; closing without one leaves the
  // current offer as it is.
  const afterCell = (change?: CellChange) => {
    closePanel();
    if (change) offer([change]);
  };
  /** A long text is not given up unasked. */
  const closeForm = async (way?: "escape" | "press") => {
    if (await confirmLeave()) closePanel(way);
  };
  // Sets one value on the selected entries as a single change, so one undo covers them together. A
  // failure leaves the panel open with its input, ready for another try.
  const setField = async (field: TableField, value: unknown) => {
    setSetting(true);
    try {
      const edit = { fieldId: field.id, fieldLabel: fieldColumnLabel(field), value };
      offer(await setOnAll(selection.selected, edit));
      // The keys that take it back are the table's.
      closePanel("done");
    } catch (error) {
      // Awaited before `isSetting` is reset, so the form stays busy until the alert is done.
      await alertDialog(withReason("Nothing was saved:", error), { title: "Set a field" });
    }
    // Reached after success and failure alike, because the error is caught above.
    setSetting(false);
  };
  // The selection is cleared only if the move reports success; otherwise the same rows stay
  // selected.
  const removeSelected = async () => {
    closePanel();
    if (await moveRowsToBin(selection.selected, schema)) selection.clear();
  };

  return (
    <div className="data-table">
      <header className="data-table__bar">
        <LinkButton look="quiet" icon="arrow-left" href={`#${DATA_TABLE_ROUTE}`}>
          All kinds
        </LinkButton>
        <h1 className="data-table__title">
          <EntryTypeIcon type={schema.id} />
          {pluralNameOf(schema)}
          <span className="hvk-count">{rows.length.toLocaleString("en-GB")}</span>
        </h1>
        {isLocked && (
          <span className="hvk-note">
            <LockIcon /> Editing is locked
          </span>
        )}
        <EntryLockToggle testId="data-table-lock" />
        <Button
          icon="table-2"
          aria-haspopup="true"
          aria-expanded={panel?.kind === "columns"}
          onClick={({ currentTarget }) => void openPanel(() => panelOf("columns", currentTarget))}
          data-testid="data-table-columns"
        >
          Columns
        </Button>
      </header>
      {rows.length === 0 ? (
        <EmptyState
          icon="table-2"
          title={`No ${pluralNameOf(schema).toLowerCase()} yet`}
          body="Every entry you write gets a row here."
          action={{
            label: `New ${schema.name.toLowerCase()}`,
            // `getState()` reads the store at the click, without making the table render again
            // when that store changes.
            onClick: () => useUiStore.getState().startNewEntry({ type: schema.id }),
          }}
        />
      ) : (
        <DataTableGrid
          ref={grid}
          label={pluralNameOf(schema)}
          rows={rows}
          columns={columns}
          sort={sort}
          selectedIds={selection.ids}
          onSort={sortBy}
          onRemoveColumn={toggleColumn}
          onToggleRow={selection.toggle}
          onSelectAll={selection.selectAll}
          onClearSelection={selection.clear}
          onOpenEntry={openEntry}
          onOpenCell={openCell}
          onUndo={undoByKeys}
        />
      )}
      {selection.selected.length > 0 && (
        <SelectionDock
          actions={
            <>
              <Button
                look="quiet"
                disabled={isLocked}
                onClick={({ currentTarget }) => void openPanel(() => panelOf("bulk-set", currentTarget))}
                data-testid="data-table-bulk-set"
              >
                Set a field…
              </Button>
              <Button look="quiet" onClick={selection.clear}>
                Clear selection
              </Button>
              <Button
                look="danger"
                disabled={isLocked}
                onClick={() => void removeSelected()}
                data-testid="data-table-remove"
              >
                Move to Bin
              </Button>
            </>
          }
        >
          {selection.selected.length.toLocaleString("en-GB")} selected
        </SelectionDock>
      )}
      {panel?.kind === "cell" && (
        <CellEditor
          key={`${panel.row.entry.id} ${panel.row.byteHash} ${panel.field.id}`}
          ref={editor}
          row={panel.row}
          field={panel.field}
          anchor={panel.anchor}
          onClose={afterCell}
        />
      )}
      {panel?.kind === "columns" && (
        <AnchoredPopover anchor={panel.anchor} align="right" label="Columns" onClose={closePanel}>
          <ColumnPicker schema={schema} columns={columns.map(({ id }) => id)} onToggle={toggleColumn} />
        </AnchoredPopover>
      )}
      {panel?.kind === "bulk-set" && (
        <AnchoredPopover
          anchor={panel.anchor}
          align="right"
          label="Set a field"
          onClose={(way) => void closeForm(way)}
          className="data-table-editor"
        >
          <BulkSetFieldEditor
            schema={schema}
            count={selection.selected.length}
            isBusy={isSetting}
            onApply={(field, value) => void setField(field, value)}
            onCancel={() => void closeForm()}
          />
        </AnchoredPopover>
      )}
      {takingBack > 1 && (
        <ToastPlace>
          <div className="hvk-toast">
            <Spinner>{`Taking it back on ${takingBack.toLocaleString("en-GB")} entries…`}</Spinner>
          </div>
        </ToastPlace>
      )}
      {offered && (
        <ToastPlace>
          <Toast
            icon="check"
            action={{ label: "Undo", onClick: () => void undo(), "data-testid": "data-table-undo" }}
            onDismiss={dismiss}
          >
            {changeSentence(offered)}
          </Toast>
        </ToastPlace>
      )}
    </div>
  );
}

/** The one panel that is open. A cell that cannot be saved keeps its place, whatever else was pressed. */
function useOnePanel(onAllClosed: () => void) {
  // The open panel is held twice: the state drives rendering, while the ref can be read after an
  // await or in a later frame, where `panel` would still be the value of an older render.
  const [panel, setPanel] = useState<OpenPanel | null>(null);
  const shown = useRef<OpenPanel | null>(null);
  const editor = useRef<CellEditorHandle>(null);
  // Both copies are set here and nowhere else, which keeps them in step.
  const show = (next: OpenPanel | null) => {
    shown.current = next;
    setPanel(next);
  };
  /** Asks for the panel only when the cell before is saved: its row may have moved by then. */
  const openPanel = useCallback(async (next: () => OpenPanel) => {
    // With a cell editor mounted, its `finish()` decides. Without one the optional call gives
    // `undefined` and `confirmLeave()` decides instead, which covers unsaved text in the bulk
    // form. A false answer leaves the current panel open and `next` uncalled.
    if (!(await (editor.current?.finish() ?? confirmLeave()))) return;
    // The empty dependency list holds because `show` touches just a ref and a state setter, both
    // stable, so the first render's copy stays valid.
    show(next());
  }, []);
  const closePanel = (way?: unknown) => {
    // "press" and "done" mean that the person has moved on from the button. After "escape" or no
    // reason at all, the focus returns to the button that opened the panel, if there was one.
    const isLeft = way === "press" || way === "done";
    const opener = !isLeft && panel && "opener" in panel ? panel.opener : null;
    show(null);
    // The keyboard goes back to the button or to the table, unless another panel follows at once.
    requestAnimationFrame(() => {
      // Opening another panel sets `shown` before this frame runs, and that panel then keeps the
      // focus.
      if (shown.current !== null) return;
      // The button can be gone by now: "Set a field…" leaves the page with the dock once nothing
      // is selected. The table then takes the focus, so that its keys go on working.
      if (opener?.isConnected) opener.focus();
      else onAllClosed();
    });
  };
  return { panel, openPanel, closePanel, editor };
}
