/*
 * Draws one field of an entry type as a line that can be moved, deleted and unfolded into its
 * settings. The row holds no draft: all edits go through the actions, addressed by the field's
 * _uid, and come back as new props. Moving works by buttons, by Alt with the arrow keys, and by
 * dragging the grip, where the row reports to the drag object what is dragged and what it is over.
 * A row that is next for naming takes the focus once its settings are mounted, then reports that
 * through the actions.
 */
import { memo, useEffect, useRef, type DragEvent, type KeyboardEvent } from "react";

import type { SchemaFieldDef, SchemaFieldType } from "../../../common/schemas.ts";
import { Chip } from "../../widgets/chip.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { FieldConfigPanel } from "./field-config/field-config-panel.tsx";
import { FIELD_KINDS, OFFERED_TYPES } from "../../entries/field-kinds.ts";
import { fieldLabel, typesFor, type DraftField } from "./schema-draft.ts";
import type { FieldActions } from "./use-entry-type-editor.ts";

export interface FieldRowProps {
  field: DraftField;
  /** The field as it is saved; undefined for a new one. */
  saved: SchemaFieldDef | undefined;
  actions: FieldActions;
  isOpen: boolean;
  /** Its name has the keyboard next. */
  isNext: boolean;
  isFirst: boolean;
  isLast: boolean;
  /** The stat grid in which forms show the field. */
  gridTitle: string | undefined;
  /** What the last save found wrong with it. */
  error: string | undefined;
  /** It chooses among the entry's relationships, and entries of the type have none. */
  isDeadEnd: boolean;
  isDragged: boolean;
  /**
   * FieldRow is memoized, so a new object here at each render of the parent would redraw the row
   * each time.
   */
  drag: FieldDrag;
}

/** Rows are dragged by their grip, and the others make room at once. */
export interface FieldDrag {
  /**
   * A function, so that a row can ask during an event without being redrawn whenever a drag begins
   * or ends.
   */
  isOn: () => boolean;
  start: (uid: string) => void;
  /**
   * Called when the pointer enters a row, before anything is dropped.
   */
  over: (uid: string) => void;
  /**
   * The browser ends a drag on the grip where it began, whether it was dropped or cancelled.
   */
  end: () => void;
}

/** One field of the type: a line, and unfolded all that can be set for it. */
export const FieldRow = memo(function FieldRow(props: FieldRowProps) {
  const { field, actions, isOpen, isFirst, isLast, gridTitle, isDragged, drag } = props;
  // The id can be edited while the field is new, so the actions go by the _uid instead.
  const { _uid: uid } = field;
  const { label, icon } = FIELD_KINDS[field.type];
  const name = fieldLabel(field);
  const row = useRef<HTMLLIElement>(null);

  // The timeout lets the list render in its new order before the focus is set. The first button in
  // the row is the one with the field's name, as the grip is a span.
  const move = (by: number) => {
    actions.moveField(uid, by);
    // The focus goes with the row, so that the next key moves it on.
    setTimeout(() => row.current?.querySelector("button")?.focus());
  };
  // Bound to the head of the row alone, so Alt with an arrow keeps its usual meaning inside the
  // settings below. Other keys pass through untouched.
  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.altKey || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
    event.preventDefault();
    move(event.key === "ArrowUp" ? -1 : 1);
  };
  // Only the grip is draggable, so without a drag image of its own the browser would show the grip
  // alone and not the row.
  const onDragStart = (event: DragEvent) => {
    event.dataTransfer.effectAllowed = "move";
    if (row.current) event.dataTransfer.setDragImage(row.current, 8, 16);
    drag.start(uid);
  };

  // The data attributes are undefined rather than false, so that they are absent when they do not
  // apply. Cancelling dragover is what makes an element accept a drop; it is done only while a row
  // is dragged, so that other things dragged across are not taken.
  return (
    <li
      ref={row}
      className="entry-types__field"
      data-open={isOpen || undefined}
      data-dragged={isDragged || undefined}
      data-testid={`schema-field-${field.id}`}
      onDragEnter={() => drag.over(uid)}
      onDragOver={(event) => drag.isOn() && event.preventDefault()}
      onDrop={(event) => event.preventDefault()}
    >
      <div className="entry-types__field-head" onKeyDown={onKeyDown}>
        <span className="entry-types__grip" draggable onDragStart={onDragStart} onDragEnd={drag.end}>
          <Icon name="grip-vertical" />
        </span>
        <button
          type="button"
          className="entry-types__field-name"
          aria-expanded={isOpen}
          aria-keyshortcuts="Alt+ArrowUp Alt+ArrowDown"
          onClick={() => actions.toggleField(uid)}
        >
          <Icon name={icon} />
          <span className="hvk-clip">{name}</span>
          <span className="hvk-note">{label}</span>
          {field.required && <Chip>Required</Chip>}
          {gridTitle !== undefined && (
            <Chip className="entry-types__grid-title">
              <span className="hvk-clip">{gridTitle}</span>
            </Chip>
          )}
          {field.isNew && <Chip tone="info">New</Chip>}
        </button>
        <span className="hvk-rows__tools">
          <IconButton
            small
            icon="arrow-up"
            label={`Move ${name} up`}
            shortcut="Alt+↑"
            disabled={isFirst}
            onClick={() => actions.moveField(uid, -1)}
          />
          <IconButton
            small
            icon="arrow-down"
            label={`Move ${name} down`}
            shortcut="Alt+↓"
            disabled={isLast}
            onClick={() => actions.moveField(uid, 1)}
          />
          <IconButton
            small
            icon="x"
            label={`Delete field ${name}`}
            onClick={() => actions.deleteField(field)}
          />
        </span>
      </div>
      {isOpen && <FieldSettings {...props} />}
    </li>
  );
});

function FieldSettings({ field, saved, actions, isNext, error, isDeadEnd }: FieldRowProps) {
  const { _uid: uid } = field;
  // Either "any" or the list of kinds this field may have. A single kind leaves nothing to choose,
  // so the select is disabled. Under "any", "classes" is not offered as a kind to change to.
  const types = typesFor(field);
  // Taken from the saved field, not the draft, so a column added since the last save is not in the
  // set. It is undefined unless the saved field is itself a table.
  const savedColumns =
    saved?.type === "data_table" ? new Set(saved.columns.map((column) => column.id)) : undefined;
  // An emptied hint and an unticked reminder are patched as undefined, not as "" or false. The key
  // can be edited only while the field is new, and never for "classes".
  return (
    <div className="hvk-fields entry-types__settings">
      <FieldName field={field} actions={actions} isNext={isNext} error={error} />
      <SelectField
        label="Kind"
        allowEmpty={false}
        value={field.type}
        disabled={types !== "any" && types.length === 1}
        onChange={(type) => type && actions.changeFieldType(uid, type as SchemaFieldType)}
        options={(types === "any" ? OFFERED_TYPES.filter((type) => type !== "classes") : types).map(
          (type) => ({ value: type, label: FIELD_KINDS[type].label }),
        )}
        hint={field.isNew ? undefined : "Entries may already hold values of this kind, so it stays."}
      />
      <TextField
        wide
        optional
        label="Hint"
        placeholder="What to write here"
        value={field.hint ?? ""}
        onChange={(hint) => actions.patchField(uid, { hint: hint === "" ? undefined : hint })}
      />
      {isDeadEnd && (
        <p className="hvk-note hvk-wide">
          Entries choose here among their relationships, and those of this type have none yet. Tick “Its
          entries have relationships” as well.
        </p>
      )}
      <FieldConfigPanel
        field={field}
        patch={(patch) => actions.patchField(uid, patch)}
        savedColumns={savedColumns}
      />
      <TextField
        label="Key in the file"
        voice={false}
        value={field.id}
        readOnly={!field.isNew || field.type === "classes"}
        onChange={(id) => actions.patchField(uid, { id })}
      />
      <div className="hvk-field entry-types__required">
        <TickBox
          checked={field.required ?? false}
          onChange={(required) => actions.patchField(uid, { required: required || undefined })}
        >
          Remind me when it is empty
        </TickBox>
      </div>
    </div>
  );
}

function FieldName({
  field,
  actions,
  isNext,
  error,
}: Pick<FieldRowProps, "field" | "actions" | "isNext" | "error">) {
  const input = useRef<HTMLInputElement>(null);
  // Taken out of the actions so that the effect depends on this one function, and does not run
  // again when the actions object changes.
  const { named } = actions;
  // Runs only while the settings are mounted, so a row must be open for its name to get the focus.
  // named() comes last, to report that the request has been met.
  useEffect(() => {
    if (!isNext) return;
    input.current?.focus();
    input.current?.scrollIntoView({ block: "center" });
    named();
  }, [isNext, named]);
  return (
    <TextField
      ref={input}
      label="Name"
      placeholder="Hit points"
      value={field.name}
      onChange={(name) => actions.patchField(field._uid, { name })}
      error={error}
    />
  );
}
