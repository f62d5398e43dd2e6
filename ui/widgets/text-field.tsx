/*
 * A labelled one-line field that splits its props in two: the words go to `Field`, the rest to
 * `TextInput`. Both share one generated id, which dictation gets as well.
 */
import { useId, type ComponentPropsWithRef } from "react";
import { Field, fieldAttributes, type FieldWords } from "./field.tsx";
import { useDictation } from "./field-frame.ts";
import { TextInput } from "./text-input.tsx";

type Passed =
  | "type"
  | "autoComplete"
  | "inputMode"
  | "maxLength"
  | "disabled"
  | "onBlur"
  | "onKeyDown"
  | "ref";

export interface TextFieldProps extends FieldWords, Pick<ComponentPropsWithRef<"input">, Passed> {
  value: string;
  onChange: (text: string) => void;
  placeholder?: string | undefined;
  readOnly?: boolean | undefined;
  autoFocus?: boolean | undefined;
  /** Whether the text can be dictated where a microphone is at hand. */
  voice?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export function TextField(props: TextFieldProps) {
  const { label, optional, hint, warning, error, help, fieldKey, wide, voice = true, ...control } = props;
  const id = useId();
  const dictate = useDictation();
  // A password is not offered for dictation, whatever `voice` says.
  const canDictate = voice && !control.readOnly && control.type !== "password";
  const words = { label, optional, hint, warning, error, help, fieldKey, wide };
  // Both are read here but stay in `control`: `TextInput` needs them too, and its `onChange`
  // already takes a text.
  const { value, onChange } = control;
  const tools = canDictate && dictate?.({ value, onChange, label: `Dictate “${label}”`, controlId: id });
  // `fieldAttributes` is spread last, so its attributes win over those of the caller.
  return (
    <Field {...words} htmlFor={id} tools={tools}>
      <TextInput {...control} {...fieldAttributes(id, words)} />
    </Field>
  );
}
