import { startAccount } from "./account.ts";
import { startAi } from "./ai.ts";
import { startCampaign } from "./campaign.ts";
import { startCapture } from "./capture.ts";
import { startCollab } from "./collab.ts";
import { startCommunity } from "./community.ts";
import { startDiscord } from "./discord.ts";
import { startDocuments } from "./documents.ts";
import { startHistory } from "./history.ts";
import { startLanguages } from "./languages.ts";
import { startMaps } from "./maps.ts";
import { startOwner } from "./owner.ts";
import { startPacks } from "./packs.ts";
import { startStudio } from "./studio.ts";
import { startSync } from "./sync.ts";
import { startWorldBuilder } from "./world-builder.ts";
import type { Feature } from "./feature.ts";

/** From the lowest floor up. They start in this order and quit in the reverse. */
export const FEATURES: readonly Feature[] = [
  startHistory,
  startAccount,
  startSync,
  startCommunity,
  startAi,
  startLanguages,
  startWorldBuilder,
  startMaps,
  startDocuments,
  startPacks,
  startStudio,
  startCollab,
  startCampaign,
  startDiscord,
  startCapture,
  startOwner,
];
