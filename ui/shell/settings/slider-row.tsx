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

export function SliderRow({ label, format, defaultValue, ...slider }: SliderRowProps) {
  const value = format(slider.value);
  return (
    <SettingRow title={label} note={`${value} (default ${format(defaultValue)})`}>
      <span className="settings__range">
        <Range {...slider} label={label} spoken={value} />
      </span>
    </SettingRow>
  );
}
