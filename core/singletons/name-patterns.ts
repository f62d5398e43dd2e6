// What the name generator builds the names of each culture from: `_world/name-patterns.yaml`.

import { readFile } from "node:fs/promises";
import path from "node:path";

import type { ExpectedPrior } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import {
  MAX_NAME_PATTERN_STEPS,
  type NamePatterns,
  type NamePatternStep,
} from "../../common/world-settings.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { loadSettings, mergedSettingsText } from "./settings-yaml.ts";
import { singletonPath } from "../formats/singleton-keys.ts";
import { requirePriorOfDecision, saveSingleton, tokenOfExpectedPrior } from "../saving/singleton-save.ts";
import {
  expectedPriorFrom,
  SingletonWriteRefused,
  writablePriorFromBytes,
} from "../formats/singleton-write-gate.ts";

const LABEL = "name patterns";
const CURRENT_VERSION = 1;
const MAX_TEXT = 200;

/** Structures by culture id, in file order. A culture may be called `constructor`, so this is no plain record. */
type Structures = ReadonlyMap<string, readonly NamePatternStep[]>;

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

/** The structures, or null when this version cannot safely rewrite the file. */
export function parseNamePatternsStrict(bytes: string): Structures | null {
  let document: unknown;
  try {
    document = loadSettings(bytes);
  } catch {
    return null;
  }
  if (document === null) return new Map();
  if (!isMapping(document)) return null;
  if (Object.hasOwn(document, "version") && document["version"] !== CURRENT_VERSION) return null;
  if (!Object.hasOwn(document, "patterns")) return new Map();
  const patterns = document["patterns"];
  if (!isMapping(patterns)) return null;
  const structures = readableStructures(patterns);
  return structures.size === Object.keys(patterns).length ? structures : null;
}

function readableStructures(patterns: Record<string, unknown>): Map<string, NamePatternStep[]> {
  const structures = new Map<string, NamePatternStep[]>();
  for (const [culture, value] of Object.entries(patterns)) {
    const steps = isCultureId(culture) ? structureOf(value) : null;
    if (steps) structures.set(culture, steps);
  }
  return structures;
}

/** For display: takes what it can read. Never fails. */
export async function readNamePatterns(root: string): Promise<NamePatterns> {
  let text: string;
  try {
    text = await readFile(targetOf(root), "utf8");
  } catch {
    return {};
  }
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch {
    console.warn("[halvek] name patterns: unreadable file; treating as empty");
    return {};
  }
  const patterns = isMapping(document) ? document["patterns"] : null;
  return isMapping(patterns) ? Object.fromEntries(readableStructures(patterns)) : {};
}

/** The text that a save of one culture's structure lands. Without steps the culture leaves the file. */
export function prepareNamePatternsBytes(
  target: string,
  prior: string | null,
  culture: unknown,
  steps: unknown,
): string {
  const structure = structureOf(steps);
  if (!isCultureId(culture) || !structure) {
    throw new SingletonWriteRefused(LABEL, target, "the structure is not one Tavro can save");
  }
  const next = new Map(prior === null ? null : parseNamePatternsStrict(prior));
  if (structure.length > 0) next.set(culture, structure);
  else next.delete(culture);
  return fileTextOver(target, prior, next);
}

function fileTextOver(target: string, prior: string | null, next: Structures): string {
  return mergedSettingsText({
    prior,
    next,
    write: (structures) =>
      yamlCompat.dump(
        { version: CURRENT_VERSION, patterns: Object.fromEntries(structures) },
        { lineWidth: 120, noRefs: true },
      ),
    known: parseNamePatternsStrict,
    refuse: (problem) =>
      new SingletonWriteRefused(
        LABEL,
        target,
        problem.kind === "unplaceable"
          ? `the existing file carries content this version cannot place (${problem.reason})`
          : "the existing file is not one this version can read, so nothing is changed",
      ),
  });
}

/** The text that setting one culture's structure lands over the prior text. */
export function planNamePatternSet(
  root: string,
  prior: string | null,
  culture: unknown,
  steps: unknown,
): string {
  const target = targetOf(root);
  writablePriorFromBytes(prior, target, LABEL, parseNamePatternsStrict);
  return prepareNamePatternsBytes(target, prior, culture, steps);
}

/** The text after a culture entry got a new id; null when the file does not mention it. */
export function planNamePatternsRenameCulture(
  root: string,
  prior: string | null,
  from: unknown,
  to: unknown,
): string | null {
  if (prior === null) return null;
  const target = targetOf(root);
  if (!isCultureId(from) || !isCultureId(to) || from === to) {
    const why = "a culture rename names its old file name and a different new one";
    throw new SingletonWriteRefused(LABEL, target, why);
  }
  const gate = writablePriorFromBytes(prior, target, LABEL, parseNamePatternsStrict);
  const before: Structures = gate.kind === "absent" ? new Map() : gate.value;
  const mentions = (step: NamePatternStep): boolean => step.kind === "list" && step.culture === from;
  if (!before.has(from) && ![...before.values()].some((steps) => steps.some(mentions))) return null;

  const next = new Map<string, readonly NamePatternStep[]>();
  for (const [culture, steps] of before) {
    // The renamed culture brings its own structure along, over one that was left under the new id.
    if (culture === to && before.has(from)) continue;
    const renamed = steps.map((step) => (mentions(step) ? { ...step, culture: to } : step));
    next.set(culture === from ? to : culture, renamed);
  }
  return fileTextOver(target, prior, next);
}

/** Throws when the save was refused. `expected` is the token the edit began with. */
export async function setNamePattern(
  root: string,
  culture: string,
  steps: readonly unknown[],
  expected?: ByteToken,
): Promise<void> {
  const target = targetOf(root);
  const prior = await requirePriorOfDecision(target, LABEL, parseNamePatternsStrict, expected);
  await writeNamePattern(root, culture, steps, expectedPriorFrom(prior));
}

export async function writeNamePattern(
  root: string,
  culture: string,
  steps: readonly unknown[],
  expectedPrior: ExpectedPrior,
): Promise<void> {
  await saveSingleton(root, {
    family: "name-patterns",
    label: LABEL,
    intent: `Remember the name structure for ${culture}`,
    subsystem: "name-patterns:set",
    onRefusal: "refuse",
    expected: tokenOfExpectedPrior(expectedPrior),
    prepare: (prior) => prepareNamePatternsBytes(targetOf(root), prior, culture, steps),
  });
}

function targetOf(root: string): string {
  return path.join(root, singletonPath("name-patterns"));
}
