import { accountStandIn } from "./account.ts";
import { brokerStandIn } from "./broker.ts";
import type { StandIn } from "./frame/stand-ins.ts";
import { storeAccountStandIn } from "./store-account.ts";
import { storeByHandStandIn } from "./store-samples.ts";
import { campaignStandIn } from "./campaign.ts";
import { proposalsStandIn } from "./collaboration-proposals.ts";
import { communityStandIn } from "./community.ts";
import { ownerStandIn } from "./owner.ts";
import { discordStandIn } from "./discord.ts";
import { imageServerStandIn } from "./image-server.ts";
import { captureConsentStandIn } from "./capture-consent.ts";
import { companionStandIn } from "./companion.ts";
import { textLibrariesStandIn } from "./text-libraries.ts";

/** What `npm run services` starts. */
export const ALL_SERVICES: readonly StandIn<unknown>[] = [
  accountStandIn,
  storeAccountStandIn,
  brokerStandIn,
  storeByHandStandIn,
  campaignStandIn,
  proposalsStandIn,
  communityStandIn,
  ownerStandIn,
  discordStandIn,
  captureConsentStandIn,
  companionStandIn,
  textLibrariesStandIn,
  imageServerStandIn,
];
