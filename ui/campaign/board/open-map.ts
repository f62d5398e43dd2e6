/** Which map the game master has open. It outlasts a visit to another tab. */
import { create } from "zustand";
import { useCampaign } from "../held-campaign.ts";
import type { BattleMap } from "../store/battle-maps.ts";

export const useOpenMapUid = create<{ mapUid: string | null }>(() => ({ mapUid: null }));

export function useOpenMap(): BattleMap | null {
  const { maps } = useCampaign();
  const { mapUid } = useOpenMapUid();
  return maps.find(({ map_uid }) => map_uid === mapUid) ?? maps[0] ?? null;
}
