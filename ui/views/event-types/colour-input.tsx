import { TextInput } from "../../widgets/text-input.tsx";
import { isColour } from "./event-type-list.ts";

export interface ColourInputProps {
  /** What is coloured, for screen readers. */
  label: string;
  /** `#` and six hexadecimal digits; a half-typed text is kept too. */
  value: string;
  onChange: (colour: string) => void;
}

/** A colour to pick from the system's own chooser, or to type. */
export function ColourInput({ label, value, onChange }: ColourInputProps) {
  return (
    <span className="hvk-colour">
      <input
        type="color"
        aria-label={`${label}: pick a colour`}
        value={isColour(value) ? value : "#000000"}
        onChange={(event) => onChange(event.target.value.toUpperCase())}
      />
      <TextInput
        aria-label={`${label}: colour as text`}
        aria-invalid={isColour(value) ? undefined : true}
        spellCheck={false}
        maxLength={7}
        value={value}
        onChange={onChange}
      />
    </span>
  );
}
