/*
 * Edits a front matter list whose items are records that begin with a link to another entry. The
 * rows have no state of their own: each change builds a new list from the stored one and writes it
 * to the draft through `useDraftKey`. A picker at the end appends a row, and values that do not
 * have the expected shape are shown as kept values instead of being rewritten.
 */
import { useId, useState } from "react";

import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping, listOrNone, ownValue } from "../../../common/unknown-values.ts";
import { OfferedEntries } from "../../editing/form/fields/link-fields.tsx";
import { KeptValue } from "../../editing/form/fields/kept-value.tsx";
import { SchemaFieldWidget } from "../../editing/form/schema-field-widget.tsx";
import { isBlank } from "../../store/rules/stored-shapes.ts";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { Field } from "../../widgets/field.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { RowMenu } from "../classes/class-lines.tsx";
import { useDraftKey, useEditorSetting, useEditorWarnings } from "./editor-context.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";

export interface RecordRowsProps {
  /** The front matter key of the list. */
  listKey: string;
  /**
   * Also names the rows for assistive technology: with the label "Ranks", the second row is
   * announced as "Ranks 2".
   */
  label: string;
  /** The first is the link that a new row begins with. */
  columns: readonly [LinkColumn, ...SchemaFieldDef[]];
  addLabel: string;
  /** The order of the rows means something, so they can be moved. */
  isOrdered?: boolean;
}

/**
 * Makes `target_type` mandatory, because the picker for new rows offers entries of that one type.
 */
type LinkColumn = Extract<SchemaFieldDef, { type: "link" }> & { target_type: string };

/** A list of records about other entries, a line each. What else a record holds, and rows that are no records, stay. */
export function RecordRows({ listKey, label, columns, addLabel, isOrdered }: RecordRowsProps) {
  const { id } = useEditController();
  const { allEntryTypes } = useEditorSetting();
  const warnings = useEditorWarnings();
  const [stored, setStored] = useDraftKey(listKey);
  const adding = useId();
  // Counts the links added since mount. It serves only as the picker's key and to decide on its
  // focus.
  const [linksMade, setLinksMade] = useState(0);
  const [link] = columns;
  // A stored value that is neither blank nor a list, such as a plain text, is shown as it is and
  // can only be cleared. Treated as an empty list, it would be overwritten by the first added row.
  if (!isBlank(stored) && !Array.isArray(stored)) {
    return <KeptValue label={label} value={stored} onClear={() => setStored(undefined)} />;
  }
  const rows = listOrNone(stored);
  return (
    <Field label={label} htmlFor={adding} fieldKey={listKey} optional warning={warnings.get(listKey)}>
      {rows.map((row, position) => {
        // `toSpliced` returns a new list and leaves the draft's own untouched. Removing the only
        // row yields an empty list, for which the setter of `useDraftKey` removes the key.
        const remove = () => setStored(rows.toSpliced(position, 1));
        // One odd item does not block the list: it gets a line of its own with a way to remove it,
        // and the other rows stay editable.
        if (!isMapping(row)) {
          return <KeptValue key={position} label={link.name} value={row} onClear={remove} />;
        }
        // Rows carry no id, so position is the key. Warnings are looked up by path: column `level`
        // in the second row of `skills` is `skills[1].level`. An edit goes through `patchedRecord`
        // with just the changed column, and `with` puts the result into a copy of the list.
        return (
          <div key={position} className="editors-record" role="group" aria-label={`${label} ${position + 1}`}>
            {columns.map((column) => (
              <SchemaFieldWidget
                key={column.id}
                field={column}
                value={ownValue(row, column.id)}
                warning={warnings.get(`${listKey}[${position}].${column.id}`)}
                onChange={(value) =>
                  setStored(rows.with(position, patchedRecord(row, { [column.id]: value })))
                }
                entryId={id}
                allEntryTypes={allEntryTypes}
                hideVisibility
              />
            ))}
            {isOrdered ? (
              <RowMenu
                name={`row ${position + 1} of ${label}`}
                rows={rows}
                position={position}
                onChange={setStored}
              />
            ) : (
              <IconButton small icon="x" label={`Remove row ${position + 1} of ${label}`} onClick={remove} />
            )}
          </div>
        );
      })}
      <div id={adding} className="editors-add-line">
        <OfferedEntries
          field={link}
          allEntryTypes={allEntryTypes}
          onLink={(target) => {
            // The new count changes the picker's key, so React mounts a fresh, empty one. As the
            // count is now above zero, that one takes the focus, which the first picker does not
            // do when the editor opens.
            setLinksMade(linksMade + 1);
            // A new row holds only its link. The other columns are absent from the record until
            // someone fills them in.
            setStored([...rows, { [link.id]: wikiLink(target) }]);
          }}
        >
          {(choose) => (
            <LinkPicker
              // Empty again for the next one, and the keyboard stays in it.
              key={linksMade}
              autoFocus={linksMade > 0}
              inline
              label={addLabel}
              placeholder={`${addLabel}…`}
              types={[link.target_type]}
              value={null}
              onChange={(entry) => entry && choose(entry.id)}
            />
          )}
        </OfferedEntries>
      </div>
    </Field>
  );
}
