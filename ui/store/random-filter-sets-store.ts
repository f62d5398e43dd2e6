import { bridge } from "../bridge/devadidov.ts";
import type { SavedFilters } from "./browser-filters.ts";
import { createWorldData, messageOf } from "./world-data.ts";

/** A pool of entries to draw from at random, under a name. */
export interface RandomFilterSet {
  id: string;
  name: string;
  filters: SavedFilters;
  /** Leaves out the entries that wait for their content. */
  exclude_stubs: boolean;
  created_at: string;
  updated_at: string;
}

interface FilterSetsActions {
  /** Throws when the set could not be saved, as does `deleteSet`. */
  upsertSet(filterSet: RandomFilterSet): Promise<void>;
  deleteSet(id: string): Promise<void>;
  setSets(sets: readonly RandomFilterSet[]): void;
}

export const useRandomFilterSetsStore = createWorldData<
  { sets: readonly RandomFilterSet[] },
  FilterSetsActions
>({
  empty: { sets: [] },
  read: async () => ({ sets: (await bridge().randomFilterSetsList()) as RandomFilterSet[] }),
  actions({ get, set, markWorld }) {
    /** The core answers the whole new list. */
    async function change(request: () => Promise<unknown[]>): Promise<void> {
      const isSameWorld = markWorld();
      try {
        const sets = (await request()) as RandomFilterSet[];
        if (isSameWorld()) get().setSets(sets);
      } catch (error) {
        if (isSameWorld()) set({ error: messageOf(error) });
        throw error;
      }
    }
    return {
      upsertSet: (filterSet) => change(() => bridge().randomFilterSetsSave(filterSet)),
      deleteSet: (id) => change(() => bridge().randomFilterSetsDelete(id)),
      setSets: (sets) => set({ sets, status: "ready", error: null }),
    };
  },
});
