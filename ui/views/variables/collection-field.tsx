/*
 * Edits the default of a list or set variable as one row per element. The elements are not kept
 * here: they are read from the draft on each render, and a change hands a whole new array to
 * onChange, so the array in the draft is never altered in place. The element type picks the
 * control for a row, and that control reports a value ready to be stored. Repeats in a set are
 * tolerated while a row is being edited and dropped when focus leaves a control.
 */
import { listOrNone } from "../../../common/unknown-values.ts";
import type { VariableElementType } from "../../../common/world-settings.ts";
import { useNumberText } from "../../editing/form/fields/number-field.tsx";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import { wikiLink } from "../../store/rules/wiki-links.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkPicker } from "../../widgets/link-picker.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { FIRST_ELEMENT, withoutRepeats, type VariableDraft } from "./variable-draft.ts";

/** The elements that a list or a set begins with. */
export function CollectionField({
  draft,
  error,
  onChange,
}: {
  draft: VariableDraft;
  error: string | undefined;
  onChange: (items: unknown[]) => void;
}) {
  // Without an element type the rows are edited as strings, though validateVariableDraft still
  // reports the missing type and so holds back a save.
  const { type, element_type: elementType = "string" } = draft;
  const items = listOrNone(draft.default);
  /** Not while one types: on the way to "applewood" an "apple" would go. */
  const dropRepeats = () => {
    const left = withoutRepeats(items);
    // The length check keeps a mere change of focus from writing to the draft. A set of "sea",
    // "sea" shrinks from 2 to 1 and is reported; "sea", "seagulls" stays at 2 and is not. A list
    // may hold repeats.
    if (type === "set" && left.length < items.length) onChange(left);
  };
  // Blur events bubble in React, so the fieldset hears of focus leaving any control inside it.
  // Rows are keyed by place because their values can be equal, as two freshly added empty strings
  // are.
  return (
    <fieldset className="variables-rows" onBlur={dropRepeats}>
      <legend className="hvk-field__label">{`Default (${type} of ${elementType})`}</legend>
      {items.length === 0 && <p className="hvk-note">{`Empty ${type} by default.`}</p>}
      {items.map((item, place) => (
        <div key={place} className="variables-row">
          <Element
            label={`Item ${place + 1}`}
            type={elementType}
            targetType={draft.element_target_type}
            value={item}
            onChange={(value) => onChange(items.toSpliced(place, 1, value))}
          />
          <Button size="small" look="quiet" onClick={() => onChange(items.toSpliced(place, 1))}>
            Remove
          </Button>
        </div>
      ))}
      {error && <p className="hvk-field__warning hvk-field__warning--error">{error}</p>}
      <div>
        <Button size="small" look="quiet" onClick={() => onChange([...items, FIRST_ELEMENT[elementType]])}>
          + Add item
        </Button>
      </div>
    </fieldset>
  );
}

/**
 * Draws the control for one element and turns its answer into the stored form.
 */
function Element(props: {
  label: string;
  type: VariableElementType;
  targetType: string | undefined;
  value: unknown;
  onChange: (value: unknown) => void;
}) {
  const { label, type, targetType, value, onChange } = props;
  // Gives the text controls a string whatever is stored: 5 becomes "5", while a boolean, null or a
  // missing value becomes "".
  const text = typeof value === "string" || typeof value === "number" ? String(value) : "";
  switch (type) {
    case "boolean":
      return (
        <TickBox checked={value === true} onChange={onChange}>
          {String(value === true)}
        </TickBox>
      );
    case "integer":
    case "float":
      return <NumberElement label={label} text={text} isWhole={type === "integer"} onChange={onChange} />;
    case "string":
      return <TextInput aria-label={label} value={text} onChange={onChange} />;
    // An entry is stored as a wiki link but picked by its id, so the link is taken apart on the
    // way in and built again on the way out. Clearing the picker leaves "" in the row instead of
    // removing the row.
    case "entry-reference":
      return (
        <LinkPicker
          inline
          label={label}
          types={targetType ? [targetType] : undefined}
          value={text && linkedId(text)}
          onChange={(entry) => onChange(entry ? wikiLink(entry.id) : "")}
        />
      );
    default:
      // Fails type checking when an element type is added without a case here.
      return type satisfies never;
  }
}

function NumberElement(props: {
  label: string;
  text: string;
  isWhole: boolean;
  onChange: (number: unknown) => void;
}) {
  // With isWhole the fraction is cut off, not rounded: 3.7 gives 3 and -3.7 gives -3.
  const { label, text, isWhole, onChange } = props;
  // An element is a number at all times; an emptied one is 0.
  const typed = useNumberText(text, onChange, (number = 0) => (isWhole ? Math.trunc(number) : number));
  return (
    <input
      {...typed.input}
      className="hvk-input"
      inputMode="decimal"
      aria-label={label}
      aria-invalid={typed.error !== undefined}
      title={typed.error}
    />
  );
}
