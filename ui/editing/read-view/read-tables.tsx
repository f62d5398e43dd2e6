/*
 * Draws each data table of an entry under a heading, or the placeholder where the reader chose not
 * to see it. Cells are formatted by the same function as the infobox values.
 */
import type { DataTableField } from "../../../common/schemas.ts";
import { isMapping, ownValue } from "../../../common/unknown-values.ts";
import { Table } from "../../widgets/table.tsx";
import { formatReadValue, HiddenBySpoilerFilter } from "./field-value.tsx";
import type { TableOfEntry } from "./read-fields.ts";

/** The data tables of an entry, each under the name of its field. */
export function ReadTables({ tables }: { tables: readonly TableOfEntry[] }) {
  return tables.map(({ field, value, hidden }) => (
    <section key={field.id} className="read-section">
      <h2 className="read-heading">{field.name}</h2>
      {hidden ? <HiddenBySpoilerFilter /> : <DataTable field={field} rows={value} />}
    </section>
  ));
}

/**
 * Rows have no id of their own, so each carries its position for use as its key. Positions are
 * counted after filtering: of a string and two mappings, the mappings get 0 and 1.
 */
interface NumberedRow {
  row: Readonly<Record<string, unknown>>;
  index: number;
}

/**
 * Items that are no mapping are left out, since a cell is looked up in its row by column id.
 */
function DataTable({ field, rows }: { field: DataTableField; rows: readonly unknown[] }) {
  return (
    <div className="read-table">
      <Table<NumberedRow>
        label={field.name}
        columns={field.columns.map((column) => ({
          key: column.id,
          head: column.short_label ?? column.name,
          number: column.type === "number",
          cell: ({ row }) => formatReadValue(column, ownValue(row, column.id)),
        }))}
        rows={rows.filter(isMapping).map((row, index): NumberedRow => ({ row, index }))}
        rowKey={({ index }) => String(index)}
      />
    </div>
  );
}
