/*
 * Registers the channels for AI conversations and proposals, and those for images only if an image
 * server is named at start.
 */
import { createConversations } from "../ai/assistant/conversations.ts";
import { namedImageServer } from "../base/named-image-server.ts";
import { registerAiChannels } from "../bridge/ai-channels.ts";
import { registerAiProposalChannels } from "../bridge/ai-proposal-channels.ts";
import { registerComfyIpcHandlers } from "../bridge/image-candidate-channels.ts";
import { requireWorldRoot } from "../bridge/world-helpers.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startAi({ registry, desktop, settings, convertPicture }: FeatureServices): FeatureLife {
  // The threshold goes in as a function, so each call reads the settings of that moment and not
  // those of the start.
  registerAiChannels(
    registry,
    createConversations(desktop.application.dataFolder),
    () => settings.current().view.spoilerThreshold,
  );
  registerAiProposalChannels(registry, convertPicture);
  if (namedImageServer() !== "") registerComfyIpcHandlers(registry, { getWorldRoot: requireWorldRoot });
  return {};
}
