import "./campaign.css";
import "./hosted/hosted.css";
import "./stage.css";
import { connectCampaignMoves } from "../editing/rename/campaign-moves.ts";
import type { Screen } from "../services/screen.ts";

connectCampaignMoves(async (move) => (await import("./files/entry-rename.ts")).campaignsNaming(move));

export const CAMPAIGN_SCREENS: readonly Screen[] = [
  {
    path: "/campaign",
    title: "Campaigns",
    load: () => import("./campaign-screen.tsx").then((screen) => screen.CampaignScreen),
  },
];
