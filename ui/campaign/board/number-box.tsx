/*
 * Keeps what is typed apart from the number that its owner holds. Each change is stored as text
 * and read at once, and reaches `onChange` only if it is within the bounds and, where asked,
 * whole. Leaving the box drops the text, so the owner's value shows again.
 */
import { useId, useState } from "react";
import { Field, fieldAttributes } from "../../widgets/field.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { readNumber } from "../../widgets/typed-number.ts";

interface NumberBoxProps {
  label: string;
  value: number;
  onChange: (value: number) => void;
  min?: number;
  max?: number;
  whole?: boolean;
}

/** A number that is always there. While the box is empty or holds one that will not do, the last good one stays. */
export function NumberBox({
  label,
  value,
  onChange,
  min = -Infinity,
  max = Infinity,
  whole = false,
}: NumberBoxProps) {
  const id = useId();
  // Null while nobody is typing, and then the box follows `value`.
  const [typed, setTyped] = useState<string | null>(null);
  const read = (text: string) => {
    const number = readNumber(text);
    return typeof number === "number" &&
      number >= min &&
      number <= max &&
      (!whole || Number.isInteger(number))
      ? number
      : null;
  };
  const range = Number.isFinite(max)
    ? ` from ${min} to ${max}`
    : Number.isFinite(min)
      ? ` of ${min} or more`
      : "";
  // Signs, points and spaces alone raise no error, so a minus on the way to -5 stays quiet. With
  // bounds of 1 and 20, typing 25 says "Needs a number from 1 to 20."
  const isWrong = typed !== null && /[^\s.,+-]/.test(typed) && read(typed) === null;
  const words = { label, error: isWrong ? `Needs a ${whole ? "whole " : ""}number${range}.` : undefined };
  return (
    <Field {...words} htmlFor={id}>
      <TextInput
        {...fieldAttributes(id, words)}
        inputMode={whole ? "numeric" : "decimal"}
        autoComplete="off"
        value={typed ?? String(value)}
        onChange={(text) => {
          setTyped(text);
          const number = read(text);
          if (number !== null) onChange(number);
        }}
        onBlur={() => setTyped(null)}
      />
    </Field>
  );
}
