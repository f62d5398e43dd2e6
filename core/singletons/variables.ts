// A world's variables, `_world/variables.yaml`: game state that quests, dialogues and simulations refer to by name.
//
// Two readers judge the file. The lenient one shows what it can. The strict one alone lets a save rewrite the file, as
// every save writes the whole file from its answer and would delete what that lacks.

import { readFile } from "node:fs/promises";
import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import {
  defaultMatchesType,
  VARIABLE_ELEMENT_TYPES,
  VARIABLE_SCOPES,
  VARIABLE_TYPES,
  type Variable,
} from "../../common/world-settings.ts";
import { hasText, isMapping, isOneOf } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { isNotFound } from "../base/file-presence.ts";
import { VARIABLES_ANCHORS } from "../formats/preserve-unknown-content.ts";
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

const LABEL = "variables";
const CURRENT_VERSION = 1;

export interface VariablesFile {
  version: typeof CURRENT_VERSION;
  /** In display order. */
  variables: Variable[];
}

export type VariablesAction =
  | { kind: "upsert"; variable: Variable }
  | { kind: "upsert-many"; variables: readonly Variable[] }
  | { kind: "delete"; name: string }
  /** Puts a variable back that was taken out; at the end without a whole-number position. */
  | { kind: "insert"; variable: Variable; position?: number };

export interface AppliedVariables {
  file: VariablesFile;
  authorisedDeletions: AuthorisedDeletion[];
}

// ---- One variable ------------------------------------------------------------------------------------------

export type VariableVerdict = { ok: true; variable: Variable } | { ok: false; name: string; reason: string };

/** The variable with nothing but its own keys, or why it is none. */
export function validateVariable(candidate: unknown): VariableVerdict {
  if (typeof candidate !== "object" || candidate === null) {
    return { ok: false, name: "<unnamed>", reason: "not an object" };
  }
  const record = candidate as Record<string, unknown>;
  const reason = variableProblem(record);
  if (reason !== null) {
    return { ok: false, name: hasText(record["name"]) ? record["name"] : "<unnamed>", reason };
  }
  const { name, type, scope, values, target_type, element_type, element_target_type } =
    record as unknown as Variable;
  const variable: Variable = { name, type, scope };
  if (record["default"] !== undefined) variable.default = record["default"];
  if (hasText(record["category"])) variable.category = record["category"];
  if (type === "enum") variable.values = [...values!];
  if (type === "entry-reference") variable.target_type = target_type!;
  if (type === "list" || type === "set") {
    variable.element_type = element_type!;
    if (element_type === "entry-reference") variable.element_target_type = element_target_type!;
  }
  return { ok: true, variable };
}

function variableProblem(record: Record<string, unknown>): string | null {
  const { name, type, scope, values, element_type: elementType, category } = record;
  if (typeof name !== "string" || !/^[a-z][a-z0-9_]*$/.test(name)) return "name must match ^[a-z][a-z0-9_]*$";
  if (!isOneOf(VARIABLE_TYPES, type)) return `unknown type "${String(type)}"`;
  if (!isOneOf(VARIABLE_SCOPES, scope)) return `unknown scope "${String(scope)}"`;
  if (type === "enum" && !(Array.isArray(values) && values.length > 0 && values.every(hasText))) {
    return "a choice variable needs at least one choice, none blank";
  }
  if (type === "entry-reference" && !hasText(record["target_type"])) {
    return "entry-reference type requires target_type: string";
  }
  if (type === "list" || type === "set") {
    if (!isOneOf(VARIABLE_ELEMENT_TYPES, elementType)) {
      return `${type} type requires element_type: ${VARIABLE_ELEMENT_TYPES.join(" | ")}`;
    }
    if (elementType === "entry-reference" && !hasText(record["element_target_type"])) {
      return "list/set with element_type entry-reference requires element_target_type: string";
    }
  }
  if (!defaultMatchesType(record["default"], record as Pick<Variable, "type" | "values">)) {
    return `default value does not match type ${type}`;
  }
  if (category !== undefined && !hasText(category)) return "category must be a non-empty string when set";
  return null;
}

// ---- Reading -----------------------------------------------------------------------------------------------

export async function listVariables(root: string): Promise<Variable[]> {
  return (await readVariablesFile(root)).variables;
}

/** For display. Every doubt gives an empty file and a line in the log. */
async function readVariablesFile(root: string): Promise<VariablesFile> {
  const file = targetOf(root);
  const empty = (...warning: unknown[]): VariablesFile => {
    if (warning.length > 0) console.warn(...warning);
    return { version: CURRENT_VERSION, variables: [] };
  };
  let text: string;
  try {
    text = await readFile(file, "utf8");
  } catch (error) {
    return isNotFound(error) ? empty() : empty(`[devadidov] variables read failed (${file}):`, error);
  }
  let document: unknown;
  try {
    document = loadSettings(text);
  } catch (error) {
    return empty(`[devadidov] variables: YAML parse failed; treating as empty (${file}):`, error);
  }
  if (document === null) return empty();
  if (typeof document !== "object") {
    return empty("[devadidov] variables: top-level is not an object; treating as empty");
  }
  const { version, variables } = document as Record<string, unknown>;
  if (version !== CURRENT_VERSION) {
    return empty(`[devadidov] variables: unknown version ${String(version)}; treating as empty`);
  }
  if (!Array.isArray(variables)) {
    return empty("[devadidov] variables: `variables` is not an array; treating as empty");
  }
  const { kept, dropped } = sortOut(variables);
  if (dropped.length > 0) {
    const entries = dropped.length === 1 ? "entry" : "entries";
    console.warn(
      `[devadidov] variables: dropped ${dropped.length} malformed ${entries}: ${dropped.join(", ")}`,
    );
  }
  return { version: CURRENT_VERSION, variables: kept };
}

/** The file, or null unless this version understands every record of it. */
export function parseVariablesStrict(bytes: string): VariablesFile | null {
  let document: unknown;
  try {
    document = loadSettings(bytes);
  } catch {
    return null;
  }
  if (document === null) return { version: CURRENT_VERSION, variables: [] };
  if (!isMapping(document) || document["version"] !== CURRENT_VERSION) return null;
  const variables = document["variables"];
  if (!Array.isArray(variables)) return null;
  const { kept, dropped } = sortOut(variables);
  return dropped.length === 0 ? { version: CURRENT_VERSION, variables: kept } : null;
}

function sortOut(records: readonly unknown[]): { kept: Variable[]; dropped: string[] } {
  const kept = new Map<string, Variable>();
  const dropped: string[] = [];
  for (const record of records) {
    const verdict = validateVariable(record);
    if (!verdict.ok) dropped.push(`${verdict.name} (${verdict.reason})`);
    else if (kept.has(verdict.variable.name)) {
      dropped.push(`${verdict.variable.name} (duplicate name within file)`);
    } else kept.set(verdict.variable.name, verdict.variable);
  }
  return { kept: [...kept.values()], dropped };
}

// ---- Editing -----------------------------------------------------------------------------------------------

/** Answers null when the action changes nothing. */
export function applyVariablesAction(file: VariablesFile, action: VariablesAction): AppliedVariables | null {
  if (action.kind === "upsert-many") {
    if (action.variables.length === 0) return null;
    const variables = action.variables.reduce(
      (before, variable) => withVariable(before, acceptedVariable(variable)),
      file.variables,
    );
    return edited(variables);
  }
  if (action.kind === "delete") {
    const variables = file.variables.filter(({ name }) => name !== action.name);
    if (variables.length === file.variables.length) return null;
    return edited(variables, [{ arrayPath: "variables", anchorValue: action.name }]);
  }
  const variable = acceptedVariable(action.variable);
  if (action.kind !== "insert") return edited(withVariable(file.variables, variable));
  if (file.variables.some(({ name }) => name === variable.name)) {
    throw new Error(`a variable called "${variable.name}" already exists, so it was not put back`);
  }
  const { position } = action;
  const end = file.variables.length;
  const place = Number.isInteger(position) ? Math.min(Math.max(position!, 0), end) : end;
  return edited(file.variables.toSpliced(place, 0, variable));
}

function edited(variables: Variable[], authorisedDeletions: AuthorisedDeletion[] = []): AppliedVariables {
  return { file: { version: CURRENT_VERSION, variables }, authorisedDeletions };
}

/** In the place of the variable of that name, or at the end. */
function withVariable(variables: Variable[], variable: Variable): Variable[] {
  const place = variables.findIndex(({ name }) => name === variable.name);
  return place < 0 ? [...variables, variable] : variables.with(place, variable);
}

function acceptedVariable(candidate: unknown): Variable {
  const verdict = validateVariable(candidate);
  if (verdict.ok) return verdict.variable;
  throw new Error(`[devadidov] upsertVariable: invalid variable "${verdict.name}": ${verdict.reason}`);
}

/** Answers the variables after the save, and throws when it was refused. `expected` is the token the edit began with. */
export async function upsertVariable(
  root: string,
  variable: unknown,
  expected?: ByteToken,
): Promise<Variable[]> {
  // Before anything is read: a mistyped variable is no matter of the file.
  const accepted = acceptedVariable(variable);
  return editVariables(root, { kind: "upsert", variable: accepted }, expected);
}

export function deleteVariable(root: string, name: string, expected?: ByteToken): Promise<Variable[]> {
  return editVariables(root, { kind: "delete", name }, expected);
}

async function editVariables(
  root: string,
  action: VariablesAction,
  expected: ByteToken | undefined,
): Promise<Variable[]> {
  const target = targetOf(root);
  const prior = await requirePriorOfDecision(target, LABEL, parseVariablesStrict, expected);
  const file = fileOf(prior);
  const applied = applyVariablesAction(file, action);
  if (!applied) return file.variables;
  await writeVariablesFile(
    root,
    applied.file,
    "refuse",
    expectedPriorFrom(prior),
    applied.authorisedDeletions,
  );
  return applied.file.variables;
}

/** The text that the action lands over the prior text; null when it changes nothing. */
export function planVariablesAction(
  root: string,
  prior: string | null,
  action: VariablesAction,
): string | null {
  const gate = writablePriorFromBytes(prior, targetOf(root), LABEL, parseVariablesStrict);
  const applied = applyVariablesAction(fileOf(gate), action);
  return applied && prepareVariablesBytes(root, prior, applied.file, applied.authorisedDeletions);
}

export function prepareVariablesBytes(
  root: string,
  prior: string | null,
  file: VariablesFile,
  authorisedDeletions: readonly AuthorisedDeletion[] = [],
): string {
  return mergedSettingsText({
    prior,
    next: file,
    write: (model) => yamlCompat.dump(model, { lineWidth: 100, noRefs: true }),
    known: parseVariablesStrict,
    refuse: (problem) =>
      new SingletonWriteRefused(
        LABEL,
        targetOf(root),
        problem.kind === "unplaceable"
          ? problem.reason
          : "the file on disk is no longer one this version can read, so nothing can be preserved from it",
      ),
    anchors: VARIABLES_ANCHORS,
    authorisedDeletions,
  });
}

async function writeVariablesFile(
  root: string,
  file: VariablesFile,
  onPreservationFailure: "refuse" | "skip",
  expectedPrior: ExpectedPrior,
  authorisedDeletions: readonly AuthorisedDeletion[] = [],
): Promise<void> {
  await saveSingleton(root, {
    family: "variables",
    label: LABEL,
    intent: "Save world variables",
    subsystem: "variables:save",
    onRefusal: onPreservationFailure,
    expected: tokenOfExpectedPrior(expectedPrior),
    prepare: (prior) => prepareVariablesBytes(root, prior, file, authorisedDeletions),
  });
}

function fileOf(prior: WritablePrior<VariablesFile>): VariablesFile {
  return prior.kind === "absent" ? { version: CURRENT_VERSION, variables: [] } : prior.value;
}

function targetOf(root: string): string {
  return path.join(root, singletonPath("variables"));
}
