// A world's variables, `_world/variables.yaml`: game state that quests, dialogues and simulations refer to by name.
//
// Two readers judge the file. The lenient one shows what it can. The strict one alone lets a save rewrite the file, as
// every save writes the whole file from its answer and would delete what that lacks.

import path from "node:path";

import type { ByteToken } from "../../common/persistence.ts";
import {
  defaultMatchesType,
  VARIABLE_ELEMENT_TYPES,
  VARIABLE_SCOPES,
  VARIABLE_TYPES,
  type Variable,
} from "../../common/world-settings.ts";
import { hasText, isMapping, isOneOf } from "../../common/unknown-values.ts";
import { isNotFound } from "../base/file-presence.ts";
import { readPlainText } from "../base/plain-files.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { loadSettings, yamlSettingsFile } from "./yaml-settings-file.ts";
import type { Change } from "./yaml-settings-file.ts";

/**
 * Compared with `===`: a file whose version is missing or is the text "1" cannot be saved over,
 * and the screens show it as an empty list.
 */
const CURRENT_VERSION = 1;

/**
 * The types vouch for nothing at run time. An action can come from the page as it is, so
 * applyVariablesAction checks the variable it carries before using it.
 */
type VariablesAction =
  | { kind: "upsert"; variable: Variable }
  | { kind: "upsert-many"; variables: readonly Variable[] }
  | { kind: "delete"; name: string }
  /** Puts a variable back that was taken out; at the end without a whole-number position. */
  | { kind: "insert"; variable: Variable; position?: number };

/**
 * A save passes the answer of `understand` to `apply` and writes `documentOf` of the result.
 * `empty` is the starting list for a world without the file.
 */
export const variablesFile = yamlSettingsFile<Variable[], VariablesAction>({
  family: "variables",
  empty: [],
  // One bad entry spoils the whole answer. With three good variables and one without a scope, the
  // three alone would be written and the fourth lost, so null refuses the save. An empty list is
  // understood and can be added to.
  understand(document) {
    if (!isMapping(document) || document["version"] !== CURRENT_VERSION) return null;
    if (!Array.isArray(document["variables"])) return null;
    const { kept, dropped } = sortOut(document["variables"]);
    return dropped.length === 0 ? kept : null;
  },
  documentOf: (variables) => ({ version: CURRENT_VERSION, variables }),
  apply: applyVariablesAction,
  intent: "Save world variables",
  read: listVariables,
  // The screen fixes the name of an existing variable, but a hand may edit the file: a vanished name may be a rename.
  anchors: [{ arrayPath: "variables", anchorKey: "name", keyIsStableIdentity: false }],
});

// ---- One variable ------------------------------------------------------------------------------------------

type VariableVerdict = { ok: true; variable: Variable } | { ok: false; name: string; reason: string };

/** The variable with nothing but its own keys, or why it is none. */
function validateVariable(candidate: unknown): VariableVerdict {
  if (typeof candidate !== "object" || candidate === null) {
    return { ok: false, name: "<unnamed>", reason: "not an object" };
  }
  const record = candidate as Record<string, unknown>;
  const reason = variableProblem(record);
  if (reason !== null) {
    return { ok: false, name: hasText(record["name"]) ? record["name"] : "<unnamed>", reason };
  }
  // The cast and each `!` below rest on variableProblem, which has checked the fields that this
  // type requires.
  const { name, type, scope, values, target_type, element_type, element_target_type } =
    record as unknown as Variable;
  const variable: Variable = { name, type, scope };
  // Compared with undefined, as a default of 0, false or "" is a real value that a test for truth
  // would lose.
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

/**
 * Answers the first problem it meets, or null. The type is settled before the fields that depend
 * on it.
 */
function variableProblem(record: Record<string, unknown>): string | null {
  const { name, type, scope, values, element_type: elementType, category } = record;
  if (typeof name !== "string" || !/^[a-z][a-z0-9_]*$/.test(name)) return "name must match ^[a-z][a-z0-9_]*$";
  if (!isOneOf(VARIABLE_TYPES, type)) return `unknown type "${String(type)}"`;
  if (!isOneOf(VARIABLE_SCOPES, scope)) return `unknown scope "${String(scope)}"`;
  // `every` is true for an empty list, hence the separate test of the length.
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
  // Comes after the check of `values`, so an enum's default is never compared with choices that
  // are missing or no list.
  if (!defaultMatchesType(record["default"], record as Pick<Variable, "type" | "values">)) {
    return `default value does not match type ${type}`;
  }
  // A bare `category:` in YAML is null, not undefined, and is turned down here.
  if (category !== undefined && !hasText(category)) return "category must be a non-empty string when set";
  return null;
}

// ---- Reading -----------------------------------------------------------------------------------------------

/** In display order. Every doubt gives an empty list and a line in the log. */
export async function listVariables(root: string): Promise<Variable[]> {
  const file = path.join(root, singletonPath("variables"));
  const empty = (...warning: unknown[]): Variable[] => {
    if (warning.length > 0) console.warn(...warning);
    return [];
  };
  let text: string;
  try {
    text = await readPlainText(file);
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
  // A top-level list passes here, as an array is an object too. It has no `version`, so the next
  // test stops it as version undefined.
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
  // The same sorting as in `understand`, but here the good entries are shown and the rest are
  // named in the log.
  const { kept, dropped } = sortOut(variables);
  if (dropped.length > 0) {
    const entries = dropped.length === 1 ? "entry" : "entries";
    console.warn(
      `[devadidov] variables: dropped ${dropped.length} malformed ${entries}: ${dropped.join(", ")}`,
    );
  }
  return kept;
}

/**
 * First come, first kept: gold, hp, gold gives the first gold and hp, and the second gold goes to
 * `dropped`. The Map keeps the order of the file, which is the order on display.
 */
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

function applyVariablesAction(before: Variable[], action: VariablesAction): Change<Variable[]> | null {
  // Each variable goes into the list that the one before it left, so of two with one name the
  // later wins. An invalid one throws before anything is saved, and the whole batch is refused.
  if (action.kind === "upsert-many") {
    if (action.variables.length === 0) return null;
    return {
      next: action.variables.reduce(
        (variables, variable) => withVariable(variables, acceptedVariable(variable)),
        before,
      ),
    };
  }
  if (action.kind === "delete") {
    const next = before.filter(({ name }) => name !== action.name);
    // An unknown name changes nothing, and null keeps the file from being written.
    if (next.length === before.length) return null;
    // Marks the deletion as intended, so that what this version does not know inside that entry
    // may go with it.
    return { next, removed: [{ arrayPath: "variables", anchorValue: action.name }] };
  }
  const variable = acceptedVariable(action.variable);
  if (action.kind !== "insert") return { next: withVariable(before, variable) };
  // Putting back must not overwrite: a variable that has this name by now would be lost.
  if (before.some(({ name }) => name === variable.name)) {
    throw new Error(`a variable called "${variable.name}" already exists, so it was not put back`);
  }
  const { position } = action;
  // With three variables, position 7 becomes 3, -2 becomes 0, and 1.5 or no position gives 3, the
  // end.
  const place = Number.isInteger(position) ? Math.min(Math.max(position!, 0), before.length) : before.length;
  return { next: before.toSpliced(place, 0, variable) };
}

/** In the place of the variable of that name, or at the end. */
function withVariable(variables: Variable[], variable: Variable): Variable[] {
  // Both branches build a new array. `change` still needs the old one for the merge, and for a
  // world without the file that is the shared `empty` list, which must stay empty.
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
  return variablesFile.change(root, { kind: "upsert", variable: accepted }, expected);
}

/**
 * A name that is not in the list leads to no save and answers the list as it was read.
 */
export function deleteVariable(root: string, name: string, expected?: ByteToken): Promise<Variable[]> {
  return variablesFile.change(root, { kind: "delete", name }, expected);
}
