/** The sentences around a fight: what its last change did, and what deleting it would take. */
import type { HitPoints } from "../../../common/campaign/shared-payload.ts";
import { conditionLabel } from "../../../common/campaign/table-words.ts";
import { inWords } from "../../../common/display-words.ts";
import type { Campaign } from "../store/campaign-record.ts";
import type { RunningEncounter, StoredCondition } from "../store/encounter-record.ts";
import { encounterName, encounterOf } from "../store/encounters.ts";
import { combatantsOf } from "../store/running-fight.ts";

/**
 * A stored condition carries its name as id, so that is renamed for conditionLabel and the other
 * fields pass through.
 */
export const storedConditionLabel = ({ id, ...rest }: StoredCondition): string =>
  conditionLabel({ name: id, ...rest });

/**
 * Current 12 with temp 3 gives “12+3”, and with temp 0 just “12”. The max is left out, so a change
 * of it needs its own check below.
 */
const hitPointWords = (hp: HitPoints | undefined) =>
  hp ? `${hp.current}${hp.temp > 0 ? `+${hp.temp}` : ""}` : "no HP";

/**
 * Compares the combatant saved in undo with the same one now, and tells the first difference in
 * the order hit points, max, conditions. Null means that no change is saved or that its combatant
 * is not in the fight; the tracker then shows no Undo button.
 */
export function encounterUndoLine(fight: RunningEncounter): string | null {
  const before = fight.undo;
  const now = combatantsOf(fight).find(({ id }) => id === before?.combatantId);
  if (!before || !now) return null;
  const name = now.shownName;
  if (hitPointWords(before.hp) !== hitPointWords(now.hp))
    return `${name}: ${hitPointWords(before.hp)} → ${hitPointWords(now.hp)} HP`;
  if (before.hp && now.hp && before.hp.max !== now.hp.max)
    return `${name}: max ${before.hp.max} → ${now.hp.max} HP`;
  const [had, has] = [before.conditions.map(storedConditionLabel), now.conditions.map(storedConditionLabel)];
  // When labels were both added and removed, only the added ones are told: from Prone to Stunned
  // reads “added Stunned”.
  const added = has.filter((label) => !had.includes(label)).join(", ");
  const removed = had.filter((label) => !has.includes(label)).join(", ");
  return `${name}: ${added ? `added ${added}` : removed ? `removed ${removed}` : "changed"}`;
}

export type EncounterDeletePlan =
  | { kind: "running" }
  | { kind: "in-scenes"; titles: string[] }
  | { kind: "free"; name: string; lootGiven: number };

/**
 * The running fight is checked before the Scenes, so an encounter that is both asks to be ended
 * first. The free plan is the one that leads to deleting, and null means there is no such
 * encounter.
 */
export function encounterDeletePlan(campaign: Campaign, encounterUid: string): EncounterDeletePlan | null {
  const encounter = encounterOf(campaign, encounterUid);
  if (!encounter) return null;
  if (campaign.runningEncounter?.encounter_uid === encounterUid) return { kind: "running" };
  const scenes = campaign.sceneDeck.scenes.filter((scene) => scene.encounterUid === encounterUid);
  if (scenes.length > 0)
    return { kind: "in-scenes", titles: scenes.map(({ title }) => title.trim() || "an untitled Scene") };
  // A campaign without a lootGiven list counts as 0.
  const lootGiven = campaign.lootGiven?.filter((row) => row.encounterUid === encounterUid).length ?? 0;
  return { kind: "free", name: encounterName(encounter), lootGiven };
}

export function encounterDeleteSentence(plan: EncounterDeletePlan): string {
  if (plan.kind === "running") return "This fight is running. End it from its Scene before deleting it.";
  if (plan.kind === "free") {
    const loot = plan.lootGiven > 0 ? " Loot already given stays in Tonight so far." : "";
    return `Delete “${plan.name}”? Its combatants, numbers, notes and Loot list go, and this cannot be undone.${loot}`;
  }
  const titles = inWords(plan.titles.map((title) => `“${title}”`));
  return plan.titles.length === 1
    ? `The Scene ${titles} runs this fight. Detach it from that Scene to delete it.`
    : `The Scenes ${titles} run this fight. Detach it from them to delete it.`;
}
