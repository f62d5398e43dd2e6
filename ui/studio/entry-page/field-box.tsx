/*
 * Shows one field of an entry as a schema widget, a line of text or a text area, and reports each
 * change through onEdit. It holds no edit of its own: the caller passes the current edit back in,
 * and until there is one the stored value is shown. Widgets report finished values, while text
 * boxes report raw text that readEdit interprets, so unreadable text stays in the box with its
 * problem beneath.
 */
import { useMemo } from "react";

import { SchemaFieldWidget } from "../../editing/form/schema-field-widget.tsx";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { useSchemasStore } from "../../store/schemas-store.ts";
import { TextAreaField } from "../../widgets/text-area-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import type { EntryFieldRow } from "../shared/field-groups.ts";
import { valueAsText } from "../shared/typed-values.ts";
import { type Edit, type Given, readEdit } from "./use-studio-entry.ts";

interface FieldBoxProps {
  field: EntryFieldRow;
  row: LoadedEntry;
  /** What it shows until it is edited. */
  stored: unknown;
  edit: Edit | undefined;
  /**
   * Takes the place of the field's own hint in a text box, as the page does while the AI is
   * working on the field.
   */
  hint?: string | undefined;
  onEdit: (given: Given) => void;
}

/** One field of an entry, in the control that suits it. */
export function FieldBox({ field, row, stored, edit, hint, onEdit }: FieldBoxProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  // Kept between renders so that the widget gets the same array until the schemas change.
  const allEntryTypes = useMemo(() => schemas.map(({ id }) => id), [schemas]);
  // A widget needs its definition; without one the field falls through to a text box. The value is
  // looked for with "in", so a field that was cleared to undefined shows as empty instead of
  // falling back to the stored value.
  if (field.kind === "widget" && field.def) {
    return (
      <SchemaFieldWidget
        hideVisibility
        field={field.def}
        value={edit && "value" in edit ? edit.value : stored}
        hint={hint}
        allEntryTypes={allEntryTypes}
        entryId={row.entry.id}
        onChange={(value) => onEdit({ value })}
      />
    );
  }
  const value = edit && "text" in edit ? edit.text : valueAsText(stored);
  // An untouched field shows no error, whatever it holds.
  const read = edit && readEdit(edit);
  const common = {
    label: field.name,
    value,
    hint: hint ?? field.def?.hint,
    placeholder: "Empty",
    error: read && "problem" in read && read.problem,
    onChange: (text: string) => onEdit({ text }),
    "data-testid": `cs-entry-field-${field.key}`,
  };
  if (field.kind !== "long")
    return <TextField {...common} inputMode={field.kind === "number" ? "decimal" : "text"} />;
  // Estimates the height at 90 characters a row. Lines of 200, 0 and 10 characters count 3, 1 and
  // 1, so five rows. An empty value counts one and is raised to two.
  const lines = value.split("\n").reduce((sum, line) => sum + Math.max(1, Math.ceil(line.length / 90)), 0);
  return <TextAreaField {...common} wide rows={Math.max(2, lines)} />;
}
