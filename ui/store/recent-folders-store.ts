import { create } from "zustand";

import type { RecentFolder } from "../../common/world.ts";
import { bridge } from "../bridge/devadidov.ts";

interface RecentFoldersState {
  /** The world folders that were opened last, newest first. */
  folders: readonly RecentFolder[];
  refresh(): Promise<void>;
}

export const useRecentFoldersStore = create<RecentFoldersState>()((set) => ({
  folders: [],
  refresh: async () => set({ folders: await bridge().recentFoldersList() }),
}));
