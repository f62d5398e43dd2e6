import { useState } from "react";

import {
  WikiLinkTextField,
  type WikiLinkTextFieldProps,
} from "../../editing/rich-text/wiki-link-text-field.tsx";

/** The body keeps a text without the white space around it; the field must not lose a space that was just typed. */
export function PlannerTextField({ value, onChange, ...rest }: WikiLinkTextFieldProps) {
  const [typed, setTyped] = useState(value);
  return (
    <WikiLinkTextField
      {...rest}
      value={typed.trim() === value.trim() ? typed : value}
      onChange={(text) => {
        setTyped(text);
        onChange(text);
      }}
    />
  );
}
