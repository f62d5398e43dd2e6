/*
 * Draws a labelled slider with its value and default in words. While the pointer is down the value
 * lives in local state and is reported once, on release. Changes made without a held pointer, as
 * with the keyboard, are passed on at once.
 */
import { useState } from "react";

import { Range } from "../../widgets/range.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";

export interface SliderRowProps {
  label: string;
  value: number;
  min: number;
  max: number;
  step: number;
  format: (value: number) => string;
  defaultValue: number;
  onChange: (value: number) => void;
}

/** What it sets may move the slider itself, so a value that is dragged holds only once it is let go. */
export function SliderRow({ label, format, defaultValue, onChange, ...slider }: SliderRowProps) {
  const [dragged, setDragged] = useState<number | null>(null);
  const [isHeld, setHeld] = useState(false);
  const letGo = () => {
    setHeld(false);
    setDragged(null);
    // Still the value of this render, although it has just been reset for the next. A press that
    // moved nothing leaves it null and reports nothing.
    if (dragged !== null) onChange(dragged);
  };
  const value = format(dragged ?? slider.value);
  return (
    <SettingRow title={label} note={`${value} (default ${format(defaultValue)})`}>
      <span
        className="settings__range"
        onPointerDown={() => setHeld(true)}
        onPointerUp={letGo}
        onPointerCancel={letGo}
      >
        <Range
          {...slider}
          value={dragged ?? slider.value}
          label={label}
          spoken={value}
          onChange={isHeld ? setDragged : onChange}
        />
      </span>
    </SettingRow>
  );
}
