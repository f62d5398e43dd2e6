/** Changes to the game systems that a pack offers, and to the fields of its entry types. */
import { counted } from "../../../../common/display-words.ts";
import { groupVisibility, SYSTEM_STATS_KEY } from "../../../../common/packs/game-systems.ts";
import { packGameSystemIds, type PackManifest } from "../../../../common/packs/manifest.ts";
import { MAX_PACK_GAME_SYSTEMS } from "../../../../common/packs/vocabulary.ts";
import { type Schema, type SchemaFieldDef, STAT_BLOCK_GROUP } from "../../../../common/schemas.ts";
import type { PackEntryRef } from "../../../../common/studio/registry.ts";
import { nameKey } from "../../../ai/extraction/name-keys.ts";
import { pluralNameOf } from "../../../editing/data-table/table-fields.ts";
import { type EntryRecord, fileIdOf, type LoadedEntry } from "../../../store/loaded-entry.ts";
import { schemaOf, useSchemasStore } from "../../../store/schemas-store.ts";
import { saveInWorld } from "../../../store/world-commits.ts";
import type { ForeignMember } from "../../../store/world-state.ts";
import { useWorldStore } from "../../../store/world-store.ts";
import { withGameSystems } from "../../shared/archetypes.ts";
import { IDENTITY_KEYS, type StatisticsProfile } from "../../shared/field-groups.ts";
import { changeManifest, entryNow } from "../../shared/pack-saves.ts";
import { BODY, idFromName, membersIn } from "../../shared/studio-entries.ts";

/**
 * Adds the system when the manifest lacks it and takes it out when it is there. The choice is made
 * inside the callback, on the manifest that changeManifest hands over, not on what the caller last
 * saw. Resolves to a sentence after a removal and to undefined after an addition.
 */
export async function toggleGameSystem(
  packId: string,
  id: string,
  name: string,
): Promise<string | undefined> {
  // Set inside the callback and read after the save, because the callback itself can return
  // nothing but a manifest.
  let wasOffered = false;
  await changeManifest(packId, (manifest) => {
    const systems = packGameSystemIds(manifest);
    wasOffered = systems.includes(id);
    // The limit is tested for additions alone, so a pack that has reached it can still drop a
    // system.
    if (!wasOffered && systems.length >= MAX_PACK_GAME_SYSTEMS)
      throw new Error("A pack can offer at most 8 game systems.");
    return withGameSystems(manifest, wasOffered ? systems.filter((one) => one !== id) : [...systems, id]);
  });
  return wasOffered
    ? `${name} is no longer offered by this pack. Its statistics are kept in every entry, hidden, and come back if you add it again.`
    : undefined;
}

/**
 * The round that repeated changes make: on, optional, off, then on again.
 */
const NEXT_STATE = { on: "optional", optional: "off", off: "on" } as const;

/** A state that is the default anyway is not stored. */
export function withNextVisibility(manifest: PackManifest, group: string, profile: string): PackManifest {
  // The visibility map is split off so that the last line can leave the key out of the manifest
  // altogether.
  const { field_visibility: before, ...rest } = manifest;
  const next = NEXT_STATE[groupVisibility(before, group, profile)];
  const { [profile]: _old, ...others } = before?.[group] ?? {};
  // Asking groupVisibility with undefined gives the default. If that is "on" and the stored state
  // is "off", next is "on", so the profile's key is dropped instead of being written.
  const states =
    next === groupVisibility(undefined, group, profile) ? others : { ...others, [profile]: next };
  // A group whose last stated profile was just dropped goes as well, and once no group is left the
  // manifest has no field_visibility at all instead of an empty object.
  const after = Object.entries({ ...before, [group]: states }).filter(
    ([, own]) => Object.keys(own).length > 0,
  );
  return after.length > 0 ? { ...rest, field_visibility: Object.fromEntries(after) } : rest;
}

/**
 * Reloads before reading, so that an edit starts from the current type and carries the token that
 * belongs to it. Throws when the type is gone or has no token, before anything is written.
 */
async function readEntryType(type: Schema) {
  const { schemas, tokens } = await useSchemasStore.getState().reload();
  const [schema, token] = [schemaOf(schemas, type.id), tokens[type.id]];
  if (!schema || token === undefined) throw new Error(`The ${type.name} entry type could not be read.`);
  return { schema, token };
}

/**
 * Field ids have underscores where the made id has hyphens: armor-class becomes armor_class.
 */
const fieldIdFrom = (name: string): string => idFromName(name).replaceAll("-", "_");

/**
 * Gives the message to show, or undefined when the name can be used. Names are compared by nameKey
 * as well as by id, so two names that count as the same clash even if their ids differ.
 */
export function fieldNameProblem(name: string, type: Schema): string | undefined {
  const id = fieldIdFrom(name);
  // Tests the derived id, not the typed name, so a name that leaves an empty id is refused here
  // too.
  if (!/^[a-z]/.test(id)) return "Begin the name with a letter.";
  const isTaken = type.fields.some((field) => field.id === id || nameKey(field.name) === nameKey(name));
  // These ids are refused even when the type does not list them among its fields.
  const isReserved =
    IDENTITY_KEYS.has(id) ||
    [BODY, "images", "updated", "aliases", "tags", "sources", SYSTEM_STATS_KEY].includes(id);
  return isTaken || isReserved
    ? `Every ${type.name.toLowerCase()} has a field of this name already.`
    : undefined;
}

/**
 * The kind parameter of addField takes its type from this list, so a kind added here is accepted
 * there too.
 */
export const ADDABLE_FIELD_TYPES = ["text", "long_text", "number", "boolean", "tags"] as const;

/**
 * Appends to the type as just read, not to the copy the caller holds, so fields added since then
 * are kept. Expects a name that fieldNameProblem has passed, as it is not tested again here.
 */
export async function addField(
  type: Schema,
  group: StatisticsProfile,
  name: string,
  kind: (typeof ADDABLE_FIELD_TYPES)[number],
): Promise<string> {
  const { schema, token } = await readEntryType(type);
  // A locked profile gives no group, and the field is then saved without a group key. Otherwise it
  // joins the group of the first field the profile has on this type, or the stat block when there
  // is none.
  const groupId = group.locked ? undefined : (group.fields.get(type.id)?.[0]?.group ?? STAT_BLOCK_GROUP);
  const field = { id: fieldIdFrom(name), name, type: kind, ...(groupId && { group: groupId }) };
  await saveInWorld([`_schemas/${schema.id}.yaml`], `Save entry type ${schema.name}`, (core) =>
    core.schemasSave({ ...schema, fields: [...schema.fields, field] }, token),
  );
  await useSchemasStore.getState().refresh();
  return `“${name}” added to ${group.name} on every ${type.name.toLowerCase()} in this world. It is empty everywhere.`;
}

/**
 * A removal worked out beforehand. removeField carries it out and undoFieldRemoval reads the same
 * object to reverse it, so it must keep the old values unchanged.
 */
export interface FieldRemoval {
  type: Schema;
  field: SchemaFieldDef;
  /**
   * Where the field stood in the type, so that an undo puts it back in the same place.
   */
  index: number;
  /** The pack's entries that have the field, as they were. */
  holders: readonly LoadedEntry[];
  /** While an entry outside the pack has the field, it stays on the type. */
  outside: number;
}

/**
 * Changes nothing; it splits the entries that have the field into the pack's own and the rest. If
 * 5 have it and 3 are members, holders has 3 rows, outside is 2, and the type will keep the field.
 */
export function planFieldRemoval(
  type: Schema,
  field: SchemaFieldDef,
  members: readonly PackEntryRef[],
  entries: readonly LoadedEntry[],
): FieldRemoval {
  // Having the key is what counts, whatever its value, because the removal takes away the key
  // itself.
  const all = entries.filter((row) => row.type === type.id && Object.hasOwn(row.entry, field.id));
  const holders = membersIn(all, members);
  return {
    type,
    field,
    holders,
    outside: all.length - holders.length,
    index: type.fields.findIndex(({ id }) => id === field.id),
  };
}

/** The type and the entries land together, or neither does. */
async function saveWithType(
  intent: string,
  removal: FieldRemoval,
  change: (schema: Schema) => Partial<Schema>,
  entryEdits: LoadedEntry[],
): Promise<void> {
  const { schema, token } = await readEntryType(removal.type);
  // The change is spread last, so it replaces the parts it names and leaves the rest of the type
  // as just read.
  const data = { ...schema, object_uid: undefined, ...change(schema) };
  const member: ForeignMember = {
    family: "one-file",
    writer: "schema",
    address: { kind: "schema", id: schema.id },
    data,
    expected: token,
    derivation: "authored",
  };
  // The type takes part only when no entry outside the pack has the field. With outside at 2 and
  // no entry edits there is nothing to save, and the next line returns early.
  const authored = removal.outside === 0 ? [member] : [];
  if (authored.length + entryEdits.length === 0) return;
  await useWorldStore.getState().persistCrossFamily({
    intent,
    subsystem: "ui:studio-schema-field-removal",
    authored,
    entryEdits,
    entryEditsAuthored: true,
  });
  await useSchemasStore.getState().refresh();
}

export async function removeField(packId: string, removal: FieldRemoval): Promise<string> {
  const { type, field, holders, outside } = removal;
  // Makes new rows without the key and leaves the holders as they are, since an undo takes the
  // values from them.
  const edits = holders.map((row) => {
    const { [field.id]: _gone, ...entry } = row.entry;
    return { ...row, entry: entry as EntryRecord };
  });
  const without = ({ fields }: Schema) => ({ fields: fields.filter(({ id }) => id !== field.id) });
  await saveWithType(`Remove ${field.name} from ${type.name} in ${packId}`, removal, without, edits);
  const done = `“${field.name}” removed from ${counted(holders.length, type.name, pluralNameOf(type)).toLowerCase()} in this pack`;
  return outside === 0
    ? `${done}, and from the ${type.name} entry type.`
    : `${done}. It stays on the ${type.name} entry type for ${outside} outside this pack.`;
}

export async function undoFieldRemoval(packId: string, removal: FieldRemoval): Promise<string> {
  const { type, field, index, holders } = removal;
  // Starts from each entry as it is now and sets this one key back, so later edits to other fields
  // stay. An entry that can no longer be found is passed over.
  const edits = holders.flatMap((before) => {
    const row = entryNow(before.type, fileIdOf(before));
    return row ? { ...row, entry: { ...row.entry, [field.id]: before.entry[field.id] } } : [];
  });
  // Applied only when outside is 0, the same test the removal went by. The grids come from the
  // type as it was when the removal was planned.
  const withField = ({ fields }: Schema) => ({
    fields: fields.toSpliced(index, 0, field),
    ...(type.stat_grids && { stat_grids: type.stat_grids }),
  });
  await saveWithType(`Undo: put ${field.name} back on ${type.name} in ${packId}`, removal, withField, edits);
  return `“${field.name}” is back, with every value it had.`;
}
