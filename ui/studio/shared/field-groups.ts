/** How the studio sorts an entry's fields, and writes edits back into it. */
import { SYSTEM_STATS_KEY, type SystemStatFields } from "../../../common/packs/game-systems.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { isText, mappingOrEmpty, ownValue } from "../../../common/unknown-values.ts";
import { isValueField } from "../../entries/field-values.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { BODY, type EntryContent, fieldValueOf } from "./studio-entries.ts";

/**
 * Serves both as the group of fields that name none and as the key of the statistics profile that
 * every customer sees.
 */
export const GENERAL = "general";

/** They say who an entry is, so the AI never rewrites them. */
export const IDENTITY_KEYS: ReadonlySet<string> = new Set([
  "id",
  "name",
  "entry_type",
  "object_uid",
  "pack_origin",
  "world",
]);

/**
 * Left out of the rows made from a schema. The name and the body still appear, through rows made
 * by hand, and the statistics of other systems are reached by their own edit keys.
 */
const NEVER_SHOWN: ReadonlySet<string> = new Set([
  ...IDENTITY_KEYS,
  BODY,
  "images",
  "updated",
  SYSTEM_STATS_KEY,
]);

/** Pictures have the Artwork tab. */
const isShownField = ({ id, type }: SchemaFieldDef): boolean =>
  !NEVER_SHOWN.has(id) && type !== "image_asset";

export const isAiWritable = (field: SchemaFieldDef): boolean => isShownField(field) && isValueField(field);

export interface EntryFieldRow {
  key: string;
  name: string;
  kind: "text" | "number" | "long" | "widget";
  /**
   * Missing on the rows made by hand for the name and the body.
   */
  def?: SchemaFieldDef;
}

export interface FieldGroup {
  key: string;
  label: string;
  fields: EntryFieldRow[];
}

export const BODY_ROW: EntryFieldRow = { key: BODY, name: "Body text", kind: "long" };

/**
 * The key differs from the field's id when the row edits a statistic of another game system. An
 * empty name falls back to the id.
 */
export function fieldRowOf(def: SchemaFieldDef, key = def.id): EntryFieldRow {
  const kind =
    def.type === "long_text" ? "long" : def.type === "text" || def.type === "number" ? def.type : "widget";
  return { key, name: def.name || def.id, kind, def };
}

/**
 * General comes first because it is in the map before the loop, and the other groups follow in the
 * order of their first field. Without a schema, General alone remains, with the name and the body.
 */
export function entryFieldGroups(schema: Schema | undefined): FieldGroup[] {
  const general: FieldGroup = {
    key: GENERAL,
    label: "General",
    fields: [{ key: "name", name: "Name", kind: "text" }],
  };
  const groups = new Map([[GENERAL, general]]);
  for (const field of schema?.fields.filter(isShownField) ?? []) {
    // An empty group name counts as none.
    const key = field.group || GENERAL;
    const group = groups.get(key) ?? { key, label: humanizeLabel(key), fields: [] };
    groups.set(key, group);
    group.fields.push(fieldRowOf(field));
  }
  // Added after the loop, so that the body closes the group below the schema's own general fields.
  general.fields.push(BODY_ROW);
  return [...groups.values()];
}

/**
 * Refuses the name, whose row has no definition, and statistics of other systems: a key such as
 * "sys:might" is not equal to the field id "might".
 */
export const mayBeSuggested = ({ key, def }: EntryFieldRow): boolean =>
  key === BODY || (def?.id === key && isAiWritable(def));

/** The edit key of a statistic that belongs to another game system than the world's. No field id has a colon. */
export const statisticKey = (system: string, field: string): string => `${system}:${field}`;

/**
 * A plain key is read as a field of the entry. "sys:might" is looked up under the statistics key,
 * then "sys", then "might", and a missing level counts as empty, so the result is undefined
 * instead of an error.
 */
export function valueAtKey(entry: EntryContent, key: string): unknown {
  const [system = "", field] = key.split(":");
  if (field === undefined) return fieldValueOf(entry, key);
  return ownValue(
    mappingOrEmpty(ownValue(mappingOrEmpty(entry.frontmatter[SYSTEM_STATS_KEY]), system)),
    field,
  );
}

/**
 * Works on a copy. Undefined removes the key, while null is stored like other values.
 */
function withKey(record: Record<string, unknown>, key: string, value: unknown): Record<string, unknown> {
  const { [key]: _old, ...rest } = record;
  return value === undefined ? rest : { ...record, [key]: value };
}

/**
 * Gives undefined for an empty record, which `withKey` then takes as a removal.
 */
const unlessEmpty = (record: object) => (Object.keys(record).length > 0 ? record : undefined);

/** An edit without a value removes the field. */
export function applyFieldEdits(
  entry: EntryContent,
  edits: Iterable<readonly [string, unknown]>,
): EntryContent {
  // Edits apply in turn, each to the result of the one before, so the last edit of a key wins. The
  // entry passed in stays as it was.
  let { frontmatter, body } = entry;
  for (const [key, value] of edits) {
    const [system = "", field] = key.split(":");
    // The body cannot be removed like a field, so a value that is not text empties it.
    if (key === BODY) body = isText(value) ? value : "";
    else if (field === undefined) frontmatter = withKey(frontmatter, key, value);
    else {
      // Removing the last statistic cleans up behind it: without "might" the section "sys" is
      // empty and goes, and if no other system is left, the whole statistics key goes too.
      const systems = mappingOrEmpty(frontmatter[SYSTEM_STATS_KEY]);
      const section = withKey(mappingOrEmpty(ownValue(systems, system)), field, value);
      frontmatter = withKey(
        frontmatter,
        SYSTEM_STATS_KEY,
        unlessEmpty(withKey(systems, system, unlessEmpty(section))),
      );
    }
  }
  return { type: entry.type, frontmatter, body };
}

export interface StatisticsProfile {
  key: string;
  name: string;
  about: string;
  locked: boolean;
  /** The studio world keeps these as ordinary fields. */
  own: boolean;
  /** By entry type; a type without any is left out. */
  fields: ReadonlyMap<string, readonly SchemaFieldDef[]>;
}

/**
 * Gives the form of key that `valueAtKey` and `applyFieldEdits` expect: the plain id for ordinary
 * fields, and the one with a colon for the rest.
 */
export const editKeyIn = (group: StatisticsProfile, field: SchemaFieldDef): string =>
  group.own ? field.id : statisticKey(group.key, field.id);

/**
 * Puts the locked General profile first, then one for each system in the order given.
 */
export function statisticsProfiles(facts: {
  types: readonly string[];
  schemas: readonly Schema[];
  worldSystem: string;
  systems: readonly string[];
  otherFields: SystemStatFields;
  names: ReadonlyMap<string, string>;
}): StatisticsProfile[] {
  const byType = (fieldsOf: (type: string) => readonly SchemaFieldDef[]) =>
    new Map(
      facts.types.map((type) => [type, fieldsOf(type)] as const).filter(([, fields]) => fields.length > 0),
    );
  // A type without a schema yields no fields, and `byType` then leaves it out.
  const ordinary = (type: string) => schemaOf(facts.schemas, type)?.fields.filter(isShownField) ?? [];
  const general = {
    key: GENERAL,
    name: "General",
    about: "Every customer sees these, whatever their game system.",
    locked: true,
    own: true,
    fields: byType((type) => ordinary(type).filter((field) => !field.group)),
  };
  const ofSystems = facts.systems.map((key) => {
    // The world's own system takes the grouped fields of the ordinary schemas, and the others take
    // theirs from `otherFields`. A system without a known name shows its key.
    const [name, own] = [facts.names.get(key) ?? key, key === facts.worldSystem];
    const fields = byType((type) =>
      own ? ordinary(type).filter((field) => field.group) : (facts.otherFields[key]?.[type] ?? []),
    );
    return {
      key,
      name: `${name} statistics`,
      about: `The ${name} template's statistics.`,
      locked: false,
      own,
      fields,
    };
  });
  return [general, ...ofSystems];
}
