import type { ComponentPropsWithRef, FocusEvent, KeyboardEvent } from "react";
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

/**
 * On a closed list these keys choose at once, as in every other program; the browser would only open a list that we have
 * dressed ourselves.
 */
export function chooseByKey(press: KeyboardEvent<HTMLSelectElement>): void {
  const { currentTarget: list, key } = press;
  // In an open list the choices themselves get the keys.
  if (press.target !== list || press.altKey || press.ctrlKey || press.metaKey) return;
  // In a dialog Enter acts, from here as from its other fields. Elsewhere it opens the list: nobody means to send a form by that.
  const act = list.closest("[role=dialog]") && list.value !== "" && buttonOf(list.form);
  if (key === "Enter" && act) {
    press.preventDefault();
    act.click();
    return;
  }
  const choices = [...list.options].filter((choice) => !choice.disabled);
  const at = choices.findIndex((choice) => choice.selected);
  const places: Readonly<Record<string, number>> = {
    ArrowUp: at - 1,
    ArrowLeft: at - 1,
    ArrowDown: at + 1,
    ArrowRight: at + 1,
    Home: 0,
    End: choices.length - 1,
  };
  const place = places[key];
  if (place === undefined) return;
  press.preventDefault();
  const choice = choices[place];
  if (!choice || place === at) return;
  choice.selected = true;
  list.dispatchEvent(new Event("input", { bubbles: true }));
  list.dispatchEvent(new Event("change", { bubbles: true }));
}

/** The one that Enter in a text field would press. */
const buttonOf = (form: HTMLFormElement | null): HTMLButtonElement | undefined =>
  [...(form?.elements ?? [])].find(
    (one): one is HTMLButtonElement =>
      one instanceof HTMLButtonElement && one.type === "submit" && !one.disabled,
  );

/** The browser leads from the list back to its field. A dialog would believe the focus lost, and take it. */
function leaveFocusToBrowser(event: FocusEvent<HTMLSelectElement>): void {
  if (event.target !== event.currentTarget) event.stopPropagation();
}

/** The bare drop-down, for toolbars and settings. In a form take `SelectField`. */
export function Select({ value, onChange, options, className, ...rest }: SelectProps) {
  return (
    <select
      onKeyDown={chooseByKey}
      onBlurCapture={leaveFocusToBrowser}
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
