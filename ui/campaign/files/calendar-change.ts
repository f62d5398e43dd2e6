/** A campaign's days name their month by its place, so they follow when another month comes before it. */
import { dequal } from "dequal";

import { bridge } from "../../bridge/devadidov.ts";
import type { CalendarChange, DatesElsewhere } from "../../views/calendar/dates-elsewhere.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { listCampaigns, loadCampaign } from "../store/campaign-store.ts";
import type { CampaignDay } from "../store/play-records.ts";
import { changeAnywhere, hasNoCampaigns } from "./entry-rename.ts";

export async function datesInCampaigns({ calendarId, dates }: CalendarChange): Promise<DatesElsewhere> {
  // No campaign need be read then, nor can one that is damaged have stayed behind.
  if (!dates.movesMonths) return { lost: 0, follow: async () => {} };
  // By its old place, a day whose month is gone would stand in the next month. The campaign asks for a day that fits none.
  const dayAfter = (day: CampaignDay): CampaignDay => dates.day(day) ?? { ...day, monthIndex: -1 };
  function follow(campaign: Campaign): Campaign {
    const clock = campaign.worldClock;
    if (clock?.calendarId !== calendarId) return campaign;
    const marks = clock.marks?.map((mark) => ({
      ...mark,
      ...(mark.began && { began: dayAfter(mark.began) }),
      ...(mark.ended && { ended: dayAfter(mark.ended) }),
    }));
    const worldClock = { ...clock, now: dayAfter(clock.now), ...(marks && { marks }) };
    return dequal(worldClock, clock) ? campaign : { ...campaign, worldClock };
  }

  const listing = await listCampaigns(bridge());
  const uids = listing.outcome === "listed" ? listing.campaignUids : [];
  const campaigns = await Promise.all(uids.map((uid) => loadCampaign(bridge(), uid)));
  const isLost = ({ worldClock: clock }: Campaign) =>
    clock?.calendarId === calendarId && dates.day(clock.now) === null;
  return {
    lost: campaigns.filter((loaded) => loaded.outcome === "loaded" && isLost(loaded.campaign)).length,
    async follow() {
      if (listing.outcome !== "listed" && !hasNoCampaigns(listing)) throw new Error(listing.detail);
      const answers: string[] = [];
      for (const uid of uids) answers.push(await changeAnywhere(uid, follow));
      if (answers.includes("not-saved")) throw new Error("a campaign was not saved");
    },
  };
}
