/*
 * Provides the input for an optional count and the pair of such inputs for a minimum and a
 * maximum. Text from the box is turned into a whole number or undefined before it reaches a
 * caller, so patches never carry NaN or a negative count. The pair compares its two values for a
 * warning only and passes them on in any case.
 */
import { useId } from "react";

import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";
import { scrollPastNumber } from "../../../widgets/typing-target.ts";
import type { FieldPatch } from "../schema-draft.ts";

export interface CountFieldProps extends FieldWords {
  /**
   * Undefined is drawn as an empty box and 0 as "0"; the two are different settings.
   */
  value: number | undefined;
  /** Gets nothing for an empty box. */
  onChange: (count: number | undefined) => void;
  placeholder?: string | undefined;
}

/** A whole number from 0. */
export function CountField({ value, onChange, placeholder, ...words }: CountFieldProps) {
  // Ties the label to the input, and stays unique when several counts stand on one page.
  const id = useId();
  return (
    <Field {...words} htmlFor={id}>
      <input
        {...fieldAttributes(id, words)}
        className="hvk-input"
        type="number"
        min={0}
        step={1}
        placeholder={placeholder}
        value={value ?? ""}
        onWheel={scrollPastNumber}
        onChange={(event) => onChange(readCount(event.target.value))}
      />
    </Field>
  );
}

function readCount(text: string): number | undefined {
  // Has to come first: `Number` turns blank text into 0, which would make a limit of 0 out of no
  // limit.
  if (text.trim() === "") return undefined;
  // The `min` and `step` of the input do not stop typed values, so they are corrected here: "3.7"
  // gives 3, "-2" gives 0, and text that is no number gives NaN and then 0.
  return Math.max(0, Math.trunc(Number(text)) || 0);
}

export interface SelectionLimitsProps {
  /** What is counted: "entries". */
  label: string;
  /**
   * Asks only for the two keys, so a choice, link list or pick list field can be passed in as it
   * is.
   */
  limits: { min_items?: number | undefined; max_items?: number | undefined };
  patch: (patch: FieldPatch) => void;
}

/** How many things a field may hold. It only warns: forms never refuse to save. */
export function SelectionLimits({ label, limits, patch }: SelectionLimitsProps) {
  const { min_items, max_items } = limits;
  // Equal values are fine and mean an exact number: 3 and 3 give no warning, 4 and 3 do. With one
  // side blank there is nothing to compare.
  const isCrossed = min_items !== undefined && max_items !== undefined && min_items > max_items;
  return (
    <>
      <CountField
        label={`Minimum ${label}`}
        value={min_items}
        onChange={(count) => patch({ min_items: count })}
      />
      <CountField
        label={`Maximum ${label}`}
        value={max_items}
        onChange={(count) => patch({ max_items: count })}
      />
      <p className="hvk-note hvk-wide entry-types__limits-hint">
        Leave both blank for unlimited. Set both equal for exactly that many.
        {isCrossed && " Minimum cannot exceed maximum."}
      </p>
    </>
  );
}
