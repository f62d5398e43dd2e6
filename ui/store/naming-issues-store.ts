import { create } from "zustand";

import type { NamingIssue } from "./rules/naming/naming-issues.ts";
import { resetWithWorld } from "./world-reset.ts";

/** A finding of the naming check, and whether the person chose to ignore it. */
export type ListedNamingIssue = NamingIssue & { ignored?: boolean };

interface NamingIssuesState {
  /** Of the last check of the open world. */
  issues: readonly ListedNamingIssue[];
  setIssues(issues: readonly ListedNamingIssue[]): void;
}

export const useNamingIssuesStore = create<NamingIssuesState>()((set) => ({
  issues: [],
  setIssues: (issues) => set({ issues }),
}));
resetWithWorld(() => useNamingIssuesStore.getState().setIssues([]));
