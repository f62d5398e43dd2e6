/*
 * Keeps the list of recently opened world folders, replaced whole by each refresh; a failed read
 * rejects and leaves the old list.
 */
import { create } from "zustand";

import type { RecentFolder } from "../../common/world.ts";
import { bridge } from "../bridge/devadidov.ts";
import { newestQuestion } from "../services/newest-question.ts";

interface RecentFoldersState {
  /** The world folders that were opened last, newest first. */
  folders: readonly RecentFolder[];
  refresh(): Promise<void>;
}

const ask = newestQuestion();

export const useRecentFoldersStore = create<RecentFoldersState>()((set) => ({
  folders: [],
  async refresh() {
    // Of overlapping refreshes, only the one asked last may set the list.
    const isNewest = ask();
    const folders = await bridge().recentFoldersList();
    if (isNewest()) set({ folders });
  },
}));
