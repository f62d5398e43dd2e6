/**
 * Changing the classes of a character, and finding where class data is used. Every change takes the character's front
 * matter and answers a new one, or the same one when there is nothing to change; saving it is the caller's.
 */

import { counted, displayWords } from "../../../../common/display-words.ts";
import type { FrontMatter } from "../../../../common/entries.ts";
import type { EnumList } from "../../../../common/one-file.ts";
import type { Schema } from "../../../../common/schemas.ts";
import { wikiLink } from "../wiki-links.ts";
import {
  classIdOf,
  entryIdOf,
  enumValueRefText,
  isClassChoice,
  isValueChoice,
  readClassAssignments,
  readClassDefinition,
  readClassRows,
  wholeLevel,
} from "./class-data.ts";
import type {
  ClassAssignment,
  ClassChoice,
  ClassChoiceAnswer,
  ClassContext,
  ClassFeature,
  ClassRow,
  EntryRow,
} from "./class-data.ts";
import {
  addedByEffects,
  applyingFeatures,
  classNameOf,
  evaluateClasses,
  grantedValues,
} from "./class-evaluation.ts";
import type { ClassEvaluation } from "./class-evaluation.ts";
import { mintHexId } from "../../../../common/new-ids.ts";
import { isMapping, listOrNone, ownValue } from "../../../../common/unknown-values.ts";
import { enumValueKey, sameEnumValue } from "../pick-lists.ts";
import { textsIn } from "../stored-values.ts";

export interface AssignClassOptions {
  display?: string | undefined;
  countsTowardTotal?: boolean | undefined;
  viaFeature?: string;
  viaAssignment?: string;
  allowMulticlass?: boolean | undefined;
}

export type AssignClassResult =
  | { ok: true; character: FrontMatter; assignmentId: string }
  | { ok: false; reason: "class-missing" | "already-assigned" | "multiclass-disallowed" };

export function assignClass(
  character: FrontMatter,
  ctx: ClassContext,
  classId: string,
  level: unknown,
  options: AssignClassOptions = {},
): AssignClassResult {
  const held = readClassAssignments(character);
  if (!ctx.classes.has(classId)) return { ok: false, reason: "class-missing" };
  if (held.some((assignment) => classIdOf(assignment) === classId))
    return { ok: false, reason: "already-assigned" };
  if (options.allowMulticlass === false && held.length > 0)
    return { ok: false, reason: "multiclass-disallowed" };

  const rows = readClassRows(character);
  const id = mintAssignmentId(held);
  const assignment: ClassAssignment = { id, class: wikiLink(classId), level: wholeLevel(level) };
  if (options.display !== undefined) assignment.display = options.display;
  if (options.countsTowardTotal === false) assignment.counts_toward_total = false;
  if (options.viaFeature !== undefined) assignment.via_feature = options.viaFeature;
  if (options.viaAssignment !== undefined) assignment.via_assignment = options.viaAssignment;
  return {
    ok: true,
    character: withRows(character, [...rows, { stored: assignment, assignment }]),
    assignmentId: id,
  };
}

function mintAssignmentId(held: readonly ClassAssignment[]): string {
  const id = mintHexId("class_", new Set(held.map((assignment) => assignment.id)));
  if (id === null) throw new Error("assignClass: exhausted candidates");
  return id;
}

/** Going down drops the answers given on the levels that are lost, and the classes those answers brought. */
export function setClassLevel(
  character: FrontMatter,
  ctx: ClassContext,
  assignmentId: string,
  level: unknown,
): FrontMatter {
  const rows = readClassRows(character);
  const assignment = findAssignment(rows, assignmentId);
  if (!assignment) return character;
  const wanted = wholeLevel(level);
  if (wanted === assignment.level || staysAtLevelOne(assignment, ctx)) return character;

  const levels = levelsOf(assignment, ctx);
  const dropped =
    wanted < assignment.level
      ? levels.slice(wanted).flatMap((lost) => lost.features.map(({ id }) => id))
      : [];
  const lost = classesGrantedBy(rows, ctx, assignment, new Set(dropped));
  const kept = rows.filter((row) => !row.assignment || !lost.has(row.assignment.id));
  return withRows(
    character,
    changeRow(kept, assignmentId, (stored) => ({
      ...dropped.reduce((changed, featureId) => withAnswer(changed, featureId, null), stored),
      level: wanted,
    })),
  );
}

/** A class with a single level has nothing to rise to. */
function staysAtLevelOne(assignment: ClassAssignment, ctx: ClassContext): boolean {
  return assignment.level === 1 && levelsOf(assignment, ctx).length === 1;
}

/** Takes a class away, with the classes it brought and the user's values for stats that no class has any more. */
export function removeClassAssignment(
  character: FrontMatter,
  ctx: ClassContext,
  assignmentId: string,
): FrontMatter {
  const rows = readClassRows(character);
  const assignment = findAssignment(rows, assignmentId);
  if (!assignment) return character;
  const removed = classesGrantedBy(rows, ctx, assignment, featureIdsOf(assignment, ctx)).add(assignmentId);
  const kept = rows.filter((row) => !row.assignment || !removed.has(row.assignment.id));

  const stillDefined = new Set(kept.flatMap((row) => statKeysOf(row.assignment, ctx)));
  const orphaned = new Set(
    rows
      .filter((row) => !kept.includes(row))
      .flatMap((row) => statKeysOf(row.assignment, ctx))
      .filter((key) => !stillDefined.has(key)),
  );
  const changed = withRows(character, kept);
  const own = character["class_stats"];
  if (!isMapping(own)) return changed;
  return withKey(
    changed,
    "class_stats",
    filledRecord(Object.entries(own).filter(([key]) => !orphaned.has(key))),
  );
}

export type AnswerClassChoiceResult =
  | { ok: true; character: FrontMatter; addedClassIds: string[] }
  | {
      ok: false;
      reason: "assignment-missing" | "feature-missing" | "not-a-choice" | "too-many" | "not-offered";
    };

/** Answers a choice. Classes among the chosen entries are assigned, those an earlier answer brought leave. */
export function answerClassChoice(
  character: FrontMatter,
  ctx: ClassContext,
  assignmentId: string,
  featureId: string,
  answer: ClassChoiceAnswer,
): AnswerClassChoiceResult {
  const assignment = findAssignment(readClassRows(character), assignmentId);
  if (!assignment) return { ok: false, reason: "assignment-missing" };
  const feature = levelsOf(assignment, ctx)
    .flatMap((level) => level.features)
    .find(({ id }) => id === featureId);
  if (!feature) return { ok: false, reason: "feature-missing" };
  if (!isClassChoice(feature)) return { ok: false, reason: "not-a-choice" };

  const chosen = isValueChoice(feature)
    ? (answer.values ?? []).map((value) => value.trim()).filter((value) => value !== "")
    : (answer.entries ?? []).map(entryIdOf).filter((id) => id !== "");
  if (chosen.length > feature.count) return { ok: false, reason: "too-many" };
  const offers = offerOf(feature, ctx);
  if (!chosen.every(offers)) return { ok: false, reason: "not-offered" };
  if (isValueChoice(feature)) {
    const stored = chosen.length > 0 ? { values: chosen } : null;
    return {
      ok: true,
      character: withStoredAnswer(character, assignmentId, featureId, stored),
      addedClassIds: [],
    };
  }

  let changed = withoutUnchosenClasses(character, ctx, assignment, featureId, chosen);
  const addedClassIds: string[] = [];
  for (const classId of chosen) {
    const result = assignClass(changed, ctx, classId, 1, {
      display: assignment.display,
      countsTowardTotal: feature.counts_toward_total,
      viaFeature: featureId,
      viaAssignment: assignmentId,
    });
    // An entry that is no class, or a class the character has anyway, is only written down as chosen.
    if (!result.ok) continue;
    changed = result.character;
    addedClassIds.push(classId);
  }
  const stored = chosen.length > 0 ? { entries: chosen.map((id) => wikiLink(id)) } : null;
  return { ok: true, character: withStoredAnswer(changed, assignmentId, featureId, stored), addedClassIds };
}

/** Takes an answer back, with the classes it brought. It works for a choice that its class no longer has, too. */
export function clearClassChoice(
  character: FrontMatter,
  ctx: ClassContext,
  assignmentId: string,
  featureId: string,
): FrontMatter {
  const assignment = findAssignment(readClassRows(character), assignmentId);
  if (!assignment?.choices || !Object.hasOwn(assignment.choices, featureId)) return character;
  const changed = withoutUnchosenClasses(character, ctx, assignment, featureId, []);
  return withStoredAnswer(changed, assignmentId, featureId, null);
}

function offerOf(choice: ClassChoice, ctx: ClassContext): (chosen: string) => boolean {
  switch (choice.type) {
    case "choose_from_list":
      return () => true;
    case "choose_enum_values": {
      const list = ctx.enumLists.get(choice.list);
      const offered = new Set(choice.offered.map((ref) => enumValueKey(enumValueRefText(ref, list))));
      return (value) => offered.has(enumValueKey(value));
    }
    case "choose_entries": {
      const options = new Set(choice.options.map(entryIdOf));
      return (id) => options.has(id);
    }
    case "choose_type":
      return (id) => ctx.typesById.get(id)?.includes(choice.entry_type) ?? false;
  }
}

/** What the classes of a character give for one pick list, changed by hand: a value kept, or taken away. */
export function editClassValue(
  character: FrontMatter,
  listId: string,
  value: string,
  action: "add" | "remove",
  granted: boolean,
): FrontMatter {
  const stored = isMapping(character["class_values"]) ? character["class_values"] : {};
  const edits = Object.hasOwn(stored, listId) && isMapping(stored[listId]) ? stored[listId] : {};
  const before = { added: textsIn(edits["added"]), removed: textsIn(edits["removed"]) };
  const without = (texts: string[]) => texts.filter((text) => !sameEnumValue(text, value));
  const including = (texts: string[], text: string) =>
    texts.some((known) => sameEnumValue(known, text)) ? texts : [...texts, text];

  const { added, removed } =
    action === "add"
      ? {
          added: granted ? before.added : including(before.added, value.trim()),
          removed: without(before.removed),
        }
      : {
          added: without(before.added),
          removed: granted ? including(before.removed, value) : before.removed,
        };
  if (added.length === before.added.length && removed.length === before.removed.length) return character;

  const changed = withKey(
    withKey(edits, "added", added.length > 0 ? added : undefined),
    "removed",
    removed.length > 0 ? removed : undefined,
  );
  const lists = withKey(stored, listId, filledRecord(Object.entries(changed)));
  return withKey(character, "class_values", filledRecord(Object.entries(lists)));
}

/** Takes a class away and leaves the character what it gave: its values, its entries, and what was chosen for it. */
export function detachClass(character: FrontMatter, ctx: ClassContext, classId: string): FrontMatter {
  const evaluation = evaluateClasses(character, ctx);
  const held = evaluation.assignments.find((assignment) => assignment.classId === classId);
  if (!held) return character;

  let kept = character;
  const entries = new Map(textsIn(character["class_entries"]).map((link) => [entryIdOf(link), link]));
  for (const item of applyingFeatures(held)) {
    for (const { listId, value } of grantedValues(item, ctx)) {
      // A value the user took away stays away.
      const stillHeld = evaluation.heldValues.get(listId)?.some((other) => sameEnumValue(other.value, value));
      if (stillHeld) kept = editClassValue(kept, listId, value, "add", false);
    }
    const links =
      item.feature.type === "grant_entries"
        ? item.feature.entries
        : (item.answer?.entries ?? []).filter((link) => !ctx.classes.has(entryIdOf(link)));
    for (const link of links) {
      const id = entryIdOf(link);
      if (id !== "" && !entries.has(id)) entries.set(id, link);
    }
  }
  if (entries.size > 0) kept = withKey(kept, "class_entries", [...entries.values()]);
  return removeClassAssignment(kept, ctx, held.assignment.id);
}

/** A row of a character's classes, whatever was changed in it. Ids written by hand may repeat in another version. */
const classRowKey = ({ stored, assignment }: ClassRow): string =>
  assignment ? `${assignment.id} ${classIdOf(assignment)}` : textOf(stored);

const textOf = (value: unknown) => JSON.stringify(value);

/**
 * Undoes `detachClass` in a character as it is now: `before` is what it was when it lost the class. It may have lost others
 * since, and whatever the person changed stays as they left it. Null when there is no such class.
 */
export function reattachClass(
  before: FrontMatter,
  now: FrontMatter,
  ctx: ClassContext,
  classId: string,
): FrontMatter | null {
  if (!ctx.classes.has(classId)) return null;
  const detached = detachClass(before, ctx, classId);
  const rowsOf = (character: FrontMatter) =>
    new Map(readClassRows(character).map((row) => [classRowKey(row), row]));
  const [kept, held, known] = [rowsOf(detached), rowsOf(now), rowsOf(before)];
  const others = [...held].flatMap(([key, row]) => (known.has(key) ? [] : [row]));
  const chosenAnew = new Set(others.map(({ assignment }) => assignment && classIdOf(assignment)));

  const missing = new Set<string>();
  const back = [...known].flatMap(([key, row]) => {
    const { assignment } = row;
    const newest = held.get(key);
    if (newest || !assignment) return newest ?? [];
    const isBack =
      !kept.has(key) &&
      ctx.classes.has(classIdOf(assignment)) &&
      !chosenAnew.has(classIdOf(assignment)) &&
      // What another class brought comes back with that one.
      !missing.has(assignment.via_assignment ?? "");
    if (!isBack) missing.add(assignment.id);
    return isBack ? row : [];
  });
  const rows = [...back, ...others];
  if (!rows.some(({ assignment }) => assignment && classIdOf(assignment) === classId)) return now;

  let next = withRows(now, rows);
  const [stats, statsNow] = [before["class_stats"], now["class_stats"]];
  // What the person had entered for the stats of a class went with it. What a class that stayed has no more, they took out.
  if (isMapping(stats)) {
    const stayed = [...held].flatMap(([key, { assignment }]) =>
      kept.has(key) ? statKeysOf(assignment, ctx) : [],
    );
    const lost = Object.entries(stats).filter(([key]) => !stayed.includes(key));
    next = withKey(
      next,
      "class_stats",
      filledRecord(Object.entries({ ...Object.fromEntries(lost), ...(isMapping(statsNow) && statsNow) })),
    );
  }
  // What the class had left behind it gives itself again, also a chosen class that was not there at the time.
  const alone = { ...ctx, classes: new Map([[classId, ctx.classes.get(classId)!]]) };
  const left = textsIn(detachClass(before, alone, classId)["class_entries"]);
  const given = without(left, textsIn(before["class_entries"]));
  const entries = listOrNone(now["class_entries"]).filter((link) => !given.includes(link as string));
  if (given.length > 0) next = withKey(next, "class_entries", entries.length > 0 ? entries : undefined);
  for (const [listId, values] of Object.entries(addedValues(detached))) {
    for (const value of without(values, addedValues(before)[listId] ?? [])) {
      next = editClassValue(next, listId, value, "remove", false);
    }
  }
  const keys = [...new Set([...Object.keys(before), ...Object.keys(next)])];
  const ordered = keys.flatMap((key) => (Object.hasOwn(next, key) ? [[key, next[key]]] : []));
  return textOf(ordered) === textOf(Object.entries(now)) ? now : Object.fromEntries(ordered);
}

const without = (texts: readonly string[], others: readonly string[]): string[] =>
  texts.filter((text) => !others.includes(text));

function addedValues(character: FrontMatter): Record<string, string[]> {
  const lists = Object.entries(isMapping(character["class_values"]) ? character["class_values"] : {});
  return Object.fromEntries(
    lists.map(([id, edits]) => [id, textsIn(isMapping(edits) ? edits["added"] : [])]),
  );
}

/** How the class is shown on the character sheet; null goes back to the field's own setting. */
export function setClassDisplay(
  character: FrontMatter,
  assignmentId: string,
  display: string | null,
): FrontMatter {
  const rows = readClassRows(character);
  const assignment = findAssignment(rows, assignmentId);
  if (!assignment || (assignment.display ?? null) === display) return character;
  return withRows(
    character,
    changeRow(rows, assignmentId, (stored) => withKey(stored, "display", display ?? undefined)),
  );
}

export function setTotalLevelShown(character: FrontMatter, shown: boolean): FrontMatter {
  return character["class_show_total"] === shown ? character : { ...character, class_show_total: shown };
}

/** Enters the value a stat starts from; null or undefined goes back to what the classes give. */
export function setOwnStatValue(character: FrontMatter, key: string, value: unknown): FrontMatter {
  const own = isMapping(character["class_stats"]) ? character["class_stats"] : {};
  if (ownValue(own, key) === (value ?? undefined)) return character;
  return withKey(
    character,
    "class_stats",
    filledRecord(Object.entries(withKey(own, key, value ?? undefined))),
  );
}

/** Makes a stat come out at a value: what its classes add is taken off the number that is stored. */
export function setEffectiveStatValue(
  character: FrontMatter,
  evaluation: ClassEvaluation,
  key: string,
  value: unknown,
): FrontMatter {
  const stat = evaluation.stats.find((known) => known.key === key);
  if (!stat || stat.calculated || stat.effective === value) return character;
  return setOwnStatValue(
    character,
    key,
    stat.numeric && typeof value === "number" ? value - addedByEffects(stat) : value,
  );
}

/** Every stat goes back to what the classes give. */
export function resetClassStats(character: FrontMatter): FrontMatter {
  return withKey(character, "class_stats", undefined);
}

export function choiceFeatureLabel(feature: ClassChoice, enumLists: ReadonlyMap<string, EnumList>): string {
  const choose = `Choose ${feature.count}`;
  if (isValueChoice(feature)) return `${choose} from ${enumLists.get(feature.list)?.name || feature.list}`;
  if (feature.label?.trim()) return feature.label;
  return feature.type === "choose_type"
    ? `${choose} from all ${displayWords(feature.entry_type)} entries`
    : choose;
}

export type EnumListUsage =
  | {
      kind: "class-stat";
      classId: string;
      className: string;
      statKey: string;
      statLabel: string;
      detail: string;
    }
  | {
      kind: "class-feature";
      classId: string;
      className: string;
      featureId: string;
      level: number;
      detail: string;
    }
  | {
      kind: "schema-field";
      schemaId: string;
      schemaName: string;
      fieldId: string;
      fieldName: string;
      detail: string;
    };

/** Where a pick list is used: by the stats and features of classes, and by the fields of entry types. */
export function enumListUsages(
  entries: Iterable<EntryRow>,
  schemas: Iterable<Schema>,
  listId: string,
): EnumListUsage[] {
  const usages: EnumListUsage[] = [];
  for (const { type, entry } of entries) {
    if (type !== "class") continue;
    const classId = entryIdOf(entry["id"]);
    const owner = { classId, className: classNameOf(entry, classId) };
    const { stats, levels } = readClassDefinition(entry);
    for (const { key, label, type: statType, list } of stats) {
      if (list !== listId || (statType !== "enum" && statType !== "enum_list")) continue;
      usages.push({ kind: "class-stat", ...owner, statKey: key, statLabel: label, detail: `stat: ${label}` });
    }
    for (const [index, level] of levels.entries()) {
      for (const feature of level.features) {
        if (!("list" in feature) || feature.list !== listId) continue;
        const detail = `level ${index + 1}: ${whatFeatureReads(feature)}`;
        usages.push({ kind: "class-feature", ...owner, featureId: feature.id, level: index + 1, detail });
      }
    }
  }
  for (const schema of schemas) {
    for (const field of schema.fields) {
      if ((field.type !== "enum" && field.type !== "enum_list") || field.source !== listId) continue;
      usages.push({
        kind: "schema-field",
        schemaId: schema.id,
        schemaName: schema.name,
        fieldId: field.id,
        fieldName: field.name,
        detail: `field: ${field.id}`,
      });
    }
  }
  return usages;
}

function whatFeatureReads(feature: Extract<ClassFeature, { list: string }>): string {
  const values = (count: number) => counted(count, "value");
  if (feature.type === "add_enum_values") return `adds ${values(feature.values.length)}`;
  if (feature.type === "choose_from_list") return `choose ${values(feature.count)} from the list`;
  return `choose ${feature.count} of ${values(feature.offered.length)}`;
}

/** The characters that carry class data of any kind. */
export function entriesWithClassData<Row extends EntryRow>(entries: Iterable<Row>): Row[] {
  const filled = (value: unknown) =>
    Array.isArray(value) ? value.length > 0 : isMapping(value) && Object.keys(value).length > 0;
  return [...entries].filter(
    ({ type, entry }) =>
      type === "character" &&
      (["classes", "class_stats", "class_values", "class_entries"].some((key) => filled(entry[key])) ||
        (entry["class_show_total"] ?? null) !== null),
  );
}

export function charactersHoldingClass<Row extends EntryRow>(
  rows: Iterable<Row>,
  classId: string,
): { character: Row }[] {
  return [...rows]
    .filter(({ entry }) =>
      listOrNone(entry["classes"]).some((row) => isMapping(row) && entryIdOf(row["class"]) === classId),
    )
    .map((character) => ({ character }));
}

function findAssignment(rows: readonly ClassRow[], assignmentId: string): ClassAssignment | undefined {
  return rows.find((row) => row.assignment?.id === assignmentId)?.assignment ?? undefined;
}

function levelsOf(assignment: ClassAssignment, ctx: ClassContext) {
  const entry = ctx.classes.get(classIdOf(assignment));
  return entry ? readClassDefinition(entry).levels : [];
}

function featureIdsOf(assignment: ClassAssignment, ctx: ClassContext): Set<string> {
  return new Set(levelsOf(assignment, ctx).flatMap((level) => level.features.map(({ id }) => id)));
}

function statKeysOf(assignment: ClassAssignment | null, ctx: ClassContext): string[] {
  const entry = assignment && ctx.classes.get(classIdOf(assignment));
  return entry ? readClassDefinition(entry).stats.map(({ key }) => key) : [];
}

/**
 * The assignments that some features of one assignment brought, and all that those brought in turn. Feature ids are
 * unique within one class only, as a copied class keeps them: so the assignment that answered counts too, where it is
 * known.
 */
function classesGrantedBy(
  rows: readonly ClassRow[],
  ctx: ClassContext,
  source: ClassAssignment,
  featureIds: ReadonlySet<string>,
): Set<string> {
  const granted = new Set<string>();
  const sources = [{ source, featureIds }];
  for (const { source: from, featureIds: features } of sources) {
    for (const { assignment } of rows) {
      if (!assignment?.via_feature || assignment.id === source.id || granted.has(assignment.id)) continue;
      if (!features.has(assignment.via_feature)) continue;
      if (assignment.via_assignment !== undefined && assignment.via_assignment !== from.id) continue;
      granted.add(assignment.id);
      sources.push({ source: assignment, featureIds: featureIdsOf(assignment, ctx) });
    }
  }
  return granted;
}

/** Drops the classes that one choice brought and that are no longer chosen, with what they brought. */
function withoutUnchosenClasses(
  character: FrontMatter,
  ctx: ClassContext,
  source: ClassAssignment,
  featureId: string,
  chosen: readonly string[],
): FrontMatter {
  const rows = readClassRows(character);
  const staying = rows.filter((row) => row.assignment && chosen.includes(classIdOf(row.assignment)));
  const others = rows.filter((row) => !staying.includes(row));
  const lost = classesGrantedBy(others, ctx, source, new Set([featureId]));
  if (lost.size === 0) return character;
  return withRows(
    character,
    rows.filter((row) => !row.assignment || !lost.has(row.assignment.id)),
  );
}

function withStoredAnswer(
  character: FrontMatter,
  assignmentId: string,
  featureId: string,
  answer: ClassChoiceAnswer | null,
): FrontMatter {
  return withRows(
    character,
    changeRow(readClassRows(character), assignmentId, (stored) => withAnswer(stored, featureId, answer)),
  );
}

function withAnswer(
  stored: Record<string, unknown>,
  featureId: string,
  answer: ClassChoiceAnswer | null,
): Record<string, unknown> {
  const choices = isMapping(stored["choices"]) ? stored["choices"] : {};
  return withKey(
    stored,
    "choices",
    filledRecord(Object.entries(withKey(choices, featureId, answer ?? undefined))),
  );
}

function changeRow(
  rows: readonly ClassRow[],
  assignmentId: string,
  change: (stored: Record<string, unknown>) => Record<string, unknown>,
): ClassRow[] {
  return rows.map((row) =>
    row.assignment?.id === assignmentId && isMapping(row.stored)
      ? { ...row, stored: change(row.stored) }
      : row,
  );
}

function withRows(character: FrontMatter, rows: readonly ClassRow[]): FrontMatter {
  return withKey(character, "classes", rows.length > 0 ? rows.map((row) => row.stored) : undefined);
}

/** A copy with the key set, or without it when the value is undefined; the same record when it had none anyway. */
function withKey(record: Record<string, unknown>, key: string, value: unknown): Record<string, unknown> {
  if (value !== undefined) return { ...record, [key]: value };
  if (!Object.hasOwn(record, key)) return record;
  return Object.fromEntries(Object.entries(record).filter(([name]) => name !== key));
}

/** A record of the fields, or undefined when there are none: an empty record is not stored. */
function filledRecord(fields: readonly (readonly [string, unknown])[]): Record<string, unknown> | undefined {
  return fields.length > 0 ? Object.fromEntries(fields) : undefined;
}
