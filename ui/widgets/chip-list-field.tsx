/*
 * Puts a chip editor inside a labelled field. One generated id serves both: the field takes it as
 * `htmlFor`, and `fieldAttributes` gets it for the editor along with the field's words.
 */
import { useId } from "react";
import { ChipEditor, type ChipEditorProps } from "./chip-editor.tsx";
import { Field, fieldAttributes, type FieldWords } from "./field.tsx";

export type ChipListFieldProps = FieldWords & Pick<ChipEditorProps, "values" | "onChange" | "placeholder">;

export function ChipListField({ values, onChange, placeholder, ...words }: ChipListFieldProps) {
  const id = useId();
  return (
    <Field {...words} htmlFor={id}>
      <ChipEditor
        {...fieldAttributes(id, words)}
        values={values}
        onChange={onChange}
        placeholder={placeholder}
      />
    </Field>
  );
}
