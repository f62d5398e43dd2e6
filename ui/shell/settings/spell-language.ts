import { useNotificationStore } from "../../services/notifications.ts";
import { useSettingsStore } from "../../store/settings-store.ts";
import { sayIfNotKept } from "./settings-saving.ts";

/** For the settings screen and for the menu at a marked word. */
export function chooseSpellLanguage(language: string): void {
  sayIfNotKept("The spelling language", changeTo(language));
}

async function changeTo(spellLanguage: string): Promise<void> {
  await useSettingsStore.getState().update({ spellLanguage });
  // The checker keeps the language that it has when it cannot get another.
  if (useSettingsStore.getState().accessibility.spellLanguage === spellLanguage) return;
  useNotificationStore.getState().push({
    kind: "problem",
    message: "The spelling language was not changed: its dictionary could not be fetched.",
  });
}
