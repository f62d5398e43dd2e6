/*
 * A removal's record in the world's Bin: what left, from where, with which bytes, and what became of it since. This file
 * is the whole truth about its place and form.
 *
 *   .trash/<removal's uid>/tombstone.json    the record; it is never deleted
 *   .trash/<removal's uid>/hero.md           the kept copy of an entry or one-file object, under its old file name
 *   .trash/<removal's uid>/files/<path>      the kept copies of files without an identity, at their old world paths
 *   .trash/<removal's uid>/item.json         the kept item of a list
 *   .trash/<folder>/<id>.md                  an entry that an older version moved here, without a record
 *
 * A record is written by us alone, so the parser mends nothing: one that departs from the form was damaged, and neither
 * a restore nor a purge may act on a guess.
 */
import { MAX_TOMBSTONE_EXTRA_BYTES, WORLD_TRASH_KINDS } from "../../common/cross-family.ts";
import type { WorldTrashKind } from "../../common/cross-family.ts";
import { ONE_FILE_OBJECT_KINDS } from "../../common/one-file.ts";
import type { OneFileObjectAddress, OneFileObjectKind } from "../../common/one-file.ts";
import type { ByteToken } from "../../common/persistence.ts";
import type { SpoilerLevel } from "../../common/spoiler-levels.ts";
import { isFilledText, isMapping, isOneOf } from "../../common/unknown-values.ts";
import { isContentToken } from "../disk/byte-token.ts";
import { generateObjectUid, isValidObjectUid } from "../disk/object-uid.ts";
import { TRASH_DIR } from "../disk/real-place.ts";

const TOMBSTONE_FORMAT_VERSION = 1;

export const TOMBSTONE_STATES = ["trashed", "deleted", "restored", "purged"] as const;
export type TombstoneState = (typeof TOMBSTONE_STATES)[number];

/** A restored object carries its identity itself; every other removal keeps it from being used again. */
export const RESERVING_STATES: readonly TombstoneState[] = ["trashed", "deleted", "purged"];

export const LIST_ITEM_KINDS = ["event_type", "variable"] as const;
export type ListItemKind = (typeof LIST_ITEM_KINDS)[number];

export interface TombstoneEvent {
  event: TombstoneState;
  /** ISO time, the same for everything that one intent changed. */
  at: string;
  subsystem: string;
  /** How secret an entry was as it left. An earlier version did not note it. */
  spoiler_level?: SpoilerLevel;
}

export interface RemovedFile {
  /** World-relative. */
  path: string;
  /** Of the raw bytes. */
  hash: ByteToken;
  size: number;
}

interface TombstoneBase {
  format_version: typeof TOMBSTONE_FORMAT_VERSION;
  tombstone_uid: string;
  /** The identity that left with the object; null when it had none. */
  object_uid: string | null;
  display_name: string;
  original_path: string;
  /** Where the kept copy is, or was; null after a removal for good. */
  payload_path: string | null;
  content_hash: ByteToken;
  state: TombstoneState;
  /** Oldest first; the last event is the state. */
  history: TombstoneEvent[];
  /** The item of the Bin that this removal joined, if it did. */
  group_uid?: string;
  group_kind?: WorldTrashKind;
  group_label?: string;
  extra?: Record<string, unknown>;
}

export type EntryTombstone = TombstoneBase & { family: "entry"; entry_type: string; entry_id: string };
export type OneFileTombstone = TombstoneBase & {
  family: "one-file";
  object_kind: OneFileObjectKind;
  address: OneFileObjectAddress;
};
export type FileTombstone = TombstoneBase & {
  family: "file";
  payload_path: string;
  files: RemovedFile[];
};
export type ListItemTombstone = TombstoneBase & {
  family: "list-item";
  payload_path: string;
  object_kind: ListItemKind;
  address: { kind: ListItemKind; id: string };
};
export type TombstoneRecord = EntryTombstone | OneFileTombstone | FileTombstone | ListItemTombstone;

// ---- Places ------------------------------------------------------------------------------------------------

export { TRASH_DIR };
const TOMBSTONE_RECORD_FILE = "tombstone.json";
const FILE_PAYLOAD_DIR = "files";
const LIST_ITEM_PAYLOAD_FILE = "item.json";

/** Names a removal, and just as well an item of the Bin that several removals join. */
export function mintTombstoneUid(): string {
  return generateObjectUid();
}

export function tombstoneDirectory(tombstoneUid: string): string {
  return `${TRASH_DIR}/${tombstoneUid}`;
}

export function tombstoneRecordPath(tombstoneUid: string): string {
  return `${tombstoneDirectory(tombstoneUid)}/${TOMBSTONE_RECORD_FILE}`;
}

/** Throws for an object whose file name is that of the record. */
export function tombstonePayloadPath(tombstoneUid: string, worldPath: string): string {
  const fileName = worldPath.split(/[/\\]/).at(-1)!;
  if (fileName === TOMBSTONE_RECORD_FILE) {
    throw new Error("an object named tombstone.json cannot share its tombstone folder with the record");
  }
  return `${tombstoneDirectory(tombstoneUid)}/${fileName}`;
}

/** Where the kept copies of a removal of files lie. */
export function filePayloadFolder(tombstoneUid: string): string {
  return `${tombstoneDirectory(tombstoneUid)}/${FILE_PAYLOAD_DIR}`;
}

/** Throws for what is no path of a world. */
export function filePayloadPath(tombstoneUid: string, worldPath: string): string {
  if (!staysInside(worldPath)) throw new Error(`${worldPath} is not a world path`);
  return `${filePayloadFolder(tombstoneUid)}/${worldPath.replaceAll("\\", "/")}`;
}

export function listItemPayloadPath(tombstoneUid: string): string {
  return `${tombstoneDirectory(tombstoneUid)}/${LIST_ITEM_PAYLOAD_FILE}`;
}

/** Where an older version kept an entry. */
export function legacyPayloadPath(worldPath: string): string {
  return `${TRASH_DIR}/${worldPath.replaceAll("\\", "/")}`;
}

function isRootRelative(path: unknown): path is string {
  return typeof path === "string" && staysInside(path);
}

function staysInside(path: string): boolean {
  if (path.includes("\0") || /^[A-Za-z]:/.test(path)) return false;
  return path.split(/[/\\]/).every((segment) => segment !== "" && segment !== "." && segment !== "..");
}

// ---- Writing -----------------------------------------------------------------------------------------------

/** The only keys of a record, in the order in which they are written. */
const RECORD_KEYS = [
  "format_version",
  "tombstone_uid",
  "family",
  "object_uid",
  "entry_type",
  "entry_id",
  "object_kind",
  "address",
  "display_name",
  "original_path",
  "payload_path",
  "content_hash",
  "state",
  "history",
  "files",
  "group_uid",
  "group_kind",
  "group_label",
  "extra",
] as const;

export function serialiseTombstone(record: TombstoneRecord): string {
  const fields = record as unknown as Record<string, unknown>;
  const ordered = Object.fromEntries(RECORD_KEYS.map((key) => [key, fields[key]]));
  return `${JSON.stringify(ordered, null, 2)}\n`;
}

type SameForAll =
  | "format_version"
  | "tombstone_uid"
  | "state"
  | "history"
  | "group_uid"
  | "group_kind"
  | "group_label"
  | "extra";
type OwnFields<Tombstone> = Tombstone extends TombstoneRecord ? Omit<Tombstone, SameForAll> : never;

/** The item of the Bin that several removals of one intent join. */
export interface BinItemGroup {
  uid: string;
  kind: WorldTrashKind;
  label: string;
  extra?: Record<string, unknown>;
}

export function newTombstone(
  tombstoneUid: string,
  removal: TombstoneEvent,
  own: OwnFields<TombstoneRecord>,
  group?: BinItemGroup,
): TombstoneRecord {
  return {
    format_version: TOMBSTONE_FORMAT_VERSION,
    tombstone_uid: tombstoneUid,
    ...own,
    state: removal.event,
    history: [removal],
    ...(group && { group_uid: group.uid, group_kind: group.kind, group_label: group.label }),
    ...(group?.extra && { extra: group.extra }),
  } as TombstoneRecord;
}

/** The record after it was restored or purged. */
export function withEvent<Tombstone extends TombstoneRecord>(
  record: Tombstone,
  { event, at, subsystem }: TombstoneEvent,
): Tombstone {
  return { ...record, state: event, history: [...record.history, { event, at, subsystem }] };
}

// ---- Reading -----------------------------------------------------------------------------------------------

type Fields = Record<string, unknown>;

/** Answers the first departure from the form as one sentence. */
export function parseTombstone(text: string, expectedUid?: string): TombstoneRecord | { error: string } {
  let parsed: unknown;
  try {
    parsed = JSON.parse(text);
  } catch {
    return { error: "the tombstone record is not readable JSON" };
  }
  if (!isMapping(parsed)) return { error: "the tombstone record is not a record" };
  const error = recordProblem(parsed, expectedUid);
  return error === null ? (parsed as unknown as TombstoneRecord) : { error };
}

function recordProblem(record: Fields, expectedUid: string | undefined): string | null {
  const unknownKey = Object.keys(record).find((key) => !(RECORD_KEYS as readonly string[]).includes(key));
  if (unknownKey !== undefined) return `the tombstone record carries an unknown field '${unknownKey}'`;
  if (record.format_version !== TOMBSTONE_FORMAT_VERSION) {
    return `tombstone format ${String(record.format_version)} is not one this version of Tavro reads`;
  }
  const { tombstone_uid: uid, object_uid: objectUid } = record;
  if (!isValidObjectUid(uid)) return "the tombstone record has no valid tombstone_uid";
  if (expectedUid !== undefined && uid !== expectedUid) {
    return "the tombstone record is not stored under its own tombstone_uid";
  }
  const judgeFamily = typeof record.family === "string" ? familyRules.get(record.family) : undefined;
  if (!judgeFamily) {
    return `tombstone family '${String(record.family)}' is not one this version of Tavro handles`;
  }
  if (objectUid !== null && !isValidObjectUid(objectUid)) {
    return "the tombstone record names an invalid object_uid";
  }
  return judgeFamily(record) ?? contentProblem(record, uid) ?? historyProblem(record) ?? groupProblem(record);
}

const familyRules = new Map<string, (record: Fields) => string | null>([
  ["entry", entryProblem],
  ["file", filesProblem],
  ["list-item", listItemProblem],
  ["one-file", oneFileProblem],
]);

function entryProblem(record: Fields): string | null {
  if (!isFilledText(record.entry_type) || !isFilledText(record.entry_id)) {
    return "the tombstone record does not name its Entry";
  }
  return hasAny(record, "object_kind", "address") ? "an Entry tombstone carries one-file fields" : null;
}

function filesProblem(record: Fields): string | null {
  if (record.object_uid !== null) return "a file tombstone carries no object identity";
  if (hasAny(record, "entry_type", "entry_id", "object_kind", "address")) {
    return "a file tombstone carries Entry or one-file fields";
  }
  if (record.state === "deleted") return "a file tombstone is only ever trashed";
  const { files } = record;
  if (!Array.isArray(files) || files.length === 0) return "a file tombstone names the files it removed";
  if (!files.every(isRemovedFile)) return "a file tombstone names a file it cannot have removed";
  return record.payload_path === filePayloadFolder(record.tombstone_uid as string)
    ? null
    : "a file tombstone keeps its files in its own files folder";
}

function isRemovedFile(file: unknown): boolean {
  if (!isMapping(file)) return false;
  const { path, hash, size, ...others } = file;
  return (
    isRootRelative(path) &&
    path.split(/[/\\]/)[0] !== TRASH_DIR &&
    isContentToken(hash) &&
    Number.isInteger(size) &&
    (size as number) >= 0 &&
    Object.keys(others).length === 0
  );
}

function listItemProblem(record: Fields): string | null {
  if (record.object_uid !== null) return "a list-item tombstone carries no object identity";
  if (hasAny(record, "entry_type", "entry_id", "files")) {
    return "a list-item tombstone carries Entry or file fields";
  }
  const { object_kind: kind, address } = record;
  const isNamed =
    isOneOf(LIST_ITEM_KINDS, kind) &&
    isMapping(address) &&
    hasOnly(address, "kind", "id") &&
    address.kind === kind &&
    isFilledText(address.id);
  if (!isNamed) return "the tombstone record does not name its list item";
  if (record.state === "deleted") return "a list-item tombstone is only ever moved to the Bin";
  return record.payload_path === listItemPayloadPath(record.tombstone_uid as string)
    ? null
    : "a list-item tombstone keeps its item in its own folder";
}

function oneFileProblem(record: Fields): string | null {
  const { object_kind: kind, address } = record;
  const isNamed =
    isOneOf(ONE_FILE_OBJECT_KINDS, kind) &&
    isMapping(address) &&
    hasOnly(address, "kind", "id", "scope") &&
    address.kind === kind &&
    isFilledText(address.id) &&
    (address.scope === undefined || typeof address.scope === "string");
  if (!isNamed) return "the tombstone record does not name its one-file object";
  return hasAny(record, "entry_type", "entry_id") ? "a one-file tombstone carries Entry fields" : null;
}

function contentProblem(record: Fields, uid: string): string | null {
  const { payload_path: payload, state } = record;
  if (typeof record.display_name !== "string") return "the tombstone record has no display name";
  if (!isRootRelative(record.original_path)) return "the tombstone record has no valid original path";
  if (payload !== null && !(isRootRelative(payload) && payload.startsWith(`${tombstoneDirectory(uid)}/`))) {
    return "the tombstone record keeps its payload outside its own folder";
  }
  if (!isContentToken(record.content_hash)) return "the tombstone record has no content hash";
  if (!isOneOf(TOMBSTONE_STATES, state)) return `tombstone state '${String(state)}' is unknown`;
  if (state === "deleted") return payload === null ? null : "a deleted tombstone keeps no payload";
  return payload === null ? `a ${state} tombstone must name where its payload is or was` : null;
}

function historyProblem({ history, state, family, files }: Fields): string | null {
  if (!Array.isArray(history) || history.length === 0) return "the tombstone record has no history";
  // Whatever else a newer version notes of an event is kept.
  const isEvent = (event: unknown): event is TombstoneEvent =>
    isMapping(event) &&
    isOneOf(TOMBSTONE_STATES, event.event) &&
    typeof event.at === "string" &&
    typeof event.subsystem === "string";
  if (!history.every(isEvent)) return "the tombstone record has a malformed history event";
  if (history.at(-1)!.event !== state) return "the tombstone record's last event is not its state";
  return files !== undefined && family !== "file" ? "only a file tombstone lists files" : null;
}

function groupProblem(record: Fields): string | null {
  const group = [record.group_uid, record.group_kind, record.group_label];
  if (group.some((value) => value !== undefined)) {
    const [uid, kind, label] = group;
    if (group.includes(undefined)) return "the tombstone record names part of a Bin item";
    if (!isValidObjectUid(uid)) return "the tombstone record names an invalid Bin item";
    if (!isOneOf(WORLD_TRASH_KINDS, kind)) return `'${String(kind)}' is not a Bin item kind`;
    if (typeof label !== "string") return "the tombstone record's Bin item has no label";
  }
  const { extra } = record;
  const isSound =
    extra === undefined || (isMapping(extra) && JSON.stringify(extra).length <= MAX_TOMBSTONE_EXTRA_BYTES);
  return isSound ? null : "the tombstone record carries extra data it cannot have written";
}

function hasAny(record: Fields, ...keys: string[]): boolean {
  return keys.some((key) => record[key] !== undefined);
}

function hasOnly(record: Fields, ...keys: string[]): boolean {
  return Object.keys(record).every((key) => keys.includes(key));
}
