/*
 * Draws the settings for one schema field, chosen by the field's type, and reports changes as
 * partial patches. The values shown come from `field`, so the caller has to merge a patch and pass
 * the result back before a change appears. Settings that return to their default are patched to
 * undefined instead of being written out, which keeps the stored definition short. For a data
 * table the panel is handed down as a callback and draws itself again for the columns.
 */
import { useState } from "react";

import {
  CLASSES_DISPLAYS,
  isConfigurable,
  RELATIONSHIP_CATEGORIES,
  type ClassesField,
  type EnumField,
  type EnumListField,
  type NumberField as NumberFieldDef,
  type RelationshipListField,
  type SchemaFieldDef,
} from "../../../../common/schemas.ts";
import { useEnumListsStore } from "../../../store/enum-lists-store.ts";
import { useRelationshipTypesStore } from "../../../store/relationship-types-store.ts";
import { DISPLAY_LABELS } from "../../../store/rules/classes/class-displays.ts";
import { useLoaded } from "../../../store/world-data.ts";
import { ChipListField } from "../../../widgets/chip-list-field.tsx";
import { humanizeLabel } from "../../../widgets/labels.ts";
import { SelectField } from "../../../widgets/select-field.tsx";
import { TextField } from "../../../widgets/text-field.tsx";
import { TickBox } from "../../../widgets/tick.tsx";
import { STAT_BLOCK_GROUP } from "../../form/field-layout.ts";
import { NumberField } from "../../form/fields/number-field.tsx";
import type { FieldPatch } from "../schema-draft.ts";
import { ChoiceConfig } from "./choice-config.tsx";
import { CountField, SelectionLimits } from "./limits.tsx";
import { LinkConfig, TargetTypeSelect } from "./link-config.tsx";
import { TableConfig } from "./table-config.tsx";

/**
 * A key that is present but undefined clears its setting, so whoever merges a patch must not skip
 * such keys. A key that is left out stays as it was.
 */
type Patch = (patch: FieldPatch) => void;

export interface FieldConfigPanelProps {
  field: SchemaFieldDef;
  patch: Patch;
  /** Of a table: the ids of the columns that the saved type has. */
  savedColumns?: ReadonlySet<string> | undefined;
  /**
   * Set when the field is a column of a data table. It takes away the ability score box, which has
   * a meaning only for fields that can stand in the stat block.
   */
  isColumn?: boolean | undefined;
}

/**
 * Shared by all panels, so the default keeps its identity; a set made in the parameter list would
 * be a new object at each render.
 */
const NO_COLUMNS: ReadonlySet<string> = new Set();

/** What can be set for a field of this kind. Stands inside `hvk-fields`. */
export function FieldConfigPanel(props: FieldConfigPanelProps) {
  const { field, patch, savedColumns = NO_COLUMNS, isColumn = false } = props;
  if (!isConfigurable(field)) return null;
  switch (field.type) {
    case "text":
      return (
        <>
          <CountField
            label="Max length"
            placeholder="∞"
            value={field.max_length}
            onChange={(max_length) => patch({ max_length })}
          />
          <Placeholder label="Placeholder" value={field.placeholder} patch={patch} />
        </>
      );
    case "long_text":
      return <Placeholder label="Placeholder (optional)" value={field.placeholder} patch={patch} />;
    case "number":
      return <NumberConfig {...{ field, patch, isColumn }} />;
    // A missing `calendar_aware` counts as on, hence the comparison with false. Ticking stores
    // undefined and unticking stores false.
    case "date":
      return (
        <div className="hvk-field hvk-wide">
          <TickBox
            checked={field.calendar_aware !== false}
            onChange={(isAware) => patch({ calendar_aware: isAware ? undefined : false })}
          >
            Use the world's calendar
          </TickBox>
          <p className="hvk-note">
            {field.calendar_aware === false ? "Standard date input" : "On by default"}
          </p>
        </div>
      );
    case "link":
      return <LinkConfig field={field} patch={patch} />;
    // The target settings are the same as for a single link; a list adds the limits on how many.
    case "link_list":
      return (
        <>
          <LinkConfig field={field} patch={patch} />
          <SelectionLimits label="entries" limits={field} patch={patch} />
          <p className="hvk-note hvk-wide">
            Entry restrictions affect the picker, not values already saved. Leave both limits blank for no
            limit.
          </p>
        </>
      );
    case "tags":
      return (
        <ChipListField
          wide
          label="Suggested tags"
          placeholder="Type a tag, press Enter or comma"
          values={field.suggested_tags ?? []}
          onChange={(tags) => patch({ suggested_tags: tags.length > 0 ? tags : undefined })}
          hint="Suggested tags appear as autocomplete hints on entry forms; users can still type any tag."
        />
      );
    // The select works with strings and has three states. False is a real default, so "no default"
    // is tested against undefined: "false" is stored as false, and the empty choice as undefined.
    case "boolean":
      return (
        <SelectField
          label="Default value"
          value={field.default === undefined ? undefined : String(field.default)}
          onChange={(chosen) => patch({ default: chosen === undefined ? undefined : chosen === "true" })}
          emptyLabel="No default"
          options={[
            { value: "true", label: "Default true" },
            { value: "false", label: "Default false" },
          ]}
        />
      );
    case "choice":
      return <ChoiceConfig field={field} patch={patch} />;
    case "enum":
    case "enum_list":
      return <PickListConfig field={field} patch={patch} />;
    case "relationship_list":
      return <RelationshipConfig field={field} patch={patch} />;
    case "classes":
      return <ClassesConfig field={field} patch={patch} />;
    // Each column gets this same panel, with patches that go to the column and not to the table.
    // `savedColumns` belongs to the table itself and is not passed on.
    case "data_table":
      return (
        <TableConfig
          field={field}
          patch={patch}
          savedColumns={savedColumns}
          drawSettings={(column, patchColumn) => (
            <FieldConfigPanel isColumn field={column} patch={patchColumn} />
          )}
        />
      );
    default:
      // Type checking fails here when a type gets past `isConfigurable` without a case of its own,
      // so a new configurable type cannot be forgotten.
      return field satisfies never;
  }
}

/**
 * The input needs a string, so a missing placeholder is shown as empty, and an emptied box is
 * stored as missing again.
 */
function Placeholder({ label, value, patch }: { label: string; value: string | undefined; patch: Patch }) {
  return (
    <TextField
      label={label}
      value={value ?? ""}
      onChange={(text) => patch({ placeholder: text === "" ? undefined : text })}
    />
  );
}

/**
 * Decimal places are capped at 8: typing 12 stores 8. The `&&` lets undefined through for an
 * emptied box, and 0 stays 0.
 */
function NumberConfig({
  field,
  patch,
  isColumn,
}: {
  field: NumberFieldDef;
  patch: Patch;
  isColumn: boolean;
}) {
  // Whole numbers and decimal places exclude each other. Either click on that box clears
  // `decimal_places`, and the input for them is hidden while the box is ticked.
  const { integer_only = false, min, max, prefix, suffix, decimal_places, derived, group } = field;
  // Compares with undefined and not for truth, so that a limit of 0 is shown as "0" and not as an
  // empty box.
  const shown = (number: number | undefined) => (number === undefined ? "" : String(number));
  const isAbility = derived !== undefined;
  // Remembers, from the first render on, the group to return to when the score is unticked. A
  // field that starts as a score in the stat block may owe its group to the tick, so it goes back
  // to none; a field that starts in "battle" goes back to "battle". The value lasts as long as the
  // component is mounted, so a panel for another field needs a mount of its own.
  const [groupWithoutScore] = useState(isAbility && group === STAT_BLOCK_GROUP ? undefined : group);
  // The boxes for the two bounds get an empty field definition, so the limits being edited are not
  // applied to the inputs that edit them.
  return (
    <>
      <NumberField
        optional
        label="Smallest"
        field={{}}
        value={shown(min)}
        onChange={(next) => patch({ min: next })}
      />
      <NumberField
        optional
        label="Largest"
        field={{}}
        value={shown(max)}
        onChange={(next) => patch({ max: next })}
      />
      <TextField
        optional
        label="Before the number"
        placeholder="£"
        value={prefix ?? ""}
        onChange={(text) => patch({ prefix: text || undefined })}
      />
      <TextField
        optional
        label="After the number"
        placeholder="miles"
        value={suffix ?? ""}
        onChange={(text) => patch({ suffix: text || undefined })}
      />
      <div className="hvk-field hvk-wide">
        <TickBox
          checked={integer_only}
          onChange={(next) => patch({ integer_only: next || undefined, decimal_places: undefined })}
        >
          Whole numbers only
        </TickBox>
        {!isColumn && (
          <TickBox
            checked={isAbility}
            // A score shows its modifier only in the stat block.
            onChange={(next) =>
              patch(
                next
                  ? { derived: "ability_modifier", group: group ?? STAT_BLOCK_GROUP }
                  : { derived: undefined, group: groupWithoutScore },
              )
            }
          >
            Ability score, shown with its modifier in the stat block
          </TickBox>
        )}
      </div>
      {!integer_only && (
        <CountField
          optional
          label="Decimal places"
          value={decimal_places}
          onChange={(places) => patch({ decimal_places: places && Math.min(places, 8) })}
        />
      )}
    </>
  );
}

/**
 * The field stores the id of its list and the select shows the name, so a new name alone does not
 * break the link. Both kinds of pick list field share these settings; only the one with several
 * values gets limits.
 */
function PickListConfig({ field, patch }: { field: EnumField | EnumListField; patch: Patch }) {
  // Called for its effect alone. The status it returns is dropped, and the options follow from the
  // store's `lists`.
  useLoaded(useEnumListsStore);
  const lists = useEnumListsStore((state) => state.lists);
  return (
    <>
      <SelectField
        label="Pick list"
        value={field.source}
        onChange={(source) => patch({ source })}
        emptyLabel="None yet"
        options={lists.map(({ id, name }) => ({ value: id, label: name }))}
        hint={lists.length === 0 ? "This world has no pick lists yet. Make one under Pick lists." : undefined}
      />
      <div className="hvk-field">
        <span className="hvk-field__label">Other values</span>
        <TickBox
          checked={field.allow_other ?? false}
          onChange={(next) => patch({ allow_other: next || undefined })}
        >
          Something else can be typed
        </TickBox>
      </div>
      {field.type === "enum_list" && <SelectionLimits label="values" limits={field} patch={patch} />}
    </>
  );
}

/**
 * Relationships have a maximum but no minimum, which is why a single count stands here and not the
 * pair of limits.
 */
function RelationshipConfig({ field, patch }: { field: RelationshipListField; patch: Patch }) {
  useLoaded(useRelationshipTypesStore);
  const types = useRelationshipTypesStore((state) => state.types);
  // A missing list is read as no ticks at all.
  const categories = field.allowed_categories ?? [];
  return (
    <>
      <TargetTypeSelect
        restricted
        value={field.target_type}
        onChange={(target_type) => patch({ target_type })}
      />
      <SelectField
        label="Kind of relationship"
        value={field.relationship_type}
        onChange={(relationship_type) => patch({ relationship_type })}
        emptyLabel="Any"
        options={types.map(({ id, label }) => ({ value: id, label }))}
      />
      <fieldset className="hvk-field hvk-wide entry-types__ticks">
        <legend className="hvk-field__label">Only these categories</legend>
        {RELATIONSHIP_CATEGORIES.map((category) => (
          <TickBox
            key={category}
            checked={categories.includes(category)}
            onChange={(isChosen) => {
              // Categories are kept in the order in which they were ticked, not in the order of
              // the boxes. Both branches make a new array, so the one in `field` is never changed
              // in place.
              const next = isChosen
                ? [...categories, category]
                : categories.filter((other) => other !== category);
              // Unticking the last category clears the key, because an empty list could be read as
              // allowing none.
              patch({ allowed_categories: next.length > 0 ? next : undefined });
            }}
          >
            {humanizeLabel(category)}
          </TickBox>
        ))}
      </fieldset>
      <CountField
        optional
        label="Maximum relationships"
        value={field.max_items}
        onChange={(max_items) => patch({ max_items })}
      />
    </>
  );
}

/**
 * The two boxes have opposite defaults. Several classes are allowed unless the key is false, so
 * only false is stored; the total level is not offered unless the key is true, so only true is
 * stored.
 */
function ClassesConfig({ field, patch }: { field: ClassesField; patch: Patch }) {
  // The displays keep the order of `CLASSES_DISPLAYS` and take their wording from
  // `DISPLAY_LABELS`, so a new display needs a label there as well.
  return (
    <>
      <div className="hvk-field hvk-wide">
        <TickBox
          checked={field.allow_multiclass !== false}
          onChange={(next) => patch({ allow_multiclass: next ? undefined : false })}
        >
          Several classes at once
        </TickBox>
        <TickBox
          checked={field.offer_total_level ?? false}
          onChange={(next) => patch({ offer_total_level: next || undefined })}
        >
          Offer to show the total level
        </TickBox>
      </div>
      <SelectField
        label="Shown at first"
        value={field.default_display}
        onChange={(default_display) => patch({ default_display })}
        options={CLASSES_DISPLAYS.map((display) => ({ value: display, label: DISPLAY_LABELS[display] }))}
      />
    </>
  );
}
