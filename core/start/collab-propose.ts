/*
 * Sets up proposals without a session: the data folder and the local records are provided first,
 * then the channels are registered with nothing but the registry and the dialogs.
 */
import { registerProposalChannels } from "../bridge/proposal-channels.ts";
import { provideCollabDataFolder } from "../collab/data-folder.ts";
import { localRecordsIn } from "../collab/outbox/local-records.ts";
import { provideCollaborationRecords } from "../world/removal/collaboration-records.ts";
import type { FeatureServices } from "./feature.ts";

export function startCollabPropose({ desktop, registry }: FeatureServices): void {
  provideCollabDataFolder(() => desktop.application.dataFolder);
  provideCollaborationRecords(localRecordsIn);
  registerProposalChannels(registry, desktop.dialogs);
}
