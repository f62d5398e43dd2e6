import { useId, type ReactNode } from "react";

import { textOf } from "../../../store/rules/stored-shapes.ts";
import { asText } from "../../../store/rules/stored-values.ts";
import { Button } from "../../../widgets/button.tsx";
import { Field, fieldAttributes, type FieldWords } from "../../../widgets/field.tsx";

export interface KeptValueProps extends FieldWords {
  value: unknown;
  onClear: () => void;
}

/** A value that the field's control cannot show. It stays in the file until the person clears it. */
export function KeptValue({ value, onClear, ...words }: KeptValueProps) {
  const id = useId();
  const allWords = {
    ...words,
    warning: "This value was written in another form than this field uses. It is kept as it is.",
  };
  return (
    <Field {...allWords} htmlFor={id}>
      <div className="editing-choice-or-text">
        <input
          {...fieldAttributes(id, allWords)}
          className="hvk-input hvk-code"
          readOnly
          value={asText(value)}
        />
        <Button look="quiet" onClick={onClear}>
          Clear it
        </Button>
      </div>
    </Field>
  );
}

export interface StoredTextProps extends KeptValueProps {
  children: (text: string) => ReactNode;
}

/**
 * Stands around every control that shows a stored text and is not that of a field of the type. The control is given only what
 * it can show: anything else would look like nothing, and the next letter would replace it.
 */
export function StoredText({ children, ...kept }: StoredTextProps) {
  const text = textOf(kept.value);
  return text === null ? <KeptValue {...kept} /> : children(text);
}
