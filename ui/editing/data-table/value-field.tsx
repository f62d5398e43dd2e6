/*
 * Picks the input in which a table value is edited. Most fields get the same widget as the entry
 * form, with its visibility control hidden; the event type has an input of its own. Either way the
 * new value goes straight to `onChange`, and nothing is held here.
 */
import { useMemo } from "react";

import { useSchemasStore } from "../../store/schemas-store.ts";
import { EventTypeField, isEventTypeField } from "../form/fields/event-type-field.tsx";
import { StoredText } from "../form/fields/kept-value.tsx";
import { SchemaFieldWidget } from "../form/schema-field-widget.tsx";
import { fieldColumnLabel, type TableField } from "./table-fields.ts";

export interface ValueFieldProps {
  /** Of the rows. */
  entryType: string;
  field: TableField;
  value: unknown;
  onChange: (value: unknown) => void;
  entryId?: string | undefined;
}

/** Takes a new value for one cell, or for a column of several. */
export function ValueField({ entryType, field, value, onChange, entryId }: ValueFieldProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Stays the same array until the schemas change, so the widget does not get a new one with each
  // render.
  const types = useMemo(() => schemas.map(({ id }) => id), [schemas]);
  // Decided by entry type and field id together, so it has to come before the general widget,
  // which goes by the field alone.
  if (isEventTypeField(entryType, field.id)) {
    const label = fieldColumnLabel(field);
    return (
      <StoredText label={label} value={value} onClear={() => onChange(undefined)}>
        {(text) => <EventTypeField label={label} value={text} onChange={onChange} />}
      </StoredText>
    );
  }
  return (
    <SchemaFieldWidget
      field={field}
      value={value}
      onChange={onChange}
      allEntryTypes={types}
      entryId={entryId}
      hideVisibility
    />
  );
}
