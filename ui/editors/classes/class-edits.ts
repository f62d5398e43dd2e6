/** What the class editor writes, and the words it has for it. */
import { counted } from "../../../common/display-words.ts";
import type { EnumList } from "../../../common/one-file.ts";
import { isMapping, listOrNone, recordsIn, textOrEmpty } from "../../../common/unknown-values.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import {
  classContextOf,
  isClassChoice,
  isNumericStat,
  numberOf,
  type ClassContext,
  type ClassFeature,
  type ClassStatDef,
  type ClassStatType,
} from "../../store/rules/classes/class-data.ts";
import { evaluateClasses } from "../../store/rules/classes/class-evaluation.ts";
import { choiceFeatureLabel } from "../../store/rules/classes/classes.ts";
import { mintHexId } from "../../../common/new-ids.ts";
import { foldForSearch } from "../../store/rules/folded-text.ts";
import { textsIn } from "../../store/rules/stored-values.ts";
import type { IconName } from "../../widgets/icon.tsx";

export const STAT_TYPE_LABELS: Readonly<Record<ClassStatType, string>> = {
  number: "Number",
  score: "Score, with a modifier",
  boolean: "Yes or no",
  text: "Text",
  enum: "One of a pick list",
  enum_list: "Several of a pick list",
  entry: "An entry",
  entry_list: "Several entries",
};

/** The patch that gives a stat another type; an undefined value removes its key. */
export function changeStatType(
  def: ClassStatDef,
  type: ClassStatType,
  lists: readonly EnumList[],
): Record<string, unknown> {
  // A key that is present but undefined tells the patch to remove it. Leaving the key out would
  // keep the old value.
  const none = undefined;
  // The fields for calculating and for showing a number go as soon as the type is not numeric.
  // Between number and score they are not in the patch, so a formula survives that change.
  const patch = {
    type,
    ...(!isNumericStat({ type }) && { mode: none, formula: none, signed: none, proficiency_bonus: none }),
  };
  const old = def.default;
  // For types that refer to neither a list nor an entry type: drops both and sets the default.
  const plain = (value: unknown) => ({ ...patch, list: none, entry_type: none, default: value });
  switch (type) {
    case "enum":
    case "enum_list":
      // Keeps the stat's list when going from one value to several or back, otherwise takes the
      // first list. With no lists at all the value is undefined and the key is removed.
      return { ...patch, default: none, entry_type: none, list: def.list || lists[0]?.id };
    case "entry":
    case "entry_list":
      // `entry_type` is not in the patch, so it survives a change between one entry and several.
      return { ...patch, default: none, list: none };
    case "boolean":
      return plain(old === true);
    case "text":
      return plain(typeof old === "string" ? old : none);
    case "score":
    case "number":
      // Only a real number is carried over; a text such as "7" is not converted. Otherwise a score
      // starts at 10 and a number at 0.
      return plain(typeof old === "number" ? old : type === "score" ? 10 : 0);
    default:
      // Stops compiling when a new stat type is added without a case of its own.
      return type satisfies never;
  }
}

/** What formulas can write after `stat.`. */
export const isStatKey = (text: string): boolean => /^[\p{L}_][\p{L}\d_]*$/u.test(text);

/**
 * Turns a label into a key that formulas can name and that is not in `keysInUse`. The result is
 * never empty, whatever the label.
 */
export function statKeyFor(label: string, keysInUse: readonly string[]): string {
  // Each run of characters other than letters and digits becomes one underscore, and one at either
  // end is cut off: "Hit points" gives `hit_points`, and "?" gives nothing.
  const words = foldForSearch(label)
    .replace(/[^\p{L}\d]+/gu, "_")
    .replace(/^_|_$/g, "");
  // A key may not start with a digit, so "2nd wind" becomes `stat_2nd_wind`. A label that leaves
  // nothing becomes plain `stat`.
  const wanted = isStatKey(words) ? words : words === "" ? "stat" : `stat_${words}`;
  let key = wanted;
  // Counts from 2 until a key is free: with `hit_points` taken the result is `hit_points_2`, and
  // with that taken too, `hit_points_3`.
  for (let count = 2; keysInUse.includes(key); count += 1) key = `${wanted}_${count}`;
  return key;
}

/** The stats and levels of a class after one stat got another key: its formulas and features follow. */
export function withStatKeyRenamed(
  stats: readonly unknown[],
  levels: readonly unknown[],
  position: number,
  key: string,
): { stats: unknown[]; levels: unknown[] } {
  const renamed = stats[position];
  const old = isMapping(renamed) ? renamed["key"] : undefined;
  // Of two stats with one key the first is meant everywhere.
  const isMeant = stats.findIndex((stat) => isMapping(stat) && stat["key"] === old) === position;
  // The pattern takes the whole name after `stat.` before comparing it, so renaming `str` leaves
  // `stat.strike` alone. Using a function for the replacement also keeps a `$` from being read as
  // a pattern.
  const follow = (formula: string) =>
    formula.replace(/\bstat\.([\p{L}\d_]+)/gu, (name, named) =>
      isMeant && named === old ? `stat.${key}` : name,
    );
  const withFeatures = (level: unknown) => {
    // Levels that cannot be read are handed back as they are, never dropped, because a level's
    // number is its place in the array.
    if (!isMeant || !isMapping(level) || !Array.isArray(level["features"])) return level;
    const features = listOrNone(level["features"]).map((feature) =>
      isMapping(feature) && feature["type"] === "affect_stat" && feature["stat"] === old
        ? { ...feature, stat: key }
        : feature,
    );
    return { ...level, features };
  };
  // The stat at `position` gets its new key even if an earlier stat has the same old one. In that
  // case formulas and features stay with the earlier stat.
  return {
    stats: stats.map((stat, at) => {
      if (!isMapping(stat)) return stat;
      const { formula } = stat;
      return {
        ...stat,
        ...(at === position && { key }),
        ...(typeof formula === "string" && { formula: follow(formula) }),
      };
    }),
    levels: levels.map(withFeatures),
  };
}

/** The level of the sample character, in this class and over all. */
export const SAMPLE_LEVEL = 5;
/** A score of 10 adds nothing to anything, and would show little of a formula. */
const SAMPLE_SCORE = 16;

export interface StatPreview {
  /**
   * Null when the stat comes to no number, for instance because its formula reads a text stat or
   * two formulas need each other.
   */
  value: number | null;
  /** Why a calculated stat has no value. */
  problem: string | null;
}

/** What the numeric stats come to for a sample character, by key. It is worked out as a real one's are. */
export function classStatPreviewValues(defs: readonly ClassStatDef[]): Map<string, StatPreview> {
  // A default that is no number counts as 0. A score of exactly 10 is shown as 16, while one of 12
  // keeps its 12.
  const own = defs.filter(isNumericStat).map(({ key, type, default: given }) => {
    const value = numberOf(given) ?? 0;
    return [key, type === "score" && value === 10 ? SAMPLE_SCORE : value] as const;
  });
  // `Object.fromEntries` lets the last of equal keys win. Reversing the pairs first makes it the
  // first one, the same stat that `withStatKeyRenamed` takes as meant.
  const sample = {
    classes: [{ id: "sample", class: "sample", level: SAMPLE_LEVEL }],
    class_stats: Object.fromEntries(own.toReversed()),
  };
  // The sample world has this one class and no pick lists. The id "sample" has to match the class
  // named in the assignment above, or the stats would not be found.
  const context = classContextOf([{ type: "class", entry: { id: "sample", class_stats: defs } }], []);
  return new Map(
    evaluateClasses(sample, context)
      .stats.filter(({ numeric }) => numeric)
      .map(({ key, effective, problem }) => [key, { value: numberOf(effective), problem }]),
  );
}

export type FeatureKind = ClassFeature["type"];

export const FEATURE_KINDS: Readonly<Record<FeatureKind, { icon: IconName; label: string; hint: string }>> = {
  text: { icon: "notepad-text", label: "Describe a feature", hint: "A name and what it lets one do." },
  affect_stat: { icon: "sigma", label: "Affect a stat", hint: "Raise, lower or set one of the numbers." },
  grant_entries: {
    icon: "gift",
    label: "Grant entries",
    hint: "Spells, items or anything else of this world.",
  },
  add_enum_values: {
    icon: "list-plus",
    label: "Grant list values",
    hint: "Proficiencies, say, from a pick list.",
  },
  choose_entries: {
    icon: "split",
    label: "Choose among entries",
    hint: "From options that you name, such as subclasses.",
  },
  choose_type: { icon: "shapes", label: "Choose from a type", hint: "Any entry of one type: any spell." },
  choose_enum_values: {
    icon: "list-checks",
    label: "Choose among list values",
    hint: "From some values of a pick list.",
  },
  choose_from_list: { icon: "list", label: "Choose from a whole list", hint: "Any value of a pick list." },
};

/**
 * A calculated stat gets its value from its formula, so features are not offered it as a target.
 */
export const canBeAffected = (def: ClassStatDef): boolean => isNumericStat(def) && def.mode !== "calculated";

/** The ids of all levels and features, also of those that cannot be read. */
export function idsInLevels(levels: readonly unknown[]): Set<string> {
  // Levels and features go into one set, so an id found here is in use whichever of the two has
  // it.
  const rows = recordsIn(levels).flatMap((level) => [level, ...recordsIn(level["features"])]);
  return new Set(textsIn(rows.map((row) => row["id"])));
}

/**
 * The caller has to add each new id to `idsInUse` before asking for the next, as nothing is
 * remembered here.
 */
export function mintClassPartId(prefix: "level" | "feature", idsInUse: ReadonlySet<string>): string {
  const id = mintHexId(`${prefix}_`, idsInUse);
  // Throwing stops the edit before a part without an id can be stored.
  if (id === null) throw new Error(`No id is left for a new ${prefix}.`);
  return id;
}

/**
 * Gives each kind a complete starting record, so the form can show it at once and the user fills
 * in the rest. Nothing is saved here.
 */
export function newClassFeature(
  type: FeatureKind,
  idsInUse: ReadonlySet<string>,
  stats: readonly ClassStatDef[],
  lists: readonly EnumList[],
): ClassFeature {
  const id = mintClassPartId("feature", idsInUse);
  // The first list is preselected for the kinds that read one. With no lists the field starts out
  // empty.
  const list = lists[0]?.id ?? "";
  switch (type) {
    case "text":
      return { id, type, name: "New feature", description: "" };
    case "affect_stat":
      // Takes the first stat that is numeric and not calculated. The new feature adds 1 to it
      // until it is edited.
      return { id, type, stat: stats.find(canBeAffected)?.key ?? "", op: "add", value: 1 };
    case "grant_entries":
      return { id, type, entries: [] };
    case "add_enum_values":
      return { id, type, list, values: [] };
    case "choose_entries":
      return { id, type, label: "", count: 1, options: [] };
    case "choose_type":
      return { id, type, label: "", count: 1, entry_type: "spell" };
    case "choose_enum_values":
      return { id, type, list, count: 1, offered: [] };
    case "choose_from_list":
      return { id, type, list, count: 1 };
    default:
      return type satisfies never;
  }
}

/**
 * One line for a feature, used by the dialogs that list gains and losses. A stat or list that
 * cannot be found is named by its key or id, so a broken reference still gives a readable line.
 */
export function featureSummary(
  feature: ClassFeature,
  lists: ClassContext["enumLists"],
  stats: readonly ClassStatDef[],
): string {
  // Choices are handled first, which leaves the compiler only the four other kinds; the `never`
  // check at the end depends on that.
  if (isClassChoice(feature)) return choiceFeatureLabel(feature, lists);
  switch (feature.type) {
    case "text":
      return feature.name;
    case "affect_stat": {
      const label = stats.find(({ key }) => key === feature.stat)?.label ?? feature.stat;
      // The sign is looked up by `op`: subtracting 2 from a stat labelled Health gives "Health
      // −2", and setting it gives "Health set 2".
      return `${label} ${{ set: "set ", subtract: "−", add: "+" }[feature.op]}${feature.value}`;
    }
    case "grant_entries":
      return `Gain ${counted(feature.entries.length, "entry", "entries")}`;
    case "add_enum_values":
      return `${lists.get(feature.list)?.name || feature.list}: add ${feature.values.length}`;
    default:
      return feature satisfies never;
  }
}

export function deleteLevelQuestion(
  level: unknown,
  number: number,
  last: number,
  characters: number,
): string {
  // The level comes straight from stored data and may not be a record. It then counts as one
  // without title or features, so it can still be deleted.
  const row = isMapping(level) ? level : {};
  const title = textOrEmpty(row["title"]).trim();
  const sentences = [`${counted(listOrNone(row["features"]).length, "feature")} on it go.`];
  // Only a level with others after it moves anything. Deleting level 2 of 4 turns levels 3 to 4
  // into 2 to 3; deleting level 4 of 4 adds no sentence.
  if (number < last) {
    const levels = last - number > 1 ? "Levels" : "Level";
    sentences.push(`${levels} ${number + 1} to ${last} shift down to become ${number} to ${last - 1}.`);
  }
  // Left out when no character holds the class, since the new numbering then affects nobody.
  if (characters > 0) {
    const who = counted(characters, "character");
    sentences.push(`${who} read this class and will resolve against the new numbering on next open.`);
  }
  return `Delete level ${number}${title && ` (${title})`}?\n\n${sentences.join(" ")}`;
}

/**
 * Only asks; the caller deletes the level when the promise gives true. Taking the parameters from
 * `deleteLevelQuestion` keeps the two signatures in step.
 */
export function confirmDeleteClassLevel(...about: Parameters<typeof deleteLevelQuestion>): Promise<boolean> {
  return confirmDialog(deleteLevelQuestion(...about), {
    title: "Delete level",
    okLabel: "Delete level",
    cancelLabel: "Keep",
    danger: true,
  });
}
