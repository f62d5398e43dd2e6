/*
 * A labelled field for text of several lines, whose value lives with the caller. One generated id
 * ties the label, the textarea and the dictation tool together. Typing and dictation both report
 * through the same `onChange`.
 */
import { useId } from "react";
import { classNames } from "./class-names.ts";
import { hasEndlessWord } from "./endless-words.ts";
import { Field, fieldAttributes, type FieldWords } from "./field.tsx";
import { useDictation } from "./field-frame.ts";

export interface TextAreaFieldProps extends FieldWords {
  value: string;
  onChange: (text: string) => void;
  rows?: number | undefined;
  placeholder?: string | undefined;
  readOnly?: boolean | undefined;
  disabled?: boolean | undefined;
  autoFocus?: boolean | undefined;
  voice?: boolean | undefined;
  /** Set in the reading face, for text that belongs to the world. */
  prose?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export function TextAreaField(props: TextAreaFieldProps) {
  const { label, optional, hint, warning, error, help, fieldKey, wide = true, ...others } = props;
  // `onChange` is taken out because it wants a text, while the textarea hands over an event. What
  // stays in `control` is spread onto the element as attributes.
  const { voice = true, prose, onChange, rows = 4, ...control } = others;
  const id = useId();
  const dictate = useDictation();
  const words = { label, optional, hint, warning, error, help, fieldKey, wide };
  const { value } = control;
  const canDictate = voice && !control.readOnly;
  // Falsy when the field is read-only, `voice` is off or no dictation is provided.
  const tools = canDictate && dictate?.({ value, onChange, label: `Dictate “${label}”`, controlId: id });
  return (
    <Field {...words} htmlFor={id} tools={tools}>
      <textarea
        {...control}
        {...fieldAttributes(id, words)}
        rows={rows}
        className={classNames("hvk-input", prose && "hvk-input--prose")}
        data-endless-word={hasEndlessWord(value) || undefined}
        onChange={(event) => onChange(event.target.value)}
      />
    </Field>
  );
}
