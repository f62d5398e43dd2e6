// What the name generator builds the names of each culture from: `_world/name-patterns.yaml`.

import type { ByteToken } from "../../common/persistence.ts";
import {
  MAX_NAME_PATTERN_STEPS,
  type NamePatterns,
  type NamePatternStep,
} from "../../common/world-settings.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { documentToShow, yamlSettingsFile } from "./yaml-settings-file.ts";
import type { Change } from "./yaml-settings-file.ts";

const CURRENT_VERSION = 1;
const MAX_TEXT = 200;

/** Structures by culture id, in file order. A culture may be called `constructor`, so this is no plain record. */
type Structures = ReadonlyMap<string, readonly NamePatternStep[]>;

/** Sets one culture's structure, or follows a culture whose entry got a new id. */
interface NamePatternsAction {
  culture?: unknown;
  steps?: unknown;
  renameCulture?: unknown;
}

export const namePatternsFile = yamlSettingsFile<Structures, NamePatternsAction>({
  family: "name-patterns",
  empty: new Map(),
  understand(document) {
    if (!isMapping(document)) return null;
    if (Object.hasOwn(document, "version") && document["version"] !== CURRENT_VERSION) return null;
    if (!Object.hasOwn(document, "patterns")) return new Map();
    const patterns = document["patterns"];
    if (!isMapping(patterns)) return null;
    const structures = readableStructures(patterns);
    return structures.size === Object.keys(patterns).length ? structures : null;
  },
  documentOf: (structures) => ({ version: CURRENT_VERSION, patterns: Object.fromEntries(structures) }),
  actionIn: ({ culture, steps, renameCulture }) => ({ culture, steps, renameCulture }),
  apply(before, { culture, steps, renameCulture }, refusal) {
    if (renameCulture !== undefined) return withCultureRenamed(before, renameCulture, refusal);
    const structure = structureOf(steps);
    if (!isCultureId(culture) || !structure) throw refusal("the structure is not one Tavro can save");
    const next = new Map(before);
    // Without steps the culture leaves the file.
    if (structure.length > 0) next.set(culture, structure);
    else next.delete(culture);
    return { next };
  },
  intent: ({ culture }) => `Remember the name structure for ${String(culture)}`,
  subsystem: "name-patterns:set",
  read: readNamePatterns,
  lineWidth: 120,
  unplaceable: (reason) => `the existing file carries content this version cannot place (${reason})`,
});

const isCultureId = (value: unknown): value is string =>
  typeof value === "string" && /^[A-Za-z0-9_-]{1,128}$/.test(value);

const isStepText = (value: unknown): value is string =>
  typeof value === "string" && value.trim() !== "" && value.length <= MAX_TEXT;

/** The steps with nothing but their own keys, or null when they are no structure. */
function structureOf(value: unknown): NamePatternStep[] | null {
  if (!Array.isArray(value) || value.length > MAX_NAME_PATTERN_STEPS) return null;
  const steps = value.map(stepOf);
  return steps.every((step) => step !== null) ? steps : null;
}

function stepOf(value: unknown): NamePatternStep | null {
  if (!isMapping(value)) return null;
  const { kind, text, culture, label } = value;
  if (kind === "text" && isStepText(text)) return { kind, text };
  if (kind === "list" && isCultureId(culture) && isStepText(label)) return { kind, culture, label };
  return null;
}

function readableStructures(patterns: Record<string, unknown>): Map<string, NamePatternStep[]> {
  const structures = new Map<string, NamePatternStep[]>();
  for (const [culture, value] of Object.entries(patterns)) {
    const steps = isCultureId(culture) ? structureOf(value) : null;
    if (steps) structures.set(culture, steps);
  }
  return structures;
}

/** For display: takes what it can read. */
async function readNamePatterns(root: string): Promise<NamePatterns> {
  const document = await documentToShow(root, "name-patterns");
  const patterns = isMapping(document) ? document["patterns"] : null;
  return isMapping(patterns) ? Object.fromEntries(readableStructures(patterns)) : {};
}

/** Null when nothing mentions the culture. */
function withCultureRenamed(
  before: Structures,
  renameCulture: unknown,
  refusal: (why: string) => Error,
): Change<Structures> | null {
  const { from, to } = isMapping(renameCulture) ? renameCulture : {};
  if (!isCultureId(from) || !isCultureId(to) || from === to) {
    throw refusal("a culture rename names its old file name and a different new one");
  }
  const mentions = (step: NamePatternStep): boolean => step.kind === "list" && step.culture === from;
  if (!before.has(from) && ![...before.values()].some((steps) => steps.some(mentions))) return null;

  const next = new Map<string, readonly NamePatternStep[]>();
  for (const [culture, steps] of before) {
    // The renamed culture brings its own structure along, over one that was left under the new id.
    if (culture === to && before.has(from)) continue;
    const renamed = steps.map((step) => (mentions(step) ? { ...step, culture: to } : step));
    next.set(culture === from ? to : culture, renamed);
  }
  return { next };
}

/** Throws when the save was refused. `expected` is the token the edit began with. */
export async function setNamePattern(
  root: string,
  culture: string,
  steps: readonly unknown[],
  expected?: ByteToken,
): Promise<void> {
  await namePatternsFile.change(root, { culture, steps }, expected);
}
