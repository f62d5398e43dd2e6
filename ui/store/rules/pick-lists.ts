/** How the values of a world's pick lists are compared, weighted, named and added. */

import type { EnumList, EnumListValue } from "../../../common/one-file.ts";
import { firstFreeFile, mintHexId, slugify } from "../../../common/new-ids.ts";

export const ENUM_LIST_ID_PATTERN = /^[a-z0-9][a-z0-9_-]*$/;

/** Two texts with the same key are the same value to a reader. */
export function enumValueKey(text: string): string {
  return text.trim().toLocaleLowerCase();
}

export function sameEnumValue(a: string, b: string): boolean {
  return enumValueKey(a) === enumValueKey(b);
}

export function enumValueWeight(value: Pick<EnumListValue, "weight">): number {
  return value.weight ?? 1;
}

export function formatEnumWeight(value: Pick<EnumListValue, "weight">): string {
  return value.weight === undefined ? "" : String(value.weight);
}

/** A typed weight; a weight of 1 is stored as none. */
export function parseEnumWeight(
  text: string,
): { ok: true; weight?: number } | { ok: false; message: string } {
  const typed = text.trim();
  const normalised = typed.replace(",", ".");
  if (normalised === "") return { ok: true };
  const weight = Number(normalised);
  if (!/^(?:\d*\.?\d+|\d+\.)$/.test(normalised) || !Number.isFinite(weight)) {
    return { ok: false, message: `“${typed}” is not a number. Type a number above 0, like 1, 2 or 0.5.` };
  }
  if (weight <= 0) {
    return {
      ok: false,
      message: `A weight of ${normalised} would mean this value can never come up. Type a number above 0, or remove the value.`,
    };
  }
  return weight === 1 ? { ok: true } : { ok: true, weight };
}

export function isEnumValueId(text: unknown): text is string {
  return typeof text === "string" && /^v_[0-9a-f]{6,32}$/.test(text);
}

/** For many values, give it a set: anything else is made into one each time. */
export function mintEnumValueId(existingIds: Iterable<string>): string {
  const id = mintHexId("v_", existingIds instanceof Set ? existingIds : new Set(existingIds));
  if (id === null) throw new Error("mintEnumValueId: exhausted candidates");
  return id;
}

/** A free list id made from a list's name. */
export function deriveEnumListId(name: string, lists: Iterable<Pick<EnumList, "id">>): string {
  const taken = new Set([...lists].map((list) => list.id));
  return firstFreeFile(slugify(name, "_") || "list", (id) => taken.has(id), "_");
}

export interface MergedEnumValues {
  list: EnumList;
  added: string[];
  /** Typed texts the list already had. */
  skipped: string[];
}

export function mergeEnumValues(list: EnumList, texts: readonly string[]): MergedEnumValues {
  const values = [...list.values];
  const ids = new Set(values.map((value) => value.id));
  const keys = new Set(values.map((value) => enumValueKey(value.value)));
  const added: string[] = [];
  const skipped: string[] = [];
  for (const typed of texts) {
    const text = typed.trim();
    if (text === "") continue;
    if (keys.has(enumValueKey(text))) {
      skipped.push(text);
      continue;
    }
    const id = mintEnumValueId(ids);
    ids.add(id);
    keys.add(enumValueKey(text));
    values.push({ id, value: text });
    added.push(text);
  }
  return { list: { ...list, values }, added, skipped };
}
