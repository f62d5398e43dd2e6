/** The page's copy of the core's record of the table. Every change arrives as a push; nothing polls the core. */
import { useEffect, useState } from "react";
import { create } from "zustand";

import type { CampaignLiveState } from "../../../common/campaign/hosted/table-calls.ts";
import { bridgeIfPresent } from "../../bridge/devadidov.ts";
import { readLiveState } from "./answer-reading.ts";

export interface TableState {
  asked: boolean;
  /** The last that could be read. */
  state: CampaignLiveState;
  unreadable: boolean;
}

const QUIET: CampaignLiveState = {
  serviceConfigured: false,
  live: false,
  playing: false,
  campaignUid: null,
  sessionUid: null,
  expiresAtIso: null,
};

export const useTableState = create<TableState>(() => ({ asked: false, state: QUIET, unreadable: false }));

function hear(answer: unknown): void {
  const state = readLiveState(answer);
  useTableState.setState({ asked: true, unreadable: state === null, ...(state && { state }) });
}

export async function refreshLiveState(): Promise<void> {
  const bridge = bridgeIfPresent();
  hear(bridge ? await bridge.campaignSessionLiveState().catch(() => null) : QUIET);
}

/** Answers the way to stop. */
export function watchLiveState(): () => void {
  const unsubscribe = bridgeIfPresent()?.onCampaignSessionLiveState(hear);
  void refreshLiveState();
  return () => {
    unsubscribe?.();
    useTableState.setState(useTableState.getInitialState());
  };
}

/** The hosted session in which this campaign is being played. */
export function liveSessionOf(
  { state }: Pick<TableState, "state">,
  campaignUid: string | undefined,
): string | null {
  return state.live && state.campaignUid === campaignUid ? state.sessionUid : null;
}

export function useLiveCampaignUid(): string | null {
  return useTableState(({ state }) => (state.live ? state.campaignUid : null));
}

/** The time, by the second while `ticks`. */
export function useNowIso(ticks: boolean): string {
  const [nowIso, setNowIso] = useState(() => new Date().toISOString());
  useEffect(() => {
    if (!ticks) return undefined;
    const read = () => setNowIso(new Date().toISOString());
    const timer = setInterval(read, 1000);
    read();
    return () => clearInterval(timer);
  }, [ticks]);
  return nowIso;
}
