/*
 * Merges the member tables of the separate families into one flat object, keyed by the names that
 * screens use. Names have to be unique across families: with object spread a later table silently
 * replaces an earlier member of the same name, so an entry in `communityMembers` would win over
 * one in `settingsMembers`.
 */
import { accountMembers } from "./account.ts";
import { applicationMembers } from "./application.ts";
import { assistantMembers } from "./assistant.ts";
import { authoringMembers } from "./authoring.ts";
import { campaignMembers } from "./campaigns.ts";
import { captureMembers } from "./capture.ts";
import { collaborationMembers } from "./collaboration.ts";
import { communityMembers } from "./community.ts";
import { discordMembers } from "./discord.ts";
import { documentMembers } from "./documents.ts";
import { entryMembers } from "./entries.ts";
import { languageMembers } from "./languages.ts";
import { oneFileMembers } from "./one-file.ts";
import { packMembers } from "./packs.ts";
import { schemaMembers } from "./schemas.ts";
import { settingsMembers } from "./settings.ts";
import { viewMembers } from "./views.ts";
import { worldMembers } from "./world.ts";

/** Every member of the bridge object, by the name that the screens use. */
export const bridgeMembers = {
  ...settingsMembers,
  ...applicationMembers,
  ...entryMembers,
  ...worldMembers,
  ...oneFileMembers,
  ...schemaMembers,
  ...viewMembers,
  ...languageMembers,
  ...documentMembers,
  ...packMembers,
  ...authoringMembers,
  ...accountMembers,
  ...assistantMembers,
  ...collaborationMembers,
  ...campaignMembers,
  ...discordMembers,
  ...captureMembers,
  ...communityMembers,
};

/**
 * Derived from the object itself, so a family added to the spread above appears here without a
 * second list to maintain.
 */
export type BridgeMembers = typeof bridgeMembers;
