import { useEffect, useState } from "react";

import { grantAccess, type GrantRequest } from "../audience/grants.ts";
import type { RosterOutcome } from "../audience/roster.ts";
import { changeCampaign } from "../held-campaign.ts";
import { useTableChairs } from "../hosted/chairs/table-chairs.ts";
import { liveSessionOf, useTableState } from "../hosted/live-state-watch.ts";
import type { Campaign } from "../store/campaign-record.ts";

export type Act = (operation: (campaign: Campaign) => RosterOutcome | null) => void;

/** The sentence lies over the page, so it leaves again. */
const SAID_MS = 10_000;

/** Runs operations that say what they did, and keeps the last sentence while `subject` is looked at, for a while. */
export function useSaying(subject: string): [sentence: string | null, act: Act] {
  const [said, setSaid] = useState<{ subject: string; sentence: string } | null>(null);
  useEffect(() => {
    const timer = setTimeout(() => setSaid(null), SAID_MS);
    return () => clearTimeout(timer);
  }, [said]);
  const act: Act = (operation) =>
    changeCampaign((campaign) => {
      const outcome = operation(campaign);
      setSaid(outcome && { subject, sentence: outcome.sentence });
      return outcome?.campaign ?? campaign;
    });
  return [said?.subject === subject ? said.sentence : null, act];
}

export function grantNow(
  campaign: Campaign,
  grant: Omit<GrantRequest, "atIso" | "liveSessionUid" | "isSeated">,
) {
  const liveSessionUid = liveSessionOf(useTableState.getState(), campaign.campaign_uid);
  const { roster } = useTableChairs.getState();
  // It is empty until the table has been asked, for the game master is on it too.
  const isSeated = (uid: string) => roster.length === 0 || roster.some(({ playerUid }) => playerUid === uid);
  return grantAccess(campaign, { ...grant, atIso: new Date().toISOString(), liveSessionUid, isSeated });
}
