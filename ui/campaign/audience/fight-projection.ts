/** The running fight as players see it. They never learn that somebody hidden is in it, or is acting. */
import type { Audience } from "../../../common/campaign/audiences.ts";
import type { SharedCombatant, SharedEncounter } from "../../../common/campaign/shared-payload.ts";
import { HEALTH_STEPS } from "../../../common/campaign/table-words.ts";
import { type ConditionNames, namedCondition } from "../store/conditions.ts";
import type { RunningCombatant, RunningEncounter } from "../store/encounter-record.ts";
import { healthOf } from "../store/hit-points.ts";

/** Outside the party only the step is sent: from an exact share a player could work out the hit points. */
export function shownHealth({ hp, side, healthBar }: RunningCombatant): number | null {
  const health = healthOf(hp);
  if (health === null || healthBar === "hidden") return null;
  return side === "party" ? Math.ceil(health * 100) / 100 : Math.ceil(health * HEALTH_STEPS) / HEALTH_STEPS;
}

/** The last shown combatant that acted, else the next that will. */
function shownTurn({ order, round, turnIndex }: RunningEncounter): {
  acting: RunningCombatant | undefined;
  round: number;
} {
  const isShown = (combatant: RunningCombatant) => combatant.revealed;
  const thisRound = order.slice(0, Math.max(0, turnIndex) + 1).findLast(isShown);
  if (thisRound) return { acting: thisRound, round };
  const lastRound = round > 1 ? order.findLast(isShown) : undefined;
  return lastRound ? { acting: lastRound, round: round - 1 } : { acting: order.find(isShown), round };
}

export function projectEncounter(
  fight: RunningEncounter,
  audience: Audience,
  conditionNames: ConditionNames,
): SharedEncounter {
  const shown = fight.order.filter((combatant) => combatant.revealed);
  const { acting, round } = shownTurn(fight);
  const order = shown.map((combatant, index): SharedCombatant => {
    const { shownName, side, defeated, conditions, hp } = combatant;
    const health = shownHealth(combatant);
    const isYou = audience.kind === "player" && audience.playerUid === combatant.ownerPlayerId;
    const hasConditions = side === "party" && conditions.length > 0;
    return {
      handle: `c${index + 1}`,
      shownName,
      side,
      ...(health !== null && { health }),
      defeated,
      isYou,
      ...(hasConditions && { shownConditions: conditions.map((one) => namedCondition(conditionNames, one)) }),
      ...(isYou && hp && { yourHp: { current: hp.current, max: hp.max, temp: hp.temp } }),
    };
  });
  return { round, current: acting ? shown.indexOf(acting) : -1, order };
}
