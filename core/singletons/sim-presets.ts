// The named states from which a simulation can start: `_world/sim-presets.yaml`.
//
// The lenient reader shows what it can salvage. The strict one alone lets a save rewrite the file.

import path from "node:path";

import type { ByteToken } from "../../common/persistence.ts";
import type {
  SimPreset,
  SimPresetRelationship,
  SimPresetValues,
  VariableValues,
} from "../../common/world-settings.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { isNotFound } from "../base/file-presence.ts";
import { readPlainText } from "../base/plain-files.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { deriveUniqueId } from "./unique-id.ts";
import { yamlSettingsFile } from "./yaml-settings-file.ts";
import type { Change } from "./yaml-settings-file.ts";

/**
 * Written with each save and demanded by both readers: under any other number the list is shown
 * empty and the strict reader gives null.
 */
const CURRENT_VERSION = 1;
/**
 * These scopes hold one mapping for each subject, with the variables inside it. The global scope
 * has no subjects and holds its variables directly, so it is handled apart.
 */
const SUBJECT_SCOPES = ["perCharacter", "perFaction", "perPlace"] as const;

type SimPresetsAction =
  /** A preset with an empty id is new. */
  | { kind: "upsert"; preset: SimPreset }
  | { kind: "upsert-many"; presets: readonly SimPreset[] }
  | { kind: "delete"; id: string };

/**
 * Joins the two readers and the editing: `understand` gets the strict reader, `read` the lenient
 * one, and `apply` turns an action into the next list without touching the disk.
 */
export const simPresetsFile = yamlSettingsFile<SimPreset[], SimPresetsAction>({
  family: "sim-presets",
  empty: [],
  understand: knownPresets,
  documentOf: (presets) => ({ version: CURRENT_VERSION, presets }),
  apply: applySimPresetsAction,
  thing: "preset",
  read: listPresets,
  anchors: [{ arrayPath: "presets", anchorKey: "id", keyIsStableIdentity: false }],
});

// ---- Reading for display -----------------------------------------------------------------------------------

/** In display order. */
export async function listPresets(root: string): Promise<SimPreset[]> {
  let text: string;
  try {
    text = await readPlainText(path.join(root, singletonPath("sim-presets")));
  } catch (error) {
    // A world without the file is an ordinary case and gives an empty list silently. Other
    // failures give the same empty list, but leave a warning.
    if (!isNotFound(error)) warn(`read failed: ${messageOf(error)}`);
    return [];
  }
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    warn(`YAML parse failed: ${messageOf(error)}`);
    return [];
  }
  const problem = rootProblem(document);
  if (problem !== null) {
    warn(problem);
    return [];
  }
  // A map keeps the order of insertion, so the list follows the file. With the ids a, b, a the
  // result is the first a, then b; the last entry is dropped with a warning.
  const presets = new Map<string, SimPreset>();
  for (const [index, record] of presetRecords(document).entries()) {
    const preset = salvagedPreset(record, index);
    if (!preset) continue;
    if (presets.has(preset.id)) warn(`duplicate id "${preset.id}"; keeping first`);
    else presets.set(preset.id, preset);
  }
  return [...presets.values()];
}

/**
 * Null means that the root can be used. The version is compared strictly, so a quoted "1" counts
 * as unknown.
 */
function rootProblem(document: unknown): string | null {
  if (!isMapping(document)) return "root is not an object";
  if (document["version"] !== CURRENT_VERSION) return `unknown version ${String(document["version"])}`;
  return Array.isArray(document["presets"]) ? null : "presets is not an array";
}

/**
 * The cast checks nothing. Call it only after `rootProblem` has answered null for the same
 * document.
 */
const presetRecords = (document: unknown): unknown[] => (document as { presets: unknown[] }).presets;

/**
 * Only a missing id or name costs the whole entry, since it could then be neither addressed nor
 * shown by name. Damage further in is replaced by empty mappings or left out. `index` counts from
 * 0 and identifies an entry that has no usable id.
 */
function salvagedPreset(record: unknown, index: number): SimPreset | null {
  if (!isMapping(record)) {
    warn(`entry ${index} is not an object; dropped`);
    return null;
  }
  const { id, name, description } = record;
  if (typeof id !== "string" || id === "") {
    warn(`entry ${index} missing id; dropped`);
    return null;
  }
  if (typeof name !== "string" || name === "") {
    warn(`entry ${id} missing name; dropped`);
    return null;
  }
  return {
    id,
    name,
    values: salvagedValues(record["values"]),
    relationships: Object.fromEntries(
      Object.entries(mappingOf(record["relationships"])).flatMap(([key, row]) => {
        // An empty array makes `flatMap` leave the row out, so one bad relationship does not cost
        // the preset its others.
        const kept = salvagedRelationship(row);
        return kept ? [[key, kept]] : [];
      }),
    ),
    ...(typeof description === "string" && { description }),
  };
}

function salvagedValues(value: unknown): SimPresetValues {
  const scopes = mappingOf(value);
  // A subject whose values are no mapping stays, with nothing in it: `perCharacter: { ann: 3 }`
  // becomes `{ ann: {} }`.
  const bySubject = (scope: (typeof SUBJECT_SCOPES)[number]): Record<string, VariableValues> =>
    Object.fromEntries(
      Object.entries(mappingOf(scopes[scope])).map(([subject, values]) => [subject, mappingOf(values)]),
    );
  return {
    global: mappingOf(scopes["global"]),
    perCharacter: bySubject("perCharacter"),
    perFaction: bySubject("perFaction"),
    perPlace: bySubject("perPlace"),
  };
}

function salvagedRelationship(row: unknown): SimPresetRelationship | null {
  if (!isMapping(row) || typeof row["type"] !== "string" || typeof row["score"] !== "number") return null;
  const { type, score, notes } = row;
  return { type, score, ...(typeof notes === "string" && { notes }) };
}

/**
 * Turns whatever is no mapping, a missing field included, into an empty one, so callers can go on
 * without checks. The copy is shallow.
 */
function mappingOf(value: unknown): VariableValues {
  return isMapping(value) ? { ...value } : {};
}

function warn(problem: string): void {
  console.warn(`[devadidov] sim-presets: ${problem}`);
}

// ---- Reading for a save ------------------------------------------------------------------------------------

function knownPresets(document: unknown): SimPreset[] | null {
  if (rootProblem(document) !== null) return null;
  const presets = presetRecords(document).map(knownPreset);
  // One entry that is not fully understood makes the whole list null. Skipping it, as the display
  // does, would give a model that lacks something the file holds.
  if (!presets.every((preset) => preset !== null)) return null;
  // Ids a, b, a give a set of 2 against 3 presets, so the answer is null. Edits find a preset by
  // its id, and with duplicates it would not be clear which one is meant.
  const isUnique = new Set(presets.map(({ id }) => id)).size === presets.length;
  return isUnique ? presets : null;
}

/**
 * Rebuilds the preset from the fields it knows. Further fields do not make it fail, but they are
 * not part of the result.
 */
function knownPreset(record: unknown): SimPreset | null {
  if (!isMapping(record)) return null;
  const { id, name, values, relationships, description } = record;
  if (typeof id !== "string" || id === "" || typeof name !== "string" || name === "") return null;
  // The field may be missing, but a bare `description:` loads as null, which is neither missing
  // nor text, and is refused.
  if (description !== undefined && typeof description !== "string") return null;
  if (!isMapping(values) || !isMapping(values["global"])) return null;
  // Each scope must be present, even if empty, and each subject in it must hold a mapping. The
  // lenient reader would fill these gaps.
  for (const scope of SUBJECT_SCOPES) {
    const subjects = values[scope];
    if (!isMapping(subjects) || !Object.values(subjects).every(isMapping)) return null;
  }
  if (!isMapping(relationships)) return null;
  const rows = Object.entries(relationships).map(([key, row]) => [key, knownRelationship(row)] as const);
  if (rows.some(([, row]) => row === null)) return null;
  const { global, perCharacter, perFaction, perPlace } = values as unknown as SimPresetValues;
  return {
    id,
    name,
    values: { global, perCharacter, perFaction, perPlace },
    relationships: Object.fromEntries(rows) as Record<string, SimPresetRelationship>,
    ...(description !== undefined && { description }),
  };
}

function knownRelationship(row: unknown): SimPresetRelationship | null {
  if (!isMapping(row)) return null;
  const { type, score, notes } = row;
  // `typeof` also calls NaN and the infinities numbers, and YAML can express them, hence the
  // separate test.
  if (typeof type !== "string" || typeof score !== "number" || !Number.isFinite(score)) return null;
  if (notes !== undefined && typeof notes !== "string") return null;
  return { type, score, ...(notes !== undefined && { notes }) };
}

// ---- Editing -----------------------------------------------------------------------------------------------

function applySimPresetsAction(before: SimPreset[], action: SimPresetsAction): Change<SimPreset[]> | null {
  switch (action.kind) {
    case "delete": {
      const next = before.filter(({ id }) => id !== action.id);
      // Equal lengths mean that no preset had this id. Null then reports that there is nothing to
      // change.
      if (next.length === before.length) return null;
      return { next, removed: [{ arrayPath: "presets", anchorValue: action.id }] };
    }
    case "upsert":
      return { next: withPreset(before, action.preset) };
    case "upsert-many": {
      if (action.presets.length === 0) return null;
      // Each preset is placed in the list that the one before it produced, so of two with the same
      // id the later wins. `before` itself is never altered, and a throw midway leaves no
      // half-made list behind.
      const next = action.presets.reduce((presets, preset) => {
        // Only a single upsert may leave the id empty and have one derived.
        if (typeof preset.id !== "string" || preset.id === "") {
          throw new Error("sim-presets: a preset saved with others names its key");
        }
        return withPreset(presets, preset);
      }, before);
      return { next };
    }
  }
}

function withPreset(presets: SimPreset[], preset: SimPreset): SimPreset[] {
  // Comes first because a new id is derived from the name. `upsertPreset` makes the same check,
  // but an action applied by another road does not pass through it.
  refuseWithoutName(preset);
  const { name, values, relationships, description } = preset;
  const id = preset.id === "" ? deriveUniqueId(name, presets, "preset") : preset.id;
  // Takes over the known fields only. An empty description is left out altogether, so clearing the
  // text removes the field.
  const next: SimPreset = { id, name, values, relationships, ...(description && { description }) };
  const place = presets.findIndex((one) => one.id === id);
  // A known id is replaced where it stands, so editing does not move a preset; a new one goes to
  // the end. Both branches make a new array.
  return place < 0 ? [...presets, next] : presets.with(place, next);
}

function refuseWithoutName(preset: Partial<SimPreset>): void {
  if (typeof preset.name !== "string" || preset.name.trim() === "") {
    throw new Error("sim-presets: name is required");
  }
}

/** Answers the presets after the save, and throws when it was refused. `expected` is the token the edit began with. */
export async function upsertPreset(
  root: string,
  preset: SimPreset,
  expected?: ByteToken,
): Promise<SimPreset[]> {
  // Refuses a nameless preset before the change of the file is even begun.
  refuseWithoutName(preset);
  return simPresetsFile.change(root, { kind: "upsert", preset }, expected);
}

export function deletePreset(root: string, id: string, expected?: ByteToken): Promise<SimPreset[]> {
  return simPresetsFile.change(root, { kind: "delete", id }, expected);
}
