/*
 * Draws the editing control for one field of an entry and hands each change back in the shape in
 * which it is stored. The widget first settles the label, hint and warning, then sets aside a
 * value its control could not show, and only then chooses a control by the field's type. It keeps
 * no copy of the value: the caller must pass the changed value back in for the control to follow.
 * Data tables come back to the same widget for their cells. The small components further down
 * serve types that need hooks or markup of their own.
 */
import { memo, useId } from "react";

import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { isMapping, ownValue } from "../../../common/unknown-values.ts";
import { canShowValue } from "../../entries/field-values.ts";
import { ownCalendarOf } from "../../store/rules/calendar.ts";
import { DateField } from "../dates/date-field.tsx";
import { Field, fieldAttributes, type FieldWords } from "../../widgets/field.tsx";
import { optionLabel } from "../../widgets/labels.ts";
import { useLinkTargets } from "../../widgets/link-targets.ts";
import { SelectField } from "../../widgets/select-field.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { ImageAssetField } from "../assets/image-asset-field.tsx";
import { WikiLinkTextField } from "../rich-text/wiki-link-text-field.tsx";
import { fieldHint } from "./field-hint.tsx";
import { DataTableField } from "./fields/data-table-field.tsx";
import { EnumField, usePickList } from "./fields/enum-field.tsx";
import { KeptValue } from "./fields/kept-value.tsx";
import { LinkField, LinkListField } from "./fields/link-fields.tsx";
import { NumberField } from "./fields/number-field.tsx";
import { PlainLongTextField } from "./fields/plain-long-text-field.tsx";
import { RelationshipListField } from "./fields/relationship-list-field.tsx";
import { SeveralChoicesField } from "./fields/several-choices-field.tsx";
import { TagsField } from "./fields/tags-field.tsx";
import { useUnofferedValues } from "./fields/unoffered-values.ts";
import {
  isYes,
  linkedId,
  readRelationshipSnapshots,
  tableRowsOf,
  textOf,
  textsOf,
} from "../../store/rules/stored-shapes.ts";

/**
 * The memo around the widget compares these one by one by identity, so a caller that passes a
 * fresh function or array on each draw makes the control draw again.
 */
export interface SchemaFieldProps {
  field: SchemaFieldDef;
  /** As the entry holds it. */
  value: unknown;
  /** Gets the value in its stored shape; an absent one removes the field from the entry. */
  onChange: (value: unknown) => void;
  /** The ids of the world's entry types. */
  allEntryTypes: readonly string[];
  /**
   * Handed on to the controls for Markdown texts, links, relationships, images and table cells;
   * the others do without it.
   */
  entryId?: string | undefined;
  /**
   * Takes the place of the field's own hint.
   */
  hint?: string | undefined;
  /**
   * Shown as a plain hint while the value is undefined, and as a warning once there is a value.
   */
  warning?: string | undefined;
  /** Shown while the field is empty, in place of the field's own. */
  placeholder?: string | undefined;
  /** Does not offer to hide the field from readers. */
  hideVisibility?: boolean | undefined;
}

/** The control of one field of an entry type. It draws again only when its own value or words change. */
export const SchemaFieldWidget = memo(function SchemaFieldWidget(props: SchemaFieldProps) {
  const { field, value, onChange, allEntryTypes, entryId, hideVisibility } = props;
  // Nobody has done anything wrong yet, so this is said without alarm. A save without it makes it a finding.
  const missed = value === undefined ? props.warning : undefined;
  // At most one of the two is set, so the same sentence never appears both as hint and as warning.
  // An empty string counts as a value here and gets the warning.
  const warning = missed === undefined ? props.warning : undefined;
  // The id stands in for an empty name. A field that is being asked for is not marked optional,
  // even if its type does not require it.
  const words: FieldWords = {
    label: field.name || field.id,
    optional: !field.required && missed === undefined,
    hint: missed ?? fieldHint(props.hint ?? field.hint),
    warning,
    fieldKey: hideVisibility ? undefined : field.id,
  };
  // Must come before the switch. The readers below turn a value of the wrong shape into an empty
  // text or list, so the control would look empty and the first edit would overwrite what the
  // entry held.
  if (!canShowValue(field, value)) {
    return <KeptValue {...words} value={value} onClear={() => onChange(undefined)} />;
  }
  const text = textOf(value) ?? "";
  // For the controls that edit lists: an emptied list removes the field from the entry, so no
  // empty list is stored.
  const orNothing = (list: readonly unknown[]) => onChange(list.length === 0 ? undefined : list);

  switch (field.type) {
    case "text":
      // The length is only remarked on when there is no other warning, and the typing itself is
      // not cut short.
      return (
        <TextField
          {...words}
          warning={words.warning ?? lengthWarning(text, field.max_length)}
          value={text}
          placeholder={props.placeholder ?? field.placeholder}
          onChange={(typed) => onChange(typed === "" ? undefined : typed)}
        />
      );
    case "long_text":
      // Only an explicit false gives the plain control; a field that leaves the setting out gets
      // Markdown. Unlike the short text above, a required Markdown text that is emptied stays as
      // an empty string.
      return field.allow_markdown === false ? (
        <PlainLongTextField
          field={field}
          value={text}
          onChange={onChange}
          hint={words.hint}
          warning={warning}
          hideVisibility={hideVisibility}
        />
      ) : (
        <WikiLinkTextField
          {...words}
          value={text}
          placeholder={props.placeholder ?? field.placeholder}
          entryId={entryId}
          onChange={(typed) => onChange(typed === "" && !field.required ? undefined : typed)}
        />
      );
    case "number":
      return (
        <NumberField
          {...words}
          field={field}
          value={text}
          placeholder={props.placeholder}
          onChange={onChange}
        />
      );
    case "date":
      return <DateField {...words} calendar={ownCalendarOf(field)} value={value} onChange={onChange} />;
    case "boolean":
      // Unticking hands on false, which is stored as an answer; it does not remove the field as
      // emptying a text does.
      return <YesField {...words} checked={isYes(value)} onChange={onChange} />;
    case "choice":
      return field.multiple ? (
        <SeveralChoicesField
          {...words}
          values={textsOf(value) ?? []}
          choices={field.options}
          labelOf={optionLabel}
          onChange={orNothing}
        />
      ) : (
        <OneChoiceField {...words} value={text} choices={field.options} onChange={onChange} />
      );
    case "tags":
      return (
        <TagsField
          {...words}
          value={value}
          placeholder={props.placeholder}
          suggested={field.suggested_tags ?? []}
          onChange={onChange}
        />
      );
    case "enum":
      return (
        <EnumField
          {...words}
          value={text}
          source={field.source}
          allowOther={field.allow_other}
          onChange={onChange}
        />
      );
    case "enum_list":
      // A component of its own because the pick list is read through a hook, and a hook may not be
      // called in just one branch of this switch.
      return (
        <PickListValues
          {...words}
          source={field.source}
          allowOther={field.allow_other}
          values={textsOf(value) ?? []}
          onChange={orNothing}
        />
      );
    case "link":
      return (
        <LinkField
          {...words}
          field={field}
          value={text}
          onChange={onChange}
          entryId={entryId}
          allEntryTypes={allEntryTypes}
        />
      );
    case "link_list":
      return (
        <LinkListField
          {...words}
          field={field}
          values={textsOf(value) ?? []}
          onChange={orNothing}
          entryId={entryId}
          allEntryTypes={allEntryTypes}
        />
      );
    case "relationship_list":
      return (
        <RelationshipListField
          {...words}
          field={field}
          snapshots={readRelationshipSnapshots(field.id, value)}
          onChange={orNothing}
          entryId={entryId}
        />
      );
    case "image_asset":
      return <ImageAssetField {...words} value={text} onChange={onChange} entryId={entryId} />;
    case "data_table":
      // Each cell is drawn by this widget with its column as the field, so a cell holding an unfit
      // value is kept as well. hideVisibility leaves out the field key, since a column's id is no
      // key of the entry.
      return (
        <DataTableField
          {...words}
          field={field}
          rows={tableRowsOf(value) ?? []}
          onChange={onChange}
          drawCell={(column, cell, onCellChange) => (
            <SchemaFieldWidget
              field={column}
              value={cell}
              onChange={onCellChange}
              entryId={entryId}
              allEntryTypes={allEntryTypes}
              hideVisibility
            />
          )}
        />
      );
    case "classes":
      return <ClassNames {...words} value={value} />;
    default:
      // Keeps the switch complete: a type added to SchemaFieldDef without a case here no longer
      // compiles.
      return field satisfies never;
  }
});

function lengthWarning(text: string, most: number | undefined): string | undefined {
  // The limit itself is still allowed: with a maximum of 10, ten characters pass and eleven are
  // remarked on. The count is in UTF-16 units, so many emoji count as two or more.
  if (most === undefined || text.length <= most) return undefined;
  return `This is ${text.length} characters long; it should have ${most} at most.`;
}

function OneChoiceField({
  value,
  choices,
  onChange,
  ...words
}: FieldWords & {
  value: string;
  choices: readonly string[];
  onChange: (value: string | undefined) => void;
}) {
  // A saved value that is not among the choices gets an option of its own ahead of them. Without
  // it the select would have nothing to show for that value.
  const own = useUnofferedValues(value, (held) => choices.includes(held));
  const offered = choices.map((choice) => ({ value: choice, label: optionLabel(choice) }));
  return <SelectField {...words} value={value} options={[...own, ...offered]} onChange={onChange} />;
}

function YesField({
  checked,
  onChange,
  ...words
}: FieldWords & { checked: boolean; onChange: (yes: boolean) => void }) {
  const id = useId();
  return (
    // A tick says all there is to say; there is nothing more to fill in.
    <Field {...words} optional={false} htmlFor={id}>
      <div className="editing-yes">
        <TickBox {...fieldAttributes(id, words)} checked={checked} onChange={onChange}>
          Yes
        </TickBox>
      </div>
    </Field>
  );
}

function PickListValues({
  source,
  ...props
}: FieldWords & {
  source: string | undefined;
  allowOther: boolean | undefined;
  values: readonly string[];
  onChange: (values: readonly string[]) => void;
}) {
  const { list, problem } = usePickList(source);
  // A missing list gives an empty set and thus no choices, while the values already held are still
  // passed on. The set also drops values listed twice, and a warning from outside goes before the
  // list's own problem.
  return (
    <SeveralChoicesField
      {...props}
      warning={props.warning ?? problem}
      choices={[...new Set(list?.values.map((item) => item.value))]}
    />
  );
}

/** A character's classes, for reading: they hang together with levels and choices, which a plain field cannot keep right. */
function ClassNames({ value, ...words }: FieldWords & { value: unknown }) {
  const id = useId();
  const targets = useLinkTargets();
  // Items that are no mapping are skipped. The hooks stand above the early return below because
  // they must run on each draw, with or without classes.
  const classes = (Array.isArray(value) ? value : []).filter(isMapping);
  if (classes.length === 0) return null;
  return (
    <Field {...words} htmlFor={id} optional={false}>
      <output id={id} className="hvk-actions">
        {classes.map((one, position) => {
          // The class is looked up by its id among entries of the type "class". If none is found,
          // or its name is empty, the id is shown, and a missing level leaves no trailing space.
          const target = linkedId(textOf(ownValue(one, "class")) ?? "");
          const level = textOf(ownValue(one, "level")) ?? "";
          return (
            <span key={position} className="hvk-tag">
              {`${targets.get(target, ["class"])?.name || target} ${level}`.trim()}
            </span>
          );
        })}
      </output>
    </Field>
  );
}
