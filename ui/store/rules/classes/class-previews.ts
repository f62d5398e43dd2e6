/**
 * What a change of class will do, told before it is made, and the rolls of a character's items. A preview runs the real
 * change on a copy and compares, so the two cannot disagree.
 */

import type { FrontMatter } from "../../../../common/entries.ts";
import { isClassChoice, readClassDefinition, wholeLevel } from "./class-data.ts";
import type { ClassContext, ClassFeature, ClassLevel, ClassStatDef } from "./class-data.ts";
import { applyingFeatures, evaluateClasses, signedNumber } from "./class-evaluation.ts";
import type {
  ClassEvaluation,
  EvaluatedAssignment,
  EvaluatedFeature,
  EvaluatedStat,
} from "./class-evaluation.ts";
import { removeClassAssignment, setClassLevel } from "./classes.ts";
import { enumValueKey, sameEnumValue } from "../pick-lists.ts";

/** A stat whose value a change of class changes. */
export interface StatDifference {
  /**
   * Pairs the stat before the change with the same stat after it.
   */
  key: string;
  label: string;
  /**
   * Untyped because a stat need not hold a number.
   */
  before: unknown;
  after: unknown;
}

/**
 * Sets the character before a level change against the character after it. The features are taken
 * from the evaluation made before the change, and `after` is the changed character itself.
 */
export interface ClassLevelPreview {
  assignmentId: string;
  className: string;
  from: number;
  /**
   * The level the class really ends at, which can differ from the one asked for: asking 5 of a
   * class fixed at level 1 gives 1.
   */
  to: number;
  direction: "up" | "down" | "same";
  /** The features of the levels passed; `grants` and `choices` are the two kinds of them. */
  features: EvaluatedFeature[];
  grants: EvaluatedFeature[];
  choices: EvaluatedFeature[];
  /**
   * Stays empty unless the level goes down.
   */
  removedAssignments: EvaluatedAssignment[];
  recalculated: StatDifference[];
  after: FrontMatter;
}

/**
 * Evaluates the character, runs setClassLevel, evaluates the result and reports the differences.
 * An id that no assignment has gives null, before any change is tried.
 */
export function previewClassLevelChange(
  character: FrontMatter,
  ctx: ClassContext,
  assignmentId: string,
  level: unknown,
): ClassLevelPreview | null {
  const before = evaluateClasses(character, ctx);
  const changing = findAssignment(before, assignmentId);
  if (!changing) return null;
  const after = setClassLevel(character, ctx, assignmentId, level);
  const evaluated = evaluateClasses(after, ctx);
  // Must come from the first evaluation, since `to` is read from the second and the two together
  // give the direction.
  const from = changing.level;
  // Some classes stay at their level whatever is asked.
  const to = findAssignment(evaluated, assignmentId)?.level ?? wholeLevel(level);
  // The lower level is excluded and the higher one included, in both directions: 3 to 1 passes 2
  // and 3, 3 to 4 passes 4, and an unchanged level passes none. The evaluation lists levels not
  // reached yet as well, which is how going up finds its features.
  const features = changing.levels
    .filter(({ number }) => number > Math.min(from, to) && number <= Math.max(from, to))
    .flatMap((passed) => passed.features);
  return {
    assignmentId,
    className: changing.className,
    from,
    to,
    direction: to > from ? "up" : to < from ? "down" : "same",
    features,
    grants: features.filter(({ feature }) => !isClassChoice(feature)),
    choices: features.filter(({ feature }) => isClassChoice(feature)),
    removedAssignments: to < from ? lostAssignments(before, evaluated) : [],
    recalculated: changedStats(before, evaluated),
    after,
  };
}

/**
 * Tells what leaves with one assignment, including the classes its choices brought.
 */
export interface ClassRemovalPreview {
  assignmentId: string;
  className: string;
  level: number;
  features: EvaluatedFeature[];
  /**
   * A subset of `features`: those with an answer recorded.
   */
  choicesMade: EvaluatedFeature[];
  /** The classes that go with it. */
  removedAssignments: EvaluatedAssignment[];
  /** Stats the character will no longer have, and stats of the class that another class keeps. */
  uniqueStats: EvaluatedStat[];
  sharedStats: EvaluatedStat[];
  /**
   * Values no longer held from any source, grouped by pick list. A list that loses nothing has no
   * entry.
   */
  lostValues: { listId: string; values: string[] }[];
  recalculated: StatDifference[];
  after: FrontMatter;
}

/**
 * Works like the level preview, with removeClassAssignment as the change. Null means that the id
 * belongs to no assignment.
 */
export function previewClassRemoval(
  character: FrontMatter,
  ctx: ClassContext,
  assignmentId: string,
): ClassRemovalPreview | null {
  const before = evaluateClasses(character, ctx);
  const leaving = findAssignment(before, assignmentId);
  if (!leaving) return null;
  const after = removeClassAssignment(character, ctx, assignmentId);
  const evaluated = evaluateClasses(after, ctx);
  // Splits the old stats into gone and kept. Gone stats are taken from the whole character, so
  // those of classes that leave along with this one count too, while a kept stat is listed only if
  // this assignment helped define it. Removing the champion gives fame as gone and strength as
  // kept.
  const keptStats = new Set(evaluated.stats.map((stat) => stat.key));
  const features = applyingFeatures(leaving);
  // The leaving assignment is itself among the lost ones and is filtered out by object identity,
  // which works because both come from the same `before` evaluation.
  return {
    assignmentId,
    className: leaving.className,
    level: leaving.level,
    features,
    choicesMade: features.filter(({ answer }) => answer !== null),
    removedAssignments: lostAssignments(before, evaluated).filter((lost) => lost !== leaving),
    uniqueStats: before.stats.filter((stat) => !keptStats.has(stat.key)),
    sharedStats: before.stats.filter(
      (stat) =>
        keptStats.has(stat.key) && stat.definedBy.some((definer) => definer.assignmentId === assignmentId),
    ),
    lostValues: lostValues(before, evaluated),
    recalculated: changedStats(before, evaluated),
    after,
  };
}

export interface ClassAdditionPreview {
  /** The class entry. */
  cls: FrontMatter;
  /**
   * The requested level made whole, not cut to the number of levels the class has.
   */
  level: number;
  newStats: ClassStatDef[];
  /** Stats the character has already. */
  sharedStats: ClassStatDef[];
  /**
   * One entry for each level gained, numbered from 1, even when that level has no features.
   */
  features: { level: ClassLevel; number: number; features: ClassFeature[] }[];
  grantCount: number;
  choiceCount: number;
}

/**
 * Reads the class definition and compares it with the stats the character has now. Only an unknown
 * class gives null; whether the character may take the class is not decided here.
 */
export function previewClassAddition(
  character: FrontMatter,
  ctx: ClassContext,
  classId: string,
  level: unknown,
): ClassAdditionPreview | null {
  const cls = ctx.classes.get(classId);
  if (!cls) return null;
  const { stats, levels } = readClassDefinition(cls);
  const present = new Set(evaluateClasses(character, ctx).stats.map((stat) => stat.key));
  // Level 2 takes the entries at index 0 and 1. A level beyond the last one simply takes all there
  // are.
  const reached = levels.slice(0, wholeLevel(level));
  const features = reached.flatMap((gained) => gained.features);
  // Whatever is not a choice counts as a grant: three features with one choice among them make two
  // grants.
  const choiceCount = features.filter(isClassChoice).length;
  return {
    cls,
    level: wholeLevel(level),
    newStats: stats.filter(({ key }) => !present.has(key)),
    sharedStats: stats.filter(({ key }) => present.has(key)),
    features: reached.map((gained, index) => ({
      level: gained,
      number: index + 1,
      features: gained.features,
    })),
    grantCount: features.length - choiceCount,
    choiceCount,
  };
}

function findAssignment(evaluation: ClassEvaluation, id: string): EvaluatedAssignment | undefined {
  return evaluation.assignments.find(({ assignment }) => assignment.id === id);
}

/**
 * Compares by id, because the second evaluation may hold different objects. The result keeps the
 * objects of `before`, which the removal preview relies on.
 */
function lostAssignments(before: ClassEvaluation, after: ClassEvaluation): EvaluatedAssignment[] {
  return before.assignments.filter(({ assignment }) => !findAssignment(after, assignment.id));
}

/** Stats that both have, with another value. */
function changedStats(before: ClassEvaluation, after: ClassEvaluation): StatDifference[] {
  // Presence is tested with `has` rather than by the value, so a stat whose value is empty still
  // counts as present.
  const later = new Map(after.stats.map((stat) => [stat.key, stat.effective]));
  // Comparing JSON text makes two lists with the same content equal. Stats that exist only
  // afterwards are not reported, since the walk goes over the old ones.
  return before.stats
    .filter(
      ({ key, effective }) => later.has(key) && JSON.stringify(later.get(key)) !== JSON.stringify(effective),
    )
    .map(({ key, def, effective }) => ({ key, label: def.label, before: effective, after: later.get(key) }));
}

function lostValues(before: ClassEvaluation, after: ClassEvaluation): { listId: string; values: string[] }[] {
  return [...before.heldValues].flatMap(([listId, held]) => {
    // A list that is gone altogether yields an empty set, so everything held in it counts as lost.
    // Matching goes by key, but the value is returned as it was written.
    const kept = new Set(after.heldValues.get(listId)?.map(({ value }) => enumValueKey(value)));
    const values = held.map(({ value }) => value).filter((value) => !kept.has(enumValueKey(value)));
    return values.length > 0 ? [{ listId, values }] : [];
  });
}

/** An item a character owns, with what it says about its roll. */
export interface RollItem {
  id: string;
  name: string;
  proficiency_category?: string;
  roll_stat?: string;
  damage?: string;
}

export interface ItemRating {
  item: RollItem;
  /** Whether a roll could be worked out. */
  rated: boolean;
  proficient: boolean;
  /**
   * Filled in whenever the stat is known, even if the item stays unrated.
   */
  statLabel: string | null;
  modifier: number | null;
  /** The proficiency bonus added, 0 when not proficient. */
  bonus: number;
  /**
   * Names the bonus stat even when its bonus is not added; null if no numeric stat is marked as
   * the proficiency bonus.
   */
  bonusStatLabel: string | null;
  total: number | null;
  /** The roll to make, as in "1d20 +5". */
  dice: string | null;
  /** One line that explains the rating. */
  why: string;
}

/**
 * Returns one rating for each item, in the same order. Items that cannot be rated stay in the list
 * with a reason.
 */
export function rateItemRolls(evaluation: ClassEvaluation, items: readonly RollItem[]): ItemRating[] {
  // The first numeric stat marked this way wins. Without one the bonus is 0, and a proficient item
  // is still rated.
  const bonusStat = evaluation.stats.find((stat) => stat.numeric && stat.def.proficiency_bonus === true);
  const fullBonus = typeof bonusStat?.effective === "number" ? bonusStat.effective : 0;
  const bonusStatLabel = bonusStat?.def.label ?? null;
  // Values of all lists go into one pool, so an item's category counts as held whichever list it
  // came from.
  const held = [...evaluation.heldValues.values()].flat();

  return items.map((item) => {
    const key = item.roll_stat?.trim() ?? "";
    const category = item.proficiency_category?.trim() ?? "";
    const stat = evaluation.stats.find((known) => known.key === key);
    const value = stat?.numeric && typeof stat.effective === "number" ? stat.effective : null;
    const statLabel = stat?.def.label ?? null;
    // The category is required even when the stat alone would give a number, because without it
    // proficiency cannot be decided.
    if (!stat || value === null || category === "") {
      const why =
        key === "" || category === ""
          ? "unrated: the item does not say which stat or proficiency it uses"
          : `unrated: no stat called ${key}`;
      const nothing = { rated: false, proficient: false, modifier: null, bonus: 0, total: null, dice: null };
      return { item, ...nothing, statLabel, bonusStatLabel, why };
    }
    // A stat without a modifier is added at its full value. A modifier of 0 is kept, which `||`
    // would have replaced with the value.
    const modifier = stat.modifier ?? value;
    const proficient = held.some((other) => sameEnumValue(other.value, category));
    const bonus = proficient ? fullBonus : 0;
    // A modifier of −2 with a bonus of 2 gives 0, shown as "1d20 +0".
    const total = modifier + bonus;
    const uses = `${category} · uses ${stat.def.label} ${signedNumber(modifier)}`;
    return {
      item,
      rated: true,
      proficient,
      statLabel,
      modifier,
      bonus,
      bonusStatLabel,
      total,
      dice: `1d20 ${signedNumber(total)}`,
      why: proficient && bonusStat ? `${uses} · ${bonusStatLabel} ${signedNumber(bonus)}` : uses,
    };
  });
}
