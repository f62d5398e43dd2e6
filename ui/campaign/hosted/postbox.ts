/** Fetches what players sent, and takes it into the campaign. Pulling consumes nothing, so it is simply repeated. */
import { useEffect } from "react";
import { create } from "zustand";

import { contributionsFrom } from "../../../common/campaign/hosted/answer-shapes.ts";
import type { HeldContribution } from "../../../common/campaign/hosted/wire-types.ts";
import { mappingOrEmpty } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { readStored, store } from "../../services/window-storage.ts";
import { campaignWorld } from "../campaign-world.ts";
import { applyPulledContributions } from "../characters/class-choices.ts";
import { changeCampaign, heldCampaign } from "../held-campaign.ts";
import { askTable, type FailedReading } from "./answer-reading.ts";
import { liveSessionOf, useTableState } from "./live-state-watch.ts";
import { wasNeverSent } from "./table-messages.ts";

interface Postbox {
  sessionUid: string | null;
  contributions: readonly HeldContribution[];
  failure: FailedReading | null;
  /** How many of them the game master has had before their eyes. */
  seen: number;
}

const SEEN_KEY = "halvek.campaign.seenLetters";

/** Also before a restart. The number of another session says nothing of this one. */
function seenBefore(sessionUid: string): number {
  const kept = mappingOrEmpty(readStored(SEEN_KEY))[sessionUid];
  return typeof kept === "number" ? kept : 0;
}

export const usePostbox = create<Postbox>(() => ({
  sessionUid: null,
  contributions: [],
  failure: null,
  seen: 0,
}));

/** What came since the postbox was last looked at. */
export function useUnseenLetters(liveSessionUid: string | null, isLooking: boolean): number {
  const { sessionUid, contributions, seen } = usePostbox();
  useEffect(() => {
    if (!isLooking || sessionUid === null) return;
    usePostbox.setState({ seen: contributions.length });
    store(SEEN_KEY, { [sessionUid]: contributions.length });
  }, [isLooking, sessionUid, contributions]);
  return isLooking || liveSessionUid === null || sessionUid !== liveSessionUid
    ? 0
    : Math.max(0, contributions.length - seen);
}

const liveSession = () => liveSessionOf(useTableState.getState(), heldCampaign()?.campaign_uid);

/** Letters of one moment may arrive one after the other. */
const OVERLAP_MS = 10_000;

/** The table keeps everything, and is asked every few seconds: it need not send an evening's letters each time. */
export function shortlyBefore(lastIso: string | undefined): string | null {
  const last = Date.parse(lastIso ?? "");
  return Number.isNaN(last) ? null : new Date(last - OVERLAP_MS).toISOString();
}

/** Whether everything that was sent is now in the campaign. */
export async function pullPostbox({ onlyNew = false } = {}): Promise<boolean> {
  const sessionUid = liveSession();
  if (sessionUid === null) return false;
  const held = usePostbox.getState();
  const since =
    onlyNew && held.sessionUid === sessionUid ? shortlyBefore(held.contributions.at(-1)?.writtenAtIso) : null;
  const reading = await askTable(() => bridge().campaignSessionPullContributions(since), contributionsFrom);
  if (liveSession() !== sessionUid) return false;
  if (usePostbox.getState().sessionUid !== sessionUid)
    usePostbox.setState({ contributions: [], seen: seenBefore(sessionUid) });
  const { contributions: known } = usePostbox.getState();
  if (reading.outcome !== "ok") {
    const wasOvertaken = reading.outcome === "withheld" && !wasNeverSent(reading.because);
    if (!wasOvertaken) usePostbox.setState({ sessionUid, contributions: known, failure: reading });
    return false;
  }
  const knownUids = new Set(known.map(({ contributionUid }) => contributionUid));
  const added = reading.value.filter(({ contributionUid }) => !knownUids.has(contributionUid));
  const contributions = added.length > 0 ? [...known, ...added] : known;
  usePostbox.setState({ sessionUid, contributions, failure: null });
  const { loaded, facts } = campaignWorld();
  const atIso = new Date().toISOString();
  changeCampaign((campaign) =>
    applyPulledContributions(campaign, sessionUid, contributions, atIso, loaded ? facts : null),
  );
  return true;
}
