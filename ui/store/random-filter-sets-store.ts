/*
 * Holds the random filter sets of the open world and saves changes to them. Saving and deleting
 * share one path: the request goes through `saveInWorld`, and the list that the core answers
 * replaces the one in the store. Nothing is shown before the core has answered, so a failed change
 * leaves the sets as they were.
 */
import type { WorldSaves } from "../../common/bridge/devadidov.ts";
import type { RandomFilterSet } from "../../common/random-filter-sets.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { bridge } from "../bridge/devadidov.ts";
import { saveInWorld } from "./world-commits.ts";
import { createWorldData } from "./world-data.ts";

interface FilterSetsActions {
  /** A set with an empty id is new. Throws when it could not be saved, as does `deleteSet`. */
  upsertSet(filterSet: RandomFilterSet): Promise<void>;
  deleteSet(id: string): Promise<void>;
  setSets(sets: readonly RandomFilterSet[]): void;
}

export const useRandomFilterSetsStore = createWorldData<
  { sets: readonly RandomFilterSet[] },
  FilterSetsActions
>({
  empty: { sets: [] },
  read: async () => ({ sets: await bridge().randomFilterSetsList() }),
  actions({ get, set, markWorld }) {
    /** The core answers the whole new list. */
    async function change(request: (core: WorldSaves) => Promise<RandomFilterSet[]>): Promise<void> {
      // Marked before the request: an answer or error that arrives after a switch of worlds must
      // not land in the other world's state.
      const isSameWorld = markWorld();
      try {
        const sets = await saveInWorld(["random-filter-sets.json"], "Save filter sets", request);
        if (isSameWorld()) get().setSets(sets);
      } catch (error) {
        // The error is both kept for the screen and thrown on, so the caller knows that its change
        // was not saved.
        if (isSameWorld()) set({ error: messageOf(error) });
        throw error;
      }
    }
    return {
      upsertSet: (filterSet) => change((core) => core.randomFilterSetsSave(filterSet)),
      deleteSet: (id) => change((core) => core.randomFilterSetsDelete(id)),
      setSets: (sets) => set({ sets, status: "ready", error: null }),
    };
  },
});
