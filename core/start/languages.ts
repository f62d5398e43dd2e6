import { registerLanguageChannels } from "../bridge/language-channels.ts";
import { createTranslatorHistory } from "../languages/translator-history.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startLanguages({ registry, desktop }: FeatureServices): FeatureLife {
  registerLanguageChannels(registry, {
    history: createTranslatorHistory(desktop.application.dataFolder),
    // Achievements are counted by the community feature, which is not part of this build.
    recordAchievementCandidate: async () => undefined,
  });
  return {};
}
