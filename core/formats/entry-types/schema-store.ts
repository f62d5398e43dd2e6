// The entry types of one world, `_schemas/<id>.yaml`. The store only reads and prepares texts: every save
// lands through the one-file boundary, which calls the preparers here under the world lock with the text that
// the landing replaces. The files may change at any time, so each listing reads them all; only their parse is kept.

import { readdir } from "node:fs/promises";
import path from "node:path";

import type { Schema } from "../../../common/schemas.ts";
import { isNotFound } from "../../base/file-presence.ts";
import { readPlainText } from "../../base/plain-files.ts";
import {
  readEntryFile,
  readEntryFiles,
  requireWorldThere,
  resolveInsideRoot,
} from "../../disk/world-file-access.ts";
import {
  existingRecordIdentity,
  generateObjectUid,
  resolveObjectUidForWrite,
  withoutIdentity,
} from "../../disk/object-uid.ts";
import { presentObjects } from "../one-file-folder.ts";
import { preserveUnknownContent, SCHEMA_ANCHORS } from "../preserve-unknown-content.ts";
import { BUNDLED_SCHEMAS, SCHEMAS_FOLDER_NAME } from "./built-in-schemas.ts";
import type { BundledSchema } from "./built-in-schemas.ts";
import { resolveActiveTemplate } from "./game-system-config.ts";
import {
  bundledSchemaAddress,
  canonicalSchemaText,
  isShippedSchemaVersion,
  shippedSchemaAddress,
} from "./retired-shipped-versions.ts";
import { parseIfSchema, parseSchemaYaml, SchemaShapeError, serialiseSchemaYaml } from "./schema-format.ts";

const UNKNOWN_CONTENT = "<unknown-content>";

/** The built-in types that only a world already holding their entries gets. */
export const NON_GENERAL_BUNDLE_IDS: ReadonlySet<string> = idsWhere((schema) => !schema.generalPurpose);

/** Every entry type of the world. One file that cannot be read fails the whole list: a partial one would hide entries. */
export async function listSchemasFromDisk(root: string): Promise<Schema[]> {
  // A caller may change what it is given.
  return structuredClone(await readSchemas(root));
}

/** The same list for a caller that needs no fields, as nearly every request about entries does. */
export async function listSchemaFolders(root: string): Promise<Pick<Schema, "id" | "folder">[]> {
  return (await readSchemas(root)).map(({ id, folder }) => ({ id, folder }));
}

/** By their text. Each listing replaces them, so they are never more than one world's. */
let lastParses = new Map<string, Schema>();

/** World-relative, whether they can be read or not. */
export async function listSchemaFiles(root: string): Promise<string[]> {
  try {
    const names = await readdir(resolveInsideRoot(root, SCHEMAS_FOLDER_NAME));
    return names.filter(isSchemaFileName).map((name) => `${SCHEMAS_FOLDER_NAME}/${name}`);
  } catch (error) {
    if (!isNotFound(error)) throw error;
    await requireWorldThere(root);
    return [];
  }
}

async function readSchemas(root: string): Promise<Schema[]> {
  const files = await listSchemaFiles(root);
  const texts = await readEntryFiles(root, files).catch(() =>
    // Once more, one by one, to learn which it was.
    Promise.all(files.map((file) => readEntryFile(root, file).catch((error) => failIn(file, error)))),
  );
  const parses = new Map<string, Schema>();
  const read = texts.flatMap((text, index) => {
    // A file that is gone since the listing is no entry type any more.
    if (text === null) return [];
    const file = files[index]!;
    try {
      parses.set(text, lastParses.get(text) ?? parseSchemaYaml(text));
    } catch (error) {
      failIn(file, error);
    }
    return { name: path.basename(file), object: parses.get(text)! };
  });
  lastParses = parses;
  return (await presentObjects(root, "schema", read)).sort((a, b) => a.sort_order - b.sort_order);
}

/** The same error, naming the file: it keeps the world shut until the person has found it. */
function failIn(file: string, error: unknown): never {
  if (error instanceof Error) error.message = `${file}: ${error.message}`;
  throw error;
}

/** macOS puts a `._` companion beside every file on foreign disks. It is no entry type, and would fail the whole list. */
export function isSchemaFileName(name: string): boolean {
  return name.endsWith(".yaml") && !name.startsWith("._");
}

/** The text a save lands, made from the record and the text it replaces (null: there is no file). */
export function prepareSchemaBytes(schema: Schema, prior: string | null): string {
  const identity = resolveObjectUidForWrite(existingRecordIdentity(prior));
  const candidate = serialiseSchemaYaml({ ...withoutIdentity(schema), ...identity });
  if (prior === null) return requireReadable(candidate, schema.id);

  const known = parseIfSchema(prior);
  if (!known) {
    throw new SchemaShapeError(
      schema.id,
      UNKNOWN_CONTENT,
      "the existing file could not be read as an entry type, so a save cannot prove what it would overwrite; refusing to replace it",
    );
  }
  const merged = preserveUnknownContent(prior, candidate, serialiseSchemaYaml(known), SCHEMA_ANCHORS);
  if (!merged.ok) throw new SchemaShapeError(schema.id, UNKNOWN_CONTENT, merged.reason);
  return requireReadable(merged.bytes, schema.id);
}

/** A missing built-in type comes back as a new world object. */
export function prepareSelfHealedSchemaBytes(schema: Schema): string {
  return prepareSchemaBytes(schema, null);
}

/** For a type that comes into being with its world: whatever identity the record carries is not this world's. */
export function serialiseAsNewWorldSchema(schema: Schema): string {
  return serialiseSchemaYaml({ ...withoutIdentity(schema), object_uid: generateObjectUid() });
}

/** What "Reset to default" gives the type in this world. None when the world's game system cannot be resolved. */
export async function activeTemplateBundle(root: string, id: string): Promise<BundledSchema | undefined> {
  const active = await resolveActiveTemplate(root);
  return active.ok ? active.set.schemas.find((schema) => schema.id === id) : undefined;
}

/** The text a reset lands. Unlike a save it replaces a file that is no entry type: the person asked for the repair. */
export function prepareBundledSchemaBytes(
  id: string,
  prior: string | null,
  definition: BundledSchema | undefined = BUNDLED_SCHEMAS.find((schema) => schema.id === id),
): string {
  if (!definition) throw new Error(`there is no bundled definition of "${id}" to reset to`);
  if (definition.id !== id) {
    throw new Error(
      `the bundled definition passed for "${id}" is "${definition.id}"; refusing to reset to the wrong type`,
    );
  }
  if (definition.filename !== `${id}.yaml`) {
    throw new Error(
      `the bundled "${id}" lives at ${definition.filename}, not at its id; refusing to guess its path`,
    );
  }

  const identity = resolveObjectUidForWrite(existingRecordIdentity(prior));
  const known = prior === null ? null : parseIfSchema(prior);
  const builtIn = parseSchemaYaml(definition.yaml);
  // The entries lie in the world's folder, and would vanish from the world with another one.
  const folder = known?.folder ?? builtIn.folder;
  const candidate =
    identity.object_uid === undefined && folder === builtIn.folder
      ? definition.yaml
      : serialiseSchemaYaml({ ...builtIn, folder, ...identity });
  if (prior === null || !known) return candidate;

  const merged = preserveUnknownContent(prior, candidate, serialiseSchemaYaml(known), SCHEMA_ANCHORS);
  if (!merged.ok) {
    const message = `resetting would discard content this version of Tavro cannot read (${merged.reason}); nothing was changed`;
    throw new SchemaShapeError(id, UNKNOWN_CONTENT, message);
  }
  return merged.graftedPaths.length === 0 ? candidate : requireReadable(merged.bytes, id);
}

export function listBundledSchemaIds(): string[] {
  return BUNDLED_SCHEMAS.map((schema) => schema.id).toSorted();
}

export async function listActiveTemplateSchemaIds(root: string): Promise<string[]> {
  return (await activeDefinitions(root)).map((schema) => schema.id).toSorted();
}

export function listBundledSchemaShapes(): Record<string, Schema> {
  return shapesOf(BUNDLED_SCHEMAS);
}

export async function listActiveTemplateSchemaShapes(root: string): Promise<Record<string, Schema>> {
  return shapesOf(await activeDefinitions(root));
}

/** Built-in types whose file in the world is one that the application shipped earlier: old, but never edited. */
export async function listEarlierBuiltInSchemaIds(root: string): Promise<string[]> {
  const active = await resolveActiveTemplate(root);
  const definitions = active.ok ? active.set.schemas : BUNDLED_SCHEMAS;
  const ids: string[] = [];
  for (const { id, filename, yaml } of definitions) {
    const schema = await readIfSchema(path.join(root, SCHEMAS_FOLDER_NAME, filename));
    if (schema?.id !== id) continue;
    if (canonicalSchemaText(schema) === canonicalSchemaText(parseSchemaYaml(yaml))) continue;
    const address = active.ok ? shippedSchemaAddress(active.set, id) : bundledSchemaAddress(filename);
    if (isShippedSchemaVersion(address, schema)) ids.push(id);
  }
  return ids.toSorted();
}

/** When two types share a folder, the later one has it. */
export function bundledFoldersToIds(
  definitions: readonly BundledSchema[] = BUNDLED_SCHEMAS,
): Map<string, string> {
  return new Map(definitions.map(({ id, yaml }) => [parseSchemaYaml(yaml).folder, id]));
}

/** Whether a world holds entries of a built-in type that is not for every world, and so is to have that type. */
export async function holdsEntriesOfOptionalType(
  root: string,
  definition: BundledSchema,
  set: readonly BundledSchema[],
): Promise<boolean> {
  if (!NON_GENERAL_BUNDLE_IDS.has(definition.id)) return false;
  const { folder } = parseSchemaYaml(definition.yaml);
  const ownsFolder = bundledFoldersToIds(set).get(folder) === definition.id;
  return ownsFolder && (await dirExistsAndNonEmpty(path.join(root, folder)));
}

/** Hidden names do not count. */
export async function dirExistsAndNonEmpty(folder: string): Promise<boolean> {
  try {
    return (await readdir(folder)).some((name) => !name.startsWith("."));
  } catch {
    // The next start asks again, and until then a type is only missing from the list.
    return false;
  }
}

/**
 * One unreadable type makes every entry of the world unreadable, so nothing lands that the next reader would
 * refuse or would take for another type.
 */
function requireReadable(text: string, id: string): string {
  const readId = parseSchemaYaml(text).id;
  if (readId === id) return text;
  throw new SchemaShapeError(id, "id", `would be read back as "${readId}"`);
}

async function readIfSchema(file: string): Promise<Schema | null> {
  const text = await readPlainText(file).catch(() => null);
  return text === null ? null : parseIfSchema(text);
}

async function activeDefinitions(root: string): Promise<readonly BundledSchema[]> {
  const active = await resolveActiveTemplate(root);
  return active.ok ? active.set.schemas : BUNDLED_SCHEMAS;
}

function shapesOf(definitions: readonly BundledSchema[]): Record<string, Schema> {
  return Object.fromEntries(definitions.map(({ id, yaml }) => [id, parseSchemaYaml(yaml)]));
}

function idsWhere(matches: (schema: BundledSchema) => boolean): ReadonlySet<string> {
  return new Set(BUNDLED_SCHEMAS.filter(matches).map((schema) => schema.id));
}
