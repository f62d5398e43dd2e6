/*
 * Draws the form fields for one class feature and picks the set of inputs from the feature's type.
 * Inputs where something is typed read the raw value from the stored record, while pickers, chips
 * and the tick box read the feature itself. An edit leaves through onPatch as a small object
 * holding just the key that changed, so nothing is kept in state here. The shared pieces for the
 * count, the pick list and its values are built first, and the switch then places them where a
 * type needs them.
 */
import type { ReactNode } from "react";

import { StoredText } from "../../editing/form/fields/kept-value.tsx";
import { NumberField } from "../../editing/form/fields/number-field.tsx";
import { useEditController } from "../../editing/form/use-edit-controller.ts";
import { WikiLinkTextField } from "../../editing/rich-text/wiki-link-text-field.tsx";
import type { ClassFeature, ClassStatDef, EnumValueRef } from "../../store/rules/classes/class-data.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { EntryOptionChips, EntryTypeField, EnumValueChips, PickListField } from "./class-chips.tsx";
import { canBeAffected } from "./class-edits.ts";
import { useClassContext } from "./use-class-context.ts";

export interface FeatureFieldsProps {
  feature: ClassFeature;
  /** The feature as the draft holds it: a number that is being typed is not there yet. */
  stored: Record<string, unknown>;
  stats: readonly ClassStatDef[];
  /**
   * Takes the changed key alone, for example { count: 2 }. A key given as undefined stands for
   * clearing that value, as the onClear handler and the tick box use it.
   */
  onPatch: (patch: Record<string, unknown>) => void;
}

/** The fields of one thing that happens at a level. */
export function FeatureFields({ feature, stored, stats, onPatch }: FeatureFieldsProps) {
  const { id: classId } = useEditController();
  const { enumLists } = useClassContext();
  // The key is used twice, to look up the raw value and to clear it again in onClear, so it must
  // be the feature's own property name. The draw function gets the text that StoredText passes on,
  // not the raw value.
  const storedText = (key: string, label: string, draw: (text: string) => ReactNode) => (
    <StoredText label={label} value={stored[key]} onClear={() => onPatch({ [key]: undefined })}>
      {draw}
    </StoredText>
  );
  // Built for every type, but placed just by the cases that ask for a number of picks. The limits
  // ask for whole numbers from 1 up.
  const count = storedText("count", "How many", (text) => (
    <NumberField
      label="How many"
      field={{ min: 1, integer_only: true }}
      value={text}
      onChange={(number) => onPatch({ count: number })}
    />
  ));
  // False for a feature type without a list property, which React draws as nothing. The "in" check
  // also narrows the union, so feature.list can be read without a cast.
  const list = "list" in feature && (
    <PickListField value={feature.list} onChange={(id) => onPatch({ list: id })} />
  );
  // Gives nothing until a pick list is chosen, because the chips work on the values of that list.
  // The key differs by type: "values" for add_enum_values and "offered" for choose_enum_values.
  // For a list id that is not known, enumLists.get returns undefined, and the chips receive that
  // as it is.
  const values = (key: string, refs: readonly EnumValueRef[], addLabel: string) =>
    "list" in feature &&
    feature.list !== "" && (
      <EnumValueChips
        list={enumLists.get(feature.list)}
        {...{ refs, addLabel }}
        onChange={(next) => onPatch({ [key]: next })}
      />
    );

  switch (feature.type) {
    case "text":
      return (
        <>
          {storedText("name", "Feature name", (text) => (
            <TextField label="Feature name" wide value={text} onChange={(name) => onPatch({ name })} />
          ))}
          {storedText("description", "What it does", (text) => (
            <WikiLinkTextField
              label="What it does"
              rows={3}
              entryId={classId}
              value={text}
              onChange={(description) => onPatch({ description })}
            />
          ))}
        </>
      );
    // The options hold just the stats that canBeAffected accepts. A stored key that matches none
    // of them, such as that of a stat no longer in stats, brings up the warning and is left as it
    // is until another stat is picked.
    case "affect_stat":
      return (
        <>
          <SelectField
            label="Stat"
            wide
            value={feature.stat}
            allowEmpty={false}
            options={stats.filter(canBeAffected).map(({ key, label }) => ({ value: key, label }))}
            warning={
              stats.some((def) => def.key === feature.stat && canBeAffected(def))
                ? undefined
                : "Choose a number of this class that is entered by hand."
            }
            onChange={(stat) => onPatch({ stat: stat ?? "" })}
          />
          <SelectField
            label="Change"
            value={feature.op}
            allowEmpty={false}
            options={[
              { value: "add", label: "Raise it by" },
              { value: "subtract", label: "Lower it by" },
              { value: "set", label: "Set it to" },
            ]}
            onChange={(op) => onPatch({ op })}
          />
          {storedText("value", "Amount", (text) => (
            <NumberField label="Amount" field={{}} value={text} onChange={(value) => onPatch({ value })} />
          ))}
        </>
      );
    case "grant_entries":
      return (
        <EntryOptionChips
          links={feature.entries}
          addLabel="Add an entry"
          classId={classId}
          onChange={(entries) => onPatch({ entries })}
        />
      );
    case "add_enum_values":
      return (
        <>
          {list}
          {values("values", feature.values, "Add a value…")}
        </>
      );
    // Both types share the question, the count and the tick box, and differ in what is offered: an
    // entry type or a fixed set of options. For choose_type the tick box appears once the entry
    // type is "class", for choose_entries it is there from the start. A missing
    // counts_toward_total reads as ticked, so ticking patches undefined and unticking patches
    // false; true is never written here.
    case "choose_entries":
    case "choose_type":
      return (
        <>
          {storedText("label", "The question", (text) => (
            <TextField
              label="The question"
              optional
              placeholder="Choose your oath"
              value={text}
              onChange={(label) => onPatch({ label })}
            />
          ))}
          {count}
          {feature.type === "choose_type" ? (
            <EntryTypeField
              value={feature.entry_type}
              onChange={(type) => onPatch({ entry_type: type ?? "" })}
            />
          ) : (
            <EntryOptionChips
              links={feature.options}
              addLabel="Add an option"
              classId={classId}
              onChange={(options) => onPatch({ options })}
            />
          )}
          {(feature.type === "choose_entries" || feature.entry_type === "class") && (
            <div className="hvk-wide">
              <TickBox
                checked={feature.counts_toward_total !== false}
                onChange={(counts) => onPatch({ counts_toward_total: counts ? undefined : false })}
              >
                A class chosen here counts towards the total level
              </TickBox>
            </div>
          )}
        </>
      );
    case "choose_enum_values":
      return (
        <>
          {list}
          {count}
          {values("offered", feature.offered, "Offer a value…")}
        </>
      );
    case "choose_from_list":
      return (
        <>
          {list}
          {count}
        </>
      );
    default:
      // The cases above cover the whole union. A new member of ClassFeature makes this line fail
      // to compile until it gets a case of its own.
      return feature satisfies never;
  }
}
