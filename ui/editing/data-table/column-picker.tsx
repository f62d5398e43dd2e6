/*
 * Lists a schema's fields as checkboxes, narrowed by a search, and reports which one was pressed.
 * The search text is its own state; the ticks follow `columns`, so one changes when the parent
 * passes a new list.
 */
import { useState } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { FIELD_KINDS } from "../../entries/field-kinds.ts";
import { Icon } from "../../widgets/icon.tsx";
import { SearchInput } from "../../widgets/search-input.tsx";
import { fieldColumnLabel, tableFieldsOf } from "./table-fields.ts";

export interface ColumnPickerProps {
  schema: Schema;
  /**
   * Ids of the fields shown. Their order has no effect here, for the list follows the schema, and
   * an id the schema lacks gets no line.
   */
  columns: readonly string[];
  /**
   * Called alike for ticking and unticking; the parent works out which it is from its own list.
   */
  onToggle: (fieldId: string) => void;
}

/** Chooses the fields that have a column. */
export function ColumnPicker({ schema, columns, onToggle }: ColumnPickerProps) {
  const [text, setText] = useState("");
  // Blanks alone become an empty text, which every label contains, so all fields stay listed.
  const wanted = text.trim().toLowerCase();
  // Label or id may match, anywhere in the word: " AGE " is sought as "age" and also finds a field
  // with the id "language".
  const fields = tableFieldsOf(schema).filter((field) =>
    [fieldColumnLabel(field), field.id].some((words) => words.toLowerCase().includes(wanted)),
  );
  return (
    <div className="data-table-picker">
      <h2 className="data-table-panel__title">Columns</h2>
      <p className="hvk-note">
        The name column is always shown. Tick a field to show it; untick it to hide it.
      </p>
      <SearchInput
        label="Search fields"
        placeholder="Search fields"
        value={text}
        onChange={setText}
        data-testid="column-search"
      />
      <div className="data-table-picker__list">
        <p className="hvk-menu__head">Always shown</p>
        <div className="hvk-menu__item" aria-disabled="true">
          <Icon name="lock" />
          <span className="hvk-clip">Name</span>
          <span className="hvk-note">name</span>
        </div>
        <p className="hvk-menu__head">Fields</p>
        {fields.map((field) => {
          const isColumn = columns.includes(field.id);
          return (
            <button
              key={field.id}
              type="button"
              role="checkbox"
              aria-checked={isColumn}
              className="hvk-menu__item"
              onClick={() => onToggle(field.id)}
              data-testid={`column-${field.id}`}
            >
              <Icon name="check" className={isColumn ? undefined : "hvk-menu__off"} />
              <span className="hvk-clip">{fieldColumnLabel(field)}</span>
              <span className="hvk-note">{FIELD_KINDS[field.type].column.words}</span>
            </button>
          );
        })}
        {fields.length === 0 && <p className="hvk-menu__head">No matching fields.</p>}
      </div>
    </div>
  );
}
