import { firstFree, firstFreeFile, plainId } from "../../../common/new-ids.ts";
import type { Schema } from "../../../common/schemas.ts";

/** Between two built-in types there is room for one. */
const ORDER_STEP = 5;

/** Folders of a world that hold other things than entries. */
const OTHER_FOLDERS = ["images", "relationships", "calendars", "campaigns", "attachments"];

export interface NewEntryType {
  id: string;
  name: string;
  /** The type to begin with a copy of; null for none. */
  source: Schema | null;
  existing: readonly Schema[];
  /** Built-in types that the world may still get. Their folders stay free for them. */
  builtIn?: readonly Schema[];
}

/** A new type as it is first saved, where it gets an identity of its own. */
export function newSchemaDraft({ id, name, source, existing, builtIn = [] }: NewEntryType): Schema {
  const highest = Math.max(0, ...existing.map((schema) => schema.sort_order));
  const typeId = id.trim();
  const own = {
    id: typeId,
    name: name.trim(),
    folder: freeFolder(typeId, [...existing, ...builtIn]),
    sort_order: highest + ORDER_STEP,
    custom: true,
  };
  if (!source) return { ...own, supports_relationships: false, fields: [] };
  const { object_uid: _identity, plural_name: _plural, ...copied } = source;
  return { ...copied, ...own, fields: structuredClone(source.fields) };
}

/** Lower-case letters, digits and hyphens, and no id of another type. */
export function freeTypeId(name: string, taken: ReadonlySet<string>): string {
  return firstFreeFile(plainId(name) || "entry-type", (id) => taken.has(id));
}

/** Two types in one folder would read each other's entries. */
function freeFolder(id: string, others: readonly Schema[]): string {
  // File systems that ignore letter case would take "Ships" and "ships" for one.
  const taken = new Set([...OTHER_FOLDERS, ...others.map((schema) => schema.folder.toLowerCase())]);
  return firstFree(id.endsWith("s") ? id : `${id}s`, (folder) => taken.has(folder));
}
