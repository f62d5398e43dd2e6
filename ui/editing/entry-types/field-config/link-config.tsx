/*
 * Draws the settings that decide which entries a link field offers, and turns each choice into a
 * patch for the owner of the field. No draft is kept here: the current mode and types are derived
 * from the field at each render, and every change goes out through the patch callback. Switching
 * the mode sets the mode and both type settings in one patch, so the types of two modes never
 * stand side by side. Names of types come from the schemas store, and names of entries from the
 * link targets.
 */
import type { LinkField, LinkListField, ReferenceMode } from "../../../../common/schemas.ts";
import { useSchemasStore } from "../../../store/schemas-store.ts";
import { Field } from "../../../widgets/field.tsx";
import { LinkPicker } from "../../../widgets/link-picker.tsx";
import { useLinkTargets } from "../../../widgets/link-targets.ts";
import { Segments } from "../../../widgets/segments.tsx";
import { SelectField } from "../../../widgets/select-field.tsx";
import { Tag } from "../../../widgets/tag.tsx";
import type { FieldPatch } from "../schema-draft.ts";
import { TypeTicks } from "../type-ticks.tsx";

export interface TargetTypeSelectProps {
  value: string | undefined;
  onChange: (type: string | undefined) => void;
  /** Lists only types whose entries have relationships. */
  restricted?: boolean | undefined;
}

/**
 * Undefined stands for any type, in the value as in what onChange reports.
 */
export function TargetTypeSelect({ value, onChange, restricted = false }: TargetTypeSelectProps) {
  const schemas = useSchemasStore((state) => state.schemas);
  // A schema without the flag counts as having no relationships. The order follows the id, not the
  // name that the label begins with.
  const types = schemas
    .filter((schema) => !restricted || schema.supports_relationships === true)
    .toSorted((a, b) => (a.id < b.id ? -1 : 1));
  return (
    <SelectField
      label="Entry type"
      value={value}
      onChange={onChange}
      emptyLabel={restricted ? "Any entry type that supports relationships" : "Any entry type"}
      options={types.map(({ id, name }) => ({ value: id, label: `${name} (${id})` }))}
    />
  );
}

type Offer = "one-type" | "some-types" | "entries";

/** Which entries a link field offers: those of one type or any, of several types, or a few by name. */
export function LinkConfig({
  field,
  patch,
}: {
  field: LinkField | LinkListField;
  patch: (patch: FieldPatch) => void;
}) {
  const offer = offerOf(field.source_mode);
  // Brings both ways of storing types into one list, so that a switch of mode can carry them over:
  // a target_type of "place" gives ["place"], and a field with neither gives an empty list.
  const types = field.target_types ?? (field.target_type ? [field.target_type] : []);
  // What an earlier rule leaves in the field would still be held against the entries.
  const offerOne = (target_type: string | undefined) =>
    patch({ source_mode: undefined, target_type, target_types: undefined });
  const offerSome = (target_types: string[]) =>
    patch({ source_mode: "types", target_type: undefined, target_types });
  // Going from several types to one keeps the first: ["place", "character"] becomes "place". An
  // empty list has no first, so the field then offers any type.
  const choose = (next: Offer) => {
    if (next === "one-type") offerOne(types[0]);
    else if (next === "some-types") offerSome(types);
    else patch({ source_mode: "entries", target_type: undefined, target_types: undefined });
  };
  return (
    <>
      <div className="hvk-field hvk-wide">
        <span className="hvk-field__label">What it offers</span>
        <Segments
          label="What the field offers"
          value={offer}
          onChange={choose}
          options={[
            { value: "one-type", label: "One type, or any" },
            { value: "some-types", label: "Several types" },
            { value: "entries", label: "Chosen entries" },
          ]}
        />
      </div>
      {offer === "one-type" && (
        <TargetTypeSelect
          value={field.source_mode === "any" ? undefined : field.target_type}
          onChange={offerOne}
        />
      )}
      {offer === "some-types" && <TypeTicks chosen={types} onChange={offerSome} />}
      {offer === "entries" && (
        <AllowedEntries
          ids={field.allowed_entries ?? []}
          onChange={(allowed_entries) => patch({ allowed_entries })}
        />
      )}
    </>
  );
}

/**
 * A field without a mode and one with the mode "any" both show as "one-type". For "any" the select
 * is then given undefined, even if the field still has a target_type.
 */
function offerOf(mode: ReferenceMode | undefined): Offer {
  if (mode === "types") return "some-types";
  return mode === "entries" ? "entries" : "one-type";
}

/**
 * The picker only adds: its value stays null, an emptied choice is ignored, and ids already listed
 * are excluded, so none is added twice. An id that has no target is still shown, marked as
 * missing, so that it can be removed.
 */
function AllowedEntries({ ids, onChange }: { ids: readonly string[]; onChange: (ids: string[]) => void }) {
  const targets = useLinkTargets();
  return (
    <Field label="Entries" htmlFor="" wide>
      {ids.length > 0 && (
        <div className="hvk-actions">
          {ids.map((id) => (
            <Tag
              key={id}
              removeLabel={targets.get(id)?.name ?? id}
              onRemove={() => onChange(ids.filter((other) => other !== id))}
            >
              {targets.get(id)?.name ?? `${id} (missing)`}
            </Tag>
          ))}
        </div>
      )}
      <LinkPicker
        inline
        label="Add an entry to offer"
        value={null}
        onChange={(entry) => entry && onChange([...ids, entry.id])}
        excludedIds={[...ids]}
      />
    </Field>
  );
}
