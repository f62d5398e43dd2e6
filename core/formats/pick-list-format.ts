// Pick lists: one list of values a file, `_enums/<id>.yaml`. Reading skips what it cannot understand and says so in
// the log; nothing here repairs a file, and a save never replaces one that could not be read.

import path from "node:path";
import { ENUM_LIST_ID_RE } from "../../common/one-file.ts";
import type { EnumList } from "../../common/one-file.ts";
import { isMapping } from "../../common/unknown-values.ts";
import { existingRecordIdentity, resolveObjectUidForWrite } from "../disk/object-uid.ts";
import { yamlCompat } from "../../common/yaml.ts";
import { readObjectFiles } from "./one-file-folder.ts";
import type { ObjectFileText } from "./one-file-folder.ts";
import { ENUM_LIST_ANCHORS, preserveUnknownContent } from "./preserve-unknown-content.ts";

export const ENUM_LISTS_FOLDER_NAME = "_enums";

export class InvalidEnumListIdError extends Error {
  constructor(id: unknown) {
    super(`invalid pick list id "${String(id)}"`);
    this.name = "InvalidEnumListIdError";
  }
}

export function enumListsDir(root: string): string {
  return path.join(root, ENUM_LISTS_FOLDER_NAME);
}

/** A weight of 0 would make a value impossible to draw, which removes it from the list without saying so. */
export function isValidEnumWeight(value: unknown): value is number {
  return typeof value === "number" && Number.isFinite(value) && value > 0;
}

/** Names the first bad weight of a values list, in the words of the reader's warning and the writer's refusal. */
export function enumWeightProblem(values: unknown): string | null {
  if (!Array.isArray(values)) return null;
  for (const element of values) {
    if (!isMapping(element)) continue;
    const { id, value, weight } = element;
    if (weight === undefined || isValidEnumWeight(weight)) continue;
    const label = typeof value === "string" || typeof value === "number" ? value : id;
    return `the value “${String(label)}” has the weight ${JSON.stringify(weight)}; a weight must be a number above 0`;
  }
  return null;
}

/** The shape a file may have: numbers stand for texts, and stamps may be YAML timestamps. */
export function isEnumList(value: unknown): boolean {
  if (!isMapping(value)) return false;
  const { id, name, description, source, values, created_at, updated_at } = value;
  if (typeof id !== "string" || !ENUM_LIST_ID_RE.test(id) || typeof name !== "string") return false;
  if (!isTextOrNone(description) || !isTextOrNone(source)) return false;
  if (!Array.isArray(values) || !values.every(isEnumListValue)) return false;
  if (!isStamp(created_at) || !isStamp(updated_at)) return false;
  return new Set(values.map((element: Record<string, unknown>) => element["id"])).size === values.length;
}

/** The list, or null when the text is not YAML or not a pick list. */
export function parseEnumListYaml(bytes: string): EnumList | null {
  try {
    return enumListOf(yamlCompat.load(bytes));
  } catch {
    return null;
  }
}

export function serialiseEnumList(list: EnumList): string {
  const { id, object_uid, name, description, source, values, created_at, updated_at } = list;
  const record = {
    id,
    ...(object_uid !== undefined && object_uid !== null && { object_uid }),
    name,
    ...(description && { description }),
    ...(source !== undefined && { source }),
    values: values.map((element) => ({
      id: element.id,
      value: element.value,
      ...(element.weight !== undefined && { weight: element.weight }),
    })),
    created_at,
    updated_at,
  };
  return yamlCompat.dump(record, { lineWidth: 120, noRefs: true });
}

/** Every valid pick list of the world, by name. Never fails: a bad file is logged and passed over. */
export async function listEnumLists(root: string): Promise<EnumList[]> {
  const files = await readObjectFiles(enumListsDir(root), "enum lists", (name) => !name.startsWith("."));
  const { compare } = new Intl.Collator();
  return files.flatMap((file) => enumListIn(file) ?? []).sort((a, b) => compare(a.name, b.name));
}

/** What every write of a list must pass; throws when the list may not be written. */
export function assertEnumListWritable(list: EnumList): void {
  if (typeof list.id !== "string" || !ENUM_LIST_ID_RE.test(list.id))
    throw new InvalidEnumListIdError(list.id);
  const weightProblem = enumWeightProblem(list.values);
  if (weightProblem) throw new Error(`pick list "${list.id}": ${weightProblem}. Nothing was saved.`);
  const now = new Date().toISOString();
  if (!isEnumList({ ...list, created_at: list.created_at || now, updated_at: now })) {
    throw new Error(`pick list "${list.id}" has an invalid shape`);
  }
}

/** The text a save of the list lands, given the file's text now, or null for a new list. */
export function prepareEnumListBytes(list: EnumList, prior: string | null): string {
  assertEnumListWritable(list);
  const now = new Date().toISOString();
  // The identity is the file's own, whatever the incoming list was copied from.
  const { object_uid: _incoming, ...content } = list;
  const candidate = serialiseEnumList({
    ...content,
    ...resolveObjectUidForWrite(existingRecordIdentity(prior)),
    created_at: list.created_at || now,
    updated_at: now,
  });
  if (prior === null) return candidate;

  const known = parseEnumListYaml(prior);
  if (!known) {
    throw new Error(
      `pick list "${list.id}": the existing file could not be read as a pick list, so a save cannot prove what it would overwrite; refusing to replace it`,
    );
  }
  const merged = preserveUnknownContent(prior, candidate, serialiseEnumList(known), ENUM_LIST_ANCHORS);
  if (!merged.ok) throw new Error(`pick list "${list.id}": ${merged.reason}`);
  return merged.bytes;
}

function enumListIn({ name, text }: ObjectFileText): EnumList | null {
  let parsed: unknown;
  try {
    parsed = yamlCompat.load(text);
  } catch (error) {
    console.warn(`[devadidov] enum lists: YAML parse failed; skipping (${name}):`, error);
    return null;
  }
  const list = enumListOf(parsed);
  if (!list) {
    const weightProblem = isMapping(parsed) ? enumWeightProblem(parsed["values"]) : null;
    const why = weightProblem ? ` (${weightProblem})` : "";
    console.warn(`[devadidov] enum lists: wrong shape${why}; skipping (${name})`);
    return null;
  }
  if (`${list.id}.yaml` !== name) {
    console.warn(`[devadidov] enum lists: id "${list.id}" does not match filename (${name}); skipping`);
    return null;
  }
  return list;
}

function enumListOf(parsed: unknown): EnumList | null {
  if (!isEnumList(parsed)) return null;
  const { id, object_uid, name, description, source, values, created_at, updated_at } = parsed as Record<
    string,
    unknown
  > & { id: string; name: string; values: Record<string, unknown>[] };
  return {
    id,
    ...(object_uid !== undefined && object_uid !== null && { object_uid }),
    name,
    ...(typeof description === "string" && { description }),
    ...(typeof source === "string" && { source }),
    values: values.map((element) => ({
      id: element["id"] as string,
      value: String(element["value"]),
      ...(element["weight"] !== undefined && { weight: element["weight"] as number }),
    })),
    created_at: stampText(created_at),
    updated_at: stampText(updated_at),
  };
}

function isEnumListValue(element: unknown): boolean {
  if (!isMapping(element)) return false;
  const { id, value, weight } = element;
  if (typeof id !== "string" || id === "") return false;
  if (typeof value !== "string" && typeof value !== "number") return false;
  return weight === undefined || isValidEnumWeight(weight);
}

function isTextOrNone(value: unknown): boolean {
  return value === undefined || value === null || typeof value === "string";
}

function isStamp(value: unknown): boolean {
  if (value instanceof Date) return !Number.isNaN(value.getTime());
  return typeof value === "string" && !Number.isNaN(Date.parse(value));
}

function stampText(stamp: unknown): string {
  return stamp instanceof Date ? stamp.toISOString() : (stamp as string);
}
