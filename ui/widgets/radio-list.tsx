/*
 * Draws native radio inputs inside their labels, so the browser itself handles arrow keys and
 * clicks on the words. It keeps no choice of its own: `value` decides which one is checked, and
 * `onChange` reports the next.
 */
import { useId, type ReactNode } from "react";

export interface RadioChoice<Value extends string> {
  value: Value;
  label: ReactNode;
  note?: ReactNode;
  disabled?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export interface RadioListProps<Value extends string> {
  label: string;
  /**
   * With null, no option is checked.
   */
  value: Value | null;
  onChange: (value: Value) => void;
  options: readonly RadioChoice<Value>[];
}

/** One choice out of a few that need a sentence each. */
export function RadioList<Value extends string>({ label, value, onChange, options }: RadioListProps<Value>) {
  // Shared by the inputs to make them one group, and different for each list on the page.
  const name = useId();
  return (
    <div className="hvk-radios" role="radiogroup" aria-label={label}>
      {options.map(({ value: own, label: words, note, ...rest }) => (
        <label key={own} className="hvk-check">
          <input {...rest} type="radio" name={name} checked={own === value} onChange={() => onChange(own)} />
          <span>
            {words}
            {note && <span className="hvk-note hvk-line">{note}</span>}
          </span>
        </label>
      ))}
    </div>
  );
}
