import { useId, useState, type ChangeEvent, type KeyboardEvent } from "react";

import type { NumberField as NumberFieldDef } from "../../../../common/schemas.ts";
import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";
import { readNumber } from "../../../widgets/typed-number.ts";

export interface NumberFieldProps extends FieldWords {
  field: Pick<NumberFieldDef, "min" | "max" | "integer_only" | "prefix" | "suffix">;
  /** A number, or the text that stands in the file in its place. */
  value: string;
  onChange: (number: number | undefined) => void;
  placeholder?: string | undefined;
  "data-testid"?: string | undefined;
}

/** What every number passes through on its way: a sign or a point alone. */
const BEGUN = /^\s*[-+−]?[.,]?$/;

interface Typing {
  /** Such as "1." on the way to "1.5". It is shown as long as the stored value is the one it gave. */
  text: string;
  gave: string;
  /** What was stored before this spell of typing; null once that is over. */
  before: string | null;
}

/** The text of an input for a number. While it is no number, the value is what it was before the typing began. */
export function useNumberText(
  value: string,
  onChange: (number: number | undefined) => void,
  /** What is stored for a number that was read. */
  stored = (number: number | undefined) => number,
) {
  const [typing, setTyping] = useState<Typing | null>(null);
  const typed = typing?.gave === value ? typing : null;
  const text = typed?.text ?? value;
  const number = readNumber(text);
  const change = (next: string) => {
    const before = typed?.before ?? value;
    // "2d6" passed through 2 on its way, which nobody meant.
    const read = [readNumber(next), readNumber(before)].filter((one) => one !== null);
    const gave = read.length === 0 ? value : String(stored(read[0]) ?? "");
    setTyping({ text: next, gave, before });
    if (gave !== value) onChange(stored(read[0]));
  };
  const settle = () => setTyping(typed && { ...typed, before: null });
  const isWrong = typed !== null && number === null && (typed.before === null || !BEGUN.test(text));
  return {
    number,
    error: isWrong ? "This is not a number, so it will not be saved." : undefined,
    input: {
      value: text,
      autoComplete: "off",
      onChange: (event: ChangeEvent<HTMLInputElement>) => change(event.target.value),
      onBlur: settle,
      // These may save the form while the caret stays here.
      onKeyDown({ key, ctrlKey, metaKey }: KeyboardEvent) {
        if (key === "Enter" || ((ctrlKey || metaKey) && key.toLowerCase() === "s")) settle();
      },
    },
  };
}

export function NumberField(props: NumberFieldProps) {
  const { label, optional, hint, warning, help, fieldKey, wide, field, value, onChange } = props;
  const id = useId();
  const typed = useNumberText(value, onChange);
  const error = props.error ?? typed.error;
  const words = {
    label,
    optional,
    hint,
    warning: warning ?? rangeWarning(typed.number, field),
    error,
    help,
    fieldKey,
    wide,
  };
  const input = (
    <input
      {...fieldAttributes(id, words)}
      className={field.prefix || field.suffix ? undefined : "hvk-input"}
      inputMode={field.integer_only ? "numeric" : "decimal"}
      {...typed.input}
      placeholder={props.placeholder}
      data-testid={props["data-testid"]}
    />
  );
  return (
    <Field {...words} htmlFor={id}>
      {field.prefix || field.suffix ? (
        <div className="hvk-input hvk-input--group">
          {field.prefix && <span className="hvk-note">{field.prefix}</span>}
          {input}
          {field.suffix && <span className="hvk-note">{field.suffix}</span>}
        </div>
      ) : (
        input
      )}
    </Field>
  );
}

function rangeWarning(
  number: number | null | undefined,
  { min, max, integer_only }: NumberFieldProps["field"],
) {
  if (number === null || number === undefined) return undefined;
  if (integer_only && !Number.isInteger(number)) return "This should be a whole number.";
  if (min !== undefined && number < min) return `This should be ${min} or more.`;
  if (max !== undefined && number > max) return `This should be ${max} or less.`;
  return undefined;
}
