import { createConversations } from "../ai/assistant/conversations.ts";
import { registerAiChannels } from "../bridge/ai-channels.ts";
import { registerAiProposalChannels } from "../bridge/ai-proposal-channels.ts";
import { createPictureConverter } from "../shell/picture-conversion.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startAi({ registry, desktop }: FeatureServices): FeatureLife {
  registerAiChannels(registry, createConversations(desktop.application.dataFolder));
  registerAiProposalChannels(registry, createPictureConverter(desktop.windows));
  return {};
}
