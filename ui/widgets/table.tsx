import type { ReactNode } from "react";
import { classNames } from "./class-names.ts";
import { useDrawnRows } from "./use-drawn-rows.ts";

export interface TableColumn<Row> {
  key: string;
  head: ReactNode;
  /** Numbers stand at the right. */
  number?: boolean | undefined;
  width?: string | undefined;
  cell: (row: Row) => ReactNode;
}

export interface TableProps<Row> {
  /** What the table lists, for screen readers. */
  label: string;
  /** The column with the names comes first. */
  columns: readonly TableColumn<Row>[];
  rows: readonly Row[];
  rowKey: (row: Row) => string;
  selectedKey?: string | undefined;
  /** Keeps the head in view while the list scrolls, and draws the rows as they come into view. */
  long?: boolean | undefined;
  "data-testid"?: string | undefined;
}

const ROWS_AT_A_TIME = 100;

export function Table<Row>(props: TableProps<Row>) {
  const { label, columns, rows, rowKey, selectedKey, long, "data-testid": testId } = props;
  const [drawn, edge] = useDrawnRows(rows.length, long ? ROWS_AT_A_TIME : Infinity);
  return (
    <table
      className={classNames("hvk-table", long && "hvk-table--long")}
      aria-label={label}
      data-testid={testId}
    >
      <thead>
        <tr>
          {columns.map(({ key, head, number, width }) => (
            <th key={key} scope="col" className={number ? "hvk-number" : undefined} style={{ width }}>
              {head}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.slice(0, drawn).map((row, index) => {
          const own = rowKey(row);
          const isEdge = index === drawn - 1 && drawn < rows.length;
          return (
            <tr key={own} ref={isEdge ? edge : undefined} aria-selected={selectedKey === own || undefined}>
              {columns.map(({ key, number, cell }) => (
                <td key={key} className={number ? "hvk-number" : undefined}>
                  {cell(row)}
                </td>
              ))}
            </tr>
          );
        })}
      </tbody>
    </table>
  );
}
