// The preset file, `<id>.halvekpreset`: entry types together with the pick lists they draw on, as one computer gives
// them to another. The reader is strict and repairs nothing, since such a file may come from anybody.

import { firstFreeFile, slugify } from "../../common/new-ids.ts";
import type { EnumList } from "../../common/one-file.ts";
import type { SchemaPresetSummary } from "../../common/schema-presets.ts";
import type { Schema } from "../../common/schemas.ts";
import { isMapping, textOrEmpty } from "../../common/unknown-values.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { withoutIdentity } from "../disk/object-uid.ts";
import { parseEnumListYaml, serialiseEnumList } from "../formats/pick-list-format.ts";
import {
  parseSchemaYaml,
  SCHEMA_DUMP_OPTIONS,
  schemaToMapping,
} from "../formats/entry-types/schema-format.ts";

export const PRESET_FORMAT_VERSION = 1;
export const PRESET_EXTENSION = ".halvekpreset";
export const PRESET_MAX_BYTES = 1_048_576;
export const PRESET_MAX_SCHEMAS = 50;
export const PRESET_MAX_ENUM_LISTS = 100;
export const MAX_NAME = 80;
export const MAX_DESCRIPTION = 500;
export const PRESET_ID_RE = /^[a-z0-9]+(-[a-z0-9]+)*$/;

const MAX_ID_FROM_NAME = 60;

export interface SchemaPreset {
  id: string;
  name: string;
  description: string;
  /** The game-system template of the world it was saved from. */
  game_system: string | null;
  /** YYYY-MM-DD, or empty. */
  created: string;
  /** Neither these nor the pick lists ever carry an identity: that belongs to the world they land in. */
  schemas: Schema[];
  enum_lists: EnumList[];
}

/** What a person can act on, in one sentence for them. */
export class PresetFileError extends Error {
  override readonly name = "PresetFileError";

  get sentence(): string {
    return this.message;
  }
}

/** The first free id for a name. */
export function presetIdFromName(name: string, taken: readonly string[] = []): string {
  const wanted = slugify(name).slice(0, MAX_ID_FROM_NAME).replace(/-$/, "");
  return firstFreeFile(wanted || "preset", (id) => taken.includes(id));
}

export function serialisePreset(preset: SchemaPreset): string {
  const file = {
    halvek_preset: PRESET_FORMAT_VERSION,
    id: preset.id,
    name: preset.name,
    description: preset.description,
    game_system: preset.game_system,
    created: preset.created,
    schemas: preset.schemas.map((schema) => schemaToMapping(withoutIdentity(schema))),
    enum_lists: preset.enum_lists.map((list) => yamlCompat.load(serialiseEnumList(withoutIdentity(list)))),
  };
  return yamlCompat.dump(file, SCHEMA_DUMP_OPTIONS);
}

/** Throws `PresetFileError` for any text that is not a whole, usable preset. */
export function parsePreset(text: string): SchemaPreset {
  if (Buffer.byteLength(text, "utf8") > PRESET_MAX_BYTES) throw presetTooLarge();
  const file = readDocument(text);
  if (!isMapping(file) || !Object.hasOwn(file, "halvek_preset")) {
    throw new PresetFileError("This file is not a Tavro preset.");
  }
  if (file["halvek_preset"] !== PRESET_FORMAT_VERSION) {
    throw new PresetFileError("This preset was made by a newer version of Tavro. Update Tavro to use it.");
  }
  const name = textOrEmpty(file["name"]).trim();
  if (!isPresetName(name)) throw new PresetFileError("This preset has no usable name.");

  const { id, description, game_system, created, schemas, enum_lists } = file;
  if (!Array.isArray(schemas) || schemas.length === 0) {
    throw new PresetFileError("This preset holds no entry types.");
  }
  if (schemas.length > PRESET_MAX_SCHEMAS) {
    throw new PresetFileError(`This preset holds more than ${PRESET_MAX_SCHEMAS} entry types.`);
  }
  const lists = enum_lists ?? [];
  if (!Array.isArray(lists)) throw new PresetFileError("This preset's pick lists could not be read.");
  if (lists.length > PRESET_MAX_ENUM_LISTS) {
    throw new PresetFileError(`This preset holds more than ${PRESET_MAX_ENUM_LISTS} pick lists.`);
  }
  return {
    id: PRESET_ID_RE.test(textOrEmpty(id)) ? textOrEmpty(id) : presetIdFromName(name),
    name,
    description: presetDescription(textOrEmpty(description)),
    game_system: /^[a-z0-9][a-z0-9-]*$/.test(textOrEmpty(game_system)) ? textOrEmpty(game_system) : null,
    created: /^\d{4}-\d{2}-\d{2}$/.test(textOrEmpty(created)) ? textOrEmpty(created) : "",
    schemas: readItems(schemas, parseSchemaYaml, { one: "Entry type", called: "the entry type" }),
    enum_lists: readItems(lists, parseEnumListYaml, { one: "Pick list", called: "the pick list" }),
  };
}

export function summarisePreset(preset: SchemaPreset): SchemaPresetSummary {
  const { id, name, description, game_system, created, schemas, enum_lists } = preset;
  return {
    id,
    name,
    description,
    game_system,
    created,
    types: schemas.map((schema) => ({ id: schema.id, name: schema.name })),
    enumLists: enum_lists.length,
  };
}

export function presetTooLarge(): PresetFileError {
  return new PresetFileError("This preset file is too large (over 1 MB).");
}

/** Of a name without blanks around it. */
export function isPresetName(name: string): boolean {
  return name !== "" && name.length <= MAX_NAME;
}

export function presetDescription(text: string): string {
  return text.trim().slice(0, MAX_DESCRIPTION);
}

function readDocument(text: string): unknown {
  let document: unknown;
  try {
    // No timestamps: a day stays the text it was.
    document = yamlCompat.load(text, { schema: yamlCompat.CORE_SCHEMA });
  } catch {
    document = undefined;
  }
  if (document === undefined || countsPast(document, PRESET_MAX_BYTES)) {
    throw new PresetFileError("This file is not a Tavro preset: it could not be read.");
  }
  return document;
}

/**
 * Whether a value has more parts than a file of the permitted size could spell out. Aliases of aliases let a few lines
 * stand for billions of parts, which would fill the memory as soon as they are written out.
 */
function countsPast(value: unknown, limit: number): boolean {
  let left = limit;
  const spend = (part: unknown): boolean => {
    left -= 1;
    if (left < 0) return true;
    return typeof part === "object" && part !== null && Object.values(part).some(spend);
  };
  return spend(value);
}

/** Each item goes through the reader of its own file format, and lists name nothing twice. */
function readItems<Item extends { id: string; name: string; object_uid?: unknown }>(
  items: readonly unknown[],
  parse: (text: string) => Item | null,
  words: { one: string; called: string },
): Item[] {
  const taken = new Set<string>();
  return items.map((item, index) => {
    let read: Item | null;
    try {
      read = parse(yamlCompat.dump(item, SCHEMA_DUMP_OPTIONS));
    } catch {
      read = null;
    }
    if (!read) throw new PresetFileError(`${words.one} ${index + 1} in this preset could not be read.`);
    if (taken.has(read.id)) {
      throw new PresetFileError(`This preset lists ${words.called} "${read.name}" twice.`);
    }
    taken.add(read.id);
    return withoutIdentity(read) as Item;
  });
}
