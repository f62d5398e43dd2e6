import { firstFreeFile, freeEntryFolder, slugify } from "../../../common/new-ids.ts";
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
  /** Types that the world may still get, built in or from the Bin. Their folders stay free for them. */
  expected?: readonly Pick<Schema, "folder">[];
}

/** A new type as it is first saved, where it gets an identity of its own. */
export function newSchemaDraft({ id, name, source, existing, expected = [] }: NewEntryType): Schema {
  const highest = Math.max(0, ...existing.map((schema) => schema.sort_order));
  const typeId = id.trim();
  const own = {
    id: typeId,
    name: name.trim(),
    folder: freeEntryFolder(typeId.endsWith("s") ? typeId : `${typeId}s`, [
      ...OTHER_FOLDERS,
      ...[...existing, ...expected].map(({ folder }) => folder),
    ]),
    sort_order: highest + ORDER_STEP,
    custom: true,
  };
  if (!source) return { ...own, supports_relationships: false, fields: [] };
  const { object_uid: _identity, plural_name: _plural, ...copied } = source;
  return { ...copied, ...own, fields: structuredClone(source.fields) };
}

/** Lower-case letters, digits and hyphens, and no id of another type. */
export function freeTypeId(name: string, taken: ReadonlySet<string>): string {
  return firstFreeFile(slugify(name) || "entry-type", (id) => taken.has(id));
}
