/** What the world's game system says about fights: its conditions, and the fields that fill in a combatant. */
import { useEffect } from "react";

import type { EnumList } from "../../../common/one-file.ts";
import type { EncounterMapping } from "../../../common/schemas.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { useEnumListsStore } from "../../store/enum-lists-store.ts";
import { onGameSystemChanged } from "../../store/game-system-signal.ts";
import { createWorldData, useLoaded } from "../../store/world-data.ts";
import type { ConditionNames } from "../store/conditions.ts";

interface FightRules {
  mapping: EncounterMapping | null;
  conditionList: string | null;
}

/** A game system that cannot be read is as good as none: fights work without one. */
const useFightRules = createWorldData<FightRules, object>({
  empty: { mapping: null, conditionList: null },
  async read() {
    // The template, and either field in it, may be missing. Both then come out as null, the same
    // as in the empty state, so a reader has only one kind of "nothing" to check for.
    const { template } = await bridge().gameSystemRead();
    return { mapping: template?.encounter ?? null, conditionList: template?.condition_list ?? null };
  },
  actions: () => ({}),
});
// Runs once, when the module is first loaded, and stays registered whether or not a fight is on
// screen.
onGameSystemChanged(() => void useFightRules.getState().refresh());

/**
 * One shared array for "no names". A new one on each call would look like a changed answer to the
 * store selector in useGameSystemConditions.
 */
const NO_NAMES: ConditionNames = [];
/**
 * Keyed by the list object itself: a list that is replaced gets its names worked out anew, and the
 * old entry can be garbage collected with its list.
 */
const namesByList = new WeakMap<EnumList, ConditionNames>();

/**
 * Gives the same array for the same list object, which callers may compare by identity. A null id,
 * or one that no list has, gives NO_NAMES.
 */
function namesOf(lists: readonly EnumList[], listId: string | null): ConditionNames {
  const list = lists.find(({ id }) => id === listId);
  if (!list) return NO_NAMES;
  if (!namesByList.has(list))
    namesByList.set(
      list,
      list.values.map(({ value }) => value),
    );
  return namesByList.get(list)!;
}

/**
 * For code outside of React. It takes what both stores hold at that moment and starts no loading,
 * so the answer is empty until something else has loaded them.
 */
export function conditionNames(): ConditionNames {
  return namesOf(useEnumListsStore.getState().lists, useFightRules.getState().conditionList);
}

export function useGameSystemConditions(): { mapping: EncounterMapping | null; conditions: ConditionNames } {
  useLoaded(useFightRules);
  const { mapping, conditionList } = useFightRules();
  useEffect(() => {
    // The lists are asked for only once the game system names one. Without a name they could not
    // change the answer.
    if (conditionList !== null) void useEnumListsStore.getState().load();
  }, [conditionList]);
  return { mapping, conditions: useEnumListsStore(({ lists }) => namesOf(lists, conditionList)) };
}

export const useConditionNames = (): ConditionNames => useGameSystemConditions().conditions;
