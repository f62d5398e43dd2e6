import { memo, useCallback } from "react";

import { SchemaFieldWidget, type SchemaFieldProps } from "./schema-field-widget.tsx";

/** Sets one front matter key; an absent value removes it. Must stay the same function from one drawing to the next. */
export type PatchKey = (key: string, value: unknown) => void;

export interface FieldSlotProps extends Omit<SchemaFieldProps, "onChange"> {
  patchKey: PatchKey;
}

/** A field in its place in a form. While a person types in one field, the others do not draw again. */
export const FieldSlot = memo(function FieldSlot({ patchKey, ...props }: FieldSlotProps) {
  const { id } = props.field;
  const onChange = useCallback((value: unknown) => patchKey(id, value), [patchKey, id]);
  return <SchemaFieldWidget {...props} onChange={onChange} />;
});
