import { bridge } from "../../bridge/devadidov.ts";
import { newestQuestion } from "../../services/newest-question.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { sayIfNotKept } from "./settings-saving.ts";

/** For the settings screen and for the menu at a marked word. */
export function chooseSpellLanguage(language: string): void {
  sayIfNotKept("The spelling language", changeTo(language));
}

const ask = newestQuestion();

async function changeTo(spellLanguage: string): Promise<void> {
  const isNewest = ask();
  await useSettingsStore.getState().update({ spellLanguage });
  const { accessibility: stored } = await bridge().getSettings();
  if (!isNewest() || stored.spellLanguage === spellLanguage) return;
  // The checker keeps the language that it has when it cannot get another. Other settings may have been changed since.
  useSettingsStore.setState(({ accessibility }) => ({
    accessibility: { ...accessibility, spellLanguage: stored.spellLanguage },
  }));
  useNotificationStore.getState().push({
    kind: "problem",
    message: "The spelling language was not changed: its dictionary could not be fetched.",
  });
}
