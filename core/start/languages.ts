/*
 * Registers the language channels with a translator history based on the data folder, and returns
 * nothing to provide or to end.
 */
import { registerLanguageChannels } from "../bridge/language-channels.ts";
import { createTranslatorHistory } from "../languages/translator-history.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startLanguages({
  registry,
  desktop,
  settings,
  recordAchievementCandidate,
}: FeatureServices): FeatureLife {
  registerLanguageChannels(registry, {
    history: createTranslatorHistory(desktop.application.dataFolder),
    // Asked anew at each call, since the settings are not read yet when features start and may
    // change later.
    spoilerThreshold: () => settings.current().view.spoilerThreshold,
    recordAchievementCandidate,
  });
  return {};
}
