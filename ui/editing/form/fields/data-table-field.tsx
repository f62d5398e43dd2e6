/*
 * Shows the rows of a table field as numbered records and reports every edit as a complete new
 * list. What is drawn is not the stored list itself but what `shownRows` makes of it; edits build
 * on those rows and pass through `storedRows` on the way out. No rows are held here, so an edit
 * appears once the caller passes the new rows in. The caller also draws the cells.
 */
import { Fragment, useId, useRef, type ReactNode } from "react";

import type { DataTableField as DataTableFieldDef, SchemaFieldDef } from "../../../../common/schemas.ts";
import { ownValue } from "../../../../common/unknown-values.ts";
import { Button } from "../../../widgets/button.tsx";
import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";
import { isForTyping } from "../../../widgets/typing-target.ts";
import type { TableRow } from "../../../store/rules/stored-shapes.ts";
import { TableRecordControls } from "./table-record-controls.tsx";
import { clearedRow, movedRow, shownRows, storedRows, withCell } from "./table-rows.ts";

export interface DataTableFieldProps extends FieldWords {
  field: DataTableFieldDef;
  rows: readonly TableRow[];
  onChange: (rows: readonly TableRow[] | undefined) => void;
  /** Draws the field of one column in one row. */
  drawCell: (column: SchemaFieldDef, value: unknown, onChange: (value: unknown) => void) => ReactNode;
}

/** Records of several values, one below the other. */
export function DataTableField(props: DataTableFieldProps) {
  const { field, onChange, drawCell, rows: stored, ...words } = props;
  const id = useId();
  // The indexes given to the row helpers count in this list, so the helpers must get `rows`, never
  // `stored`.
  const rows = shownRows(field, stored);
  // A fixed table has no button for adding. Otherwise records can be added up to `max_rows`: with
  // 3, the button is disabled once three are shown. Without a maximum there is no limit.
  const isFixed = field.row_mode === "fixed";
  const change = (next: readonly TableRow[]) => onChange(storedRows(field, next));
  const attributes = fieldAttributes(id, words);
  const list = useRef<HTMLOListElement>(null);
  const add = () => {
    change([...rows, {}]);
    // React draws the new record first. At the button, each space that somebody types would add another.
    setTimeout(() => {
      // The new record was appended, so it is the last list item. Searching only inside its fields
      // passes over the controls in its head, which come earlier in the document.
      const fields = list.current?.lastElementChild?.querySelectorAll<HTMLElement>(".hvk-fields *");
      const controls = [...(fields ?? [])];
      // Prefers a control that takes typing. A record without one gets the focus on its first
      // input or button, and if it has neither, the focus stays where it was.
      (controls.find(isForTyping) ?? controls.find((one) => one.matches("input, button")))?.focus();
    });
  };
  return (
    <Field {...words} htmlFor={id} wide>
      <ol ref={list} className="editing-records">
        {rows.map((row, index) => (
          <li key={index} className="editing-record" aria-label={`Record ${index + 1}`}>
            <div className="editing-record__head">
              <span className="hvk-count">{index + 1}</span>
              <TableRecordControls
                index={index}
                count={rows.length}
                fixed={isFixed}
                onMove={(at, by) => change(movedRow(rows, at, by))}
                onClear={(at) => change(clearedRow(field, rows, at))}
              />
            </div>
            <div className="hvk-fields">
              {field.columns.map((column) => (
                <Fragment key={column.id}>
                  {drawCell(column, ownValue(row, column.id), (value) =>
                    change(withCell(rows, index, column.id, value)),
                  )}
                </Fragment>
              ))}
            </div>
          </li>
        ))}
      </ol>
      {!isFixed && (
        <div>
          <Button
            {...attributes}
            look="quiet"
            size="small"
            icon="plus"
            disabled={rows.length >= (field.max_rows ?? Infinity)}
            onClick={add}
          >
            Add a record
          </Button>
        </div>
      )}
    </Field>
  );
}
