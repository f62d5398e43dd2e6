import type { SessionParticipant } from "../../../common/campaign/hosted/wire-types.ts";
import { playerName } from "../audience/audience-choices.ts";
import { useCampaign } from "../held-campaign.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { saysItIsOver } from "./answer-reading.ts";
import { useTableChairs } from "./chairs/table-chairs.ts";
import { closingView, expiryWarning } from "./closing-warnings.ts";
import { liveSessionOf, useNowIso, useTableState } from "./live-state-watch.ts";
import { useSessionActions } from "./session-actions.ts";

export function seatName(campaign: Campaign, { playerUid }: Pick<SessionParticipant, "playerUid">): string {
  return playerUid === null ? "Your Co-DM" : playerName(campaign, playerUid);
}

/** The hosted session of the open campaign. */
export function useLiveSession(): string | null {
  const { campaign_uid } = useCampaign();
  return useTableState((table) => liveSessionOf(table, campaign_uid));
}

/** The open campaign had a table before a restart, and it does not answer: nothing may claim that there is none. */
export function useUnansweredTable(): boolean {
  const { campaign_uid } = useCampaign();
  return useTableState(({ state }) => !state.live && state.unansweredCampaignUid === campaign_uid);
}

/** Draws anew every second while the table is live, so keep what uses it small. */
export function useClosing() {
  const campaign = useCampaign();
  const isLive = useLiveSession() !== null;
  const expiresAtIso = useTableState(({ state }) => (isLive ? state.expiresAtIso : null));
  const nowIso = useNowIso(expiresAtIso !== null);
  const { keptAtIso, dismissedFor } = useSessionActions();
  const askers = useTableChairs((chairs) => chairs.keepOpenAsks).map((ask) => seatName(campaign, ask));
  const trouble = useTableChairs((chairs) => chairs.trouble);
  const hasEndedThere = isLive && saysItIsOver(trouble);
  // The service's word counts before this computer's clock.
  const warning = expiryWarning(hasEndedThere ? nowIso : expiresAtIso, nowIso);
  const view = hasEndedThere ? {} : closingView({ expiresAtIso, nowIso, keptAtIso, askers, dismissedFor });
  return { view, warning, expiresAtIso };
}
