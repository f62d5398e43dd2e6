/*
 * Starts the campaign channels, the proving ground and the hosted table, and makes that table the
 * live guard's source.
 */
import { registerCampaignIpc } from "../bridge/campaign-channels.ts";
import { setLiveCampaignSource } from "../campaign/live-guard.ts";
import { startProvingGround } from "./campaign-proving-ground.ts";
import { startCampaignTable } from "./campaign-table.ts";
import type { FeatureLife, FeatureServices } from "./feature.ts";

export function startCampaign(core: FeatureServices): FeatureLife {
  registerCampaignIpc(core.registry, core.desktop.dialogs);
  startProvingGround(core);
  const table = startCampaignTable(core);
  // Handed over without its table, so the function must work without a receiver.
  setLiveCampaignSource(table.isLiveFor);
  return {};
}
