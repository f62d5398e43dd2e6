// A person's own versions of entry types, kept in the data folder outside every world. A new world gets them
// in place of the built-in ones.

import { mkdir, readFile } from "node:fs/promises";
import path from "node:path";

import type { PersonalDefaultRecord } from "../../common/schemas.ts";
import { isMapping, messageOf } from "../../common/unknown-values.ts";
import { namesInFolder, readTextIfPresent } from "../base/files-if-present.ts";
import { readStateFile, withStateFile } from "../base/state-files.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { withoutIdentity } from "../disk/object-uid.ts";
import {
  parseSchemaYaml,
  SCHEMA_DUMP_OPTIONS,
  schemaToMapping,
  SchemaShapeError,
} from "../formats/entry-types/schema-format.ts";

export const PERSONAL_DEFAULTS_DIRNAME = "halvek-personal-defaults";
export const SCHEMAS_SUBDIR = "schemas";

const PERSONAL_DEFAULT_ID_RE = /^[a-z0-9]+(-[a-z0-9]+)*$/;

export interface PersonalDefaultsHome {
  dataFolder: string;
  /** Moves files of the data folder into one new item of the device's Bin; nothing happens when none exists. */
  trashDeviceFiles: (
    kind: "personal-default",
    label: string,
    relativePaths: readonly string[],
  ) => Promise<unknown>;
}

let home: PersonalDefaultsHome | null = null;

/** Set once at start-up. Until then there are no personal defaults, and none can be written. */
export function configurePersonalDefaults(next: PersonalDefaultsHome | null): void {
  home = next;
}

export class PersonalDefaultShapeError extends Error {
  override readonly name = "PersonalDefaultShapeError";
  /** The id as it was given, whatever it is. */
  readonly schemaId: unknown;
  readonly field: string;

  constructor(schemaId: unknown, field: string, message: string) {
    super(`Personal default ${String(schemaId)}.${field}: ${message}`);
    this.schemaId = schemaId;
    this.field = field;
  }
}

/** Stricter than the rule for schema ids: no hyphen at an end, and never two in a row. */
export function looksLikeSchemaId(id: unknown): id is string {
  return typeof id === "string" && PERSONAL_DEFAULT_ID_RE.test(id);
}

/** The ids with a personal default that loads. */
export async function listPersonalDefaults(): Promise<string[]> {
  if (!home) return [];
  const folder = path.join(home.dataFolder, PERSONAL_DEFAULTS_DIRNAME, SCHEMAS_SUBDIR);
  const names = await namesInFolder(folder);
  const ids: string[] = [];
  for (const name of names) {
    if (!name.endsWith(".yaml")) continue;
    const id = name.slice(0, -".yaml".length);
    if (!looksLikeSchemaId(id)) {
      console.warn(`[personalDefaults] skipping ${name}: filename does not match expected slug pattern`);
      continue;
    }
    try {
      parsePersonalDefault(id, await readFile(path.join(folder, name), "utf8"));
      ids.push(id);
    } catch (error) {
      console.warn(`[personalDefaults] skipping ${name}: ${messageOf(error)}`);
    }
  }
  return ids.toSorted();
}

export async function getPersonalDefault(schemaId: string): Promise<PersonalDefaultRecord | null> {
  requireId(schemaId, schemaId, "id");
  if (!home) return null;
  const text = await readTextIfPresent(path.join(home.dataFolder, relativeFile(schemaId)));
  return text === null ? null : parsePersonalDefault(schemaId, text);
}

export async function writePersonalDefault(record: PersonalDefaultRecord): Promise<void> {
  const id: unknown = record?.schema?.id;
  requireId(id, id, "schema.id");
  if (typeof record.default_for_new_packs !== "boolean") {
    throw new PersonalDefaultShapeError(id, "default_for_new_packs", "must be a boolean");
  }
  const text = serialisePersonalDefault(record);
  // What would not read back is refused before any folder or file exists.
  parsePersonalDefault(id, text);
  if (!home) throw new Error("no data folder is configured for personal defaults");
  const file = path.join(home.dataFolder, relativeFile(id));
  await mkdir(path.dirname(file), { recursive: true });
  await withStateFile(file, async (held) => {
    const { state } = await readStateFile(file, (stored) => parsePersonalDefault(id, stored));
    // The person could not see what it says, so nobody meant to lose it.
    if (state === "unreadable") await held.keepUnreadableAside();
    await held.write(text);
  });
}

export async function deletePersonalDefault(schemaId: string): Promise<void> {
  requireId(schemaId, schemaId, "id");
  const label = `Personal default: ${schemaId}`;
  await home?.trashDeviceFiles("personal-default", label, [relativeFile(schemaId)]);
}

export function serialisePersonalDefault(record: PersonalDefaultRecord): string {
  const file = {
    default_for_new_packs: record.default_for_new_packs,
    schema: schemaToMapping(withoutIdentity(record.schema)),
  };
  return yamlCompat.dump(file, SCHEMA_DUMP_OPTIONS);
}

/** `schemaId` only names the file in errors; the id inside is not compared with it. */
export function parsePersonalDefault(schemaId: string, yamlText: string): PersonalDefaultRecord {
  const fail = (field: string, message: string): never => {
    throw new PersonalDefaultShapeError(schemaId, field, message);
  };
  let document: unknown;
  try {
    document = yamlCompat.load(yamlText);
  } catch (error) {
    return fail("<root>", `YAML parse error: ${messageOf(error)}`);
  }
  if (!isMapping(document)) return fail("<root>", "top-level value is not an object");
  const { schema, default_for_new_packs } = document;
  if (!isMapping(schema)) return fail("schema", "missing or not an object");
  try {
    return {
      // A hand-edited file must not bring an identity into a world.
      schema: withoutIdentity(parseSchemaYaml(yamlCompat.dump(schema, SCHEMA_DUMP_OPTIONS))),
      default_for_new_packs: typeof default_for_new_packs === "boolean" ? default_for_new_packs : true,
    };
  } catch (error) {
    const field = error instanceof SchemaShapeError ? `schema.${error.path}` : "schema";
    return fail(field, messageOf(error));
  }
}

function requireId(id: unknown, named: unknown, field: string): asserts id is string {
  if (!looksLikeSchemaId(id)) throw new PersonalDefaultShapeError(named, field, "invalid schema id slug");
}

/** With forward slashes, as the device's Bin takes it. */
function relativeFile(schemaId: string): string {
  return `${PERSONAL_DEFAULTS_DIRNAME}/${SCHEMAS_SUBDIR}/${schemaId}.yaml`;
}
