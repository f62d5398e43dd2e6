/*
 * Shows the reading and motion settings and saves each change as it is made. All controls draw
 * from the store's accessibility settings and keep no draft of their own, so what they show is
 * what the store holds. Each change goes through one helper, which sends only the altered key to
 * the store and passes the outcome on to be reported.
 */
import { DEFAULT_ACCESSIBILITY, type AccessibilitySettings } from "../../../common/settings.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Select } from "../../widgets/select.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { Switch } from "../../widgets/tick.tsx";
import { FONT_CHOICES } from "../app-appearance.ts";
import { sayIfNotKept } from "./settings-saving.ts";
import { SliderRow } from "./slider-row.tsx";

/**
 * The select wants values, and the ids serve as such: the id is what gets stored, the label is
 * only shown.
 */
const fonts = FONT_CHOICES.map(({ id, label }) => ({ value: id, label }));
/**
 * Rounding hides the remainders of floating point: 1.15 × 100 comes out just below 115 and is
 * still shown as 115%.
 */
const percent = (value: number) => `${Math.round(value * 100)}%`;

export function AccessibilityTopic() {
  const settings = useSettingsStore((state) => state.accessibility);
  // `what` names the setting in words, for the message if it could not be kept. The update is
  // taken from `getState` since it is only called here, and needs no subscription.
  const change = (what: string, part: Partial<AccessibilitySettings>) =>
    sayIfNotKept(what, useSettingsStore.getState().update(part));
  // A stored typeface that is no longer among the choices shows as the first one, without changing
  // what is stored. Reduced motion may be missing from the settings, so it is compared with true,
  // and missing shows as off.
  return (
    <>
      <SettingRow
        title="Typeface"
        note="Any but Inter is also used for titles and reading text."
        htmlFor="settings-font"
      >
        <Select
          id="settings-font"
          className="settings__choice"
          value={fonts.some(({ value }) => value === settings.font) ? settings.font : FONT_CHOICES[0].id}
          options={fonts}
          onChange={(font) => change("The typeface", { font })}
          data-testid="settings-font"
        />
      </SettingRow>
      <SliderRow
        label="Text size"
        value={settings.textScale}
        min={0.75}
        max={2}
        step={0.05}
        format={percent}
        defaultValue={DEFAULT_ACCESSIBILITY.textScale}
        onChange={(textScale) => change("The text size", { textScale })}
      />
      <SliderRow
        label="Line height"
        value={settings.lineHeight}
        min={1}
        max={3}
        step={0.1}
        format={(value) => value.toFixed(1)}
        defaultValue={DEFAULT_ACCESSIBILITY.lineHeight}
        onChange={(lineHeight) => change("The line height", { lineHeight })}
      />
      <SliderRow
        label="Letter spacing"
        value={settings.letterSpacing}
        min={0}
        max={0.5}
        step={0.01}
        format={(value) => `${value.toFixed(2)} em`}
        defaultValue={DEFAULT_ACCESSIBILITY.letterSpacing}
        onChange={(letterSpacing) => change("The letter spacing", { letterSpacing })}
      />
      <figure className="settings__sample">
        <figcaption className="hvk-eyebrow">How your entries read</figcaption>
        <p className="hvk-prose">
          Eleven days after the bells, the sea gives the causeway back. The ferrymen call it the lending, and
          nobody who has crossed it twice asks what it costs.
        </p>
      </figure>
      <SettingRow
        title="Reduce motion"
        note="Nothing moves, fades or slides."
        htmlFor="settings-reduce-motion"
      >
        <Switch
          id="settings-reduce-motion"
          checked={settings.reduceMotion === true}
          onChange={(isOn) => change("Reduced motion", reducedMotion(isOn))}
        />
      </SettingRow>
      <SettingRow
        title="Focus mode"
        note="Hides the sidebar and everything beside the page. The button at the top right brings it back."
        htmlFor="settings-focus-mode"
      >
        <Switch
          id="settings-focus-mode"
          checked={settings.focusMode}
          onChange={(focusMode) => change("Focus mode", { focusMode })}
        />
      </SettingRow>
    </>
  );
}

/** Off is no value: the settings file leaves the key out then. */
const reducedMotion = (isOn: boolean) =>
  ({ reduceMotion: isOn ? true : undefined }) as Partial<AccessibilitySettings>;
