/*
 * Draws a radio group whose choice is held by the parent. A press hands the option's value to
 * `onChange`, and the mark moves only when the parent passes it back as `value`. Key presses on
 * the group go to `moveBetweenRadios`.
 */
import { Icon, type IconName } from "./icon.tsx";
import { moveBetweenRadios } from "./radio-keys.ts";

export interface Segment<Value extends string> {
  value: Value;
  label: string;
  icon?: IconName | undefined;
  disabled?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export interface SegmentsProps<Value extends string> {
  /** What is chosen, for screen readers. */
  label: string;
  value: Value;
  onChange: (value: Value) => void;
  options: readonly Segment<Value>[];
}

/** One choice out of two to five, side by side. */
export function Segments<Value extends string>({ label, value, onChange, options }: SegmentsProps<Value>) {
  // One button takes part in the Tab order. If `value` is "c" and the options are "a" and "b",
  // none is checked, and "a" is the one Tab reaches.
  const reachable = options.some((option) => option.value === value) ? value : options[0]?.value;
  return (
    <div className="hvk-segments" role="radiogroup" aria-label={label} onKeyDown={moveBetweenRadios}>
      {options.map(({ value: own, label: words, icon, ...rest }) => (
        <button
          key={own}
          type="button"
          role="radio"
          {...rest}
          aria-checked={own === value}
          tabIndex={own === reachable ? 0 : -1}
          onClick={() => onChange(own)}
        >
          {icon && <Icon name={icon} />}
          {words}
        </button>
      ))}
    </div>
  );
}
