/*
 * Edits the columns and the row counts of a table field. The field itself is owned by the caller:
 * each action builds a new column list from the one last rendered and sends it out as a patch, and
 * only the unfolded position is local state. What may change depends on whether a column was
 * saved, since rows may then hold values under its id. Settings of a single column are drawn by
 * the caller's drawSettings, whose patches are merged into that column here.
 */
import { useState, type ReactNode } from "react";

import {
  RESERVED_COLUMN_IDS,
  UNGRIDDABLE_FIELD_TYPES,
  type DataTableField,
  type SchemaFieldDef,
  type SchemaFieldType,
} from "../../../../common/schemas.ts";
import { confirmDialog } from "../../../services/dialogs.tsx";
import { Button } from "../../../widgets/button.tsx";
import { Icon } from "../../../widgets/icon.tsx";
import { IconButton } from "../../../widgets/icon-button.tsx";
import { Segments } from "../../../widgets/segments.tsx";
import { Select } from "../../../widgets/select.tsx";
import { TextInput } from "../../../widgets/text-input.tsx";
import { FIELD_KINDS, OFFERED_TYPES } from "../../../entries/field-kinds.ts";
import { freeId } from "../free-id.ts";
import { newFieldDef, withoutMarks, type FieldPatch } from "../schema-draft.ts";
import { CountField } from "./limits.tsx";

/**
 * Kinds that cannot stand in a table cell are left out of the menu.
 */
const COLUMN_TYPES = OFFERED_TYPES.filter((type) => !UNGRIDDABLE_FIELD_TYPES.includes(type));

export interface TableConfigProps {
  field: DataTableField;
  patch: (patch: FieldPatch) => void;
  /** The columns that rows may already hold values of. Their ids and kinds stay. */
  savedColumns: ReadonlySet<string>;
  /** Draws what can be set for a column of its kind. */
  drawSettings: (column: SchemaFieldDef, patch: (patch: FieldPatch) => void) => ReactNode;
}

export function TableConfig({ field, patch, savedColumns, drawSettings }: TableConfigProps) {
  // The mode decides which counts are drawn. Switching to "fixed" sets fixed_rows to 1 when it is
  // missing or 0, while an earlier count such as 4 is kept.
  const { columns, row_mode } = field;
  // A position and not an id, because the id of an unsaved column changes while its name is typed.
  const [opened, setOpened] = useState<number | null>(null);
  const setColumns = (next: readonly SchemaFieldDef[]) => patch({ columns: next });
  // The column at the position "except" does not count as taken, so a column can keep its own id
  // when renamed. Passing -1 matches no position, so all present ids are taken. Reserved ids are
  // refused in both cases.
  const idFor = (name: string, except: number) =>
    freeId(
      name,
      "column",
      new Set([...columns.filter((_, at) => at !== except).map(({ id }) => id), ...RESERVED_COLUMN_IDS]),
    );

  // The id of a saved column stays, as rows find their values by it. An unsaved one gets an id
  // that follows its name with every keystroke.
  const rename = (index: number, name: string) => {
    const column = columns[index]!;
    const id = savedColumns.has(column.id) ? column.id : idFor(name, index);
    setColumns(columns.with(index, { ...column, id, name }));
  };
  // Starts from a fresh definition, so settings of the former kind do not linger; only id and name
  // are kept. The select is disabled for saved columns, so this is reached for unsaved ones alone.
  const changeType = (index: number, type: SchemaFieldType) => {
    const { id, name } = columns[index]!;
    setColumns(columns.with(index, withoutMarks(newFieldDef(id, name, type))));
  };
  // A setting patched to undefined is taken out of the column altogether: { hint: undefined }
  // leaves it with no hint key.
  const patchColumn = (index: number, part: FieldPatch) => {
    const next = Object.entries({ ...columns[index]!, ...part }).filter(([, value]) => value !== undefined);
    setColumns(columns.with(index, Object.fromEntries(next) as unknown as SchemaFieldDef));
  };
  const remove = async (index: number) => {
    const { id, name } = columns[index]!;
    const message = `Delete column "${name || id}"? Rows that hold a value in it keep that on disk, but no form shows it; you can re-add the column later if needed.`;
    const words = { title: "Delete column", okLabel: "Delete column", cancelLabel: "Keep it", danger: true };
    // A column that was never saved holds nothing yet.
    if (!savedColumns.has(id) || (await confirmDialog(message, words)))
      setColumns(columns.toSpliced(index, 1));
  };
  // With two columns the new one is called "Column 3". After a removal that name may already be in
  // use, which is allowed, since idFor still gives a separate id.
  const add = () => {
    const name = `Column ${columns.length + 1}`;
    setColumns([...columns, { id: idFor(name, -1), name, type: "text" }]);
  };

  // Columns are keyed by position, so the name input stays mounted, and keeps the focus, while the
  // id changes. Moving forward swaps two neighbours in two steps: for [a, b, c] at index 2, the
  // first gives [a, b, b] and the second [a, c, b]. The last remaining column cannot be removed.
  return (
    <>
      <div className="hvk-field hvk-wide">
        <span className="hvk-field__label">Columns</span>
        <div className="entry-types__columns">
          {columns.map((column, index) => (
            <div key={index}>
              <TextInput
                aria-label={`Name of column ${index + 1}`}
                value={column.name}
                onChange={(name) => rename(index, name)}
              />
              <Select
                aria-label={`Kind of column ${index + 1}`}
                value={column.type}
                disabled={savedColumns.has(column.id)}
                title={savedColumns.has(column.id) ? "Rows may already hold values of this kind." : undefined}
                onChange={(type) => changeType(index, type as SchemaFieldType)}
                options={COLUMN_TYPES.map((type) => ({ value: type, label: FIELD_KINDS[type].label }))}
              />
              <IconButton
                small
                icon="sliders-horizontal"
                label={`Settings of ${column.name || `column ${index + 1}`}`}
                aria-expanded={opened === index}
                pressed={opened === index}
                onClick={() => setOpened(opened === index ? null : index)}
              />
              <IconButton
                small
                icon="arrow-up"
                label={`Move ${column.name || `column ${index + 1}`} forward`}
                disabled={index === 0}
                onClick={() => setColumns(columns.with(index, columns[index - 1]!).with(index - 1, column))}
              />
              <IconButton
                small
                icon="x"
                label={`Remove ${column.name || `column ${index + 1}`}`}
                disabled={columns.length === 1}
                onClick={() => void remove(index)}
              />
              {opened === index && (
                <div className="hvk-fields entry-types__column-settings">
                  {drawSettings(column, (part) => patchColumn(index, part))}
                </div>
              )}
            </div>
          ))}
          <Button size="small" look="quiet" onClick={add}>
            <Icon name="plus" />
            Add a column
          </Button>
        </div>
      </div>
      <div className="hvk-field hvk-wide">
        <span className="hvk-field__label">Rows</span>
        <Segments
          label="Rows"
          value={row_mode}
          onChange={(mode) =>
            patch({ row_mode: mode, ...(mode === "fixed" && !field.fixed_rows && { fixed_rows: 1 }) })
          }
          options={[
            { value: "dynamic", label: "As many as needed" },
            { value: "fixed", label: "Always the same number" },
          ]}
        />
      </div>
      {row_mode === "fixed" ? (
        <CountField
          label="Number of rows"
          value={field.fixed_rows}
          onChange={(fixed_rows) => patch({ fixed_rows })}
        />
      ) : (
        <>
          <CountField
            optional
            label="Fewest rows"
            value={field.min_rows}
            onChange={(min_rows) => patch({ min_rows })}
          />
          <CountField
            optional
            label="Most rows"
            value={field.max_rows}
            onChange={(max_rows) => patch({ max_rows })}
          />
        </>
      )}
    </>
  );
}
