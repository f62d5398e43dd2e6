/**
 * What class entries and characters carry about classes, and its lenient readers. People edit these files by hand, so
 * a malformed part is passed over here; it is never removed from the file.
 */

import type { FrontMatter } from "../../../../common/entries.ts";
import { addTo } from "../../../../common/groups.ts";
import type { EnumList } from "../../../../common/one-file.ts";
import { isMapping, listOrNone, recordsIn, textOrEmpty } from "../../../../common/unknown-values.ts";
import { lazyMap } from "../../lazy-map.ts";
import { wikiLinkTarget } from "../wiki-links.ts";
import { textsIn } from "../stored-values.ts";

const CLASS_STAT_TYPES = [
  "number",
  "score",
  "boolean",
  "text",
  "enum",
  "enum_list",
  "entry",
  "entry_list",
] as const;
export type ClassStatType = (typeof CLASS_STAT_TYPES)[number];

export interface ClassStatDef {
  /** The name formulas use after `stat.`. */
  key: string;
  label: string;
  type: ClassStatType;
  mode?: "manual" | "calculated";
  formula?: string;
  signed?: boolean;
  /** Marks the stat that is added to proficient rolls. */
  proficiency_bonus?: boolean;
  default?: unknown;
  /** The pick list of an `enum` or `enum_list` stat. */
  list?: string;
  /** The type of the entries an `entry` or `entry_list` stat names. */
  entry_type?: string;
}

/** Names a pick-list value by its id and keeps the text it had, for the day the list no longer has it. */
export interface EnumValueRef {
  id: string;
  value: string;
}

export type ClassGrant =
  | { id: string; type: "text"; name: string; description: string }
  | { id: string; type: "affect_stat"; stat: string; op: "add" | "subtract" | "set"; value: number }
  | { id: string; type: "grant_entries"; entries: string[] }
  | { id: string; type: "add_enum_values"; list: string; values: EnumValueRef[] };

export type ClassValueChoice =
  | { id: string; type: "choose_enum_values"; count: number; list: string; offered: EnumValueRef[] }
  | { id: string; type: "choose_from_list"; count: number; list: string };

export type ClassEntryChoice =
  | {
      id: string;
      type: "choose_entries";
      count: number;
      options: string[];
      label?: string;
      counts_toward_total?: boolean;
    }
  | {
      id: string;
      type: "choose_type";
      count: number;
      entry_type: string;
      label?: string;
      counts_toward_total?: boolean;
    };

export type ClassChoice = ClassValueChoice | ClassEntryChoice;
export type ClassFeature = ClassGrant | ClassChoice;

export interface ClassLevel {
  id?: string;
  title?: string;
  features: ClassFeature[];
}

/** A class entry's class data. The first level is level 1. */
export interface ClassDefinition {
  stats: ClassStatDef[];
  levels: ClassLevel[];
}

/** What a character chose: pick-list texts, or entries as wiki links. */
export interface ClassChoiceAnswer {
  values?: string[];
  entries?: string[];
}

/** That a character has a class. */
export interface ClassAssignment {
  id: string;
  /** A wiki link to the class entry. */
  class: string;
  /** As the file holds it, so not always one that the class has. */
  level: number;
  display?: string;
  counts_toward_total?: boolean;
  /** The choice feature whose answer brought this class, and the assignment it was answered in. */
  via_feature?: string;
  via_assignment?: string;
  /** Answers by feature id. */
  choices?: Record<string, ClassChoiceAnswer>;
}

/** The world's class data. */
export interface ClassContext {
  /** Front matter of the class entries, by entry id. */
  classes: ReadonlyMap<string, FrontMatter>;
  enumLists: ReadonlyMap<string, EnumList>;
  /** By entry id: the types that have an entry of that id. */
  typesById: ReadonlyMap<string, readonly string[]>;
}

/** The part of a loaded entry that these rules read. */
export interface EntryRow {
  type: string;
  entry: FrontMatter;
}

export function classContextOf(rows: readonly EntryRow[], enumLists: Iterable<EnumList>): ClassContext {
  const named = rows.filter(({ type, entry }) => type === "class" && textOrEmpty(entry["id"]) !== "");
  return {
    classes: new Map(named.map(({ entry }) => [textOrEmpty(entry["id"]), entry])),
    enumLists: new Map([...enumLists].map((list) => [list.id, list])),
    // Few classes have a feature that names other entries.
    typesById: lazyMap(() => {
      const types = new Map<string, string[]>();
      for (const { type, entry } of rows) addTo(types, textOrEmpty(entry["id"]), type);
      return types;
    }),
  };
}

export function isClassChoice(feature: ClassFeature): feature is ClassChoice {
  return feature.type.startsWith("choose_");
}

/** The type of the entries that a feature offers. Another's are links, which say none. */
export const typeOffered = (feature: ClassFeature): string | undefined =>
  feature.type === "choose_type" ? feature.entry_type : undefined;

export function isValueChoice(choice: ClassChoice): choice is ClassValueChoice {
  return choice.type === "choose_enum_values" || choice.type === "choose_from_list";
}

export function isNumericStat(def: Pick<ClassStatDef, "type">): boolean {
  return def.type === "number" || def.type === "score";
}

// Every character of a world is worked out against the same few class entries.
const readDefinitions = new WeakMap<FrontMatter, ClassDefinition>();

export function readClassDefinition(frontMatter: FrontMatter): ClassDefinition {
  let definition = readDefinitions.get(frontMatter);
  if (!definition) {
    definition = {
      stats: recordsIn(frontMatter["class_stats"]).flatMap(readStat),
      levels: listOrNone(frontMatter["class_levels"]).map(readLevel),
    };
    readDefinitions.set(frontMatter, definition);
  }
  return definition;
}

/** The stat that a stored row defines; none when it cannot be read. So it is with `readFeature`. */
export function readStat(raw: Record<string, unknown>): ClassStatDef[] {
  const key = textOrEmpty(raw["key"]);
  const type = CLASS_STAT_TYPES.find((known) => known === raw["type"]);
  if (key === "" || !type) return [];
  const def: ClassStatDef = { key, label: textOrEmpty(raw["label"]) || key, type };
  if (raw["mode"] === "calculated" || raw["mode"] === "manual") def.mode = raw["mode"];
  if (typeof raw["formula"] === "string") def.formula = raw["formula"];
  if (raw["signed"] === true) def.signed = true;
  if (raw["proficiency_bonus"] === true) def.proficiency_bonus = true;
  if (raw["default"] !== undefined && raw["default"] !== null) def.default = raw["default"];
  if (typeof raw["list"] === "string") def.list = raw["list"];
  if (typeof raw["entry_type"] === "string") def.entry_type = raw["entry_type"];
  return [def];
}

// A level that cannot be read still counts: levels are numbered by position.
function readLevel(raw: unknown): ClassLevel {
  if (!isMapping(raw)) return { features: [] };
  const level: ClassLevel = { features: recordsIn(raw["features"]).flatMap(readFeature) };
  if (typeof raw["id"] === "string") level.id = raw["id"];
  if (textOrEmpty(raw["title"]) !== "") level.title = textOrEmpty(raw["title"]);
  return level;
}

/** `count: .inf` is a way to say "as many as you like", but a player's device is sent whole numbers only. */
const MOST_CHOSEN = 999;

export function readFeature(raw: Record<string, unknown>): ClassFeature[] {
  const id = textOrEmpty(raw["id"]);
  if (id === "") return [];
  const list = textOrEmpty(raw["list"]);
  const asked = typeof raw["count"] === "number" && raw["count"] >= 1 ? Math.floor(raw["count"]) : 1;
  const count = Math.min(asked, MOST_CHOSEN);
  switch (raw["type"]) {
    case "text":
      return [
        { id, type: "text", name: textOrEmpty(raw["name"]), description: textOrEmpty(raw["description"]) },
      ];
    case "affect_stat": {
      const op = raw["op"] === "subtract" || raw["op"] === "set" ? raw["op"] : "add";
      return [
        { id, type: "affect_stat", stat: textOrEmpty(raw["stat"]), op, value: numberOf(raw["value"]) ?? 0 },
      ];
    }
    case "grant_entries":
      return [{ id, type: "grant_entries", entries: textsIn(raw["entries"]) }];
    case "add_enum_values":
      return [{ id, type: "add_enum_values", list, values: readValueRefs(raw["values"]) }];
    case "choose_entries":
      return [
        {
          id,
          type: "choose_entries",
          count,
          options: textsIn(raw["options"]),
          ...readEntryChoiceExtras(raw),
        },
      ];
    case "choose_type":
      return [
        {
          id,
          type: "choose_type",
          count,
          entry_type: textOrEmpty(raw["entry_type"]),
          ...readEntryChoiceExtras(raw),
        },
      ];
    case "choose_enum_values":
      return [{ id, type: "choose_enum_values", count, list, offered: readValueRefs(raw["offered"]) }];
    case "choose_from_list":
      return [{ id, type: "choose_from_list", count, list }];
    default:
      return [];
  }
}

function readEntryChoiceExtras(raw: Record<string, unknown>): {
  label?: string;
  counts_toward_total?: boolean;
} {
  return {
    ...(typeof raw["label"] === "string" && { label: raw["label"] }),
    ...(typeof raw["counts_toward_total"] === "boolean" && {
      counts_toward_total: raw["counts_toward_total"],
    }),
  };
}

function readValueRefs(value: unknown): EnumValueRef[] {
  return recordsIn(value).map((raw) => ({ id: textOrEmpty(raw["id"]), value: textOrEmpty(raw["value"]) }));
}

/** The text a reference stands for now: the list's for its id, else the text it kept. */
export function enumValueRefText(ref: EnumValueRef, list: EnumList | undefined): string {
  return list?.values.find((value) => value.id === ref.id)?.value ?? ref.value;
}

/**
 * One row of a character's `classes`. `stored` is what a save writes back: the row as the file has it, with an id where
 * a hand-written row has none of its own.
 */
export interface ClassRow {
  stored: unknown;
  /** Null when the row names no class. */
  assignment: ClassAssignment | null;
}

export function readClassRows(character: FrontMatter): ClassRow[] {
  const used = new Set<string>();
  return listOrNone(character["classes"]).map((raw, index) => {
    if (!isMapping(raw) || entryIdOf(raw["class"]) === "") return { stored: raw, assignment: null };
    let id = textOrEmpty(raw["id"]);
    for (let n = index + 1; id === "" || used.has(id); n += 1) id = `class_${n}`;
    used.add(id);
    return { stored: id === raw["id"] ? raw : { ...raw, id }, assignment: readAssignment(id, raw) };
  });
}

export function readClassAssignments(character: FrontMatter): ClassAssignment[] {
  return readClassRows(character).flatMap(({ assignment }) => assignment ?? []);
}

function readAssignment(id: string, raw: Record<string, unknown>): ClassAssignment {
  const assignment: ClassAssignment = {
    id,
    class: textOrEmpty(raw["class"]),
    level: numberOf(raw["level"]) ?? Number.NaN,
  };
  if (typeof raw["display"] === "string") assignment.display = raw["display"];
  if (raw["counts_toward_total"] === false) assignment.counts_toward_total = false;
  if (textOrEmpty(raw["via_feature"]) !== "") assignment.via_feature = textOrEmpty(raw["via_feature"]);
  if (textOrEmpty(raw["via_assignment"]) !== "")
    assignment.via_assignment = textOrEmpty(raw["via_assignment"]);
  if (isMapping(raw["choices"])) {
    const answers = Object.entries(raw["choices"]).flatMap(([featureId, answer]) =>
      isMapping(answer) ? [[featureId, readAnswer(answer)] as const] : [],
    );
    if (answers.length > 0) assignment.choices = Object.fromEntries(answers);
  }
  return assignment;
}

function readAnswer(raw: Record<string, unknown>): ClassChoiceAnswer {
  return {
    ...(Array.isArray(raw["values"]) && { values: textsIn(raw["values"]) }),
    ...(Array.isArray(raw["entries"]) && { entries: textsIn(raw["entries"]) }),
  };
}

/** The answer to a feature that says something; an answer without a value or an entry is none. */
export function choiceAnswerOf(assignment: ClassAssignment, featureId: string): ClassChoiceAnswer | null {
  const { choices } = assignment;
  const answer = choices && Object.hasOwn(choices, featureId) ? choices[featureId] : undefined;
  return answer && (answer.values?.length || answer.entries?.length) ? answer : null;
}

export function classIdOf(assignment: ClassAssignment): string {
  return entryIdOf(assignment.class);
}

/** The id a wiki link points at, or the trimmed text when it is no link; empty when there is neither. */
export function entryIdOf(value: unknown): string {
  return wikiLinkTarget(value) ?? textOrEmpty(value).trim();
}

/** A level as the class rules take it: whole, at least 1, and 1 when it is not a number. */
export function wholeLevel(level: unknown): number {
  const value = numberOf(level);
  return value === null ? 1 : Math.max(1, Math.trunc(value));
}

/** A finite number, or the one a text reads as. */
export function numberOf(value: unknown): number | null {
  const number = typeof value === "string" && value.trim() !== "" ? Number(value) : value;
  return typeof number === "number" && Number.isFinite(number) ? number : null;
}
