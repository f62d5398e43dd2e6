/** An item: what it is, through whose hands it went, and what it does at the table. */
import { useMemo } from "react";

import { fieldHint } from "../editing/form/field-hint.tsx";
import { textOf } from "../store/rules/stored-shapes.ts";
import { isNumericStat, readClassDefinition } from "../store/rules/classes/class-data.ts";
import { useEntriesOfType } from "../store/world-store.ts";
import { SelectField } from "../widgets/select-field.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { editorOf } from "./frame/dedicated-editor.tsx";
import { useDraftKey } from "./frame/editor-context.ts";
import { aroundText, type FieldControlProps } from "./frame/editor-layout.ts";
import { RecordRows, type RecordRowsProps } from "./frame/record-rows.tsx";

/**
 * The two sections named here are function declarations further down, which are hoisted. As
 * constants they would not exist yet when this call runs on loading.
 */
export const ArtifactEditor = editorOf({
  tabs: [
    aroundText(
      "Item",
      { title: "What it is", fields: ["type", "materials", "magical_effects", "value"] },
      {
        title: "Through whose hands",
        fields: ["creator", "created", "current_owner", "current_location", "destroyed"],
        Content: PastOwners,
        keys: ["past_owners"],
      },
      { title: "Appearance", fields: ["description", "hero_image"] },
      {
        title: "At the table",
        fields: [{ id: "roll_stat", Control: RollStatField }, "proficiency_category", "damage"],
      },
    ),
  ],
});

/**
 * Only the owner is required, so a row may leave either date open. This constant may stand below
 * the editor because it is read first when the section is drawn.
 */
const PAST_OWNER: RecordRowsProps["columns"] = [
  { id: "character", name: "Owner", type: "link", target_type: "character", required: true },
  { id: "held_from", name: "From", type: "date" },
  { id: "held_until", name: "Until", type: "date" },
];

/**
 * The list key is the one the section above names under its keys; the two have to change together.
 */
function PastOwners() {
  return (
    <RecordRows listKey="past_owners" label="Past owners" addLabel="Add a past owner" columns={PAST_OWNER} />
  );
}

/** The item stores a stat's key; people know the stats of their classes by name. */
function RollStatField({ field, warning }: FieldControlProps) {
  const [stored, setStored] = useDraftKey(field.id);
  const classes = useEntriesOfType("class");
  const stats = useMemo(() => {
    const numeric = classes.flatMap(({ entry }) => readClassDefinition(entry).stats.filter(isNumericStat));
    // A stat that several classes share becomes one option. The Map keeps the place of the first
    // and the label of the last: "str" as "Strength" and later as "Might" gives one option,
    // "Might", in the first place.
    return [...new Map(numeric.map(({ key, label }) => [key, { value: key, label }])).values()];
  }, [classes]);
  const words = { label: field.name, fieldKey: field.id, optional: !field.required, warning };
  const value = textOf(stored) ?? "";
  // Without any numeric stat there is nothing to pick from, so the key can be typed instead. An
  // emptied text is stored as undefined and not as an empty string.
  return stats.length === 0 ? (
    <TextField
      {...words}
      hint={fieldHint(field.hint)}
      value={value}
      onChange={(text) => setStored(text || undefined)}
    />
  ) : (
    <SelectField {...words} value={value} options={stats} onChange={setStored} />
  );
}
