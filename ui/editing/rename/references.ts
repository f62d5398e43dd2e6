/**
 * Finds and rewrites what names an entry by its file name. Two entries of different types may share a file name, so a
 * reference is only rewritten when it surely means the renamed one; one that could mean either is counted and left.
 */
import type { SchemaFieldDef } from "../../../common/schemas.ts";
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import { rewriteWikiLinks } from "../../store/rules/wiki-links.ts";

export interface RenameContext {
  fromId: string;
  toId: string;
  renamedType: string;
  /** The types of the other entries that have the old file name too. */
  clashTypes: readonly string[];
}

/** The entry types that a reference can point at; null for any. */
export type PossibleTypes = readonly string[] | null;

export interface ReferenceCount {
  rewritten: number;
  leftAlone: number;
}

/** Where no other entry has the old file name, whatever holds it means this one, also in a field for other types. */
export function isSure({ renamedType, clashTypes }: RenameContext, types: PossibleTypes): boolean {
  if (clashTypes.length === 0) return true;
  return types !== null && types.includes(renamedType) && !clashTypes.some((type) => types.includes(type));
}

function isPossible({ renamedType, clashTypes }: RenameContext, types: PossibleTypes): boolean {
  return clashTypes.length === 0 || types === null || types.includes(renamedType);
}

/** What a field of an entry can point at. */
export function possibleTypesOf(field: SchemaFieldDef | undefined): PossibleTypes {
  if (field?.type === "image_asset") return ["asset"];
  if (field?.type === "relationship_list") return field.target_type ? [field.target_type] : null;
  if (field?.type !== "link" && field?.type !== "link_list") return null;
  const { source_mode: mode, target_types: types, target_type: type } = field;
  if (mode === "types" && types && types.length > 0) return types;
  return type && mode !== "any" && mode !== "entries" ? [type] : null;
}

/**
 * Rewrites the references in a text, or in all texts of a nested value, and adds what it did to `count`. Answers the
 * very same value when nothing changed.
 */
export function rewriteReferences<Value>(
  value: Value,
  types: PossibleTypes,
  rename: RenameContext,
  count: ReferenceCount,
): Value {
  const rewrite = (part: unknown): unknown => {
    if (typeof part === "string") return rewriteText(part, types, rename, count);
    if (Array.isArray(part)) return mapItems(part, rewrite);
    if (!isMapping(part)) return part;
    const bare = bareReferencesOf(part, types);
    return mapFields(part, (inner, key) =>
      Object.hasOwn(bare, key) ? rewriteIds(inner, bare[key] ?? null, rename, count) : rewrite(inner),
    );
  };
  return rewrite(value) as Value;
}

/** For a value that names one entry or a list of them, by links or, as written by hand, by their bare ids. */
export function rewriteIds(
  value: unknown,
  types: PossibleTypes,
  rename: RenameContext,
  count: ReferenceCount,
): unknown {
  if (Array.isArray(value)) return mapItems(value, (item) => rewriteIds(item, types, rename, count));
  return value === rename.fromId
    ? rewriteId(rename.fromId, types, rename, count)
    : rewriteReferences(value, types, rename, count);
}

/** A bare id is also a common word, so it only counts where this type of entry can be meant. */
export function rewriteId(
  id: string,
  types: PossibleTypes,
  rename: RenameContext,
  count: ReferenceCount,
): string {
  if (id !== rename.fromId || (types !== null && !types.includes(rename.renamedType))) return id;
  if (isSure(rename, types)) {
    count.rewritten += 1;
    return rename.toId;
  }
  count.leftAlone += 1;
  return id;
}

/** A new list only when an item changed. */
function mapItems(items: readonly unknown[], change: (item: unknown) => unknown): readonly unknown[] {
  const after = items.map(change);
  return after.every((item, index) => item === items[index]) ? items : after;
}

/** A new record only when a field changed. */
export function mapFields<Fields extends object>(
  record: Fields,
  change: (value: unknown, key: string) => unknown,
): Fields {
  const pairs = Object.entries(record).map(([key, value]) => [key, change(value, key)] as const);
  const isSame = pairs.every(([key, value]) => (record as Record<string, unknown>)[key] === value);
  return isSame ? record : (Object.fromEntries(pairs) as Fields);
}

/** The keys of a record that hold plain ids instead of links, as graphs and maps do, with what they point at. */
export function bareReferencesOf(
  record: Readonly<Record<string, unknown>>,
  typesOfField: PossibleTypes,
): Record<string, PossibleTypes> {
  const { kind, from, to, field, targetEntry, targetEntryType } = record;
  const keys: Record<string, PossibleTypes> = {
    linked_entry: null,
    linked_entries: null,
    class: ["class"],
    person: ["character"],
    entry_refs: null,
    speaker: null,
  };
  // A row of a relationship list. The edges of a graph have a target too, which is one of its nodes.
  if (typeof record["score"] === "number" && typeof record["type"] === "string")
    keys["target"] = typesOfField;
  if (kind === "quest-state") keys["quest"] = ["quest"];
  if (kind === "tag-mutate") keys["entry"] = null;
  const isComparison = kind === undefined && [from, to, field].every((part) => typeof part === "string");
  if (kind === "relationship-mutate" || isComparison) Object.assign(keys, { from: null, to: null });
  if (targetEntry !== undefined) {
    keys["targetEntry"] = [isFilledText(targetEntryType) ? targetEntryType : "quest"];
  }
  return keys;
}

/** A markdown link to an entry's page, as in `[the gate](#/entries/north-gate)`. */
const PAGE_LINK = /(\]\(\s*<?#?\/?entries\/)([^/?#\s()<>]+)(?=[\s)>])/g;

function rewriteText(
  text: string,
  types: PossibleTypes,
  rename: RenameContext,
  count: ReferenceCount,
): string {
  const { fromId, toId } = rename;
  // Most of a world's texts do not name the entry at all.
  if (!text.includes(fromId)) return text;
  let next = text;
  if (isPossible(rename, types)) {
    const { value, rewrites } = rewriteWikiLinks(text, fromId, toId);
    if (isSure(rename, types)) {
      next = value;
      count.rewritten += rewrites;
    } else count.leftAlone += rewrites;
  }
  return next.replace(
    PAGE_LINK,
    (_link, before: string, id: string) => before + rewriteId(id, null, rename, count),
  );
}
