import type { ComponentPropsWithRef } from "react";
import { classNames } from "./class-names.ts";

/** One choice: a word that is its own label, or a value with a label. */
export type Choice = string | { value: string; label?: string | undefined; disabled?: boolean | undefined };
export interface ChoiceGroup {
  group: string;
  choices: readonly Choice[];
}

export interface SelectProps extends Omit<
  ComponentPropsWithRef<"select">,
  "value" | "onChange" | "children"
> {
  value: string;
  onChange: (value: string) => void;
  options: readonly (Choice | ChoiceGroup)[];
}

const isGroup = (option: Choice | ChoiceGroup): option is ChoiceGroup =>
  typeof option === "object" && "group" in option;

function drawChoice(choice: Choice) {
  const { value, label = value, disabled } = typeof choice === "string" ? { value: choice } : choice;
  return (
    <option key={value} value={value} disabled={disabled}>
      {label}
    </option>
  );
}

/** The bare drop-down, for toolbars and settings. In a form take `SelectField`. */
export function Select({ value, onChange, options, className, ...rest }: SelectProps) {
  return (
    <select
      {...rest}
      className={classNames("hvk-input", className)}
      value={value}
      onChange={(event) => onChange(event.target.value)}
    >
      {options.map((option) =>
        isGroup(option) ? (
          <optgroup key={`group ${option.group}`} label={option.group}>
            {option.choices.map(drawChoice)}
          </optgroup>
        ) : (
          drawChoice(option)
        ),
      )}
    </select>
  );
}
