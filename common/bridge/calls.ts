/*
 * Merges the call tables of the separate areas into one flat object, from which the type of the
 * bridge is derived. Names have to be unique across all areas: on a clash the later spread wins
 * silently, and a test that reads the merged object no longer sees the lost call. The hosted
 * table's calls arrive inside `campaignCalls`.
 */
import { accountCalls } from "./account.ts";
import { applicationCalls } from "./application.ts";
import { assistantCalls } from "./assistant.ts";
import { authoringCalls } from "./authoring.ts";
import { campaignCalls } from "./campaigns.ts";
import { captureCalls } from "./capture.ts";
import { collaborationCalls } from "./collaboration.ts";
import { communityCalls } from "./community.ts";
import { discordCalls } from "./discord.ts";
import { documentCalls } from "./documents.ts";
import { entryCalls } from "./entries.ts";
import { imageCandidateCalls } from "./image-candidates.ts";
import { languageCalls } from "./languages.ts";
import { oneFileCalls } from "./one-file.ts";
import { packCalls } from "./packs.ts";
import { schemaCalls } from "./schemas.ts";
import { settingsCalls } from "./settings.ts";
import { viewCalls } from "./views.ts";
import { worldCalls } from "./world.ts";

/** Every call that the bridge object offers, by the name that the screens use. */
export const bridgeCalls = {
  ...settingsCalls,
  ...applicationCalls,
  ...entryCalls,
  ...worldCalls,
  ...oneFileCalls,
  ...schemaCalls,
  ...viewCalls,
  ...languageCalls,
  ...documentCalls,
  ...packCalls,
  ...authoringCalls,
  ...accountCalls,
  ...assistantCalls,
  ...imageCandidateCalls,
  ...collaborationCalls,
  ...campaignCalls,
  ...discordCalls,
  ...captureCalls,
  ...communityCalls,
};

/**
 * Derived from the value, so adding a call to an area's table extends this type too.
 */
export type BridgeCalls = typeof bridgeCalls;
