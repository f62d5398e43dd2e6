import { useId, useState } from "react";

import type { NumberField as NumberFieldDef } from "../../../../common/schemas.ts";
import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";

export interface NumberFieldProps extends FieldWords {
  field: Pick<NumberFieldDef, "min" | "max" | "integer_only" | "prefix" | "suffix">;
  /** A number, or the text that stands in the file in its place. */
  value: string;
  onChange: (number: number | undefined) => void;
  placeholder?: string | undefined;
  "data-testid"?: string | undefined;
}

/** The number a person typed, with a comma or a point; undefined for nothing, null for what is no number. */
export function readNumber(text: string): number | undefined | null {
  const typed = text.trim().replace(/^−/, "-").replace(",", ".");
  if (typed === "") return undefined;
  const number = Number(typed);
  return /^[-+]?(\d+\.?\d*|\.\d+)$/.test(typed) && Number.isFinite(number) ? number : null;
}

export function NumberField(props: NumberFieldProps) {
  const { label, optional, hint, warning, help, fieldKey, wide, field, value, onChange } = props;
  const id = useId();
  // What is being typed, such as "1." on the way to "1.5". It holds as long as the stored number is the one it gave.
  const [typed, setTyped] = useState<{ text: string; gave: string } | null>(null);
  const text = typed && typed.gave === value ? typed.text : value;
  const number = readNumber(text);
  const error =
    props.error ?? (number === null && typed ? "This is not a number, so it will not be saved." : undefined);
  const words = {
    label,
    optional,
    hint,
    warning: warning ?? rangeWarning(number, field),
    error,
    help,
    fieldKey,
    wide,
  };
  const change = (next: string) => {
    const read = readNumber(next) ?? undefined;
    setTyped({ text: next, gave: read === undefined ? "" : String(read) });
    onChange(read);
  };
  const input = (
    <input
      {...fieldAttributes(id, words)}
      className={field.prefix || field.suffix ? undefined : "hvk-input"}
      inputMode={field.integer_only ? "numeric" : "decimal"}
      autoComplete="off"
      value={text}
      placeholder={props.placeholder}
      data-testid={props["data-testid"]}
      onChange={(event) => change(event.target.value)}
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
