/**
 * The open world: every entry of it, and the only way by which screens change entries. `world-state.ts` tells what it
 * holds and what it can do; the files named after each part do the work.
 */
import { create } from "zustand";

import { bridge } from "../bridge/devadidov.ts";
import type { Backlink } from "./backlinks.ts";
import { setDraftWorldSource } from "./edit-drafts.ts";
import { entryIndexOf, findEntryById } from "./entry-index.ts";
import { setWorldReload } from "./identity-report.ts";
import type { LoadedEntry } from "./loaded-entry.ts";
import { createNewWorldActions } from "./new-world.ts";
import { createBinActions } from "./world-bin.ts";
import { createCreationActions } from "./world-creation.ts";
import { openWorld, takeInChanges } from "./world-opening.ts";
import { resetWorldStores } from "./world-reset.ts";
import { createSaveActions } from "./world-saves.ts";
import type { WorldState } from "./world-state.ts";

const NO_WORLD = {
  status: "idle",
  path: null,
  entries: [],
  firstEntries: [],
  report: undefined,
  parseErrorCount: 0,
  backlinks: new Map(),
  errorMessage: undefined,
  obstacle: null,
  unreadableTypes: [],
  damagedSettings: [],
  newWorld: null,
} as const satisfies Partial<WorldState>;

/** One and the same each time: a component that reads a new list at every look would never come to rest. */
const noBacklinks: readonly Backlink[] = [];

export const useWorldStore = create<WorldState>()((set, get) => {
  const access = { get, set: (part: Partial<WorldState>) => set(part) };
  return {
    ...NO_WORLD,
    loadGeneration: 0,
    ...createSaveActions(access),
    ...createCreationActions(access),
    ...createBinActions(access),
    ...createNewWorldActions(access),

    loadInto: (path, options) => openWorld(access, path, options),
    async reload() {
      const { path } = get();
      if (path !== null) await openWorld(access, path);
    },
    takeInChanges: () => takeInChanges(access),
    async closeWorld() {
      // An opening that is still under way must not bring the world back.
      set({ ...NO_WORLD, loadGeneration: get().loadGeneration + 1 });
      resetWorldStores();
      await bridge().closeDoverodizFolder();
    },

    getEntryById: (id, type) => findEntryById(get().entries, id, type),
    backlinksFor: (id) => get().backlinks.get(id) ?? noBacklinks,
  };
});

setDraftWorldSource(() => useWorldStore.getState().path);
setWorldReload(() => useWorldStore.getState().takeInChanges());

/** One entry of the open world. The component draws again only when that entry changes. */
export function useEntry(id: string, type?: string): LoadedEntry | undefined {
  return useWorldStore((world) => findEntryById(world.entries, id, type));
}

const noEntries: readonly LoadedEntry[] = [];

/** The entries of one type, in the order of their files. */
export function useEntriesOfType(type: string): readonly LoadedEntry[] {
  return useWorldStore((world) => entryIndexOf(world.entries).byType.get(type) ?? noEntries);
}
