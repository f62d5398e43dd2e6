/*
 * Draws the table and turns keys and clicks into a mark, an open menu or a call to the parent,
 * which owns rows, columns, sort and selection. The mark names its cell by ids; a key turns it
 * into row and column numbers for `placeAfterKey` and the answer back into ids. `reveal` then
 * scrolls and updates the window before the cell is looked up, for a long table draws a slice of
 * its rows, with padding for the rest. Head and rows are memoised and told of the mark just where
 * it stands in them, so that moving it leaves the others undrawn.
 */
import {
  memo,
  useId,
  useImperativeHandle,
  useRef,
  useState,
  type CSSProperties,
  type KeyboardEvent,
  type MouseEvent,
  type Ref,
} from "react";

import { entryAddress } from "../../store/entry-address.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { FIELD_KINDS } from "../../entries/field-kinds.ts";
import { useWindowedGrid } from "../../entries/home-grid-window.ts";
import { ColumnMenu } from "./column-menu.tsx";
import { DataTableCell } from "./data-table-cell.tsx";
import type { TableField } from "./table-fields.ts";
import { placeAfterKey } from "./table-keys.ts";
import type { TableSort } from "./table-order.ts";

export interface DataTableGridHandle {
  /** Gives the keyboard back to the table. What is in view stays there; the next arrow key goes to the marked cell. */
  focus(): void;
}

export interface DataTableGridProps {
  /** What the table lists, for screen readers. */
  label: string;
  rows: readonly LoadedEntry[];
  columns: readonly TableField[];
  sort: TableSort | undefined;
  selectedIds: ReadonlySet<string>;
  onSort: (sort: TableSort | undefined) => void;
  onRemoveColumn: (fieldId: string) => void;
  /**
   * `upToLast` says that Shift was held. Which row was the last one is for the parent to remember.
   */
  onToggleRow: (id: string, options: { upToLast: boolean }) => void;
  onSelectAll: () => void;
  onClearSelection: () => void;
  onOpenEntry: (row: LoadedEntry) => void;
  /**
   * `cell` is the element as drawn now; in a long table it goes when its row leaves the window.
   */
  onOpenCell: (row: LoadedEntry, field: TableField, cell: HTMLElement) => void;
  onUndo: () => void;
  ref?: Ref<DataTableGridHandle>;
}

/** A cell by its entry and field; the head has no entry, the name no field. */
interface CurrentCell {
  row: string | null;
  column: string | null;
}

/** A row is as wide as the table. */
const ONE_COLUMN = { minColumnWidth: Number.MAX_SAFE_INTEGER, gap: 0 };
/**
 * Drawn in a long table until the window has been measured.
 */
const FIRST_ROWS = 40;
/** Half of a column grows with the text. The rest is air. */
const roomFor = (width: number) => `calc(${width / 2}px + ${width / 32}rem)`;

/**
 * The table itself. It is one stop for the Tab key, and keeps the focus while the arrow keys move a mark from cell to
 * cell: of a long table only the rows in view exist, so no cell could keep it.
 */
export const DataTableGrid = memo(function DataTableGrid(props: DataTableGridProps) {
  const { rows, columns, sort, selectedIds, onOpenCell, onToggleRow, ref } = props;
  const id = useId();
  const grid = useRef<HTMLDivElement>(null);
  const body = useRef<HTMLDivElement>(null);
  const { isWindowed, view, rowHeight, update } = useWindowedGrid(body, rows.length, ONE_COLUMN);
  // Ids and not numbers, so the mark stays with its entry when the order changes. It starts on the
  // first row's name, or on the name heading when there are no rows.
  const [marked, setMarked] = useState<CurrentCell>({ row: rows[0]?.entry.id ?? null, column: null });
  const [openMenu, setOpenMenu] = useState<string | null>(null);

  // Where the slice begins among all rows; added to the index within the slice, it gives a row its
  // true place.
  const start = isWindowed ? (view?.startIndex ?? 0) : 0;
  const drawn = isWindowed ? rows.slice(start, view?.endIndex ?? FIRST_ROWS) : rows;

  // Null for a row outside the slice.
  const cellAt = (cell: CurrentCell): HTMLElement | null => document.getElementById(cellId(id, cell));

  // The head is row -1 and the name column 0, so the first field is column 1. An entry that is
  // gone counts as row 0, for the -1 of a failed search would mean the head; a column that is gone
  // falls back to the name.
  const placeOf = ({ row, column }: CurrentCell) => ({
    row:
      row === null
        ? -1
        : Math.max(
            0,
            rows.findIndex(({ entry }) => entry.id === row),
          ),
    column: columns.findIndex((field) => field.id === column) + 1,
  });

  // Scrolls up or down by as much as the row needs, and not at all for the head or a row in full
  // view.
  function reveal(cell: CurrentCell): void {
    const scroller = grid.current?.parentElement;
    const { row } = placeOf(cell);
    if (!scroller || !body.current || row < 0) return;
    // Until the window knows a row's height, the first drawn row is measured.
    const height = rowHeight || (body.current.firstElementChild as HTMLElement | null)?.offsetHeight || 0;
    const headHeight = body.current.offsetTop;
    const top = headHeight + row * height;
    // The head takes up the top of the view, so a row behind it counts as hidden. With a head of
    // 40, rows of 30 and `scrollTop` 320, row 10 begins at 340, above 360, and the table scrolls
    // to 300.
    if (top < scroller.scrollTop + headHeight) scroller.scrollTop = top - headHeight;
    const bottom = top + height;
    // Scrolling down puts the row's lower edge on that of the view: the same row ends at 370, so a
    // view 200 high scrolls from 0 to 170.
    if (bottom > scroller.scrollTop + scroller.clientHeight)
      scroller.scrollTop = bottom - scroller.clientHeight;
    // Brings the window to the new position now, for `mark` looks up the cell right after.
    update();
  }

  // For moves by key. A clicked cell is in view already, so `onClick` sets the mark without
  // scrolling.
  function mark(cell: CurrentCell): void {
    setMarked(cell);
    reveal(cell);
    // Sideways the browser knows best; the row is there by now.
    cellAt(cell)?.scrollIntoView?.({ block: "nearest", inline: "nearest" });
  }

  useImperativeHandle(ref, () => ({
    focus() {
      grid.current?.focus({ preventScroll: true });
    },
  }));

  // In the head this opens the column's menu, and on the name heading, which has a null column,
  // none. In a row the name opens the entry and a field opens its cell.
  function activate({ row: rowId, column }: CurrentCell): void {
    if (rowId === null) return setOpenMenu(column);
    const row = rows.find(({ entry }) => entry.id === rowId);
    const field = columns.find((one) => one.id === column);
    if (!row) return;
    if (!field) return props.onOpenEntry(row);
    const cell = cellAt({ row: rowId, column });
    // A marked row can be scrolled out of the slice; with no element to open beside, nothing
    // happens.
    if (cell) onOpenCell(row, field, cell);
  }

  // React hands events from a portal to its React parents too, so a key's target has to be looked
  // for in the DOM.
  function onKeyDown(event: KeyboardEvent<HTMLDivElement>): void {
    // The menus of the columns float elsewhere, and have keys of their own.
    if (!event.currentTarget.contains(event.target as Node) || event.altKey) return;
    const { key, shiftKey } = event;
    const isCommand = event.ctrlKey || event.metaKey;
    // Rows that fit the view less two, and at least one, or a low view could not be paged. A view
    // of 400 with rows of 40 gives 8; 33 serves while no height is known.
    const page = Math.max(
      1,
      Math.floor((grid.current?.parentElement?.clientHeight ?? 0) / (rowHeight || 33)) - 2,
    );
    const extent = { rows: rows.length, columns: columns.length + 1, page };
    const next = placeAfterKey(key, placeOf(marked), extent, isCommand);
    if (next) {
      // The way back from `placeOf`: row -1 and column 0 both look up index -1, find nothing and
      // become null, the head and the name.
      mark({ row: rows[next.row]?.entry.id ?? null, column: columns[next.column - 1]?.id ?? null });
      // A click may have left the focus on a checkbox or a heading; the next move brings it back
      // to the grid.
      grid.current?.focus({ preventScroll: true });
    } else if (isCommand && key.toLowerCase() === "a") props.onSelectAll();
    else if (isCommand && key.toLowerCase() === "z" && !shiftKey) props.onUndo();
    else if (isCommand) return;
    else if (key === " " && marked.row !== null) onToggleRow(marked.row, { upToLast: shiftKey });
    else if (key === "Enter" || key === "F2") activate(marked);
    else return;
    // Just for keys that were used. The others have returned above and keep what the browser does
    // with them.
    event.preventDefault();
  }

  function onClick(event: MouseEvent<HTMLDivElement>): void {
    // One listener serves all rows, by way of `data-row` on the row and its direct children as
    // cells. The head has no `data-row`, so its checkbox and menus answer for themselves.
    const cell = (event.target as Element).closest<HTMLElement>("[data-row] > *");
    const row = cell?.parentElement?.dataset["row"];
    if (!cell || row === undefined) return;
    // The whole tick cell counts, not just the box, which is read-only and shows the selection.
    if (cell.dataset["tick"] !== undefined) {
      // The tick cell is no stop for the mark, so the name beside it gets it.
      setMarked({ row, column: null });
      return onToggleRow(row, { upToLast: event.shiftKey });
    }
    const clicked = { row, column: cell.dataset["column"] ?? null };
    setMarked(clicked);
    // The name is a link and leads on by itself.
    if (clicked.column !== null) activate(clicked);
  }

  const widths = columns.map((field) => FIELD_KINDS[field.type].column.width);
  // Each column gets at least its room and shares what is left by its width. A width of 160 asks
  // for 80px + 5rem: 160px at a root size of 16px, 180px at 20px. Room grows in step with width,
  // so the minimum width of the table can take it from the sum.
  const tracks = widths.map((width) => `minmax(${roomFor(width)}, ${width}fr)`).join(" ");
  return (
    <div className="data-table__scroll">
      <div
        ref={grid}
        role="grid"
        tabIndex={0}
        aria-label={props.label}
        aria-rowcount={rows.length + 1}
        aria-colcount={columns.length + 2}
        aria-multiselectable
        aria-activedescendant={cellId(id, marked)}
        className="data-table__grid"
        style={
          {
            "--tracks": `var(--tick) minmax(var(--name), 240fr) ${tracks}`,
            minWidth: `calc(var(--tick) + var(--name) + ${roomFor(widths.reduce((sum, width) => sum + width, 0))})`,
          } as CSSProperties
        }
        onKeyDown={onKeyDown}
        onClick={onClick}
        data-testid="data-table"
        data-total={rows.length}
      >
        <TableHead
          gridId={id}
          columns={columns}
          sort={sort}
          markedColumn={marked.row === null ? marked.column : undefined}
          openMenu={openMenu}
          onOpenMenu={setOpenMenu}
          onSort={props.onSort}
          onRemoveColumn={props.onRemoveColumn}
          areAllSelected={rows.length > 0 && selectedIds.size >= rows.length}
          onSelectAll={props.onSelectAll}
          onClearSelection={props.onClearSelection}
        />
        <div
          ref={body}
          role="rowgroup"
          style={{ paddingTop: view?.paddingTop, paddingBottom: view?.paddingBottom }}
        >
          {drawn.map((row, index) => (
            <TableRow
              key={row.entry.id}
              gridId={id}
              row={row}
              place={start + index}
              columns={columns}
              isSelected={selectedIds.has(row.entry.id)}
              markedColumn={marked.row === row.entry.id ? marked.column : undefined}
            />
          ))}
        </div>
      </div>
    </div>
  );
});

/**
 * Cells, `cellAt` and `aria-activedescendant` must build the same id. A null part stays empty: the
 * head of "age" ends in "/age", the name of entry "x1" in "x1/". The grid's own id keeps two
 * tables on a page apart.
 */
const cellId = (gridId: string, { row, column }: CurrentCell): string =>
  `${gridId}${row ?? ""}/${column ?? ""}`;

interface TableHeadProps {
  gridId: string;
  columns: readonly TableField[];
  sort: TableSort | undefined;
  /**
   * Null is the name heading, undefined means that the mark is not in the head; the two must not
   * be mixed up.
   */
  markedColumn: string | null | undefined;
  /**
   * A single id for the whole head, so opening one menu closes another.
   */
  openMenu: string | null;
  onOpenMenu: (fieldId: string | null) => void;
  onSort: (sort: TableSort | undefined) => void;
  onRemoveColumn: (fieldId: string) => void;
  /**
   * Told by count, at least as many selected as there are rows, and false for an empty table. It
   * also decides whether the checkbox selects all or clears.
   */
  areAllSelected: boolean;
  onSelectAll: () => void;
  onClearSelection: () => void;
}

const TableHead = memo(function TableHead(props: TableHeadProps) {
  const { gridId, columns, sort, markedColumn, openMenu, onOpenMenu, areAllSelected } = props;
  return (
    <div role="row" aria-rowindex={1} className="data-table__row data-table__head">
      <span role="columnheader" className="data-table__tick hvk-check">
        <input
          type="checkbox"
          tabIndex={-1}
          aria-label="Select all"
          checked={areAllSelected}
          onChange={areAllSelected ? props.onClearSelection : props.onSelectAll}
          data-testid="data-table-select-all"
        />
      </span>
      <span
        id={cellId(gridId, { row: null, column: null })}
        role="columnheader"
        className="data-table__name"
        data-marked={markedColumn === null || undefined}
      >
        Name
      </span>
      {columns.map((field) => (
        <span
          key={field.id}
          id={cellId(gridId, { row: null, column: field.id })}
          role="columnheader"
          aria-sort={
            sort?.fieldId !== field.id ? undefined : sort.direction === "asc" ? "ascending" : "descending"
          }
          className={field.type === "number" ? "hvk-number" : undefined}
          data-marked={markedColumn === field.id || undefined}
        >
          <ColumnMenu
            field={field}
            sort={sort}
            open={openMenu === field.id}
            onOpenChange={(isOpen) => onOpenMenu(isOpen ? field.id : null)}
            onSort={props.onSort}
            onRemove={props.onRemoveColumn}
          />
        </span>
      ))}
    </div>
  );
});

interface TableRowProps {
  gridId: string;
  row: LoadedEntry;
  /**
   * Counted from 0 over all rows, not within the slice. `aria-rowindex` counts from 1 and the head
   * takes 1, so place 102 is announced as 104.
   */
  place: number;
  columns: readonly TableField[];
  isSelected: boolean;
  /** The column of the mark, when it stands in this row. */
  markedColumn: string | null | undefined;
}

/**
 * Has no handlers: the grid reads `data-row`, `data-column` and `data-tick` from the click. No
 * function made anew has to be passed down, which would undo the memo.
 */
const TableRow = memo(function TableRow(props: TableRowProps) {
  const { gridId, row, place, columns, isSelected, markedColumn } = props;
  const { id, name } = row.entry;
  return (
    <div
      role="row"
      aria-rowindex={place + 2}
      aria-selected={isSelected}
      className="data-table__row"
      data-row={id}
    >
      <span role="gridcell" className="data-table__tick hvk-check" data-tick>
        <input
          type="checkbox"
          tabIndex={-1}
          aria-label={`Select ${name || id}`}
          checked={isSelected}
          readOnly
        />
      </span>
      <span
        id={cellId(gridId, { row: id, column: null })}
        role="rowheader"
        className="data-table__name"
        data-marked={markedColumn === null || undefined}
      >
        <a tabIndex={-1} className="hvk-clip" href={`#${entryAddress(id, row.type)}`}>
          {name || id}
        </a>
      </span>
      {columns.map((field) => (
        <span
          key={field.id}
          id={cellId(gridId, { row: id, column: field.id })}
          role="gridcell"
          className={field.type === "number" ? "hvk-number" : undefined}
          data-column={field.id}
          data-marked={markedColumn === field.id || undefined}
        >
          <DataTableCell field={field} row={row} />
        </span>
      ))}
    </div>
  );
});
