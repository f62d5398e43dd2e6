/** The steps of the fight that is running. Each answers the fight it was given when it has nothing to change. */
import type { HitPoints } from "../../../common/campaign/shared-payload.ts";
import type { Campaign } from "./campaign-record.ts";
import { withCondition } from "./conditions.ts";
import {
  MOST_OF_ONE_COMBATANT,
  type PreparedCombatant,
  type RunningCombatant,
  type RunningEncounter,
  type StoredCondition,
} from "./encounter-record.ts";
import { applyHitPointChange, parseHitPointChange, withHitPointFields } from "./hit-points.ts";
import { patched, removeFrom, replaceIn, withOptional } from "./lists.ts";

type Fight = RunningEncounter;

/**
 * Runs one step on the fight in the campaign. Without a fight, or when the step changes nothing,
 * the same campaign comes back.
 */
export function changeFight(campaign: Campaign, step: (fight: Fight) => Fight): Campaign {
  const fight = campaign.runningEncounter;
  return fight ? patched(campaign, { runningEncounter: step(fight) }) : campaign;
}

/**
 * The order first, then those who delayed.
 */
export function combatantsOf(fight: Fight): RunningCombatant[] {
  return [...fight.order, ...fight.delayed];
}

const find = (fight: Fight, id: string) => combatantsOf(fight).find((combatant) => combatant.id === id);

/** The party always sees its own health. */
export function settleHealthBar({ side, healthBar }: Pick<PreparedCombatant, "side" | "healthBar">) {
  return side === "party" ? "shown" : healthBar;
}

/**
 * Turns one prepared line into the combatants that fight. A count of 3 with id "wolf" and name
 * "Wolf" gives "wolf-1" to "wolf-3", named "Wolf 1" to "Wolf 3". A single one keeps its id and
 * name without a number.
 */
export function expandCombatant(prepared: PreparedCombatant, idsInUse: Iterable<string>): RunningCombatant[] {
  // These two are taken off because the reader of running combatants refuses them.
  const { count = 1, startingConditions = [], ...shared } = prepared;
  const taken = new Set(idsInUse);
  const isSeveral = count > 1;
  return Array.from({ length: isSeveral ? Math.min(count, MOST_OF_ONE_COMBATANT) : 1 }, (_, index) => {
    let id = isSeveral ? `${shared.id}-${index + 1}` : shared.id;
    // An id in use gets a mark added until it is free: "wolf" becomes "wolf'", then "wolf''".
    // Changes find a combatant by id, so two with the same one would change together.
    while (taken.has(id)) id += "'";
    taken.add(id);
    const number = isSeveral ? ` ${index + 1}` : "";
    // The members below the clone replace those in it. Each copy has its own hit points and
    // conditions, not shared ones.
    return {
      ...structuredClone(shared),
      id,
      realName: shared.realName + number,
      shownName: shared.shownName + number,
      healthBar: settleHealthBar(shared),
      conditions: structuredClone(startingConditions),
      revealed: !shared.hiddenAtStart,
      defeated: false,
    };
  });
}

/** The turn stays with whoever has it. */
export function addToFight(
  fight: Fight,
  prepared: PreparedCombatant,
  { position, initiative }: { position?: number | undefined; initiative?: number | undefined } = {},
): Fight {
  const joining = expandCombatant(
    prepared,
    combatantsOf(fight).map(({ id }) => id),
  ).map((combatant) => withOptional(combatant, "initiative", initiative));
  const { order, turnIndex } = fight;
  // Without a position they join at the end. Otherwise it is cut to a whole number within the
  // list: with four in the order, 9 becomes 4, -2 becomes 0 and 1.8 becomes 1.
  const at = Math.max(0, Math.min(order.length, Math.trunc(position ?? order.length)));
  // Joining at or before the current place pushes it back. If the turn is at 2 and two join at 1,
  // it moves to 4, which is the same combatant. In an empty order nobody has the turn, so it stays
  // at 0 for the first to join.
  const movesTurn = order.length > 0 && at <= turnIndex;
  return {
    ...fight,
    order: order.toSpliced(at, 0, ...joining),
    turnIndex: turnIndex + (movesTurn ? joining.length : 0),
  };
}

/**
 * Looks in both lists, so somebody who delayed can be changed too. An unknown id gives back the
 * same fight.
 */
export function changeCombatant(
  fight: Fight,
  id: string,
  change: (combatant: RunningCombatant) => RunningCombatant,
): Fight {
  const isIt = (combatant: RunningCombatant) => combatant.id === id;
  return patched(fight, {
    order: replaceIn(fight.order, isIt, change),
    delayed: replaceIn(fight.delayed, isIt, change),
  });
}

/**
 * Remembers one step only: each change replaces the undo before it. A change that does nothing
 * keeps the earlier one.
 */
function changeWithUndo(
  fight: Fight,
  id: string,
  change: (combatant: RunningCombatant) => RunningCombatant,
): Fight {
  const before = find(fight, id);
  const changed = changeCombatant(fight, id, change);
  if (!before || changed === fight) return fight;
  const { hp, conditions, defeated } = before;
  // The log length is that of the fight before the change, so a line that the caller appends
  // afterwards is cut off by the undo.
  return { ...changed, undo: { combatantId: id, hp, conditions, defeated, logLength: fight.log.length } };
}

export function undoLastChange(fight: Fight): Fight {
  if (!fight.undo) return fight;
  const { combatantId, hp, conditions, defeated, logLength } = fight.undo;
  // Puts back just these three members. Initiative or a place in the order that changed in the
  // meantime stays as it is now.
  const restored = changeCombatant(fight, combatantId, (combatant) => ({
    ...withOptional(combatant, "hp", hp),
    conditions,
    defeated,
  }));
  return { ...withOptional(restored, "undo", undefined), log: fight.log.slice(0, logLength) };
}

export type HitPointAnswer =
  | { ok: true; encounter: Fight }
  | { ok: false; reason: "unknown-combatant" | "unreadable" | "no-hp" };

/** Healing never lifts a defeat: whether somebody gets up again is the game master's call. */
export function changeHitPoints(fight: Fight, id: string, typed: string): HitPointAnswer {
  const before = find(fight, id);
  if (!before) return { ok: false, reason: "unknown-combatant" };
  const change = parseHitPointChange(typed);
  if (!change) return { ok: false, reason: "unreadable" };
  // Damage and healing need points to start from; only a total can introduce them.
  if (!before.hp && change.kind !== "total") return { ok: false, reason: "no-hp" };

  // A first total is also the maximum: "12" gives 12 of 12.
  const hp = before.hp
    ? applyHitPointChange(before.hp, change)
    : { current: change.amount, max: change.amount, temp: 0 };
  // True only on the way from above 0 to 0 or below. More damage at 0 does not report the fall
  // again, and a first total of 0 is not a fall either.
  const goesDown = hp.current <= 0 && (before.hp?.current ?? 0) > 0;
  const changed = changeWithUndo(fight, id, (combatant) => ({
    ...combatant,
    hp,
    defeated: before.defeated || goesDown,
  }));
  // Added after the undo step was recorded, so undoing removes the line as well. It uses the shown
  // name, not the real one.
  const log = goesDown ? [...fight.log, `Round ${fight.round}: ${before.shownName} down.`] : fight.log;
  return { ok: true, encounter: { ...changed, log } };
}

/**
 * Sets the numbers directly. Unlike changeHitPoints it neither marks a defeat nor writes to the
 * log, even at 0.
 */
export function setHitPointFields(fight: Fight, id: string, fields: Partial<HitPoints>): Fight {
  return changeWithUndo(fight, id, (combatant) =>
    withOptional(combatant, "hp", withHitPointFields(combatant.hp, fields)),
  );
}

export function setDefeated(fight: Fight, id: string, defeated: boolean): Fight {
  return changeWithUndo(fight, id, (combatant) => patched(combatant, { defeated }));
}

export function addCondition(fight: Fight, id: string, condition: StoredCondition): Fight {
  return changeWithUndo(fight, id, (combatant) =>
    patched(combatant, { conditions: withCondition(combatant.conditions, condition) }),
  );
}

export function removeCondition(fight: Fight, id: string, conditionId: string): Fight {
  return changeWithUndo(fight, id, (combatant) =>
    patched(combatant, {
      conditions: removeFrom(combatant.conditions, (condition) => condition.id === conditionId),
    }),
  );
}

/**
 * Highest initiative first, then the higher bonus; those without initiative come last. Initiatives
 * of 15 with bonus 2, 15 with bonus 4, none and 18 end up as 18, 15 with 4, 15 with 2, none. Full
 * ties keep their present order, as the sort is stable.
 */
export function initiativeOrder(combatants: readonly RunningCombatant[]): RunningCombatant[] {
  return combatants.toSorted(
    (one, other) =>
      Number(one.initiative === undefined) - Number(other.initiative === undefined) ||
      (other.initiative ?? 0) - (one.initiative ?? 0) ||
      (other.initiativeBonus ?? 0) - (one.initiativeBonus ?? 0),
  );
}

/** Before anybody has acted the first turn goes to the new first; later it stays with whoever has it. */
export function sortByInitiative(fight: Fight): Fight {
  const order = initiativeOrder(fight.order);
  if (order.every((combatant, index) => combatant === fight.order[index])) return fight;
  const hasBegun = fight.round > 1 || fight.turnIndex > 0;
  // The sort moves the same objects about, so the combatant whose turn it is can be found again by
  // identity.
  return { ...fight, order, turnIndex: hasBegun ? order.indexOf(fight.order[fight.turnIndex]!) : 0 };
}

/** A fallen member of the party still gets a turn: many games give them something to do in it. */
const sitsOut = ({ defeated, side }: RunningCombatant) => defeated && side !== "party";

function stepTurn(fight: Fight, direction: 1 | -1): Fight {
  const { order } = fight;
  // If all of them sat out, the search forward would never end. In that case nobody is skipped.
  const everyoneSitsOut = order.every(sitsOut);
  // Counts turns from the start of the fight, so that a step across a round is plain arithmetic.
  // With four in the order, round 2 and index 3 make 7; the next turn is 8, which is index 0 of
  // round 3.
  const now = (fight.round - 1) * order.length + fight.turnIndex;
  for (let turn = now + direction; turn >= 0 && order.length > 0; turn += direction) {
    const turnIndex = turn % order.length;
    if (everyoneSitsOut || !sitsOut(order[turnIndex]!)) {
      return { ...fight, turnIndex, round: Math.floor(turn / order.length) + 1 };
    }
  }
  // Reached with an empty order, or when going back finds nobody before the first turn of round 1.
  return fight;
}

export const nextTurn = (fight: Fight): Fight => stepTurn(fight, 1);
export const previousTurn = (fight: Fight): Fight => stepTurn(fight, -1);

/** When it was their turn, it passes on. */
export function removeFromFight(fight: Fight, id: string): Fight {
  const isIt = (combatant: RunningCombatant) => combatant.id === id;
  const at = fight.order.findIndex(isIt);
  // Not in the order, so it can only be among those who delayed. An unknown id changes nothing.
  if (at < 0) return patched(fight, { delayed: removeFrom(fight.delayed, isIt) });
  // The turn passes on while the leaver is still in the list, so that the defeated are skipped and
  // the round counts up as usual.
  const passed = at === fight.turnIndex && fight.order.length > 1 ? nextTurn(fight) : fight;
  const order = fight.order.toSpliced(at, 1);
  // Taking out somebody earlier in the list moves the rest up by one. With A, B, C and B leaving
  // on its turn, the turn goes to index 2 and then back to 1, where C now is.
  const turnIndex = passed.turnIndex - Number(at < passed.turnIndex);
  return { ...passed, order, turnIndex: turnIndex < order.length ? turnIndex : 0 };
}

/**
 * Leaves the order as in removeFromFight, so the turn passes on if it was theirs. Only somebody in
 * the order can delay.
 */
export function delayTurn(fight: Fight, id: string): Fight {
  const waiting = fight.order.find((combatant) => combatant.id === id);
  return waiting ? { ...removeFromFight(fight, id), delayed: [...fight.delayed, waiting] } : fight;
}

/** Whoever delayed acts now, before the one whose turn it was, and keeps that place. */
export function actNow(fight: Fight, id: string): Fight {
  const waiting = fight.delayed.find((combatant) => combatant.id === id);
  if (!waiting) return fight;
  // Takes the initiative of the one whose turn it was, so that the number agrees with the new
  // place. If that one has none, or the order is empty, the old initiative stays.
  const initiative = fight.order[fight.turnIndex]?.initiative ?? waiting.initiative;
  // The turn index is not touched: at 2, the newcomer takes place 2 and has the turn, and whoever
  // was interrupted moves to 3.
  return {
    ...fight,
    order: fight.order.toSpliced(fight.turnIndex, 0, withOptional(waiting, "initiative", initiative)),
    delayed: fight.delayed.filter((combatant) => combatant !== waiting),
  };
}
