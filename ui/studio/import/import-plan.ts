/** Which entries an import would make, and what it would leave out. */
import { slugify } from "../../../common/new-ids.ts";
import { counted } from "../../../common/display-words.ts";
import type { Schema, SchemaFieldDef } from "../../../common/schemas.ts";
import { hasText, isFiniteNumber, isText, shown } from "../../../common/unknown-values.ts";
import { nameKey } from "../../ai/extraction/name-keys.ts";
import type { IdOfEntryNamed } from "../../entries/field-kinds.ts";
import {
  holdsList,
  isForEntriesOf,
  isValueField,
  itemFromText,
  partsBetweenCommas,
} from "../../entries/field-values.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { withDateAsText, isEmptyValue } from "../../store/rules/stored-values.ts";
import { retargetWikiLinks } from "../../store/rules/wiki-links.ts";
import type { NewEntry } from "../../store/world-state.ts";
import { addEntriesToPack } from "../shared/pack-saves.ts";
import { isStorable, keysInUse, nameOfRow, plannedIdMaker } from "../shared/studio-entries.ts";
import type { ImportRead, ImportRecord } from "./import-readers.ts";

const keysOf = (...names: string[]) => new Set(names.map(nameKey));

// Pictures stay in the world they came from, and identities belong to the entries there.
const IGNORED = keysOf("", "object_uid", "pack_origin", "updated", "world", "images", "hero_image");
const NAME_KEYS = keysOf("name", "title", "entry name");
const TYPE_KEYS = keysOf("entry_type", "kind of entry");
const BODY_KEYS = keysOf("body", "body text", "text", "content", "description");

const DESIGNER_NOTES: SchemaFieldDef = { id: "designer_notes", name: "Designer's notes", type: "long_text" };
/** What every entry may have, whatever its type. */
const COMMON_FIELDS: readonly SchemaFieldDef[] = [
  { id: "aliases", name: "Other names", type: "tags" },
  { id: "tags", name: "Tags", type: "tags" },
  { id: "summary", name: "Summary", type: "long_text" },
  DESIGNER_NOTES,
  { id: "spoiler_level", name: "Spoiler level", type: "text" },
];

export type ColumnRole =
  | { kind: "unused" | "name" | "id" | "type" | "body" }
  | { kind: "field"; field: SchemaFieldDef };

function importColumnRole(
  column: string,
  schema: Schema,
  notes: ColumnRole = { kind: "unused" },
): ColumnRole {
  const key = nameKey(column);
  const named = (fields: readonly SchemaFieldDef[]) =>
    fields.find(({ id, name }) => nameKey(id) === key || nameKey(name) === key);
  if (IGNORED.has(key)) return { kind: "unused" };
  if (NAME_KEYS.has(key)) return { kind: "name" };
  if (key === "id" || key === "slug") return { kind: "id" };
  if (TYPE_KEYS.has(key)) return { kind: "type" };
  const field = named(schema.fields.filter(({ type }) => type !== "image_asset"));
  if (field) return { kind: "field", field };
  if (BODY_KEYS.has(key)) return { kind: "body" };
  if (key === "notes") return notes;
  const common = named(COMMON_FIELDS);
  return common ? { kind: "field", field: common } : { kind: "unused" };
}

/** Notes are the text where there is no other. Beside one they are the designer's, and no reader gets them. */
function roleOfNotes({ body }: ImportRecord, columns: readonly string[], schema: Schema): ColumnRole {
  const holdsText = (column: string) => {
    const role = importColumnRole(column, schema);
    return role.kind === "field"
      ? role.field.type === "long_text" && role.field !== DESIGNER_NOTES
      : role.kind === "body";
  };
  return body || columns.some(holdsText) ? { kind: "field", field: DESIGNER_NOTES } : { kind: "body" };
}

function importedValue(
  field: SchemaFieldDef,
  given: unknown,
  idOfEntryNamed: IdOfEntryNamed,
): { value?: unknown; leftOut?: string } {
  const value = withDateAsText(given);
  if (isEmptyValue(value)) return {};
  if (!isValueField(field)) {
    const isKept = typeof value === "object" && isStorable(value);
    return isKept
      ? { value: structuredClone(value) }
      : { leftOut: `${field.name}: not written as a list, so it was left out` };
  }
  if (!holdsList(field)) {
    const plain = typeof value === "object" ? undefined : itemFromText(field, shown(value), idOfEntryNamed);
    return plain === undefined
      ? { leftOut: `${field.name}: the value does not fit, so it was left out` }
      : { value: plain };
  }
  const items: readonly unknown[] = Array.isArray(value)
    ? value
    : isText(value)
      ? partsBetweenCommas(value)
      : [value];
  const kept = items
    .map((item) =>
      isText(item) || isFiniteNumber(item) ? itemFromText(field, String(item), idOfEntryNamed) : undefined,
    )
    .filter(isText);
  const lost = items.length - kept.length;
  const why =
    lost === 1
      ? "one item is not plain words, so it was left out"
      : `${lost} items are not plain words, so they were left out`;
  return { ...(kept.length > 0 && { value: kept }), ...(lost > 0 && { leftOut: `${field.name}: ${why}` }) };
}

export interface ImportPlanRow {
  row: string;
  name: string;
  /** Null for a record that is skipped. */
  entry: NewEntry | null;
  /** The owner does not want it. */
  isLeftOut?: boolean;
  notes: string[];
}

export interface ImportTarget {
  /** All types of the world. */
  schemas: readonly Schema[];
  /** The types that the pack allows. */
  types: readonly Schema[];
  defaultType: Schema;
  members: readonly LoadedEntry[];
  entries: readonly LoadedEntry[];
}

function typeNamed(word: unknown, types: readonly Schema[]): Schema | undefined {
  if (!hasText(word)) return undefined;
  return types.find((one) => [one.id, one.name, one.folder].map(nameKey).includes(nameKey(word)));
}

/** The type that a record names; null when the pack does not allow it. */
function typeOfRecord(
  { values, folder }: ImportRecord,
  { types, defaultType, schemas }: ImportTarget,
  isSorted: boolean,
): Schema | null {
  const named = (word: unknown) => typeNamed(word, types);
  const cell = (isMeant: (key: string) => boolean) =>
    Object.entries(values).find(([key]) => isMeant(nameKey(key)))?.[1];
  const declared = cell((key) => TYPE_KEYS.has(key));
  if (hasText(declared)) return named(declared) ?? null;
  if (isSorted || typeNamed(folder, schemas)) return named(folder) ?? null;
  // A column "type" names the entry type in one sheet, and the kind of place in the next.
  return named(cell((key) => key === "type")) ?? defaultType;
}

export function buildImportPlan(read: ImportRead, target: ImportTarget): ImportPlanRow[] {
  const { label, leftOut = [] } = read;
  // The folder of one type may have been chosen itself.
  const records = read.records.map((one) => (one.structured ? { folder: label, ...one } : one));
  // In a world every type has its folder, and what lies beside those, such as a README, is no entry.
  const isSorted = read.records.some(({ folder }) => typeNamed(folder, target.schemas));
  const newId = plannedIdMaker(keysInUse(target.entries));
  const idsByName = new Map(
    target.members.map((row) => [`${row.type}/${nameKey(nameOfRow(row))}`, row.entry.id]),
  );
  /** By the id in the file; null for one that two records have, so that links to it are left alone. */
  const newIds = new Map<string, string | null>();
  const linksLeadTo = (id: string, ownId: string) =>
    ownId !== "" && newIds.set(ownId, newIds.has(ownId) ? null : id);
  /** An id that the world has is given anew, and what links to that entry must not lead to the world's. */
  const withNewIds = <Value>(value: Value): Value => retargetWikiLinks(value, newIds).value;
  const idOfEntryNamed: IdOfEntryNamed = (name, field) =>
    target.types
      .filter(({ id }) => isForEntriesOf(id, field))
      .map(({ id }) => idsByName.get(`${id}/${nameKey(name)}`))
      .find(isText) ??
    newIds.get(slugify(name)) ??
    undefined;
  const plan = records.map((record): ImportPlanRow | (() => ImportPlanRow) => {
    const schema = typeOfRecord(record, target, isSorted);
    const [fields, notes] = [new Map<string, unknown>(), [] as string[]];
    const cells: [SchemaFieldDef, unknown][] = [];
    const own = { name: "", id: "", body: record.body ?? "" };
    const type = schema ?? target.defaultType;
    const notesRole = roleOfNotes(record, read.columns, type);
    for (const [column, value] of Object.entries(record.values)) {
      const role = importColumnRole(column, type, notesRole);
      const namesItsType =
        nameKey(column) === "type" &&
        schema &&
        [schema.id, schema.name].map(nameKey).includes(nameKey(shown(value)));
      if (namesItsType || role.kind === "type" || isEmptyValue(value)) continue;
      const isPlain = isText(value) || isFiniteNumber(value);
      if (role.kind === "field") {
        cells.push([role.field, value]);
        fields.set(role.field.id, undefined);
      } else if (role.kind !== "unused" && isPlain && own[role.kind] === "")
        own[role.kind] = String(value).trim();
      else if (IGNORED.has(nameKey(column))) continue;
      // An entry file keeps the keys that its type does not know, as it does in any world.
      else if (record.structured && column !== "__proto__" && isStorable(value)) fields.set(column, value);
      else notes.push(`${column}: no field has this name, so it was left out`);
    }
    const skipped = (why: string) => ({ row: record.row, name: own.name, entry: null, notes: [why] });
    if (leftOut.includes(record.row)) return { ...skipped("You left it out"), isLeftOut: true };
    if (own.name === "") return skipped("It has no name");
    if (!schema) return skipped("Its entry type is not one of this pack’s");
    const key = `${schema.id}/${nameKey(own.name)}`;
    const known = idsByName.get(key);
    if (known !== undefined) {
      linksLeadTo(known, own.id);
      return skipped("The pack has an entry of this name already");
    }
    const id = newId(own.id || own.name);
    idsByName.set(key, id);
    linksLeadTo(id, own.id);
    // A cell may name an entry that a later record makes. The links come first: what a name leads to is no id of the file.
    return () => {
      for (const [column, value] of fields) fields.set(column, withNewIds(value));
      for (const [field, value] of cells) {
        const { value: read, leftOut } = importedValue(field, withNewIds(value), idOfEntryNamed);
        const before = fields.get(field.id);
        // They may have a column beside one that is called "Notes".
        const isMore = field === DESIGNER_NOTES && isText(before) && isText(read);
        fields.set(field.id, isMore ? `${before}\n\n${read}` : (read ?? before));
        if (leftOut) notes.push(leftOut);
      }
      const filled = [...fields].filter(([, value]) => value !== undefined);
      const base = { ...Object.fromEntries(filled), id, name: own.name };
      const entry = { type: schema.id, base, body: withNewIds(own.body) };
      return { row: record.row, name: own.name, entry, notes };
    };
  });
  return plan.map((row) => (typeof row === "function" ? row() : row));
}

export async function landImportPlan(
  plan: readonly ImportPlanRow[],
  packId: string,
  label: string,
): Promise<string> {
  const entries = plan.flatMap(({ entry }) => entry ?? []);
  if (entries.length > 0) await addEntriesToPack(packId, entries, `Import ${label} into pack ${packId}`);
  const skipped = plan.length - entries.length;
  return `${counted(entries.length, "entry", "entries")} imported from ${label}.${skipped > 0 ? ` ${skipped} skipped.` : ""}`;
}
