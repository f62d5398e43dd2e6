/** What a character's class section shows, read from the worked-out sheet. */
import { textOrEmpty } from "../../../common/unknown-values.ts";
import { findEntryById } from "../../store/entry-index.ts";
import type { AnyEntry, LoadedEntry } from "../../store/loaded-entry.ts";
import {
  entryIdOf,
  enumValueRefText,
  isClassChoice,
  isValueChoice,
  type ClassChoice,
  type ClassChoiceAnswer,
  type ClassContext,
  type ClassEntryChoice,
  type ClassStatDef,
} from "../../store/rules/classes/class-data.ts";
import {
  applyingFeatures,
  signedNumber,
  type EvaluatedAssignment,
  type EvaluatedLevel,
} from "../../store/rules/classes/class-evaluation.ts";
import type { RollItem, StatDifference } from "../../store/rules/classes/class-previews.ts";
import { wordsIn } from "../../store/rules/stored-values.ts";
import { wikiLinkTarget } from "../../store/rules/wiki-links.ts";

/**
 * An unsigned stat still gets a true minus sign in place of the hyphen: -3 becomes −3.
 */
export function statNumberText(def: ClassStatDef, value: number): string {
  return def.signed ? signedNumber(value) : String(value).replace("-", "−");
}

/** The items that a character owns, with what they say about their rolls. */
export function ownedRollItems(entries: readonly AnyEntry[], characterId: string): RollItem[] {
  // Ownership is read from the item's own link, whose target has to be the character's id.
  return entries
    .filter(({ entry }) => wikiLinkTarget(entry["current_owner"]) === characterId)
    .map(({ entry }): RollItem => {
      // Texts that are empty after trimming are dropped here, so the finished item lacks the key
      // instead of carrying an empty text.
      const said = (["proficiency_category", "roll_stat", "damage"] as const)
        .map((key) => [key, textOrEmpty(entry[key]).trim()] as const)
        .filter(([, text]) => text !== "");
      // An item without a name goes by its id, and the sorting below then places it by that id.
      return { id: entry.id, name: entry.name || entry.id, ...Object.fromEntries(said) };
    })
    .toSorted((one, other) => one.name.localeCompare(other.name));
}

export interface SheetChoice {
  assignmentId: string;
  className: string;
  levelNumber: number;
  feature: ClassChoice;
  /**
   * Null until the choice is made; the panel's notices depend on this.
   */
  answer: ClassChoiceAnswer | null;
}

/** The choices of the levels reached, answered or not. */
export function choicesOf(assignments: readonly EvaluatedAssignment[]): SheetChoice[] {
  // Returning a list of one or none filters and maps in a single step, and lets the type check
  // narrow the feature to a choice.
  return assignments.flatMap((held) =>
    applyingFeatures(held).flatMap(({ feature, answer, levelNumber }) =>
      isClassChoice(feature)
        ? [{ assignmentId: held.assignment.id, className: held.className, levelNumber, feature, answer }]
        : [],
    ),
  );
}

/** A copied class keeps the ids of its features, so the assignment is named too. */
export function findChoiceByFeature(
  assignments: readonly EvaluatedAssignment[],
  assignmentId: string,
  featureId: string,
): SheetChoice | undefined {
  // Looks through the choices of the levels reached, so a choice further up the class gives
  // undefined, as does an assignment that is no longer held.
  return choicesOf(assignments).find(
    (one) => one.assignmentId === assignmentId && one.feature.id === featureId,
  );
}

export interface ChoiceOption {
  /** An entry's id, or the text of a pick-list value. */
  value: string;
  name: string;
  kind?: string | undefined;
  tags?: readonly string[] | undefined;
}

/**
 * A choice by type offers all entries of that type, sorted by name. Otherwise the feature's own
 * options keep their order, repeated ids count once, and an id that finds no entry is left out.
 */
export function entriesOffered(feature: ClassEntryChoice, entries: readonly LoadedEntry[]): LoadedEntry[] {
  return feature.type === "choose_type"
    ? entries
        .filter(({ type }) => type === feature.entry_type)
        .toSorted((one, other) => one.entry.name.localeCompare(other.entry.name))
    : [...new Set(feature.options.map(entryIdOf))].flatMap((id) => findEntryById(entries, id) ?? []);
}

export function choiceOptions(
  feature: ClassChoice,
  { enumLists }: ClassContext,
  entries: readonly LoadedEntry[],
): ChoiceOption[] {
  if (isValueChoice(feature)) {
    // The list may be gone. A choice from the whole list then has no options, while offered values
    // are still turned into text without it.
    const list = enumLists.get(feature.list);
    const texts =
      feature.type === "choose_from_list"
        ? (list?.values.map(({ value }) => value) ?? [])
        : feature.offered.map((ref) => enumValueRefText(ref, list));
    // The text is both the value and the name, so equal texts would be options nobody could tell
    // apart; they are merged.
    return [...new Set(texts)].map((value) => ({ value, name: value }));
  }
  // An entry without a name is shown by its id. The kind comes from "kind" or, failing that,
  // "type", and an empty one becomes undefined so that it makes no filter of its own.
  return entriesOffered(feature, entries).map(({ entry }) => ({
    value: entry.id,
    name: entry.name || entry.id,
    kind: textOrEmpty(entry["kind"] ?? entry["type"]) || undefined,
    tags: wordsIn(entry["tags"]),
  }));
}

/**
 * Applied after sorting, so the tags on the most options are the ones that stay.
 */
const MOST_TAGS = 8;

/** The filters worth offering over a long list of options: those that tell some from the others. */
export function optionFacets(options: readonly Pick<ChoiceOption, "kind" | "tags">[]): {
  kinds: string[];
  tags: string[];
} {
  const kinds = [...new Set(options.flatMap(({ kind }) => kind ?? []))].toSorted((a, b) =>
    a.localeCompare(b),
  );
  const counts = new Map<string, number>();
  // The inner set counts a tag once for an option that lists it twice, so a count is a number of
  // options and can be compared with their total. An option without tags adds nothing.
  for (const { tags } of options)
    for (const tag of new Set(tags)) counts.set(tag, (counts.get(tag) ?? 0) + 1);
  // A tag that all options share would filter nothing out and is dropped. Among five options, a
  // tag on five goes, one on three comes before one on two, and ties are in alphabetical order.
  const tags = [...counts]
    .filter(([, count]) => count < options.length)
    .toSorted(([a, one], [b, other]) => other - one || a.localeCompare(b))
    .slice(0, MOST_TAGS)
    .map(([tag]) => tag);
  // Kinds are offered from two upwards; a single one gives an empty list.
  return { kinds: kinds.length < 2 ? [] : kinds, tags };
}

/** The levels that an assignment lists on the page. */
export function levelsShown(held: EvaluatedAssignment, display: string): EvaluatedLevel[] {
  // Values other than "none", "all" and "current" end in the last branch, which lists the levels
  // that apply. The panel's fallback, "unlocked", takes that way.
  if (display === "none") return [];
  if (display === "all") return held.levels;
  return held.levels.filter(({ number, applies }) =>
    display === "current" ? number === held.level : applies,
  );
}

/** What a change of class or level does to the stats, a line each. */
export function differenceLines(differences: readonly StatDifference[]): string[] {
  // Anything but a number reads as "no value", so a numeric stat that arrives with the change
  // gives a line such as "Strength: no value → 10".
  const shown = (value: unknown) => (typeof value === "number" ? String(value) : "no value");
  return differences.map(({ label, before, after }) => `${label}: ${shown(before)} → ${shown(after)}`);
}
