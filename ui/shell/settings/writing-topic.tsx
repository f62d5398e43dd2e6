import { useEffect, useState } from "react";

import type { SpellStatus } from "../../../common/bridge/settings.ts";
import { bridgeIfPresent } from "../../bridge/devadidov.ts";
import { VoiceToTextSettings } from "../../capture/dictation/voice-to-text-settings.tsx";
import { NamingSettingRows } from "../../editors/naming/naming-settings.tsx";
import { useUiStore } from "../../services/frame-state.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { Button } from "../../widgets/button.tsx";
import { Select, type ChoiceGroup } from "../../widgets/select.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { sayIfNotKept } from "./settings-saving.ts";
import { chooseSpellLanguage } from "./spell-language.ts";

export function WritingTopic() {
  const tutorialCompleted = useSettingsStore((settings) => settings.tutorialCompleted);
  return (
    <>
      <NamingSettingRows onSave={(saving) => sayIfNotKept("The naming check’s setting", saving)} />
      <SpellingRow />
      <VoiceToTextSettings languageName={languageName} onSave={sayIfNotKept} />
      <SettingRow
        title="Tutorial"
        note={
          tutorialCompleted
            ? "A short walk through the window. You have taken it before."
            : "A short walk through the window."
        }
      >
        <Button onClick={() => useUiStore.getState().startTour()} data-testid="settings-tour">
          Take the tour
        </Button>
      </SettingRow>
    </>
  );
}

function SpellingRow() {
  const language = useSettingsStore((settings) => settings.accessibility.spellLanguage);
  const [status, setStatus] = useState<SpellStatus | null>();
  useEffect(() => {
    bridgeIfPresent()
      ?.spellStatus()
      .then(setStatus, () => setStatus(null));
  }, []);

  if (status === undefined) return null;
  if (status === null) {
    return <SettingRow title="Spelling">Spelling is not checked at the moment.</SettingRow>;
  }
  if (status.platform === "darwin") {
    return (
      <SettingRow
        title="Spelling"
        note="Your Mac checks what you write, in the languages chosen in its own settings."
      >
        {null}
      </SettingRow>
    );
  }
  return (
    <SettingRow
      title="Spelling"
      note="The language that your writing is checked in. The names in your world count as known words."
      htmlFor="settings-spelling"
    >
      <Select
        id="settings-spelling"
        className="settings__choice"
        value={language}
        options={[{ value: "", label: "This computer’s language" }, ...languageChoices(status)]}
        onChange={chooseSpellLanguage}
        data-testid="settings-spelling"
      />
    </SettingRow>
  );
}

function languageChoices({ available, bundled }: SpellStatus): ChoiceGroup[] {
  const byName = (tags: readonly string[]) =>
    tags
      .map((value) => ({ value, label: languageName(value) }))
      .toSorted((a, b) => a.label.localeCompare(b.label));
  const groups = [
    { group: "Ready to use", choices: byName(available.filter((tag) => bundled.includes(tag))) },
    {
      group: "Fetched once from the internet",
      choices: byName(available.filter((tag) => !bundled.includes(tag))),
    },
  ];
  return groups.filter(({ choices }) => choices.length > 0);
}

const names = new Intl.DisplayNames(["en-GB"], { type: "language" });

function languageName(tag: string): string {
  try {
    return names.of(tag) ?? tag;
  } catch {
    return tag;
  }
}
