/*
 * Lets someone pick one editable field of a schema and one value for it, then hands both to
 * `onApply`; it saves nothing itself. The chosen field's id and the value are its state, and the
 * field is looked up afresh from the schema on each render. Choosing another field first waits for
 * `confirmLeave` and then drops the value, so that no value reaches a field it was not entered
 * for.
 */
import { useState } from "react";

import type { Schema } from "../../../common/schemas.ts";
import { confirmLeave, useWindowCloseGuard } from "../../services/close-guard.ts";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { fieldColumnLabel, pluralNameOf, tableFieldsOf, type TableField } from "./table-fields.ts";
import { ValueField } from "./value-field.tsx";

export interface BulkSetFieldEditorProps {
  schema: Schema;
  count: number;
  isBusy: boolean;
  /**
   * Undefined and null do not get here, for the button is disabled on them; `false`, 0 and an
   * empty text do.
   */
  onApply: (field: TableField, value: unknown) => void;
  onCancel: () => void;
}

/** One value for one field of all selected entries. */
export function BulkSetFieldEditor({ schema, count, isBusy, onApply, onCancel }: BulkSetFieldEditorProps) {
  const fields = tableFieldsOf(schema);
  const [fieldId, setFieldId] = useState(fields[0]?.id);
  const [value, setValue] = useState<unknown>();
  const field = fields.find(({ id }) => id === fieldId);
  // An empty text counts as nothing to lose.
  useWindowCloseGuard(field?.type === "long_text" && Boolean(value));
  const chooseField = async (id: string | undefined) => {
    // Before any state changes: after a no, the old field and its text stand as they were.
    if (!(await confirmLeave())) return;
    setFieldId(id);
    setValue(undefined);
  };

  // Below the hooks, which must run in the same order on each render.
  if (fields.length === 0) {
    return (
      <div className="data-table-editor__form">
        <h2 className="hvk-heading">Nothing to edit</h2>
        <p className="hvk-text">This type has no editable fields to set in bulk.</p>
        <div className="hvk-actions data-table-editor__foot">
          <Button size="small" onClick={onCancel}>
            Close
          </Button>
        </div>
      </div>
    );
  }
  return (
    <div className="data-table-editor__form">
      <h2 className="data-table-panel__title">{`Set a field on ${count.toLocaleString("en-GB")} ${pluralNameOf(schema)}`}</h2>
      <SelectField
        label="Field"
        value={fieldId}
        allowEmpty={false}
        options={fields.map((one) => ({ value: one.id, label: fieldColumnLabel(one) }))}
        onChange={(id) => void chooseField(id)}
        data-testid="bulk-set-field"
      />
      {field && (
        <ValueField key={field.id} entryType={schema.id} field={field} value={value} onChange={setValue} />
      )}
      <div className="hvk-actions data-table-editor__foot">
        <Button size="small" look="quiet" onClick={onCancel}>
          Cancel
        </Button>
        <Button
          size="small"
          look="primary"
          busy={isBusy}
          busyLabel="Saving…"
          disabled={!field || value === undefined || value === null}
          onClick={() => field && onApply(field, value)}
          data-testid="bulk-set-apply"
        >
          Apply to {count.toLocaleString("en-GB")}
        </Button>
      </div>
    </div>
  );
}
