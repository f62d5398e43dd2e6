// An object's uid is what ties a file to the object it holds, through every rename, move and edit.
// It is minted once, at creation, and read from nowhere but the disk afterwards: a payload can carry the
// uid of the object it was copied from, and believing it would give two objects one identity.

import { createHash, randomUUID } from "node:crypto";

import { yamlCompat } from "../../common/yaml.ts";
import { isMapping, ownValue } from "../../common/unknown-values.ts";

export const OBJECT_UID_FIELD = "object_uid";

const OBJECT_UID_SHAPE = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;

export type ObjectUidState = "absent" | "valid" | "malformed";

/** What the object at a write's target path carries now. No `value` means an object without identity. */
export type ExistingRecordIdentity = { present: false } | { present: true; value?: unknown };

/** Merged over the record a writer serialises, after the payload's own uid was removed. */
export type ObjectIdentityFields = { object_uid?: unknown };

export function generateObjectUid(): string {
  return randomUUID();
}

/** The same words always give the same identity, and nobody can choose words for one that they want. */
export function objectUidOf(...words: string[]): string {
  const hex = createHash("sha256").update(JSON.stringify(words)).digest("hex");
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-4${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`;
}

/** What every computer gives the same file of the same world. */
export const objectUidOfFile = (worldUid: string, relativePath: string, contentHash: string): string =>
  objectUidOf(worldUid, relativePath, contentHash);

export function isValidObjectUid(value: unknown): value is string {
  return typeof value === "string" && OBJECT_UID_SHAPE.test(value);
}

export function objectUidState(frontMatter: Readonly<Record<string, unknown>>): ObjectUidState {
  const value = ownValue(frontMatter, OBJECT_UID_FIELD);
  if (value === undefined || value === null) return "absent";
  return isValidObjectUid(value) ? "valid" : "malformed";
}

/** A create mints; a save keeps what the disk holds, damaged or missing identities included. */
export function resolveObjectUidForWrite(
  existing: ExistingRecordIdentity,
  newUid = generateObjectUid(),
): ObjectIdentityFields {
  if (!existing.present) return { [OBJECT_UID_FIELD]: newUid };
  if (existing.value === undefined || existing.value === null) return {};
  return { [OBJECT_UID_FIELD]: existing.value };
}

/**
 * Reads the identity of the record now at a write's target; `raw` is null only when no file is there.
 * A damaged file keeps its uid through a look at its text, else a save over it would mint a second one.
 */
export function existingRecordIdentity(raw: string | null): ExistingRecordIdentity {
  if (raw === null) return { present: false };
  const record = parseMapping(raw);
  const value = record ? ownValue(record, OBJECT_UID_FIELD) : salvageObjectUid(raw);
  return value === undefined || value === null ? { present: true } : { present: true, value };
}

function parseMapping(raw: string): Record<string, unknown> | null {
  try {
    const parsed: unknown = yamlCompat.load(raw);
    return isMapping(parsed) ? parsed : null;
  } catch {
    return null;
  }
}

function salvageObjectUid(raw: string): string | undefined {
  const line = raw.split(/\r\n|\n|\r/).find((candidate) => candidate.startsWith(`${OBJECT_UID_FIELD}:`));
  if (line === undefined) return undefined;
  const value = line.slice(OBJECT_UID_FIELD.length + 1).replace(/^[ \t]+|[ \t]+$/g, "");
  if (value === "") return undefined;
  const quote = value[0];
  const isQuoted = value.length >= 2 && (quote === "'" || quote === '"') && value.endsWith(quote);
  return isQuoted ? value.slice(1, -1) : value;
}

export function withoutIdentity<Item extends { object_uid?: unknown }>(item: Item): Omit<Item, "object_uid"> {
  const { object_uid: _, ...content } = item;
  return content;
}
