/*
 * Edits the stat grids of an entry type: their titles, the names of their stats and which fields
 * stand in them. A grid holds only field ids, so the names shown come from the draft's fields, and
 * renaming a stat patches the field itself. Changes go out through `editing`, which comes back
 * with a new draft. It also says through `toName` which input should take the keyboard next; that
 * input takes the focus and reports back with `named`.
 */
import { useEffect, useRef } from "react";

import { UNGRIDDABLE_FIELD_TYPES, type SchemaStatGrid } from "../../../common/schemas.ts";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Menu } from "../../widgets/menu.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { fieldLabel, type DraftField } from "./schema-draft.ts";
import type { EntryTypeEditing } from "./use-entry-type-editor.ts";

/** Small values side by side under a title, as on a character sheet. */
export function StatGrids({ editing }: { editing: EntryTypeEditing }) {
  const { fields, stat_grids } = editing.draft;
  // Covers the fields of all grids, so a field that stands in one grid is not offered to another.
  const gridded = new Set(stat_grids.flatMap((grid) => grid.field_ids));
  // A field without a name is held back as well, since a blank text counts as false here.
  const free = fields.filter(
    (field) => !gridded.has(field.id) && !UNGRIDDABLE_FIELD_TYPES.includes(field.type) && field.name.trim(),
  );
  return (
    <section className="entry-types__part">
      <header className="hvk-group-head">
        <h2 className="hvk-heading">Stat grids</h2>
        <Button size="small" look="quiet" onClick={editing.addGrid}>
          <Icon name="plus" />
          Add a stat grid
        </Button>
      </header>
      {stat_grids.length === 0 && (
        <p className="hvk-note">A stat grid shows short values side by side, such as strength and speed.</p>
      )}
      {stat_grids.map((grid) => (
        <StatGrid key={grid.id} grid={grid} editing={editing} free={free} />
      ))}
    </section>
  );
}

function StatGrid({
  grid,
  editing,
  free,
}: {
  grid: SchemaStatGrid;
  editing: EntryTypeEditing;
  free: readonly DraftField[];
}) {
  const { draft, changeGrid } = editing;
  // Follows the order of the grid's ids, not that of the fields. An id without a field is passed
  // over, because `flatMap` drops the empty array.
  const stats = grid.field_ids.flatMap((id) => draft.fields.find((field) => field.id === id) ?? []);
  // Gives null when the last stat goes, the same answer the remove button uses, so no empty grid
  // is left behind. Taking `a` out of `["a", "b"]` leaves `["b"]`; taking `b` out next gives null.
  const withoutStat = (id: string) => (one: SchemaStatGrid) => {
    const field_ids = one.field_ids.filter((other) => other !== id);
    return field_ids.length > 0 ? { ...one, field_ids } : null;
  };
  return (
    <div className="entry-types__grid" role="group" aria-label={grid.title}>
      <div className="entry-types__grid-head">
        <NamedInput
          label="Title of the grid"
          isNext={editing.toName === grid.id}
          named={editing.rows.named}
          value={grid.title}
          onChange={(title) => changeGrid(grid.id, (one) => ({ ...one, title }))}
        />
        <IconButton
          small
          icon="x"
          label={`Remove the grid ${grid.title}; its fields stay`}
          onClick={() => changeGrid(grid.id, () => null)}
        />
      </div>
      <ul>
        {stats.map((field) => (
          <li key={field._uid}>
            <NamedInput
              label={`Name of ${field.name || "the new stat"}`}
              isNext={editing.toName === field._uid && editing.openField !== field._uid}
              named={editing.rows.named}
              placeholder="Strength"
              value={field.name}
              onChange={(name) => editing.rows.patchField(field._uid, { name })}
              onEnter={() => editing.addStat(grid.id)}
            />
            <IconButton
              small
              icon="x"
              label={`Take ${fieldLabel(field)} out of the grid`}
              onClick={() => changeGrid(grid.id, withoutStat(field.id))}
            />
          </li>
        ))}
      </ul>
      <div className="hvk-actions">
        <Button size="small" look="quiet" onClick={() => editing.addStat(grid.id)}>
          <Icon name="plus" />
          Add a stat
        </Button>
        {free.length > 0 && (
          <Menu
            trigger={
              <Button size="small" look="quiet">
                Take in a field…
              </Button>
            }
            lines={free.map((field) => ({
              label: fieldLabel(field),
              // Adds to the ids of the grid handed in at the time of the change, not to those of
              // this render. The field comes last.
              onSelect: () =>
                changeGrid(grid.id, (one) => ({ ...one, field_ids: [...one.field_ids, field.id] })),
            }))}
          />
        )}
      </div>
    </div>
  );
}

/** A name that has the keyboard as soon as it is new. */
function NamedInput(props: {
  label: string;
  /**
   * For a stat this is false while its field is the `openField`, so this input does not take the
   * keyboard then.
   */
  isNext: boolean;
  named: () => void;
  value: string;
  onChange: (text: string) => void;
  placeholder?: string;
  onEnter?: () => void;
}) {
  const { label, isNext, named, value, onChange, placeholder, onEnter } = props;
  const input = useRef<HTMLInputElement>(null);
  // Waits until the input is in the page. The text is selected too, so that typing replaces a
  // ready-made title such as "New Stat Grid".
  useEffect(() => {
    if (!isNext) return;
    input.current?.focus();
    input.current?.select();
    named();
  }, [isNext, named]);
  return (
    <TextInput
      ref={input}
      aria-label={label}
      placeholder={placeholder}
      value={value}
      onChange={onChange}
      onKeyDown={(event) => {
        // While a text is being composed with an input method, Enter only confirms the characters
        // and must not add a stat. Titles pass no `onEnter`, so there the key keeps its usual
        // effect.
        if (event.key !== "Enter" || event.nativeEvent.isComposing || !onEnter) return;
        event.preventDefault();
        onEnter();
      }}
    />
  );
}
