/*
 * Draws the settings rows for the naming check: a button that opens the panel, a switch for the
 * background check and, while that is on, a choice of interval. Values are read from the settings
 * store and written back as partial changes, and the promise of each save goes to the caller
 * instead of being awaited here.
 */
import { counted } from "../../../common/display-words.ts";
import type { NamingSettings } from "../../../common/settings.ts";
import { useUiStore } from "../../services/frame-state.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Select } from "../../widgets/select.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { Switch } from "../../widgets/tick.tsx";

const MINUTE = 60_000;
/**
 * In milliseconds: 15 000, 60 000, 300 000, 900 000 and 3 600 000.
 */
const INTERVALS = [MINUTE / 4, MINUTE, 5 * MINUTE, 15 * MINUTE, 60 * MINUTE];

/**
 * Whole minutes are counted as minutes, the rest as rounded seconds: 300 000 gives 5 minutes, 15
 * 000 gives 15 seconds and 90 000 gives 90 seconds.
 */
const intervalWords = (ms: number): string =>
  ms === MINUTE
    ? "Every minute"
    : `Every ${ms % MINUTE === 0 ? counted(ms / MINUTE, "minute") : counted(Math.round(ms / 1000), "second")}`;

/** The naming check's rows in the settings. `onSave` gets each save, to tell when it fails. */
export function NamingSettingRows({ onSave }: { onSave: (saving: Promise<void>) => void }) {
  const { backgroundScanEnabled, backgroundScanIntervalMs } = useSettingsStore((settings) => settings.naming);
  const update = (change: Partial<NamingSettings>) =>
    onSave(useSettingsStore.getState().updateNaming(change));
  // The stored interval need not be one of the presets, and the select would have no option for
  // its value, so it is added. The set drops it again if it is a preset. A stored 120 000 lands
  // between one and five minutes; the comparer is needed because the default sort compares numbers
  // as text.
  const intervals = [...new Set([...INTERVALS, backgroundScanIntervalMs])].toSorted((a, b) => a - b);
  return (
    <>
      <SettingRow title="Naming check" note="Finds names that may be one name written in two ways.">
        <Button onClick={() => useUiStore.getState().openNamingPanel()}>Check the names</Button>
      </SettingRow>
      <SettingRow
        title="Check names in the background"
        note="What it finds is underlined while you write. It runs on this computer."
        htmlFor="settings-naming-background"
      >
        <Switch
          id="settings-naming-background"
          checked={backgroundScanEnabled}
          onChange={(isOn) => update({ backgroundScanEnabled: isOn })}
        />
      </SettingRow>
      {backgroundScanEnabled && (
        <SettingRow title="How often" htmlFor="settings-naming-interval">
          <Select
            id="settings-naming-interval"
            className="settings__choice"
            value={String(backgroundScanIntervalMs)}
            options={intervals.map((ms) => ({ value: String(ms), label: intervalWords(ms) }))}
            onChange={(ms) => update({ backgroundScanIntervalMs: Number(ms) })}
          />
        </SettingRow>
      )}
    </>
  );
}
