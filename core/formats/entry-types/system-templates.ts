// Game-system templates: read-only folders delivered with the application, each standing for one tabletop
// system. A template is validated whole and its outcome cached; a half-valid one is never used. The built-in
// Default template is exactly the built-in entry types and needs no disk.

import type { Dirent } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import path from "node:path";

import type { EnumList } from "../../../common/one-file.ts";
import type { NamedType, Schema, TemplateSummary } from "../../../common/schemas.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { testSwitchOn } from "../../base/development-switches.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readTextIfPresent } from "../../base/files-if-present.ts";
import { ENUM_LISTS_FOLDER_NAME, parseEnumListYaml } from "../pick-list-format.ts";
import { BUNDLED_SCHEMAS, ITEM_WORDING_SCHEMA_IDS, withArtifactWording } from "./built-in-schemas.ts";
import type { BundledSchema } from "./built-in-schemas.ts";
import { parseIfSchema, parseSchemaYaml } from "./schema-format.ts";
import {
  DEFAULT_TEMPLATE_ID,
  DEFAULT_TEMPLATE_MANIFEST,
  NO_LICENCE,
  parseTemplateManifest,
  TEMPLATE_ID_RE,
  TEMPLATE_MANIFEST_FILENAME,
} from "./template-manifest.ts";
import type { TemplateManifest } from "./template-manifest.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

export const TEMPLATE_SCHEMAS_DIRNAME = "_schemas";
export const TEMPLATE_ENUMS_DIRNAME = ENUM_LISTS_FOLDER_NAME;
/** The licence notice, in a template's folder and at the root of a world made from it. */
export const TEMPLATE_ATTRIBUTION_FILENAME = "ATTRIBUTION.md";
/**
 * Names the development switch that makes templates marked `available: false` show up among those
 * on offer.
 */
export const SHOW_UNRELEASED_TEMPLATES_SWITCH = "HALVEK_SHOW_UNRELEASED_TEMPLATES";

/**
 * `yaml` is the file's text and `list` its parsed form. `id` comes from the filename, and a
 * template loads only if the list inside carries the same one.
 */
export interface TemplateEnumList {
  id: string;
  filename: string;
  yaml: string;
  list: EnumList;
}

export interface GameSystemTemplate {
  manifest: TemplateManifest;
  /** The template's own types: what it replaces and what it adds. */
  schemas: readonly BundledSchema[];
  enums: readonly TemplateEnumList[];
  /**
   * Null exactly when the licence is `none`; any other licence needs a notice that is not blank
   * before the template loads.
   */
  attribution: string | null;
}

/** The entry types a template stands for, in the order in which every pass visits them. */
export interface TemplateSchemaSet {
  templateId: string;
  templateVersion: number;
  schemas: readonly BundledSchema[];
  /** The types whose text is the template's own; no personal default takes their place. */
  templateProvidedIds: ReadonlySet<string>;
}

/**
 * `unknown-template` means there is nothing to use under that id, or nothing on offer yet.
 * `invalid-template` means a manifest was found but it or its files have faults, told together in
 * `problems`.
 */
export type TemplateLoadOutcome =
  | { ok: true; template: GameSystemTemplate }
  | { ok: false; reason: "unknown-template" | "invalid-template"; problems: string[] };

/**
 * With no types of its own, composing its set hands back the built-in types unchanged.
 */
export const DEFAULT_TEMPLATE: GameSystemTemplate = {
  manifest: DEFAULT_TEMPLATE_MANIFEST,
  schemas: [],
  enums: [],
  attribution: null,
};

let templatesRoot: string | null = null;
/** Refusals stay too: a folder is read once, and a repair shows after a restart. */
const loadedTemplates = new Map<string, TemplateLoadOutcome>();

/** Set once at start-up. Null leaves Default as the only template. */
export function configureSystemTemplatesRoot(dir: string | null): void {
  templatesRoot = dir;
  // Keys already hold the root, so this is not to keep roots apart: it makes a root that is set
  // again be read afresh.
  loadedTemplates.clear();
}

/** For a world that already has the template, hidden ones included. To choose one, see `loadOfferedTemplate`. */
export async function loadTemplate(templateId: string): Promise<TemplateLoadOutcome> {
  // Answered before the root is looked at, so Default works with no folder configured.
  if (templateId === DEFAULT_TEMPLATE_ID) return { ok: true, template: DEFAULT_TEMPLATE };
  // The id becomes part of a path further down, so its form is checked first. "My System" ends
  // here without touching the disk.
  if (!TEMPLATE_ID_RE.test(templateId)) return unknownTemplate(`"${templateId}" is not a template id`);
  if (templatesRoot === null) return unknownTemplate("no system-templates folder is configured");

  // A path cannot contain a null character, so root and id cannot run together into the key of
  // another pair.
  const key = `${templatesRoot}\0${templateId}`;
  const known = loadedTemplates.get(key);
  if (known) return known;
  const outcome = await loadTemplateFolder(path.join(templatesRoot, templateId));
  // A read that throws never reaches this line, so it leaves nothing behind and the next call
  // tries again.
  loadedTemplates.set(key, outcome);
  return outcome;
}

/** For every act that gives a world a template it does not have yet. */
export async function loadOfferedTemplate(
  templateId: string,
  showUnreleased: boolean = unreleasedTemplatesShown(),
): Promise<TemplateLoadOutcome> {
  // A hidden template is loaded and cached like any other and refused only here. The refusal is
  // not cached, because worlds that already have the template must still get it from
  // `loadTemplate`. A broken template keeps its own problems.
  const outcome = await loadTemplate(templateId);
  if (!outcome.ok || isTemplateOffered(outcome.template.manifest, showUnreleased)) return outcome;
  return unknownTemplate(`${outcome.template.manifest.name} is not available yet`);
}

export function isTemplateOffered(
  manifest: TemplateManifest,
  showUnreleased: boolean = unreleasedTemplatesShown(),
): boolean {
  // Only an explicit false hides a template; a manifest without the key is on offer.
  return manifest.available !== false || showUnreleased;
}

export function unreleasedTemplatesShown(): boolean {
  return testSwitchOn(SHOW_UNRELEASED_TEMPLATES_SWITCH);
}

/**
 * Reads the folder without the cache. Only a missing or unreadable manifest ends the work early;
 * after that each check adds to one list, so that a template's author sees the faults together.
 */
export async function loadTemplateFolder(dir: string): Promise<TemplateLoadOutcome> {
  const manifestText = await readTextIfPresent(path.join(dir, TEMPLATE_MANIFEST_FILENAME));
  if (manifestText === null) return unknownTemplate(`no template.yaml in ${dir}`);
  const parsed = parseTemplateManifest(manifestText);
  if (!parsed.ok) return { ok: false, reason: "invalid-template", problems: parsed.problems };

  const { manifest } = parsed;
  const problems: string[] = [];
  const folderName = path.basename(dir);
  // Templates are looked up by folder name while worlds and listings use the manifest's id, so the
  // two must agree.
  if (folderName !== manifest.id) {
    problems.push(`template id "${manifest.id}" does not match its folder "${folderName}"`);
  }
  const declaredIds = [...manifest.replaces_bundled, ...manifest.adds];
  // Default stands for the built-in types alone, so a manifest with its id may bring none of its
  // own.
  if (manifest.id === DEFAULT_TEMPLATE_ID && declaredIds.length > 0) {
    problems.push("the Default template must not replace or add types");
  }

  // Both loaders append to the same `problems` array, so the order of these calls is the order in
  // which faults are told.
  const schemas = await loadTemplateSchemas(dir, declaredIds, problems);
  const enums = await loadTemplateEnums(dir, problems);
  const { condition_list } = manifest;
  // This compares the id inside the list, while the message names the file. A list whose id
  // differs from its filename has already been reported.
  if (condition_list !== undefined && !enums.some((list) => list.list.id === condition_list)) {
    problems.push(`condition_list names "${condition_list}" but _enums/${condition_list}.yaml is missing`);
  }
  const notice = await readTextIfPresent(path.join(dir, TEMPLATE_ATTRIBUTION_FILENAME));
  const isLicensed = manifest.licence !== NO_LICENCE;
  // Covers a missing notice, an empty one and one of blanks only.
  if (isLicensed && !notice?.trim()) {
    problems.push(`licence "${manifest.licence}" needs a non-empty ATTRIBUTION.md`);
  }
  // Here the mere presence of the file counts, even if it is empty.
  if (!isLicensed && notice !== null) {
    problems.push(`licence "${NO_LICENCE}" must not ship an ATTRIBUTION.md`);
  }

  const template: GameSystemTemplate = {
    manifest,
    schemas,
    enums,
    attribution: isLicensed ? notice : null,
  };
  // Composing the set of a template with missing or broken files would only repeat their problems.
  if (problems.length === 0) problems.push(...schemaSetProblems(template));
  // The template is handed out only when no check has complained, so whoever holds a loaded one
  // can rely on its types parsing and its folders being distinct.
  return problems.length === 0 ? { ok: true, template } : { ok: false, reason: "invalid-template", problems };
}

async function loadTemplateSchemas(
  dir: string,
  declaredIds: readonly string[],
  problems: string[],
): Promise<BundledSchema[]> {
  // Holds each file that parses, even one with other faults, so that the search for missing files
  // below does not tell of it again.
  const taken: BundledSchema[] = [];
  for (const { id, filename, yaml } of await readYamlFiles(path.join(dir, TEMPLATE_SCHEMAS_DIRNAME))) {
    const file = `_schemas/${filename}`;
    let schema: Schema;
    try {
      schema = parseSchemaYaml(yaml);
    } catch (error) {
      problems.push(`${file} does not parse: ${messageOf(error)}`);
      // The file stays out of `taken`, so a declared type whose file does not parse is also told
      // as missing.
      continue;
    }
    if (schema.object_uid !== undefined) problems.push(carriesIdentity(file));
    if (schema.id !== id) problems.push(`${file} has id "${schema.id}"; it must match its filename`);
    if (!declaredIds.includes(id)) problems.push(`${file} is not listed in replaces_bundled or adds`);
    // The id is the filename's. It equals the one in the text wherever the template turns out
    // valid.
    taken.push({ id, filename, yaml, generalPurpose: true });
  }
  // The loop above finds files without a declaration; this one finds declarations without a file.
  for (const id of declaredIds) {
    if (taken.some((schema) => schema.id === id)) continue;
    problems.push(`"${id}" is declared but _schemas/${id}.yaml is missing`);
  }
  return taken;
}

/**
 * Pick lists are not declared in the manifest, so each valid file is taken. Only the list named by
 * `condition_list` must be there, which the caller checks.
 */
async function loadTemplateEnums(dir: string, problems: string[]): Promise<TemplateEnumList[]> {
  const taken: TemplateEnumList[] = [];
  for (const { id, filename, yaml } of await readYamlFiles(path.join(dir, TEMPLATE_ENUMS_DIRNAME))) {
    const file = `_enums/${filename}`;
    const list = parseEnumListYaml(yaml);
    if (!list) {
      problems.push(`${file} is not a valid pick list`);
      continue;
    }
    if (list.id !== id) problems.push(`${file} has id "${list.id}"; it must match its filename`);
    if (list.object_uid !== undefined) problems.push(carriesIdentity(file));
    taken.push({ id, filename, yaml, list });
  }
  return taken;
}

function carriesIdentity(file: string): string {
  return `${file} carries an object_uid; a template must not carry world identity`;
}

/**
 * Checks what shows only once own and built-in types stand together. `parseSchemaYaml` throws on
 * bad text, so the caller must have found the template's files readable first.
 */
function schemaSetProblems(template: GameSystemTemplate): string[] {
  const problems: string[] = [];
  const schemas = resolveTemplateSchemaSet(template).schemas.map(({ yaml }) => parseSchemaYaml(yaml));
  const folderUsers = new Map<string, string>();
  for (const { id, folder } of schemas) {
    const earlier = folderUsers.get(folder);
    if (earlier !== undefined) {
      problems.push(`"${id}" and "${earlier}" share the entry folder "${folder}"`);
    }
    // The later type takes over the entry, so a third one with the same folder would be told
    // against the second.
    folderUsers.set(folder, id);
  }

  const { encounter } = template.manifest;
  if (!encounter) return problems;
  // Searched in the composed set, so the encounter may use a built-in type as well as one of the
  // template's own.
  const creature = schemas.find((schema) => schema.id === encounter.type);
  if (!creature) {
    problems.push(`encounter.type "${encounter.type}" is not a type this template has`);
    return problems;
  }
  for (const key of ["hp_max", "ac", "initiative_bonus"] as const) {
    // The manifest maps each role to a field id: `hp_max: hp` asks for a field `hp` on the
    // creature type. Each role without its field gets a line.
    if (creature.fields.some((field) => field.id === encounter[key])) continue;
    problems.push(`encounter.${key} names "${encounter[key]}", which "${creature.id}" does not have`);
  }
  return problems;
}

/** For Default, the built-in list itself, entry for entry. */
export function resolveTemplateSchemaSet(template: GameSystemTemplate): TemplateSchemaSet {
  const { manifest } = template;
  const own = new Map(template.schemas.map((schema) => [schema.id, schema]));
  // A world must never show two types called Item.
  const usesArtifactWording = templateNamesItsOwnItem(template);
  // Mapping over the built-in list keeps its order, so a replacement stands exactly where the type
  // it replaces stood.
  const builtIns = BUNDLED_SCHEMAS.map((schema) => {
    // A template's own text counts only if the manifest declares the replacement. A replaced type
    // leaves on the next line and is never reworded.
    const replacement = manifest.replaces_bundled.includes(schema.id) ? own.get(schema.id) : undefined;
    if (replacement) return replacement;
    const isReworded =
      usesArtifactWording && (ITEM_WORDING_SCHEMA_IDS as readonly string[]).includes(schema.id);
    // A copy, because the built-in entries are shared by all templates and must keep their
    // wording.
    return isReworded ? { ...schema, yaml: withArtifactWording(schema.yaml) } : schema;
  });
  // Added types follow in the manifest's order; an id without a text of its own is dropped.
  const added = manifest.adds.flatMap((id) => own.get(id) ?? []);
  return {
    templateId: manifest.id,
    templateVersion: manifest.version,
    schemas: [...builtIns, ...added],
    templateProvidedIds: new Set(own.keys()),
  };
}

/**
 * Looks only at added types, by singular and plural name. "Item" and " ITEMS " count, "Magic
 * items" does not.
 */
export function templateNamesItsOwnItem(template: GameSystemTemplate): boolean {
  return template.manifest.adds.some((id) => {
    const schema = parsedTemplateSchema(template, id);
    const names = [schema?.name, schema?.plural_name];
    return names.some((name) => name !== undefined && /^items?$/i.test(name.trim()));
  });
}

export function summariseTemplate(template: GameSystemTemplate): TemplateSummary {
  const { manifest } = template;
  // A type whose text is absent or does not parse is shown by its id.
  const named = (ids: readonly string[]): NamedType[] =>
    ids.map((id) => ({ id, name: parsedTemplateSchema(template, id)?.name ?? id }));
  // Lists and the encounter are copied, so changing a summary leaves the cached manifest alone.
  // Optional keys are left out when unset, and `available` appears only as false.
  return {
    id: manifest.id,
    name: manifest.name,
    version: manifest.version,
    licence: manifest.licence,
    replaces_bundled: [...manifest.replaces_bundled],
    adds: [...manifest.adds],
    added_types: named(manifest.adds),
    replaced_types: named(manifest.replaces_bundled),
    has_attribution: template.attribution !== null,
    ...(manifest.description !== undefined && { description: manifest.description }),
    ...(manifest.encounter && { encounter: { ...manifest.encounter } }),
    ...(manifest.condition_list !== undefined && { condition_list: manifest.condition_list }),
    ...(manifest.xp_levels && { xp_levels: [...manifest.xp_levels] }),
    ...(manifest.attribution_line !== undefined && { attribution_line: manifest.attribution_line }),
    ...(manifest.available === false && { available: false }),
  };
}

/**
 * Knows only the template's own types: a built-in id that the template does not replace gives
 * null.
 */
function parsedTemplateSchema(template: GameSystemTemplate, id: string): Schema | null {
  const own = template.schemas.find((schema) => schema.id === id);
  return own ? parseIfSchema(own.yaml) : null;
}

export interface TemplateListing {
  /** The templates a person may choose, Default first. */
  templates: TemplateSummary[];
  /** One line for each template folder that did not load. */
  problems: string[];
}

export async function listBundledTemplates(
  options: { includeUnreleased?: boolean } = {},
): Promise<TemplateListing> {
  // An explicit false wins over the switch; only a missing option falls back to it.
  const showUnreleased = options.includeUnreleased ?? unreleasedTemplatesShown();
  const listing: TemplateListing = { templates: [summariseTemplate(DEFAULT_TEMPLATE)], problems: [] };
  if (templatesRoot === null) return listing;

  // Loose files are passed over, and so are links, since a directory entry describes the link and
  // not its target.
  const folders = (await listFolder(templatesRoot)).filter((entry) => entry.isDirectory());
  // Sorted so that the list depends neither on the file system's order nor on the locale.
  for (const name of folders.map((folder) => folder.name).toSorted(byCodeUnits)) {
    if (name === DEFAULT_TEMPLATE_ID) continue;
    const outcome = await loadTemplate(name);
    // A broken template costs one line, its problems joined by semicolons, and the others still
    // load. One that is sound but hidden appears in neither list.
    if (!outcome.ok) listing.problems.push(`${name}: ${outcome.problems.join("; ")}`);
    else if (isTemplateOffered(outcome.template.manifest, showUnreleased)) {
      listing.templates.push(summariseTemplate(outcome.template));
    }
  }
  return listing;
}

function unknownTemplate(problem: string): TemplateLoadOutcome {
  return { ok: false, reason: "unknown-template", problems: [problem] };
}

/**
 * Results keep the sorted order of the names although the files are read at the same time. One
 * failed read rejects the whole call.
 */
async function readYamlFiles(dir: string): Promise<{ id: string; filename: string; yaml: string }[]> {
  const names = (await listFolder(dir)).map((entry) => entry.name).filter((name) => name.endsWith(".yaml"));
  const files = names.toSorted(byCodeUnits).map(async (filename) => ({
    id: filename.slice(0, -".yaml".length),
    filename,
    yaml: await readFile(path.join(dir, filename), "utf8"),
  }));
  return Promise.all(files);
}

async function listFolder(dir: string): Promise<Dirent[]> {
  try {
    return await readdir(dir, { withFileTypes: true });
  } catch (error) {
    // A template may lack either folder, and the templates root itself may be absent. Other errors
    // are passed on, so that a folder that cannot be read is not taken for an empty one.
    if (isNotFound(error)) return [];
    throw error;
  }
}
