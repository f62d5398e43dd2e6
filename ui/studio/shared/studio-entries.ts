/** Entries as the studio reads, compares and names them. */
import { slugify } from "../../../common/new-ids.ts";
import type { FrontMatter } from "../../../common/entries.ts";
import { packWorldId } from "../../../common/packs/vocabulary.ts";
import { memberOf } from "../../../common/readers.ts";
import type { Schema } from "../../../common/schemas.ts";
import { entryFactsKey, type PackSummary } from "../../../common/studio/registry.ts";
import { hasText, isMapping, ownValue } from "../../../common/unknown-values.ts";
import { freeStubId } from "../../store/entry-index.ts";
import { type LoadedEntry, packRefOf } from "../../store/loaded-entry.ts";
import { schemaOf } from "../../store/schemas-store.ts";
import { humanizeLabel } from "../../widgets/labels.ts";
import { IDS_TAKEN_BY_ROUTES } from "../studio-routes.ts";

export const BODY = "body";

export interface EntryContent {
  type: string;
  frontmatter: FrontMatter;
  body: string;
}

export const memberKeyOf = (row: LoadedEntry): string => entryFactsKey(packRefOf(row));
export const nameOfRow = ({ entry }: LoadedEntry): string =>
  hasText(entry.name) ? entry.name.trim() : entry.id;

export function contentOf({ type, entry, body }: LoadedEntry): EntryContent {
  const { entry_type: _type, ...frontmatter } = entry;
  return { type, frontmatter, body };
}

export function fieldValueOf(entry: EntryContent, field: string): unknown {
  return field === BODY ? entry.body : ownValue(entry.frontmatter, field);
}

/** The loaded entries that a pack lists, in the world's order. */
export function membersIn(
  entries: readonly LoadedEntry[],
  members: readonly { type: string; id: string }[],
): LoadedEntry[] {
  const keys = new Set(members.map(entryFactsKey));
  return entries.filter((row) => keys.has(memberKeyOf(row)));
}

/** By content. A proposal stores a missing value as an empty text, so those two are the same. */
export function haveSameContent(one: unknown, other: unknown): boolean {
  const ordered = (_key: string, value: unknown) =>
    isMapping(value)
      ? Object.fromEntries(Object.entries(value).toSorted(([a], [b]) => (a < b ? -1 : 1)))
      : value;
  return JSON.stringify(one ?? "", ordered) === JSON.stringify(other ?? "", ordered);
}

/** What a file can hold and a form can show: not nested without end, and no key that reaches a prototype. */
export function isStorable(value: unknown, levelsLeft = 8): boolean {
  if (typeof value !== "object" || value === null) return true;
  if (levelsLeft === 0 || Object.hasOwn(value, "__proto__")) return false;
  return Object.values(value).every((inner) => isStorable(inner, levelsLeft - 1));
}

const LONGEST_ID = 80;

export const idFromName = (name: string): string => slugify(name).slice(0, LONGEST_ID).replace(/-$/, "");

/** Gives a name an id that neither the world nor an earlier call has, whatever its type: links know no types. */
export type IdMaker = (name: string) => string;

export function plannedIdMaker(takenKeys: Iterable<string>): IdMaker {
  // Without case, as on the disks of two systems out of three.
  const ids = new Set(Array.from(takenKeys, (key) => key.slice(key.indexOf("/") + 1).toLowerCase()));
  return (name) => {
    const id = freeStubId(idFromName(name), (one) => ids.has(one));
    ids.add(id);
    return id;
  };
}

export const keysInUse = (entries: readonly LoadedEntry[]): string[] =>
  entries.flatMap((row) => [memberKeyOf(row), `${row.type}/${row.entry.id}`]);

/** What a deleted pack left in the world still carries its stamp, and would ship unseen with a new pack of its id. */
export const haveStampOf = (packId: string, entries: readonly LoadedEntry[]): boolean =>
  entries.some(
    ({ entry }) =>
      memberOf(entry["pack_origin"], "pack_id") === packId || entry["world"] === packWorldId(packId),
  );

export function freePackId(
  name: string,
  packs: readonly { pack_id: string }[],
  entries: readonly LoadedEntry[],
): string {
  return freeStubId(
    idFromName(name) || "pack",
    (id) =>
      IDS_TAKEN_BY_ROUTES.includes(id) ||
      packs.some((pack) => pack.pack_id === id) ||
      haveStampOf(id, entries),
  );
}

export const typeNameOf = (schemas: readonly Schema[], type: string): string =>
  schemaOf(schemas, type)?.name ?? humanizeLabel(type);

/** Assets are the pictures themselves; a map is drawn, not written. */
export const isWritableType = ({ id }: Pick<Schema, "id">): boolean => id !== "asset" && id !== "map";

/** The types that a pack's entries may have, in the world's order. */
export function typesOfPack(pack: Pick<PackSummary, "manifest">, schemas: readonly Schema[]): Schema[] {
  const allowed = pack.manifest?.entry_type_allowlist ?? [];
  return schemas.filter((one) => isWritableType(one) && (allowed.length === 0 || allowed.includes(one.id)));
}
