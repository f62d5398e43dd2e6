// A change of a settings file can travel as data, inside an intent with other changes. Whichever road it takes, it must
// land the bytes that the family's own writer would land, so every action is handed to that family's planner. Each
// planner judges the action's content and refuses by throwing.

import type { SingletonAction } from "../../common/cross-family.ts";
import type { SingletonFamily } from "../../common/one-file.ts";
import type { RelationshipType } from "../../common/relationships.ts";
import { isMapping } from "../../common/unknown-values.ts";
import type { EventTypeConfig, TimelineAnchor } from "../../common/world-settings.ts";
import { planActiveCalendarSet } from "./active-calendar.ts";
import { planRelationshipTypesWrite } from "../formats/relationship-type-format.ts";
import { planEventTypesWrite } from "./event-types.ts";
import { crossRefIgnores, loreReviewIgnores, namingIgnores, ruleIntegrityIgnores } from "./ignore-lists.ts";
import type { IgnoreList, IgnoresAction } from "./ignore-lists.ts";
import { planInstalledPacksAction } from "./installed-packs.ts";
import { planNamePatternSet, planNamePatternsRenameCulture } from "./name-patterns.ts";
import { planPackRegistryAction } from "./pack-registry.ts";
import { planSimPresetsAction } from "./sim-presets.ts";
import type { SimPresetsAction } from "./sim-presets.ts";
import type { SingletonPreparation } from "../saving/singleton-save.ts";
import { planAnchorsWrite } from "./timeline-anchors.ts";
import { planVariablesAction } from "./variables.ts";
import type { VariablesAction } from "./variables.ts";
import { planWorldProfileSet } from "./world-profile.ts";

/**
 * `prior` is the file's present text, or null where there is no file. The planner answers the text
 * to land, or null for no change.
 */
type FamilyPlanner = (root: string, prior: string | null, action: SingletonAction) => string | null;

/**
 * The record type demands a planner for each family, so a family added to the union does not
 * compile until it has one here. The fields taken from an action are unproven data: `mapping` and
 * `list` check the outer shape, and the planner called has to judge the rest.
 */
const PLANNERS: Readonly<Record<SingletonFamily, FamilyPlanner>> = {
  variables: (root, prior, { action }) =>
    planVariablesAction(root, prior, mapping(action) as unknown as VariablesAction),
  "sim-presets": (root, prior, { action }) =>
    planSimPresetsAction(root, prior, mapping(action) as unknown as SimPresetsAction),
  "event-types": (root, prior, { types }) => planEventTypesWrite(root, prior, list<EventTypeConfig>(types)),
  "relationship-types": (_root, prior, { types }) =>
    planRelationshipTypesWrite(prior, list<RelationshipType>(types)),
  "timeline-anchors": (root, prior, { anchors }) =>
    planAnchorsWrite(root, prior, list<TimelineAnchor>(anchors)),
  "active-calendar": (root, prior, { id }) => planActiveCalendarSet(root, prior, id as string),
  "name-patterns": (root, prior, { renameCulture, culture, steps }) => {
    // Two changes share this family. The mere presence of `renameCulture` selects the rename, and
    // `culture` and `steps` are then ignored. A `renameCulture` of null is present too, so it is
    // refused by `mapping` and not taken for a set.
    if (renameCulture === undefined) return planNamePatternSet(root, prior, culture, steps);
    const { from, to } = mapping(renameCulture);
    return planNamePatternsRenameCulture(root, prior, from, to);
  },
  "world-profile": (root, prior, { profile }) => planWorldProfileSet(root, prior, profile),
  "ignores:crossref": ignorePlanner(crossRefIgnores),
  "ignores:naming": ignorePlanner(namingIgnores),
  "ignores:lore-review": ignorePlanner(loreReviewIgnores),
  "ignores:rule-integrity": ignorePlanner(ruleIntegrityIgnores),
  "pack-registry": (_root, prior, { action }) => planPackRegistryAction(prior, action),
  "installed-packs": (_root, prior, action) => planInstalledPacksAction(prior, action),
};

/**
 * Works in two stages. An unknown family throws here at once, while the content is judged only
 * when the returned function is called with the prior text. A caller must therefore expect a
 * refusal from either call.
 */
export function planSingletonAction(root: string, action: SingletonAction): SingletonPreparation {
  const { family } = action;
  // The family may come from data. A plain lookup would also find inherited names such as
  // `toString`, which are no planners.
  if (!Object.hasOwn(PLANNERS, family)) {
    throw new Error(`no settings file is changed by this action: ${JSON.stringify(action)}`);
  }
  return (prior) => PLANNERS[family](root, prior, action);
}

/**
 * Makes the planner for one ignore list. The type parameter ties the action to the entries of that
 * list, but only for the compiler; at run time nothing beyond the mapping is checked here.
 */
function ignorePlanner<Ignore extends { ignored_at: string }>(list: IgnoreList<Ignore>): FamilyPlanner {
  return (root, prior, { action }) =>
    list.planIgnoresAction(root, prior, mapping(action) as unknown as IgnoresAction<Ignore>);
}

/**
 * Stops an action whose content is missing or of the wrong shape before a planner reads fields
 * from it.
 */
function mapping(value: unknown): Record<string, unknown> {
  if (isMapping(value)) return value;
  throw new Error("the change does not say what it does");
}

/**
 * Proves the array and nothing about its elements. For anchors, `planAnchorsWrite` examines them
 * afterwards.
 */
function list<Item>(value: unknown): Item[] {
  if (Array.isArray(value)) return value as Item[];
  throw new Error("the change does not carry the new list");
}
