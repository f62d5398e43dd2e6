/*
 * Declares the routes of the campaign area and, as a side effect of being imported, brings in its
 * stylesheets and connects campaigns to moves and to calendar changes elsewhere. Screens and
 * handlers sit behind dynamic imports, so their modules load at the first visit or the first
 * change. The stylesheets apply in the order written here, which decides between rules of equal
 * weight.
 */
import "./campaign.css";
import "./hosted/hosted.css";
import "./proving-ground/proving-ground.css";
import "./stage.css";
import "./companion/companion.css";
import { connectCampaignMoves } from "../editing/rename/campaign-moves.ts";
import type { Screen } from "../services/screen.ts";
import { connectDates } from "../views/calendar/dates-elsewhere.ts";

connectCampaignMoves(async (move) => (await import("./files/entry-rename.ts")).campaignsNaming(move));
connectDates("in campaigns", async (change) =>
  (await import("./files/calendar-change.ts")).datesInCampaigns(change),
);

/**
 * Three paths share this loader, so they all resolve to the same component.
 */
const loadCompanion = () =>
  import("./companion/desktop-companion.tsx").then((screen) => screen.DesktopCompanion);

export const CAMPAIGN_SCREENS: readonly Screen[] = [
  {
    path: "/campaign",
    title: "Campaigns",
    load: () => import("./campaign-screen.tsx").then((screen) => screen.CampaignScreen),
  },
  {
    path: "/proving-ground",
    title: "Proving Ground",
    load: () =>
      import("./proving-ground/proving-ground-screen.tsx").then((screen) => screen.ProvingGroundScreen),
  },
  { path: "/play", title: "Join a game", icon: "dices", load: loadCompanion },
  { path: "/play/:page", title: "At the table", quiet: true, unlisted: true, load: loadCompanion },
  { path: "/codm/:page", title: "At the table", quiet: true, unlisted: true, load: loadCompanion },
];
