import type { GitStatus } from "../../common/git.ts";
import { create } from "zustand";

import { bridge } from "../bridge/devadidov.ts";
import { newestInWorld } from "../services/newest-question.ts";

interface GitState {
  /** Null until the world's repository has been looked at. */
  status: GitStatus | null;
  /** The read that is on its way. */
  loadPromise: Promise<void> | null;
  /** Reads the repository's state. It never throws: a world needs no git. */
  load(): Promise<void>;
  /** Reads the repository's state again, as after a commit. */
  refresh(): Promise<void>;
}

export const useGitStore = create<GitState>()((set, get) => {
  const ask = newestInWorld();

  async function read(): Promise<void> {
    const isWanted = ask();
    try {
      const status = (await bridge().gitStatus()) as GitStatus;
      if (isWanted()) set({ status });
    } catch (error) {
      console.debug("[devadidov] git state could not be read:", error);
      if (isWanted()) set({ status: null });
    }
  }

  return {
    status: null,
    loadPromise: null,
    load() {
      // The state of the world before says nothing about this one.
      set({ status: null });
      const loading = read().finally(() => {
        if (get().loadPromise === loading) set({ loadPromise: null });
      });
      set({ loadPromise: loading });
      return loading;
    },
    refresh: read,
  };
});
