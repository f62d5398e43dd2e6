import { useState } from "react";

import type { RosterOutcome } from "../audience/roster.ts";
import { changeCampaign } from "../held-campaign.ts";
import type { Campaign } from "../store/campaign-record.ts";

export type Act = (operation: (campaign: Campaign) => RosterOutcome | null) => void;

/** Runs operations that say what they did, and keeps the last sentence for as long as `subject` is looked at. */
export function useSaying(subject: string): [sentence: string | null, act: Act] {
  const [said, setSaid] = useState<{ subject: string; sentence: string } | null>(null);
  const act: Act = (operation) =>
    changeCampaign((campaign) => {
      const outcome = operation(campaign);
      setSaid(outcome && { subject, sentence: outcome.sentence });
      return outcome?.campaign ?? campaign;
    });
  return [said?.subject === subject ? said.sentence : null, act];
}
