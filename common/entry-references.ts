/** Finds what names another entry, anywhere in an entry, and points it elsewhere: links, and ids that stand bare. */
import { decodeUriSafely } from "./decoded-uri.ts";
import { linkedTypes, type SchemaFieldDef, type SchemaFieldType } from "./schemas.ts";
import { isFilledText, isMapping } from "./unknown-values.ts";
import { replaceLinkTargets } from "./wiki-links.ts";

/** The entry types that a reference can point at; null for any. */
export type PossibleTypes = readonly string[] | null;

export interface Retargeting {
  /** A quick look: most texts of a world name none of the entries that are meant. */
  mayBeIn(text: string): boolean;
  /** Answers the same id when the reference stays as it is. */
  idFor(id: string, types: PossibleTypes, form: "link" | "bare"): string;
}

/** What a field of an entry can point at. */
function possibleTypesOf(field: SchemaFieldDef | undefined): PossibleTypes {
  if (field?.type === "image_asset") return ["asset"];
  if (field?.type === "relationship_list") return field.target_type ? [field.target_type] : null;
  if (field?.type !== "link" && field?.type !== "link_list") return null;
  const types = linkedTypes(field) ?? [];
  return types.length > 0 ? types : null;
}

const LINK_FIELDS: ReadonlySet<SchemaFieldType> = new Set(["link", "link_list", "image_asset"]);

/** They say who the entry is, and no link is in them. */
const SYSTEM_KEYS: ReadonlySet<string> = new Set(["id", "entry_type", "object_uid", "updated"]);

/** In an entry's front matter, by what its type says of each field. */
export function retargetFields<Fields extends object>(
  frontmatter: Fields,
  fields: ReadonlyMap<string, SchemaFieldDef> | undefined,
  retargeting: Retargeting,
): Fields {
  return mapFields(frontmatter, (value, key) => {
    if (SYSTEM_KEYS.has(key)) return value;
    const field = fields?.get(key);
    const retarget = field && LINK_FIELDS.has(field.type) ? retargetIds : retargetReferences;
    return retarget(value, possibleTypesOf(field), retargeting);
  });
}

/** In a text, or in all texts of a nested value. Answers the very same value when nothing changed. */
export function retargetReferences<Value>(
  value: Value,
  types: PossibleTypes,
  retargeting: Retargeting,
): Value {
  const retarget = (part: unknown): unknown => {
    if (typeof part === "string") return retargetText(part, types, retargeting);
    if (Array.isArray(part)) return mapItems(part, retarget);
    if (!isMapping(part)) return part;
    const bare = bareReferencesOf(part, types);
    return mapFields(part, (inner, key) =>
      Object.hasOwn(bare, key) ? retargetIds(inner, bare[key] ?? null, retargeting) : retarget(inner),
    );
  };
  return retarget(value) as Value;
}

/** For a value that names one entry or a list of them, by links or, as written by hand, by their bare ids. */
export function retargetIds(value: unknown, types: PossibleTypes, retargeting: Retargeting): unknown {
  if (Array.isArray(value)) return mapItems(value, (item) => retargetIds(item, types, retargeting));
  const id = typeof value === "string" ? retargeting.idFor(value, types, "bare") : value;
  return id === value ? retargetReferences(value, types, retargeting) : id;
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

/** The address of an entry's page, as in `[the gate](#/entries/north-gate)`, `[1]: #/entries/north-gate` or an HTML link. */
const PAGE_LINK = /((?:\]\(|\]:|\bhref=["']?)\s*<?#?\/?(?:entries|documents)\/)([^/?#\s()<>"']+)/g;

function retargetText(text: string, types: PossibleTypes, { mayBeIn, idFor }: Retargeting): string {
  if (!mayBeIn(text)) return text;
  const next = replaceLinkTargets(text, (id) => {
    const toId = idFor(id, types, "link");
    return toId === id ? null : toId;
  });
  return next.replace(PAGE_LINK, (link: string, before: string, written: string) => {
    const id = decodeUriSafely(written);
    const toId = idFor(id, null, "bare");
    return toId === id ? link : before + toId;
  });
}
