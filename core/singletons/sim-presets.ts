// The named states from which a simulation can start: `_world/sim-presets.yaml`.
//
// The lenient reader shows what it can salvage. The strict one models the file for the merge, and it alone lets a save
// rewrite it; so every text that a save lands must pass it too, or that save would be the last.

import { readFile } from "node:fs/promises";
import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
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
import { SIM_PRESET_ANCHORS } from "../formats/preserve-unknown-content.ts";
import type { AuthorisedDeletion } from "../formats/preserve-unknown-content.ts";
import { loadSettings, mergedSettingsText } from "./settings-yaml.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { requirePriorOfDecision, saveSingleton, tokenOfExpectedPrior } from "../saving/singleton-save.ts";
import {
  expectedPriorFrom,
  SingletonWriteRefused,
  writablePriorFromBytes,
} from "../formats/singleton-write-gate.ts";
import type { WritablePrior } from "../formats/singleton-write-gate.ts";
import { deriveUniqueId } from "./unique-id.ts";

const LABEL = "sim presets";
const CURRENT_VERSION = 1;
const SUBJECT_SCOPES = ["perCharacter", "perFaction", "perPlace"] as const;
const UNREADABLE_PRESET =
  "the preset being saved is not one this version could read back, so writing it would leave a file the next save must refuse";

export interface SimPresetsFile {
  version: typeof CURRENT_VERSION;
  /** In display order. */
  presets: SimPreset[];
}

export type SimPresetsAction =
  /** A preset with an empty id is new. */
  | { kind: "upsert"; preset: SimPreset }
  | { kind: "upsert-many"; presets: readonly SimPreset[] }
  | { kind: "delete"; id: string };

export interface AppliedSimPresets {
  file: SimPresetsFile;
  authorisedDeletions: AuthorisedDeletion[];
}

// ---- Reading for display -----------------------------------------------------------------------------------

export async function listPresets(root: string): Promise<SimPreset[]> {
  return (await readPresetsFile(root)).presets;
}

async function readPresetsFile(root: string): Promise<SimPresetsFile> {
  let text: string;
  try {
    text = await readFile(targetOf(root), "utf8");
  } catch (error) {
    if (!isNotFound(error)) warn(`read failed: ${messageOf(error)}`);
    return emptyFile();
  }
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    warn(`YAML parse failed: ${messageOf(error)}`);
    return emptyFile();
  }
  const problem = rootProblem(document);
  if (problem !== null) {
    warn(problem);
    return emptyFile();
  }
  const presets = new Map<string, SimPreset>();
  for (const [index, record] of presetRecords(document).entries()) {
    const preset = salvagedPreset(record, index);
    if (!preset) continue;
    if (presets.has(preset.id)) warn(`duplicate id "${preset.id}"; keeping first`);
    else presets.set(preset.id, preset);
  }
  return { version: CURRENT_VERSION, presets: [...presets.values()] };
}

function rootProblem(document: unknown): string | null {
  if (!isMapping(document)) return "root is not an object";
  if (document["version"] !== CURRENT_VERSION) return `unknown version ${String(document["version"])}`;
  return Array.isArray(document["presets"]) ? null : "presets is not an array";
}

const presetRecords = (document: unknown): unknown[] => (document as { presets: unknown[] }).presets;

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
        const kept = salvagedRelationship(row);
        return kept ? [[key, kept]] : [];
      }),
    ),
    ...(typeof description === "string" && { description }),
  };
}

function salvagedValues(value: unknown): SimPresetValues {
  const scopes = mappingOf(value);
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

function mappingOf(value: unknown): VariableValues {
  return isMapping(value) ? { ...value } : {};
}

function warn(problem: string): void {
  console.warn(`[devadidov] sim-presets: ${problem}`);
}

// ---- Reading for a save ------------------------------------------------------------------------------------

/** What this version models of the file, or null when a modelled part is not as it should be. */
export function parseSimPresetsStrict(bytes: string): SimPresetsFile | null {
  let document: unknown;
  try {
    document = loadSettings(bytes);
  } catch {
    return null;
  }
  if (document === null) return emptyFile();
  if (rootProblem(document) !== null) return null;
  const presets = presetRecords(document).map(knownPreset);
  if (!presets.every((preset) => preset !== null)) return null;
  const isUnique = new Set(presets.map(({ id }) => id)).size === presets.length;
  return isUnique ? { version: CURRENT_VERSION, presets } : null;
}

function knownPreset(record: unknown): SimPreset | null {
  if (!isMapping(record)) return null;
  const { id, name, values, relationships, description } = record;
  if (typeof id !== "string" || id === "" || typeof name !== "string" || name === "") return null;
  if (description !== undefined && typeof description !== "string") return null;
  if (!isMapping(values) || !isMapping(values["global"])) return null;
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
  if (typeof type !== "string" || typeof score !== "number" || !Number.isFinite(score)) return null;
  if (notes !== undefined && typeof notes !== "string") return null;
  return { type, score, ...(notes !== undefined && { notes }) };
}

// ---- Editing -----------------------------------------------------------------------------------------------

/** Answers null when the action changes nothing; throws for a preset that could not be read back. */
export function applySimPresetsAction(
  root: string,
  file: SimPresetsFile,
  action: SimPresetsAction,
): AppliedSimPresets | null {
  switch (action.kind) {
    case "delete": {
      const presets = file.presets.filter(({ id }) => id !== action.id);
      if (presets.length === file.presets.length) return null;
      return {
        file: { version: CURRENT_VERSION, presets },
        authorisedDeletions: [{ arrayPath: "presets", anchorValue: action.id }],
      };
    }
    case "upsert":
      return { file: withPreset(root, file, action.preset), authorisedDeletions: [] };
    case "upsert-many": {
      if (action.presets.length === 0) return null;
      const next = action.presets.reduce((before, preset) => {
        if (typeof preset.id !== "string" || preset.id === "") {
          throw new Error("sim-presets: a preset saved with others names its key");
        }
        return withPreset(root, before, preset);
      }, file);
      return { file: next, authorisedDeletions: [] };
    }
  }
}

function withPreset(root: string, file: SimPresetsFile, preset: SimPreset): SimPresetsFile {
  refuseWithoutName(preset);
  const { name, values, relationships, description } = preset;
  const id = preset.id === "" ? deriveUniqueId(name, file.presets, "preset") : preset.id;
  const next: SimPreset = { id, name, values, relationships, ...(description && { description }) };
  const place = file.presets.findIndex((one) => one.id === id);
  const presets = place < 0 ? [...file.presets, next] : file.presets.with(place, next);
  const proposed: SimPresetsFile = { version: CURRENT_VERSION, presets };
  if (!canBeReadBack(proposed)) throw new SingletonWriteRefused(LABEL, targetOf(root), UNREADABLE_PRESET);
  return proposed;
}

function refuseWithoutName(preset: Partial<SimPreset>): void {
  if (typeof preset.name !== "string" || preset.name.trim() === "") {
    throw new Error("sim-presets: name is required");
  }
}

function canBeReadBack(file: SimPresetsFile): boolean {
  try {
    return parseSimPresetsStrict(fileText(file)) !== null;
  } catch {
    // The writer refuses what YAML has no form for, such as a missing value.
    return false;
  }
}

/** Answers the presets after the save, and throws when it was refused. `expected` is the token the edit began with. */
export async function upsertPreset(
  root: string,
  preset: SimPreset,
  expected?: ByteToken,
): Promise<SimPreset[]> {
  refuseWithoutName(preset);
  return editPresets(root, { kind: "upsert", preset }, expected);
}

export function deletePreset(root: string, id: string, expected?: ByteToken): Promise<SimPreset[]> {
  return editPresets(root, { kind: "delete", id }, expected);
}

async function editPresets(
  root: string,
  action: SimPresetsAction,
  expected: ByteToken | undefined,
): Promise<SimPreset[]> {
  const target = targetOf(root);
  const prior = await requirePriorOfDecision(target, LABEL, parseSimPresetsStrict, expected);
  const file = fileOf(prior);
  const applied = applySimPresetsAction(root, file, action);
  if (!applied) return file.presets;
  await writePresetsFile(root, applied.file, "refuse", expectedPriorFrom(prior), applied.authorisedDeletions);
  return applied.file.presets;
}

/** The text that the action lands over the prior text; null when it changes nothing. */
export function planSimPresetsAction(
  root: string,
  prior: string | null,
  action: SimPresetsAction,
): string | null {
  const gate = writablePriorFromBytes(prior, targetOf(root), LABEL, parseSimPresetsStrict);
  const applied = applySimPresetsAction(root, fileOf(gate), action);
  return applied && prepareSimPresetsBytes(root, prior, applied.file, applied.authorisedDeletions);
}

export function prepareSimPresetsBytes(
  root: string,
  prior: string | null,
  file: SimPresetsFile,
  authorisedDeletions: readonly AuthorisedDeletion[] = [],
): string {
  const refusal = (why: string) => new SingletonWriteRefused(LABEL, targetOf(root), why);
  const bytes = mergedSettingsText({
    prior,
    next: file,
    write: fileText,
    known: parseSimPresetsStrict,
    refuse: (problem) =>
      refusal(
        problem.kind === "unplaceable"
          ? problem.reason
          : "the file on disk is no longer one this version can safely rewrite, so nothing can be preserved from it",
      ),
    anchors: SIM_PRESET_ANCHORS,
    authorisedDeletions,
  });
  // The merge puts back what a newer version wrote into a relationship, even when that relationship was just removed.
  // Such a half row would lock the file against every later save.
  if (parseSimPresetsStrict(bytes) === null) throw refusal(UNREADABLE_PRESET);
  return bytes;
}

async function writePresetsFile(
  root: string,
  file: SimPresetsFile,
  onRefusal: "refuse" | "skip",
  expectedPrior: ExpectedPrior,
  authorisedDeletions: readonly AuthorisedDeletion[] = [],
): Promise<void> {
  await saveSingleton(root, {
    family: "sim-presets",
    label: LABEL,
    intent: "Save sim presets",
    subsystem: "sim-presets:save",
    onRefusal,
    expected: tokenOfExpectedPrior(expectedPrior),
    prepare: (prior) => prepareSimPresetsBytes(root, prior, file, authorisedDeletions),
  });
}

function fileText(file: SimPresetsFile): string {
  return yamlCompat.dump(file, { lineWidth: 100, noRefs: true });
}

function fileOf(prior: WritablePrior<SimPresetsFile>): SimPresetsFile {
  return prior.kind === "absent" ? emptyFile() : prior.value;
}

function emptyFile(): SimPresetsFile {
  return { version: CURRENT_VERSION, presets: [] };
}

function targetOf(root: string): string {
  return path.join(root, singletonPath("sim-presets"));
}
