/*
 * Joins a labelled `Field` to a `Select` and translates between a value that may be missing and
 * the empty string that the list works with. The parent holds the value; one generated id ties the
 * label to the control.
 */
import { useId } from "react";
import { Field, fieldAttributes, type FieldWords } from "./field.tsx";
import { Select, type Choice, type ChoiceGroup } from "./select.tsx";

export interface SelectFieldProps extends FieldWords {
  value: string | null | undefined;
  /** Gets nothing for the empty choice. */
  onChange: (value: string | undefined) => void;
  options: readonly (Choice | ChoiceGroup)[];
  allowEmpty?: boolean | undefined;
  emptyLabel?: string | undefined;
  disabled?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export function SelectField(props: SelectFieldProps) {
  const { label, optional, hint, warning, error, help, fieldKey, wide, ...others } = props;
  // What is left in `control`, such as `disabled`, goes straight to the `Select`.
  const { value, onChange, options, allowEmpty = true, emptyLabel = "Not set", ...control } = others;
  const id = useId();
  const words = { label, optional, hint, warning, error, help, fieldKey, wide };
  const current = value ?? "";
  // Groups are opened up, so that a value inside one also counts as offered.
  const flat = options.flatMap((option) =>
    typeof option === "object" && "group" in option ? option.choices : option,
  );
  const known = flat.some((choice) => (typeof choice === "string" ? choice : choice.value) === current);
  // A stored value that is no longer offered stays visible; otherwise the control would show another one.
  const stray = current !== "" && !known ? [current] : [];
  // Even without `allowEmpty`, a missing value gets the empty line, or the browser would show the
  // first option as chosen. With "mill" stored and only "inn" offered, the list is "mill", "inn".
  const empty = allowEmpty || (current === "" && !known) ? [{ value: "", label: emptyLabel }] : [];
  return (
    <Field {...words} htmlFor={id}>
      <Select
        {...control}
        {...fieldAttributes(id, words)}
        value={current}
        onChange={(chosen) => onChange(chosen === "" ? undefined : chosen)}
        options={[...empty, ...stray, ...options]}
      />
    </Field>
  );
}
