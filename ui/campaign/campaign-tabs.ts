/** Where the game master is on the campaign screen. */
import { useLayoutEffect } from "react";
import { useSearchParams } from "react-router";
import { create } from "zustand";

import { isOneOf } from "../../common/unknown-values.ts";

export const CAMPAIGN_TABS = {
  scene: "Scene",
  maps: "Maps",
  encounters: "Encounters",
  players: "Players",
  "who-sees-what": "Who sees what",
  quests: "Quests",
  sessions: "Sessions",
  voice: "Voice",
} as const;

export type CampaignTab = keyof typeof CAMPAIGN_TABS;
export const TAB_ORDER = Object.keys(CAMPAIGN_TABS) as CampaignTab[];

/** `errand` is what somebody goes there for, beyond looking; the tab finds it as its location's state. */
type GoTo = (tab: CampaignTab, errand?: "admit-somebody") => void;

export function useCampaignTab(): [CampaignTab, GoTo] {
  const [parameters, setParameters] = useSearchParams();
  const tab = parameters.get("tab");
  const goTo: GoTo = (next, errand) => {
    closeLeftPane();
    setParameters({ tab: next }, { replace: true, state: errand });
  };
  return [isOneOf(TAB_ORDER, tab) ? tab : "scene", goTo];
}

/** In a narrow window the left pane of a tab lies over the work while it is open. */
export const useLeftPane = create(() => ({ isOpen: false }));

/** What was chosen or made is waiting under it. */
export const closeLeftPane = (): void => useLeftPane.setState({ isOpen: false });

/** While a Scene is run the sidebar is a drawer, at any width. */
export function useRunFrame(isRunning: boolean): void {
  useLayoutEffect(() => {
    if (!isRunning) return undefined;
    document.body.classList.add("campaign-run");
    return () => document.body.classList.remove("campaign-run");
  }, [isRunning]);
}
