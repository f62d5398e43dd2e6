/**
 * What a character is under its classes: which levels and choices apply, what every stat is worth and why, which
 * pick-list values it holds, and what does not fit.
 *
 * A manual number starts from the class's default, or from the last effect that sets it. A number the user entered
 * takes the place of that start. Effects that add or subtract come on top, so a level gained later still counts.
 */

import { counted } from "../../../../common/display-words.ts";
import type { FrontMatter } from "../../../../common/entries.ts";
import { isMapping } from "../../../../common/unknown-values.ts";
import {
  choiceAnswerOf,
  classIdOf,
  entryIdOf,
  enumValueRefText,
  isClassChoice,
  isNumericStat,
  isValueChoice,
  numberOf,
  readClassAssignments,
  readClassDefinition,
  wholeLevel,
} from "./class-data.ts";
import type {
  ClassAssignment,
  ClassChoiceAnswer,
  ClassContext,
  ClassFeature,
  ClassStatDef,
} from "./class-data.ts";
import { enumValueKey } from "../pick-lists.ts";
import { textsIn } from "../stored-values.ts";
import {
  checkStatFormula,
  roundStatValue,
  runStatFormula,
  statFormulaProblem,
  statFormulaRefs,
} from "./stat-formulas.ts";
import type { StatFormulaDef } from "./stat-formulas.ts";

/**
 * One feature of one class level. `answer` and `outstanding` are filled in for levels not yet
 * reached too, so a reader that wants only what counts now must go through `applyingFeatures`.
 */
export interface EvaluatedFeature {
  feature: ClassFeature;
  levelNumber: number;
  /** The character's answer to a choice. */
  answer: ClassChoiceAnswer | null;
  /** Whether this is a choice that still waits for an answer. */
  outstanding: boolean;
}

export interface EvaluatedLevel {
  number: number;
  title?: string;
  /** Whether the character has reached it. */
  applies: boolean;
  features: EvaluatedFeature[];
}

export interface EvaluatedAssignment {
  assignment: ClassAssignment;
  classId: string;
  className: string;
  /**
   * The level after `wholeLevel`, so a whole number of at least 1, while `assignment.level` keeps
   * what the file said. It may lie above the number of levels the class has.
   */
  level: number;
  /** Every level of the class, reached or not; none when the class is missing. */
  levels: EvaluatedLevel[];
}

export interface StatEffect {
  op: "add" | "subtract" | "set";
  /**
   * Kept as the feature states it, without regard to `op`: taking away 2 is stored as 2, and the
   * sign is applied when the effects are summed.
   */
  value: number;
  className: string;
  levelNumber: number;
  /** Whether a later `set` made it count for nothing. */
  superseded: boolean;
}

/**
 * There is one of these per stat key, even when several classes define it. `startStat` creates it
 * without a value, then either `resolveManualStat` or `resolveCalculatedStats` fills it in place.
 */
export interface EvaluatedStat {
  key: string;
  /**
   * The definition from the first class that has the key, in the order of the character's classes.
   * Type, default and formula of later ones are ignored.
   */
  def: ClassStatDef;
  numeric: boolean;
  calculated: boolean;
  effective: unknown;
  /** What a `score` adds to a roll; null for every other type. */
  modifier: number | null;
  /** Why a calculated stat has no value. */
  problem: string | null;
  sourceLine: string;
  /**
   * The level in the first class that defines the stat, which its formula reads as `class_level`.
   * Levels in other classes that share the stat do not add to it.
   */
  classLevel: number;
  definedBy: { assignmentId: string; className: string }[];
  /**
   * All effects on this stat from reached levels, in level order, with the superseded ones kept so
   * that the source line can mention them.
   */
  ops: StatEffect[];
  handEdited: boolean;
  /** The number that added and subtracted effects build on; null for a stat that has none. */
  base: number | null;
}

export interface HeldValue {
  value: string;
  /** Whether a class grants it, or the user added it. */
  granted: boolean;
}

export type ClassProblemKind =
  | "class-missing"
  | "level-out-of-range"
  | "orphan-choice"
  | "choice-entry-missing"
  | "enum-list-missing"
  | "affect-stat-unknown"
  | "affect-stat-calculated"
  | "choice-option-missing";

export interface ClassProblem {
  kind: ClassProblemKind;
  detail: string;
}

export interface ClassEvaluation {
  assignments: EvaluatedAssignment[];
  totalLevel: number;
  stats: EvaluatedStat[];
  /** By pick-list id. */
  heldValues: ReadonlyMap<string, readonly HeldValue[]>;
  problems: ClassProblem[];
}

/**
 * The steps build on each other: levels must be evaluated before the stats, which take effects
 * from reached levels, and the stats before the problems, which check effects against them.
 */
export function evaluateClasses(character: FrontMatter, ctx: ClassContext): ClassEvaluation {
  const assignments = readClassAssignments(character).map((assignment) =>
    evaluateAssignment(assignment, ctx),
  );
  // Only an explicit `false` leaves a class out. A class whose entry is missing still adds its
  // level.
  const totalLevel = assignments
    .filter(({ assignment }) => assignment.counts_toward_total !== false)
    .reduce((sum, { level }) => sum + level, 0);
  const stats = evaluateStats(character, ctx, assignments, totalLevel);
  return {
    assignments,
    totalLevel,
    stats,
    heldValues: gatherHeldValues(character, ctx, assignments),
    problems: findProblems(ctx, assignments, stats),
  };
}

/** What an ability score adds to a roll: 10 and 11 add nothing, every two points above or below add or take one. */
export function scoreModifier(score: number): number {
  // Rounding down matters below 10: a score of 7 gives floor(−1.5) = −2, where cutting off the
  // fraction would give −1.
  return Math.floor((score - 10) / 2);
}

/** The features of the levels the character has reached. */
export function applyingFeatures(assignment: EvaluatedAssignment): EvaluatedFeature[] {
  return assignment.levels.flatMap((level) => (level.applies ? level.features : []));
}

function evaluateAssignment(assignment: ClassAssignment, ctx: ClassContext): EvaluatedAssignment {
  const classId = classIdOf(assignment);
  const entry = ctx.classes.get(classId);
  const level = wholeLevel(assignment.level);
  // A missing class entry gives no levels, and so no features or effects, but the assignment stays
  // in the result so that the problem can be reported.
  const levels = (entry ? readClassDefinition(entry).levels : []).map((raw, index): EvaluatedLevel => ({
    number: index + 1,
    ...(raw.title !== undefined && { title: raw.title }),
    applies: index + 1 <= level,
    features: raw.features.map((feature) => {
      // `choiceAnswerOf` returns null for an answer with neither values nor entries, so an emptied
      // answer makes the choice outstanding again.
      const answer = isClassChoice(feature) ? choiceAnswerOf(assignment, feature.id) : null;
      return {
        feature,
        levelNumber: index + 1,
        answer,
        outstanding: isClassChoice(feature) && answer === null,
      };
    }),
  }));
  return { assignment, classId, className: classNameOf(entry, classId), level, levels };
}

export function classNameOf(entry: FrontMatter | undefined, classId: string): string {
  const name = entry?.["name"];
  return typeof name === "string" && name.trim() !== "" ? name : classId;
}

function evaluateStats(
  character: FrontMatter,
  ctx: ClassContext,
  assignments: readonly EvaluatedAssignment[],
  totalLevel: number,
): EvaluatedStat[] {
  const own = isMapping(character["class_stats"]) ? character["class_stats"] : {};
  const effects = effectsByStat(assignments);
  const stats = new Map<string, EvaluatedStat>();
  for (const { assignment, classId, className, level } of assignments) {
    const entry = ctx.classes.get(classId);
    for (const def of entry ? readClassDefinition(entry).stats : []) {
      const definer = { assignmentId: assignment.id, className };
      const known = stats.get(def.key);
      // The first definition wins. Later classes are only added to `definedBy`, and the check on
      // the assignment id keeps a class that lists the same key twice from being named twice.
      if (!known) stats.set(def.key, startStat(def, level, definer, effects.get(def.key) ?? []));
      else if (!known.definedBy.some((other) => other.assignmentId === assignment.id))
        known.definedBy.push(definer);
    }
  }
  // Manual stats come first because formulas read their finished values.
  for (const stat of stats.values()) {
    // `Object.hasOwn` keeps a stat with a key such as `constructor` from picking up a value
    // inherited from the object's prototype.
    if (!stat.calculated) resolveManualStat(stat, Object.hasOwn(own, stat.key) ? own[stat.key] : undefined);
  }
  resolveCalculatedStats(stats, totalLevel);
  return [...stats.values()];
}

function startStat(
  def: ClassStatDef,
  classLevel: number,
  definer: EvaluatedStat["definedBy"][number],
  ops: StatEffect[],
): EvaluatedStat {
  const numeric = isNumericStat(def);
  return {
    key: def.key,
    def,
    numeric,
    calculated: numeric && def.mode === "calculated",
    effective: null,
    modifier: null,
    problem: null,
    sourceLine: "",
    classLevel,
    definedBy: [definer],
    ops,
    handEdited: false,
    base: null,
  };
}

/** Effects in level order, over all classes; a `set` supersedes all that came before it. */
function effectsByStat(assignments: readonly EvaluatedAssignment[]): Map<string, StatEffect[]> {
  const all: { stat: string; effect: StatEffect }[] = [];
  for (const assignment of assignments) {
    for (const { feature, levelNumber } of applyingFeatures(assignment)) {
      if (feature.type !== "affect_stat") continue;
      const { stat, op, value } = feature;
      all.push({
        stat,
        effect: { op, value, className: assignment.className, levelNumber, superseded: false },
      });
    }
  }
  // The sort must come before the superseding below, which relies on the order. It is stable, so
  // effects of the same level stay in the order of the classes and their features.
  all.sort((a, b) => a.effect.levelNumber - b.effect.levelNumber);
  const byStat = new Map<string, StatEffect[]>();
  for (const { stat, effect } of all) {
    const earlier = byStat.get(stat) ?? [];
    // Marks earlier `set` effects as well, so at most one per stat remains in force. With +2 at
    // level 2 and a set to 18 at level 4, the +2 is marked; a +1 at level 5 would still count and
    // give 19.
    if (effect.op === "set") for (const overruled of earlier) overruled.superseded = true;
    earlier.push(effect);
    byStat.set(stat, earlier);
  }
  return byStat;
}

/** What the effects in force add to the number a stat starts from. */
export function addedByEffects(stat: Pick<EvaluatedStat, "ops">): number {
  // A `set` is left out because it is already in the base; adding it here would count it twice.
  return stat.ops
    .filter((effect) => !effect.superseded && effect.op !== "set")
    .reduce((sum, effect) => sum + (effect.op === "add" ? effect.value : -effect.value), 0);
}

function resolveManualStat(stat: EvaluatedStat, own: unknown): void {
  // Effects are not applied to a text, yes-or-no, list or entry stat. Its value is the user's,
  // else the default, else null.
  if (!stat.numeric) {
    stat.handEdited = own !== undefined && own !== null;
    stat.effective = own ?? stat.def.default ?? null;
    stat.sourceLine = describeStatSource(stat, null);
    return;
  }
  // A text such as "7" counts as entered. One that does not read as a finite number is ignored,
  // and the stat keeps its derived start.
  const ownNumber = numberOf(own);
  const set = stat.ops.find((effect) => effect.op === "set" && !effect.superseded);
  const derived = set?.value ?? numberOf(stat.def.default);
  stat.handEdited = ownNumber !== null;
  // The entered number beats a `set` as well as the default. `derived` is kept apart so that the
  // source line can show the difference.
  stat.base = ownNumber ?? derived;
  // Without effects the start is passed on as it is, null included and not rounded. With effects a
  // missing start counts as 0, so a lone +2 gives 2.
  stat.effective =
    stat.ops.length === 0 ? stat.base : roundStatValue((stat.base ?? 0) + addedByEffects(stat));
  if (stat.def.type === "score" && stat.effective !== null)
    stat.modifier = scoreModifier(stat.effective as number);
  stat.sourceLine = describeStatSource(stat, derived);
}

function resolveCalculatedStats(stats: ReadonlyMap<string, EvaluatedStat>, totalLevel: number): void {
  if (![...stats.values()].some((stat) => stat.calculated)) return;
  const definitions = [...stats.values()].map(formulaDefOf);
  // Without a prototype, so that a stat may have any key.
  const values = Object.create(null) as Record<string, unknown>;
  // Calculated stats go in as null and are replaced once worked out. One that fails stays null,
  // which is how a formula that uses it finds no value.
  for (const stat of stats.values()) values[stat.key] = stat.effective;

  const visited = new Set<string>();
  function resolve(key: string): void {
    const stat = stats.get(key);
    if (!stat?.calculated || visited.has(key)) return;
    // Marked before the references are followed, so each formula is handled once and formulas that
    // refer to each other cannot recurse without end.
    visited.add(key);
    const formula = stat.def.formula ?? "";
    stat.sourceLine = formula;
    const check = checkStatFormula(formulaDefOf(stat), definitions);
    if (!check.ok) {
      stat.problem = statFormulaProblem(check);
      return;
    }
    // Works out the stats this formula uses first, which is why the order of definitions does not
    // matter. Manual and unknown keys return at once.
    for (const ref of statFormulaRefs(formula)) resolve(ref);
    const result = runStatFormula(formula, {
      stats: values,
      class_level: stat.classLevel,
      total_level: totalLevel,
    });
    if (!result.ok) {
      stat.problem = result.error;
      return;
    }
    const value = roundStatValue(result.value);
    stat.effective = value;
    // Other formulas see the rounded value, the same one that is shown, and not the exact result.
    values[key] = value;
    if (stat.def.type === "score") stat.modifier = scoreModifier(value);
  }
  for (const key of stats.keys()) resolve(key);
}

function formulaDefOf(stat: EvaluatedStat): StatFormulaDef {
  return {
    key: stat.key,
    mode: stat.calculated ? "calculated" : "manual",
    formula: stat.def.formula,
    numeric: stat.numeric,
  };
}

/** A number with its sign, for display. */
export function signedNumber(value: number): string {
  // Uses the true minus sign “−” and not a hyphen, so the text is for reading and does not parse
  // back with `Number`. Zero gives “+0”.
  return value < 0 ? `−${-value}` : `+${value}`;
}

/**
 * How a stat that is not calculated came about. `derived` is the number it would start from had the user not entered
 * one.
 */
export function describeStatSource(
  stat: Pick<EvaluatedStat, "ops" | "definedBy" | "handEdited" | "base">,
  derived: number | null,
): string {
  const inForce = stat.ops.filter((effect) => !effect.superseded);
  const set = inForce.find((effect) => effect.op === "set");
  const parts = set
    ? [`${set.className} ${set.value} at level ${set.levelNumber}`]
    : stat.definedBy.map((definer) => definer.className);

  // Counts distinct pairs of class name and level, not effects: two bonuses at level 3 of one
  // class are one level. Encoding the pair as JSON keeps different pairs from running together
  // into the same text.
  const levels = new Set(
    inForce
      .filter((effect) => effect.op !== "set")
      .map((effect) => JSON.stringify([effect.className, effect.levelNumber])),
  ).size;
  if (levels > 0) {
    const sum = roundStatValue(addedByEffects(stat));
    parts.push(`${signedNumber(sum)} over ${counted(levels, "level")}`);
  }

  // Names just the first superseded effect, however many there are.
  const superseded = stat.ops.find((effect) => effect.superseded);
  if (superseded) parts.push(`${superseded.className} ${superseded.value} superseded`);
  // The base is null for a stat that is not a number, so an entered text adds no “by hand” part.
  // For an entered 7 over a derived 10 the part reads “−3 by hand”.
  if (stat.handEdited && stat.base !== null) {
    parts.push(`${signedNumber(roundStatValue(stat.base - (derived ?? 0)))} by hand`);
  }
  return parts.join(" · ");
}

function gatherHeldValues(
  character: FrontMatter,
  ctx: ClassContext,
  assignments: readonly EvaluatedAssignment[],
): Map<string, HeldValue[]> {
  const held = new Map<string, Map<string, HeldValue>>();
  const hold = (listId: string, value: string, granted: boolean) => {
    const values = held.get(listId) ?? new Map<string, HeldValue>();
    held.set(listId, values);
    // The first holder of a value decides its spelling and its `granted` mark, so adding by hand
    // what a class already grants changes nothing.
    if (!values.has(enumValueKey(value))) values.set(enumValueKey(value), { value, granted });
  };
  for (const assignment of assignments) {
    for (const item of applyingFeatures(assignment)) {
      for (const { listId, value } of grantedValues(item, ctx)) hold(listId, value, true);
    }
  }
  const byHand = isMapping(character["class_values"]) ? character["class_values"] : {};
  for (const [listId, edits] of Object.entries(byHand)) {
    if (!isMapping(edits)) continue;
    // Removals run after all grants and before additions. A value in both lists therefore ends up
    // held, but as added by the user. A list whose values were all removed stays in the result,
    // empty.
    for (const value of textsIn(edits["removed"])) held.get(listId)?.delete(enumValueKey(value));
    for (const value of textsIn(edits["added"])) hold(listId, value, false);
  }
  return new Map([...held].map(([listId, values]) => [listId, [...values.values()]]));
}

/** The pick-list values a feature gives: its own, or those chosen for it. */
export function grantedValues(
  { feature, answer }: Pick<EvaluatedFeature, "feature" | "answer">,
  ctx: ClassContext,
): { listId: string; value: string }[] {
  if (feature.type === "add_enum_values") {
    const list = ctx.enumLists.get(feature.list);
    // Follows the id to the list's present text, so a renamed value shows its new name. If the
    // list or the value is gone, the stored text is used.
    return feature.values.map((ref) => ({ listId: feature.list, value: enumValueRefText(ref, list) }));
  }
  if (!isClassChoice(feature) || !isValueChoice(feature)) return [];
  // An unanswered choice gives nothing. The answer is taken as it stands: neither `count` nor the
  // list's contents are checked here.
  return (answer?.values ?? []).map((value) => ({ listId: feature.list, value }));
}

function findProblems(
  ctx: ClassContext,
  assignments: readonly EvaluatedAssignment[],
  stats: readonly EvaluatedStat[],
): ClassProblem[] {
  // Two classes may share a feature; its problem is told once.
  const problems = new Map<string, ClassProblem>();
  // Kind and message together are the key, so wording decides what counts as the same problem.
  // Setting an existing key again keeps its first place in the order.
  const report = (kind: ClassProblemKind, detail: string) =>
    problems.set(`${kind} ${detail}`, { kind, detail });
  const statsByKey = new Map(stats.map((stat) => [stat.key, stat]));
  const requireList = (listId: string, reader: string) => {
    if (!ctx.enumLists.has(listId)) {
      report("enum-list-missing", `${reader} reads the list “${listId}”, which does not exist.`);
    }
  };

  for (const assignment of assignments) {
    const { className, classId, level, levels } = assignment;
    const entry = ctx.classes.get(classId);
    if (!entry) {
      report("class-missing", `The class “${classId}” does not exist.`);
      continue;
    }
    // Compares the level used with the one read: 2.5 becomes 2 and 0 becomes 1, so both are
    // reported. An unreadable level is NaN, which equals nothing, and is reported too. A text "3"
    // was already read as 3 and passes.
    if (level !== assignment.assignment.level) {
      report("level-out-of-range", `The level in ${className} must be a whole number of at least 1.`);
    } else if (levels.length > 0 && level > levels.length) {
      const count = counted(levels.length, "level");
      report("level-out-of-range", `${className} has ${count}, but this entry is at level ${level}.`);
    }

    // Gathered from all levels, reached or not, so lowering a character's level does not turn its
    // answers into orphans.
    const choices = new Set(
      levels
        .flatMap((item) => item.features.map(({ feature }) => feature).filter(isClassChoice))
        .map(({ id }) => id),
    );
    for (const featureId of Object.keys(assignment.assignment.choices ?? {})) {
      if (!choices.has(featureId)) {
        report(
          "orphan-choice",
          `${className} no longer asks for a choice that was made here. The answer is kept.`,
        );
      }
    }

    for (const def of readClassDefinition(entry).stats) {
      // A `list` left on a stat of another type is not used as a pick list, so it is not checked.
      if (def.list !== undefined && (def.type === "enum" || def.type === "enum_list")) {
        requireList(def.list, `The stat “${def.label}” of ${className}`);
      }
    }
    for (const { feature, answer, levelNumber } of applyingFeatures(assignment)) {
      const place = `Level ${levelNumber} of ${className}`;
      if ("list" in feature) requireList(feature.list, place);
      if (feature.type === "affect_stat") {
        const stat = statsByKey.get(feature.stat);
        // A stat that exists but is not a number lands here as well, since effects cannot change
        // it.
        if (!stat?.numeric) {
          report(
            "affect-stat-unknown",
            `${place} changes the stat “${feature.stat}”, but no number is called that.`,
          );
        } else if (stat.calculated) {
          report(
            "affect-stat-calculated",
            `${place} changes “${stat.def.label}”, but a formula works that out.`,
          );
        }
      }
      if (feature.type === "choose_entries") {
        // The id is enough: an entry of whatever type counts as existing.
        for (const id of feature.options.map(entryIdOf).filter((option) => !ctx.typesById.has(option))) {
          report("choice-option-missing", `${place} offers “${id}”, which does not exist.`);
        }
      }
      for (const id of (answer?.entries ?? [])
        .map(entryIdOf)
        .filter((chosen) => !ctx.typesById.has(chosen))) {
        report("choice-entry-missing", `“${id}” was chosen for ${className}, but it does not exist.`);
      }
    }
  }
  return [...problems.values()];
}
