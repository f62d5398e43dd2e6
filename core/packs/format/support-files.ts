/**
 * The files that a pack carries so that a world can use its entries: where each lies in the archive, how it is read and
 * written, and its fingerprint. The manifest lists every one of them under `supporting`, and an archive whose files and
 * list disagree is refused whole. None of them carries an identity: that is the business of the world it lands in.
 */
import type { CalendarDefinition } from "../../../common/calendars.ts";
import type { EnumList } from "../../../common/one-file.ts";
import type { RelationshipType } from "../../../common/relationships.ts";
import type { Schema } from "../../../common/schemas.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import type { EventTypeConfig } from "../../../common/world-settings.ts";
import { yamlCompat } from "../../../common/yaml.ts";
import { parseCalendarYaml, serialiseCalendarYaml } from "../../formats/calendar-format.ts";
import {
  CALENDAR_CANONICAL_DOMAIN,
  canonicalContentHash,
  type CanonicalHashDomain,
  ENUM_LIST_CANONICAL_DOMAIN,
  SCHEMA_CANONICAL_DOMAIN,
  SETTINGS_CANONICAL_DOMAIN,
} from "../../formats/canonical-hash.ts";
import { parseIfSchema, serialiseSchemaYaml } from "../../formats/entry-types/schema-format.ts";
import { oneFileObjectPath } from "../../formats/one-file-address.ts";
import { parseEnumListYaml, serialiseEnumList } from "../../formats/pick-list-format.ts";
import {
  parseRelationshipTypesYaml,
  serialiseRelationshipTypesYaml,
} from "../../formats/relationship-type-format.ts";
import { isEventType } from "../../singletons/event-types.ts";
import { loadPackYaml } from "./yaml-growth.ts";

export interface ListedFile {
  id: string;
  fingerprint: string;
}

/** The manifest's `supporting`. */
export interface PackSupportManifest {
  schemas: ListedFile[];
  calendar: ListedFile | null;
  event_types?: { fingerprint: string } | null;
  relationship_types?: { fingerprint: string } | null;
  enums?: ListedFile[];
  world_builder?: { fingerprint: string };
}

export interface Fingerprinted<Value> {
  value: Value;
  fingerprint: string;
}

/** The support files of an archive, proved against their list. */
export interface PackSupport {
  schemas: Fingerprinted<Schema>[];
  calendar: Fingerprinted<CalendarDefinition> | null;
  eventTypes: EventTypeConfig[] | null;
  relationshipTypes: RelationshipType[] | null;
  enums: Fingerprinted<EnumList>[];
}

export interface SupportFormat<Value> {
  /** Null for a text that is not of this kind. Layout and key order never change the fingerprint. */
  read: (text: string) => Fingerprinted<Value> | null;
  write: (value: Value) => string;
}

export interface SupportObject {
  id: string;
  name: string;
  object_uid?: unknown;
}

/** One object to a file, at the same path in an archive as in a world. */
export interface SupportObjectFormat<Value> extends SupportFormat<Value> {
  kind: "schema" | "calendar" | "enum_list";
  /** At the beginning of a sentence. */
  label: string;
  pathOf: (id: string) => string;
}

function reader<Value>(
  parse: (text: string) => Value | null,
  hashed: (value: Value) => object,
  domain: CanonicalHashDomain,
): SupportFormat<Value>["read"] {
  return (text) => {
    try {
      if (text.includes("*")) loadPackYaml(text);
      const value = parse(text);
      if (value === null) return null;
      return { value, fingerprint: canonicalContentHash({ ...hashed(value) }, "", domain) };
    } catch {
      // Whatever the reason, it is no file of this kind, and the callers say so in their own words.
      return null;
    }
  };
}

function objectFormat<Value extends SupportObject>(
  kind: SupportObjectFormat<Value>["kind"],
  label: string,
  parse: (text: string) => Value | null,
  serialise: (value: Value) => string,
  domain: CanonicalHashDomain,
): SupportObjectFormat<Value> {
  const withoutIdentity = ({ object_uid: _identity, ...content }: Value) => content as Value;
  const parseContent = (text: string) => {
    const value = parse(text);
    return value && withoutIdentity(value);
  };
  return {
    kind,
    label,
    pathOf: (id) => oneFileObjectPath({ kind, id }),
    read: reader(parseContent, (value) => value, domain),
    write: (value) => serialise(withoutIdentity(value)),
  };
}

export const SCHEMA_FILES = objectFormat<Schema>(
  "schema",
  "Entry type",
  parseIfSchema,
  serialiseSchemaYaml,
  SCHEMA_CANONICAL_DOMAIN,
);
export const CALENDAR_FILES = objectFormat<CalendarDefinition>(
  "calendar",
  "Calendar",
  parseCalendarYaml,
  serialiseCalendarYaml,
  CALENDAR_CANONICAL_DOMAIN,
);
export const PICK_LIST_FILES = objectFormat<EnumList>(
  "enum_list",
  "Pick list",
  parseEnumListYaml,
  serialiseEnumList,
  ENUM_LIST_CANONICAL_DOMAIN,
);

export const SUPPORT_DIRNAME = "_support";

/** A list of types in one file. */
export interface CatalogueFormat<Row> extends SupportFormat<Row[]> {
  /** Inside a sentence. */
  label: string;
  path: string;
  listedAs: "event_types" | "relationship_types";
}

export const EVENT_TYPES_FILE: CatalogueFormat<EventTypeConfig> = {
  label: "event types",
  path: `${SUPPORT_DIRNAME}/event-types.yaml`,
  listedAs: "event_types",
  read: reader(parseEventTypesSupport, (types) => ({ types }), SETTINGS_CANONICAL_DOMAIN),
  write: (types) => yamlCompat.dump({ types: types.map(carriedEventType) }, { lineWidth: -1, noRefs: true }),
};

export const RELATIONSHIP_TYPES_FILE: CatalogueFormat<RelationshipType> = {
  label: "relationship types",
  path: `${SUPPORT_DIRNAME}/relationship-types.yaml`,
  listedAs: "relationship_types",
  read: reader(parseCarriedRelationshipTypes, (types) => ({ types }), SETTINGS_CANONICAL_DOMAIN),
  write: (types) => serialiseRelationshipTypesYaml(types.map(asCustom)),
};

/** So that a reset of a world's built-in relationship types keeps it. */
export function asCustom(type: RelationshipType): RelationshipType {
  return { ...type, custom: true };
}

function parseEventTypesSupport(text: string): EventTypeConfig[] | null {
  const document = yamlCompat.load(text);
  const rows = isMapping(document) ? document["types"] : null;
  if (!Array.isArray(rows) || rows.length === 0 || !rows.every(isEventType)) return null;
  return new Set(rows.map(({ id }) => id)).size === rows.length ? rows.map(carriedEventType) : null;
}

function carriedEventType({ id, name, fill, stroke }: EventTypeConfig): EventTypeConfig {
  return { id, name, fill, stroke };
}

function parseCarriedRelationshipTypes(text: string): RelationshipType[] | null {
  const types = parseRelationshipTypesYaml(text);
  return types.length > 0 ? types : null;
}
