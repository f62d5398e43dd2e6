/** The fight as a player reads it. */
import type { SharedCombatant, SharedEncounter } from "../../../../common/campaign/shared-payload.ts";
import {
  conditionLabel,
  type HealthBar,
  healthBarOf,
  type Side,
} from "../../../../common/campaign/table-words.ts";

export interface FightRowView {
  key: string;
  name: string;
  side: Side | null;
  mine: boolean;
  onTurn: boolean;
  defeated: boolean;
  /**
   * Null when the combatant is defeated or their health is not shared.
   */
  bar: HealthBar | null;
  chips: string[];
}

const chipsOf = ({ shownConditions = [] }: SharedCombatant) => shownConditions.map(conditionLabel);

/**
 * Keeps the order as it came, since `current` is a position in it. Sorting or filtering before the
 * comparison would mark the wrong row.
 */
export function fightRows({ order, current }: SharedEncounter): FightRowView[] {
  return order.map((combatant, index) => {
    const { handle, shownName, side, isYou, defeated, health } = combatant;
    return {
      key: handle,
      name: shownName,
      side,
      mine: isYou,
      onTurn: index === current,
      defeated,
      bar: defeated || health === undefined ? null : healthBarOf(side, health),
      chips: defeated ? [] : chipsOf(combatant),
    };
  });
}

function ownHitPoints(own: SharedCombatant | undefined) {
  if (!own?.yourHp) return null;
  const { current, max, temp } = own.yourHp;
  // Temporary hit points appear in the text only. The fraction is held between 0 and 1: 12 of 30
  // gives 0.4, 35 of 30 gives 1, and a maximum of 0 gives 0 instead of dividing by it.
  return {
    name: own.shownName,
    current,
    ofMax: `of ${max} HP${temp > 0 ? ` · +${temp} temp` : ""}`,
    fraction: max > 0 ? Math.min(1, Math.max(0, current / max)) : 0,
    chips: chipsOf(own),
  };
}

export function encounterView(encounter: SharedEncounter) {
  const { order, current, round } = encounter;
  // The first of the player's combatants, so only that one's hit points are shown on top even when
  // another of theirs is acting.
  const own = order.find(({ isYou }) => isYou);
  // Undefined when `current` points at nobody, and then both turn lines are null.
  const acting = order[current];
  return {
    round: `Round ${round}`,
    // A player may own several combatants, and the turn of any of them is theirs.
    yourTurn: acting?.isYou ? `Round ${round} · tell the GM what ${acting.shownName} does` : null,
    acting: acting ? `${acting.shownName} is acting` : null,
    ownHp: ownHitPoints(own),
    rows: fightRows(encounter),
  };
}
