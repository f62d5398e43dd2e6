/**
 * Draws a native slider that its parent controls: it holds no state, and hands each change on as a
 * number, where the input's plain `value` would be a string.
 */
export interface RangeProps {
  label: string;
  value: number;
  onChange: (value: number) => void;
  min: number;
  max: number;
  step?: number | undefined;
  /** How the value is read out, for example "1.6 lines". */
  spoken?: string | undefined;
  disabled?: boolean | undefined;
  "data-testid"?: string | undefined;
}

export function Range({ label, onChange, spoken, ...rest }: RangeProps) {
  return (
    <input
      {...rest}
      type="range"
      className="hvk-range"
      aria-label={label}
      aria-valuetext={spoken}
      onChange={(event) => onChange(event.target.valueAsNumber)}
    />
  );
}
