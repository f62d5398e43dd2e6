/*
 * Shows the dollar to pound rate in a text field and saves it on blur or on Enter. What is typed
 * is held as a draft apart from the stored rate, so typing alone changes no setting. Once a usable
 * draft is kept it is dropped, and the field shows the store again.
 */
import { useState } from "react";

import { useSettingsStore } from "../../store/settings-store.ts";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { readNumber } from "../../widgets/typed-number.ts";
import { sayIfNotKept } from "./settings-saving.ts";

/** The rate at which the costs of Tavro AI, which are kept in dollars, are shown in pounds. */
export function CostRateRow() {
  const rate = useSettingsStore((settings) => settings.currency.usdToGbpRate);
  // Null means that nobody is typing; an empty string is a draft too, so the field can be cleared.
  const [typed, setTyped] = useState<string | null>(null);
  const wanted = typed === null ? rate : readNumber(typed);
  const isUsable = typeof wanted === "number" && wanted > 0;

  function keep(): void {
    // An unusable draft stays in the field with its alert, and the stored rate is left alone.
    if (!isUsable) return;
    setTyped(null);
    // Leaving the field untouched makes wanted equal to rate, so no save is sent.
    if (wanted !== rate)
      sayIfNotKept("The rate", useSettingsStore.getState().updateCurrency({ usdToGbpRate: wanted }));
  }
  return (
    <SettingRow
      title="Pounds to the dollar"
      htmlFor="settings-cost-rate"
      note={
        isUsable ? (
          "What Tavro AI costs is kept in US dollars, and shown in pounds at this rate."
        ) : (
          <span role="alert">The rate stays {rate}. Give a number above 0, such as 0.79.</span>
        )
      }
    >
      <TextInput
        id="settings-cost-rate"
        className="settings__choice"
        inputMode="decimal"
        autoComplete="off"
        aria-invalid={!isUsable}
        value={typed ?? String(rate)}
        onChange={setTyped}
        onBlur={keep}
        onKeyDown={(event) => event.key === "Enter" && keep()}
      />
    </SettingRow>
  );
}
