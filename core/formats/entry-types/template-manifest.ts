// `template.yaml`, the manifest of a game-system template: its checks, all reported at once, so that one
// reading of the answer shows a template's author everything there is to mend.

import type { EncounterMapping } from "../../../common/schemas.ts";
import { hasText, isMapping, messageOf } from "../../../common/unknown-values.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { isBundledSchemaId } from "./built-in-schemas.ts";
import type { YamlMapping } from "./schema-format.ts";

export const DEFAULT_TEMPLATE_ID = "default";
export const TEMPLATE_MANIFEST_FILENAME = "template.yaml";
/** The licence value that means: no outside licence, and so no attribution file. */
export const NO_LICENCE = "none";
/**
 * The first character must be a lowercase letter or a digit, so "5e-core" passes while "-core",
 * "Core" and "my core" do not. A hyphen at the end or two in a row are let through.
 */
export const TEMPLATE_ID_RE = /^[a-z0-9][a-z0-9-]*$/;

/**
 * Holds values as `parseTemplateManifest` leaves them: name, licence and attribution line are
 * trimmed, and an optional field that was not given is absent, not set to undefined. Both lists
 * are there even when the file names neither.
 */
export interface TemplateManifest {
  id: string;
  name: string;
  version: number;
  licence: string;
  description?: string;
  attribution_line?: string;
  /** Built-in types the template puts its own version in place of. */
  replaces_bundled: string[];
  /** The template's own new types, in this order. */
  adds: string[];
  encounter?: EncounterMapping;
  /** The pick list of conditions. */
  condition_list?: string;
  /** The experience points at which each level begins, level 1 first. */
  xp_levels?: number[];
  /** Only ever false: a hidden template, not offered for new choices. */
  available?: false;
}

export type TemplateManifestParse =
  | { ok: true; manifest: TemplateManifest }
  | { ok: false; problems: string[] };

export const DEFAULT_TEMPLATE_MANIFEST: TemplateManifest = {
  id: DEFAULT_TEMPLATE_ID,
  name: "Default",
  version: 1,
  licence: NO_LICENCE,
  description: "Tavro's own entry types, for writers and game developers.",
  replaces_bundled: [],
  adds: [],
};

/**
 * A key that is not listed here is reported as unknown. `satisfies` catches a misspelled entry but
 * not a forgotten one, so a field added to `TemplateManifest` must be added here too.
 */
const MANIFEST_KEYS: readonly string[] = [
  "id",
  "name",
  "version",
  "licence",
  "description",
  "attribution_line",
  "replaces_bundled",
  "adds",
  "encounter",
  "condition_list",
  "xp_levels",
  "available",
] satisfies (keyof TemplateManifest)[];

const ENCOUNTER_KEYS = ["type", "hp_max", "ac", "initiative_bonus"] as const;

/** Looks at the text alone; what the template's folder must hold besides is the loader's to check. */
export function parseTemplateManifest(text: string): TemplateManifestParse {
  let document: unknown;
  try {
    document = yamlCompat.load(text);
  } catch (error) {
    // Text that does not parse ends the reading at once, since there are no fields left to check.
    return { ok: false, problems: [`template.yaml is not valid YAML: ${messageOf(error)}`] };
  }
  if (!isMapping(document)) return { ok: false, problems: ["template.yaml must be a mapping"] };

  const problems: string[] = [];
  // Collects and goes on, where a throw would hide the later problems. It narrows no types either,
  // hence the casts in the result.
  const require = (holds: boolean, problem: string): void => {
    if (!holds) problems.push(problem);
  };
  const { id, name, version, licence, description, attribution_line, available } = document;
  // A misspelled optional key, say `xp_level`, would otherwise pass unnoticed and its value would
  // be lost.
  for (const key of Object.keys(document)) require(MANIFEST_KEYS.includes(key), `unknown key "${key}"`);

  require(isTemplateId(id), "id must be a lowercase-hyphen identifier");
  require(hasText(name), "name must be a non-empty string");
  require(isWholeFrom(version, 1), "version must be a whole number of 1 or more");
  require(hasText(licence), "licence must be a non-empty string");
  require(description === undefined || typeof description === "string", "description must be a string");
  if (attribution_line !== undefined) {
    require(hasText(attribution_line), "attribution_line must be a non-empty string");
    // A licence that is not usable text counts as an outside one here, so its author reads one
    // complaint about it and not a second about the attribution line.
    const isLicensed = !(hasText(licence) && licence.trim() === NO_LICENCE);
    require(isLicensed, `licence "${NO_LICENCE}" must not carry an attribution_line`);
  }
  require(available === undefined || typeof available === "boolean", "available must be true or false");
  // `available: true` passes both checks but is not carried into the manifest, where only false is
  // ever stated.
  require(!(available === false && id === DEFAULT_TEMPLATE_ID), "the Default template is always available");

  // Both calls add to the same `problems` and return just the well-formed ids, so the loops below
  // never judge an item already reported.
  const replaced = readTypeIds(document, "replaces_bundled", problems);
  const added = readTypeIds(document, "adds", problems);
  for (const type of replaced) {
    require(isBundledSchemaId(type), `replaces_bundled names "${type}", which is not a bundled type`);
  }
  // A type in both lists gives two problems: if it is bundled, `adds` may not name it, and if it
  // is not, `replaces_bundled` may not. The clash itself is the second.
  for (const type of added) {
    const isNew = !isBundledSchemaId(type);
    require(isNew, `adds names "${type}", which is already a bundled type (use replaces_bundled)`);
    require(!replaced.includes(type), `"${type}" is in both replaces_bundled and adds`);
  }

  const encounter = readEncounter(document["encounter"], problems);
  const { condition_list, xp_levels } = document;
  // Only the form of the id is checked, not whether such a pick list exists.
  const hasConditionList = condition_list !== undefined;
  require(!hasConditionList || isTemplateId(condition_list), "condition_list must name a pick list id");
  const hasLevels = xp_levels !== undefined;
  const levelsProblem = "xp_levels must be 2 to 30 whole numbers, starting at 0 and rising";
  require(!hasLevels || isLevelTable(xp_levels), levelsProblem);

  // Every cast below rests on this return: with no problem recorded, each value has passed its
  // check. An optional part that is false or null spreads to nothing and so leaves no key behind.
  if (problems.length > 0) return { ok: false, problems };
  return {
    ok: true,
    manifest: {
      id: id as string,
      name: (name as string).trim(),
      version: version as number,
      licence: (licence as string).trim(),
      ...(description !== undefined && { description: description as string }),
      ...(attribution_line !== undefined && { attribution_line: (attribution_line as string).trim() }),
      replaces_bundled: replaced,
      adds: added,
      ...(encounter && { encounter }),
      ...(hasConditionList && { condition_list: condition_list as string }),
      ...(hasLevels && { xp_levels: [...(xp_levels as number[])] }),
      ...(available === false && { available: false }),
    },
  };
}

function readTypeIds(document: YamlMapping, list: "replaces_bundled" | "adds", problems: string[]): string[] {
  // A missing list and one that is null both count as empty.
  const value = document[list] ?? [];
  if (!Array.isArray(value)) {
    problems.push(`${list} must be a list of type ids`);
    return [];
  }
  const ids: string[] = [];
  for (const item of value as unknown[]) {
    // The item is written as JSON so that its type shows: the number 5 is refused and appears as
    // 5, while the text "5" is a valid id. From a, a, B the result is just a, with one problem for
    // the repeat and one for B.
    if (!isTemplateId(item)) problems.push(`${list} has an invalid type id ${JSON.stringify(item)}`);
    else if (ids.includes(item)) problems.push(`${list} lists "${item}" twice`);
    else ids.push(item);
  }
  return ids;
}

function readEncounter(value: unknown, problems: string[]): EncounterMapping | null {
  if (value === undefined) return null;
  if (!isMapping(value)) {
    problems.push("encounter must be a mapping");
    return null;
  }
  // An unknown key does not stop the mapping from being returned, but the problem it leaves makes
  // the whole parse fail.
  for (const key of Object.keys(value)) {
    const isKnown = (ENCOUNTER_KEYS as readonly string[]).includes(key);
    if (!isKnown) problems.push(`encounter has an unknown key "${key}"`);
  }
  // All the missing keys go into one problem, as in "encounter needs hp_max, ac".
  const missing = ENCOUNTER_KEYS.filter((key) => !hasText(value[key]));
  if (missing.length > 0) {
    problems.push(`encounter needs ${missing.join(", ")}`);
    return null;
  }
  const { type, hp_max, ac, initiative_bonus } = value as unknown as EncounterMapping;
  return { type, hp_max, ac, initiative_bonus };
}

function isTemplateId(value: unknown): value is string {
  return typeof value === "string" && TEMPLATE_ID_RE.test(value);
}

/**
 * Text such as "2" fails, and so do 1.5 and NaN. A value equal to `least` passes.
 */
function isWholeFrom(value: unknown, least: number): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= least;
}

/**
 * The points for level n stand at index n - 1. So 0, 300, 900 is a table of three levels, while 0,
 * 300, 300 fails because each level must begin above the one before.
 */
function isLevelTable(value: unknown): value is number[] {
  if (!Array.isArray(value) || value.length < 2 || value.length > 30 || value[0] !== 0) return false;
  return value.every((points: unknown, index) => {
    // The comparison may meet a value that is no number, as in 0, "300". That does no harm, since
    // the integer check on the next line refuses it.
    const isAbovePrevious = index === 0 || (points as number) > (value[index - 1] as number);
    return Number.isSafeInteger(points) && isAbovePrevious;
  });
}
