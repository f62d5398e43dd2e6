// The text of a world's catalogue of relationship types, `relationships/types.yaml`: its strict reader, its writer and
// the error that says where a text is wrong. Pure.

import { VALID_CATEGORIES, VALID_LINE_STYLES } from "../../common/relationships.ts";
import type { RelationshipType } from "../../common/relationships.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { loadWithTexts, yamlCompat } from "../../common/yaml.ts";
import { DUMP_OPTIONS, mergeUnknownContentTrees } from "./preserve-unknown-content.ts";
import type { ArrayAnchor } from "./preserve-unknown-content.ts";
import { SingletonWriteRefused } from "./singleton-write-gate.ts";
import { RELATIONSHIP_TYPES_FILENAME, RELATIONSHIPS_FOLDER_NAME } from "./relationship-names.ts";
import { BUNDLED_RELATIONSHIP_TYPES_YAML } from "./built-in-relationship-types.ts";
import type { YamlMapping } from "./entry-types/schema-format.ts";

const TYPE_ID_RE = /^[a-z0-9][a-z0-9-]*$/;
const COLOUR_RE = /^#[0-9a-f]{6}$/i;
const TEXT_KEYS = new Set(["id", "label", "inverse_id", "colour"]);
/**
 * A save of the list tolerates these top-level keys and no others; a refresh carries other keys
 * over instead of refusing them.
 */
const SHIPPED_KEYS = new Set(["types", "generated_at"]);
const LOCATION = `${RELATIONSHIPS_FOLDER_NAME}/${RELATIONSHIP_TYPES_FILENAME}`;

/** Whoever saves the list says which types it holds, so a type that it lacks was meant to go. */
const TYPE_ANCHORS: readonly ArrayAnchor[] = [
  { arrayPath: "types", anchorKey: "id", keyIsStableIdentity: true },
];

export class RelationshipTypeShapeError extends Error {
  override readonly name = "RelationshipTypeShapeError";
  /** Null while no id is known. */
  readonly typeId: string | null;
  readonly path: string;

  /**
   * Reads `[type "ally" / colour]` once the id is known, and the bare path, such as
   * `[types[2].id]`, before that.
   */
  constructor(typeId: string | null, path: string, reason: string) {
    super(`[${typeId === null ? path : `type "${typeId}" / ${path}`}] ${reason}`);
    this.typeId = typeId;
    this.path = path;
  }
}

/** The types in the order of the file, which is their order everywhere. */
export function parseRelationshipTypesYaml(text: string): RelationshipType[] {
  // Rows are checked one by one first. Duplicates and inverses need the whole list, since an
  // inverse may stand further down the file.
  const rows = rowsOf(loadMapping(text)).map(validateOne);

  const byId = new Map<string, RelationshipType>();
  for (const row of rows) {
    // Ids are compared after trimming, so "ally" and " ally" collide.
    if (byId.has(row.id)) throw new RelationshipTypeShapeError(row.id, "id", `duplicate type id "${row.id}"`);
    byId.set(row.id, row);
  }
  for (const { id, inverse_id } of rows) {
    if (inverse_id === undefined) continue;
    const inverse = byId.get(inverse_id);
    if (!inverse) {
      throw new RelationshipTypeShapeError(id, "inverse_id", `references unknown type "${inverse_id}"`);
    }
    // A one-sided pair only warns and the list still loads: if "parent" names "child" but "child"
    // names nothing, the message shows `<absent>`. A type that is its own inverse passes.
    if (inverse.inverse_id !== id) {
      console.warn(
        `[relationship-types] paired-symmetry mismatch: "${id}.inverse_id = ${inverse_id}" but "${inverse_id}.inverse_id = ${inverse.inverse_id ?? "<absent>"}"`,
      );
    }
  }
  return rows;
}

export function serialiseRelationshipTypesYaml(rows: readonly RelationshipType[]): string {
  return yamlCompat.dump({ types: rows.map(writtenRow) }, DUMP_OPTIONS);
}

export function builtInRelationshipTypes(): RelationshipType[] {
  return parseRelationshipTypesYaml(BUNDLED_RELATIONSHIP_TYPES_YAML);
}

/**
 * The text that a save of the whole list lands in place of `prior` (null: there is no file). Refuses rather than lose
 * anything that the file holds.
 */
export function planRelationshipTypesWrite(prior: string | null, rows: readonly RelationshipType[]): string {
  // The reader accepts an empty list, so the read-back below would not stop this.
  if (rows.length === 0) throw refusal("the list would be empty");
  const candidate = prior === null ? serialiseRelationshipTypesYaml(rows) : replaceList(prior, rows);
  try {
    // Only the throw matters. It catches what no single row shows, such as two rows with one id,
    // or an inverse whose type was dropped from the list.
    parseRelationshipTypesYaml(candidate);
  } catch (error) {
    throw refusal(`the new list would not read back (${messageOf(error)})`);
  }
  return candidate;
}

function replaceList(prior: string, rows: readonly RelationshipType[]): string {
  let file: unknown;
  try {
    // Loaded here rather than through `loadMapping`, so that a syntax error surfaces as a refused
    // save and not as a shape error.
    file = loadWithTexts(prior, TEXT_KEYS);
  } catch {
    throw refusal("the existing file is not readable YAML");
  }
  if (!isMapping(file) || Object.keys(file).some((key) => !SHIPPED_KEYS.has(key))) {
    throw refusal("the existing file holds more than the type list, and that would be lost");
  }
  try {
    // The result is discarded. Checking the old list first turns a bad row into a refusal;
    // otherwise the merge below would meet it and throw a shape error.
    parseRelationshipTypesYaml(prior);
  } catch {
    throw refusal("the existing file could not be read as a relationship-type list");
  }
  // Only `types` is handed on, so a `generated_at` in the old file does not reach the new text.
  const kept = keepingUnknownContent({ types: file["types"] }, rows);
  if (!kept.ok) throw refusal(kept.reason);
  return kept.text;
}

/**
 * The text of a refreshed catalogue: the built-in types as shipped, then the custom types of the text on disk, with
 * whatever a newer version wrote beside or into them. Throws when the text cannot be read or the list would not be.
 */
export function refreshedCatalogue(prior: string | null): string {
  if (prior === null) return BUNDLED_RELATIONSHIP_TYPES_YAML;
  // Parses the full old list, so one bad row, even a built-in one, stops the refresh.
  const custom = parseRelationshipTypesYaml(prior).filter((row) => row.custom);
  // `generated_at` is taken out before the merge, so it cannot count as unknown content to be
  // carried over.
  const { generated_at: _, ...file } = loadMapping(prior);
  // The raw rows are kept, not the parsed ones, because parsing strips unknown keys. Old built-in
  // rows are left out, so extra keys on them are not carried.
  const carried = { ...file, types: rowsOf(file).filter((row) => isMapping(row) && row["custom"] === true) };
  const kept = keepingUnknownContent(carried, [...builtInRelationshipTypes(), ...custom]);
  if (!kept.ok) throw new Error(kept.reason);
  // With no custom type and nothing grafted, the shipped text is returned as it is, not as a fresh
  // dump of the same rows.
  if (custom.length === 0 && !kept.hasGrafts) return BUNDLED_RELATIONSHIP_TYPES_YAML;
  // Joining the two lists can break them: a custom type may share an id with a built-in one, or
  // name an inverse that is no longer in the list. Either throws here.
  parseRelationshipTypesYaml(kept.text);
  return kept.text;
}

/** The list's text, with what its writer cannot carry taken over from the file. */
function keepingUnknownContent(
  file: YamlMapping,
  rows: readonly RelationshipType[],
): { ok: true; text: string; hasGrafts: boolean } | { ok: false; reason: string } {
  // What the writer would make of the file's own rows. The merge needs this third tree to tell
  // content the writer does not know from a known field that the new rows changed or dropped.
  const known = { types: rowsOf(file).map((row, index) => writtenRow(validateOne(row, index))) };
  const merged = mergeUnknownContentTrees(file, { types: rows.map(writtenRow) }, known, TYPE_ANCHORS);
  if (!merged.ok) return merged;
  return {
    ok: true,
    text: yamlCompat.dump(merged.tree, DUMP_OPTIONS),
    hasGrafts: merged.graftedPaths.length > 0,
  };
}

function loadMapping(text: string): YamlMapping {
  let file: unknown;
  try {
    file = loadWithTexts(text, TEXT_KEYS);
  } catch (error) {
    throw new RelationshipTypeShapeError(null, "<root>", `YAML parse error: ${messageOf(error)}`);
  }
  if (isMapping(file)) return file;
  throw new RelationshipTypeShapeError(null, "<root>", "relationship-types YAML must be a mapping");
}

/**
 * A missing or null `types` throws as well; it is not taken for an empty list.
 */
function rowsOf(file: YamlMapping): unknown[] {
  if (Array.isArray(file["types"])) return file["types"];
  throw new RelationshipTypeShapeError(null, "types", "must be a list");
}

/** In the order in which the keys are written. */
function writtenRow(row: RelationshipType): RelationshipType {
  // Fields are picked by name, so stray properties of a row never reach the text, and an absent
  // inverse leaves no key behind.
  const { id, label, default_score, inverse_id, colour, line_style, category, custom } = row;
  return {
    id,
    label,
    default_score,
    ...(inverse_id !== undefined && { inverse_id }),
    colour,
    line_style,
    category,
    custom,
  };
}

function validateOne(row: unknown, index: number): RelationshipType {
  const place = `types[${index}]`;
  if (!isMapping(row)) throw new RelationshipTypeShapeError(null, place, "must be a mapping");
  // No id is known yet, so failures up to here give the row's position, counted from 0.
  const id = requireText(row["id"], null, `${place}.id`).trim();
  // Calls are written as `return fail(...)` where the compiler must narrow a type afterwards, as
  // with `score` and `custom`; a bare call would throw just the same but not narrow.
  const fail = (key: string, reason: string): never => {
    throw new RelationshipTypeShapeError(id, key, reason);
  };
  const oneOf = <Choice extends string>(key: string, choices: readonly Choice[]): Choice => {
    const text = requireText(row[key], id, key);
    // An absent value fails earlier as "is required"; a wrong one gets the list of choices.
    return choices.find((choice) => choice === text) ?? fail(key, `must be one of: ${choices.join(", ")}`);
  };

  if (!TYPE_ID_RE.test(id)) {
    fail("id", "must be lowercase alphanumerics + hyphens, starting with a letter or digit");
  }
  const label = requireText(row["label"], id, "label");
  const score = row["default_score"];
  if (typeof score !== "number" || !Number.isFinite(score)) return fail("default_score", "must be a number");
  if (!Number.isInteger(score)) fail("default_score", "must be an integer");
  // Both ends are allowed: -100 and 100 pass, 101 does not. Fractions such as 2.5 have already
  // failed.
  if (Math.abs(score) > 100) fail("default_score", "must be in range [-100, +100]");
  // An empty string counts as no inverse, and the key is then left out of the row.
  const inverse = isMissing(row["inverse_id"]) ? null : requireText(row["inverse_id"], id, "inverse_id");
  const colour = requireText(row["colour"], id, "colour");
  // Either letter case passes; the short form "#fff" does not.
  if (!COLOUR_RE.test(colour)) fail("colour", 'must be a 6-digit hex colour string (e.g. "#16a34a")');
  const line_style = oneOf("line_style", VALID_LINE_STYLES);
  const category = oneOf("category", VALID_CATEGORIES);
  const custom = row["custom"];
  // Compared with undefined and null by hand, because false is a valid answer.
  if (custom === undefined || custom === null) return fail("custom", "is required");
  if (typeof custom !== "boolean") return fail("custom", "must be a boolean");

  return {
    id,
    label,
    default_score: score,
    ...(inverse !== null && { inverse_id: inverse }),
    colour,
    line_style,
    category,
    custom,
  };
}

function requireText(value: unknown, typeId: string | null, path: string): string {
  if (isMissing(value)) throw new RelationshipTypeShapeError(typeId, path, "is required");
  if (typeof value !== "string") throw new RelationshipTypeShapeError(typeId, path, "must be a string");
  return value;
}

/**
 * Zero, false and a string of spaces are not missing. Callers that care about blanks must trim for
 * themselves.
 */
export function isMissing(value: unknown): boolean {
  return value === undefined || value === null || value === "";
}

/**
 * Builds the error without throwing it; the caller's `throw` lets the compiler see that the path
 * ends.
 */
function refusal(reason: string): SingletonWriteRefused {
  return new SingletonWriteRefused("relationship types", LOCATION, reason);
}
