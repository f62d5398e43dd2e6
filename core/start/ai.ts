import { createConversations } from "../ai/assistant/conversations.ts";
import { registerAiChannels } from "../bridge/ai-channels.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startAi({ registry, desktop }: FeatureServices): FeatureLife {
  registerAiChannels(registry, createConversations(desktop.application.dataFolder));
  return {};
}
