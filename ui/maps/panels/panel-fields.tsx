/** The controls that the panels share. Live changes count as one step until the control is left or let go of. */
import { useId, useState, type CSSProperties, type ReactNode } from "react";

import { Field } from "../../widgets/field.tsx";
import { Range } from "../../widgets/range.tsx";
import { TextInput, type TextInputProps } from "../../widgets/text-input.tsx";
import { readNumber } from "../../widgets/typed-number.ts";
import { clamp, colourOr, INK, longColour } from "../drawing/drawing.ts";
import type { Swatch } from "../drawing/new-items.ts";

export function PanelHead({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <div className="hvk-pane__head">
      <h2 className="hvk-heading hvk-heading--small">{title}</h2>
      {children}
    </div>
  );
}

/**
 * There is no onChange, because the caller hears only of the finished text.
 */
type LeftInputProps = Omit<TextInputProps, "onChange"> & { onCommit: (text: string) => void };

/** Keeps what is typed until it is left; Enter leaves it. */
export function LeftInput({ value, onCommit, ...rest }: LeftInputProps) {
  // Null means that nothing has been typed, and the given value shows. An empty string is
  // different: it is a field that was cleared, and it has to stay empty on screen and count as an
  // edit.
  const [typed, setTyped] = useState<string | null>(null);
  // The typed text is dropped in any case, so the field falls back to the given value. If the
  // caller turns the text down, the old value reappears by itself. Text that differs only by
  // spaces around it, such as " 12 " for "12", commits nothing.
  function leave(): void {
    setTyped(null);
    if (typed !== null && typed.trim() !== value) onCommit(typed.trim());
  }
  // The handlers stand after the spread props and so replace an onBlur or onKeyDown passed in.
  // Enter only takes the focus away, and the blur does the commit, which keeps it to a single path
  // and a single call.
  return (
    <TextInput
      {...rest}
      value={typed ?? value}
      onChange={setTyped}
      onBlur={leave}
      onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
    />
  );
}

interface AmountProps {
  label: string;
  /**
   * Undefined leaves the field empty, for an amount that is asked for and not yet known.
   */
  value: number | undefined;
  min?: number;
  max?: number;
  unit?: string;
  onCommit: (number: number) => void;
}

/**
 * The field shows at most two decimals: 3.14159 reads 3.14. Leaving it untouched, or typing the
 * same 3.14 again, commits nothing, so the finer value is not lost by visiting the field.
 */
export function AmountInput({
  label,
  value,
  min = 0,
  max = 1e6,
  unit,
  onCommit,
  id,
}: AmountProps & { id?: string }) {
  // Text that gives no number is ignored. A number is first brought into the range and then
  // compared: with a maximum of 12000, typing 20000 commits 12000, and commits nothing if the
  // value was 12000 already.
  function commit(text: string): void {
    const number = readNumber(text);
    if (typeof number === "number" && clamp(number, min, max) !== value) onCommit(clamp(number, min, max));
  }
  return (
    <span className="map-row">
      <LeftInput
        id={id}
        aria-label={label}
        inputMode="decimal"
        value={value === undefined ? "" : String(Number(value.toFixed(2)))}
        onCommit={commit}
      />
      {unit && <span className="hvk-note">{unit}</span>}
    </span>
  );
}

/**
 * The generated id ties the visible label to the input inside.
 */
export function AmountField(props: AmountProps) {
  const id = useId();
  return (
    <Field label={props.label} htmlFor={id}>
      <AmountInput {...props} id={id} />
    </Field>
  );
}

/**
 * The caller works with a fraction and the slider with whole percents: 0.4 shows as 40, and moving
 * it to 55 reports 0.55. A fraction such as 0.333 shows as 33% but stays as it is until the slider
 * moves.
 */
export function PercentField({
  label,
  value,
  onChange,
}: {
  label: string;
  value: number;
  onChange: (fraction: number) => void;
}) {
  const percent = Math.round(value * 100);
  return (
    <div className="map-line">
      <span className="hvk-field__label">{label}</span>
      <Range label={label} min={0} max={100} value={percent} onChange={(next) => onChange(next / 100)} />
      <span className="hvk-count">{percent}%</span>
    </div>
  );
}

/**
 * A swatch is marked by the beginning of the value, since the value may carry alpha digits after
 * the colour: "#336699cc" marks the swatch "#336699". The type parameter hands the caller its own
 * kind of swatch back, with whatever it holds beyond a name and a colour.
 */
export function Swatches<One extends Swatch>({
  label,
  swatches,
  value,
  onPick,
}: {
  label: string;
  swatches: readonly One[];
  value: string;
  onPick: (swatch: One) => void;
}) {
  return (
    <div className="hvk-swatches" role="group" aria-label={label}>
      {swatches.map((swatch) => (
        <button
          key={swatch.name}
          type="button"
          style={{ "--swatch": swatch.colour } as CSSProperties}
          title={swatch.name}
          aria-label={swatch.name}
          aria-pressed={value.startsWith(swatch.colour)}
          onClick={() => onPick(swatch)}
        />
      ))}
    </div>
  );
}

interface ColourFieldProps<One> {
  label: string;
  value: string | undefined;
  onChange: (colour: string) => void;
  swatches?: readonly One[];
  /** For a swatch that brings more than its colour. */
  onPick?: (swatch: One) => void;
}

/** The chooser knows no alpha, so the colour keeps the one it has. */
export function ColourField<One extends Swatch>({
  label,
  value,
  onChange,
  swatches,
  onPick,
}: ColourFieldProps<One>) {
  // In the long form the first seven characters are the hash sign and the six colour digits, and
  // what follows is the alpha. The slices below depend on that. INK is the fallback colour.
  const colour = longColour(colourOr(value, INK));
  // Puts the present alpha behind the new colour: "#336699" chosen over a colour ending in "80"
  // gives "#33669980".
  const choose = (next: string) => onChange(next + colour.slice(7));
  return (
    <div className="map-line">
      <span className="hvk-field__label">{label}</span>
      {swatches && (
        <Swatches
          label={label}
          swatches={swatches}
          value={colour}
          onPick={onPick ?? ((swatch) => choose(swatch.colour))}
        />
      )}
      <span className="hvk-colour">
        <input
          type="color"
          aria-label={`${label}: pick a colour`}
          value={colour.slice(0, 7)}
          onChange={(event) => choose(event.target.value)}
        />
      </span>
    </div>
  );
}
