/*
 * An input for a whole number that keeps the typed text apart from the value it was given. The
 * text replaces the value on screen while somebody types, and end() settles it on blur or Enter.
 * NumericField is the same cell under a visible label.
 */
import { useId, useState } from "react";

import { Field } from "../../widgets/field.tsx";
import { numericText, wholeNumberOf } from "../store/hit-points.ts";

interface NumericCellProps {
  label: string;
  value: number | undefined;
  /** Gets nothing for an emptied cell. Text that is no number changes nothing. */
  onCommit: (value: number | undefined) => void;
  className?: string;
  id?: string;
}

/** A whole number that counts once the cell is left, or Enter is pressed. */
export function NumericCell({ label, value, onCommit, className = "hvk-input", id }: NumericCellProps) {
  // Null means that nothing is being typed and the given value shows. An empty string is a draft
  // too: the cell was emptied.
  const [draft, setDraft] = useState<string | null>(null);
  const committed = value === undefined ? "" : String(value);
  function end(): void {
    setDraft(null);
    // After Enter the draft is null, so the blur that follows commits nothing a second time. With
    // a value of 12, typing 12 again commits nothing either.
    if (draft === null || draft === committed) return;
    // Undefined stands for an emptied cell and is committed; null stands for text that is no whole
    // number and is dropped, so the old value shows again.
    const typed = draft === "" ? undefined : wholeNumberOf(draft);
    if (typed !== null) onCommit(typed);
  }
  return (
    <input
      id={id}
      className={className}
      inputMode="numeric"
      aria-label={label}
      placeholder="–"
      value={draft ?? committed}
      onChange={(event) => setDraft(numericText(event.target.value))}
      onFocus={(event) => event.target.select()}
      onBlur={end}
      onKeyDown={(event) => {
        if (event.key === "Enter") end();
      }}
    />
  );
}

/**
 * The generated id ties the label to the input, and stays distinct when several of these fields
 * are on one page.
 */
export function NumericField(props: Pick<NumericCellProps, "label" | "value" | "onCommit">) {
  const id = useId();
  return (
    <Field label={props.label} htmlFor={id}>
      <NumericCell id={id} {...props} />
    </Field>
  );
}
