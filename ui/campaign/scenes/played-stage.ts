/** The stage that Run drives: the hosted table's while one is live, else one on this machine for play in person. */
import type { ReactNode } from "react";
import { create } from "zustand";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { recordPublished } from "../hosted/publishing/stage-presses.ts";
import { useUnansweredTable } from "../hosted/use-closing.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import type { Campaign } from "../store/campaign-record.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { openSession } from "../store/sessions.ts";
import { mintUid } from "../store/uids.ts";
import { sceneTitle } from "./deck-view.ts";
import {
  clearedStage,
  emptyLiveStage,
  putSceneOnStage,
  type LiveStage,
  type StageChange,
} from "./live-stage.ts";
import { sceneOf } from "./use-scene.ts";

interface LocalStages {
  campaignUid: string | null;
  live: LiveStage;
  /** The campaign that is played here although its table does not answer. */
  withoutTable: string | null;
}

const useLocalStages = create<LocalStages>(() => ({
  campaignUid: null,
  live: emptyLiveStage(""),
  withoutTable: null,
}));
const NO_STAGE = emptyLiveStage("");

export function useUnansweredStage(): boolean {
  const { campaign_uid: campaignUid } = useCampaign();
  const isPlayedHere = useLocalStages(({ withoutTable }) => withoutTable === campaignUid);
  return useUnansweredTable() && !isPlayedHere;
}

/** The service may stay away for the whole evening, while everybody sits around a real table. */
export const playHere = (campaignUid: string): void => useLocalStages.setState({ withoutTable: campaignUid });

export interface PlayedStage {
  live: LiveStage;
  isHosted: boolean;
  busy: boolean;
  notice: ReactNode;
  putLive: (sceneUid: string) => void;
  change: (scene: CampaignScene, make: (live: LiveStage) => StageChange) => void;
  clear: () => void;
}

const UNANSWERED: PlayedStage = {
  live: NO_STAGE,
  isHosted: true,
  busy: true,
  notice: null,
  putLive() {},
  change() {},
  clear() {},
};

export function usePlayedStage(): PlayedStage {
  const hosted = useLiveStage();
  const { campaign_uid: campaignUid, sceneDeck } = useCampaign();
  const local = useLocalStages();
  const isUnanswered = useUnansweredStage();
  if (hosted.live) return { ...hosted, live: hosted.live, isHosted: true };
  // What players see there cannot be told, and a press here would only seem to change it.
  if (isUnanswered) return UNANSWERED;

  const live = local.campaignUid === campaignUid ? local.live : NO_STAGE;
  function take(state: LiveStage, text: string): void {
    if (state === live) return;
    useLocalStages.setState({ campaignUid, live: state });
    changeCampaign((campaign) => afterLocalChange(campaign, live, state, text));
  }
  return {
    live,
    isHosted: false,
    busy: false,
    notice: null,
    putLive(sceneUid) {
      const put = putSceneOnStage(live, sceneDeck, sceneUid, new Date().toISOString());
      const scene = sceneDeck.scenes.find(({ scene_uid }) => scene_uid === sceneUid);
      if (put.ok && scene) take(put.state, `Put “${sceneTitle(scene)}” on the table.`);
    },
    change(_scene, make) {
      const { state, line } = make(live);
      take(state, line);
    },
    clear: () => take(clearedStage(live), "Took everything off the table."),
  };
}

/** As after a publication. Outside a session it is a rehearsal, and leaves nothing behind. */
function afterLocalChange(campaign: Campaign, before: LiveStage, now: LiveStage, line: string): Campaign {
  const sessionUid = openSession(campaign)?.sessionUid;
  if (sessionUid === undefined) return campaign;
  const shown = (live: LiveStage) => ({
    live: { ...live, sessionUid },
    scene: sceneOf(campaign, live.liveSceneUid),
  });
  const after = shown(now);
  return recordPublished(campaign, shown(before), {
    sent: after,
    after,
    line,
    lineKey: mintUid(),
    atIso: new Date().toISOString(),
  });
}
