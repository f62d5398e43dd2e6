import type { HistoryStatus } from "../../common/world.ts";
import { bridge } from "../bridge/devadidov.ts";
import { createWorldData, useLoaded } from "./world-data.ts";

/** Whether the open world keeps a revision history. */
export const useHistoryStatusStore = createWorldData<{ history: HistoryStatus | null }, object>({
  empty: { history: null },
  read: async () => ({ history: await bridge().worldHistoryStatus() }),
  actions: () => ({}),
});

/** False until that is known. */
export function useKeepsHistory(): boolean {
  useLoaded(useHistoryStatusStore);
  return useHistoryStatusStore(({ history }) => history?.state === "on");
}
