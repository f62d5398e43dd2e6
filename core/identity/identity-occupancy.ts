/*
 * Who holds an identity, and the proof that a write leaves each of its identities with exactly the object it writes.
 * Copying a file in a file manager copies its identity too, so this is a matter of fact and not of trust. Nothing here
 * repairs anything: an identity that is taken is reported.
 */
import { setImmediate as othersHadTheirTurn } from "node:timers/promises";

import { type FolderMap, parseMarkdownUncached } from "../entries/entry-file-format.ts";
import { readEntryFile, readEntryFiles } from "../entries/world-file-access.ts";
import { yamlCompat } from "../shell/yaml.ts";
import { reservedIdentities } from "../world/tombstone-store.ts";
import {
  type IdentityFile,
  type IdentityKind,
  listIdentityFiles,
  type ScanProblem,
} from "./identity-families.ts";
import { isValidObjectUid, OBJECT_UID_FIELD } from "./object-uid.ts";

export interface IdentityHolder {
  relativePath: string;
  kind: IdentityKind;
}

/** The record in the Bin that keeps a removed object's identity. */
export interface UidReservation {
  tombstoneUid: string;
  originalPath: string;
}

export interface IdentityOccupancy {
  scanProblems: readonly ScanProblem[];
  /** The live objects with this identity, sorted by path. */
  holdersOf(uid: string): readonly IdentityHolder[];
  reservedBy(uid: string): UidReservation | undefined;
}

export interface OccupancyTarget {
  objectUid: string;
  relativePath: string;
  kind: IdentityKind;
  operation: "create" | "update" | "restore";
  /** For a restore: the record in the Bin that is restored. */
  tombstoneUid?: string;
}

export type OccupancyConflict =
  | "held-by-other"
  | "claimed-twice-in-intent"
  | "create-slot-holds-uid"
  | "update-not-found"
  | "tombstoned"
  | "restore-not-reserved";

export interface OccupiedRefusal extends Pick<OccupancyTarget, "objectUid" | "relativePath" | "operation"> {
  ok: false;
  kind: "occupied";
  conflict: OccupancyConflict;
  holders: readonly IdentityHolder[];
}

export type OccupancyProof = { ok: true } | { ok: false; kind: "not-unique" } | OccupiedRefusal;

// ---- Reading the world -------------------------------------------------------------------------------------

const FILES_IN_A_PORTION = 64;
const ANY_UID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/g;

/**
 * Who holds these identities now. Every file with an object is read, but only one in whose text such an identity stands
 * is parsed, which is most of the work. The caller holds the world's lock, or the answer is old before it is used.
 */
export async function occupancyForProof(
  root: string,
  folderToType: FolderMap,
  uids: ReadonlySet<string>,
): Promise<IdentityOccupancy> {
  const { files, scanProblems } = await listIdentityFiles(root, folderToType);
  const holders = new Map<string, IdentityHolder[]>();
  // Looking for a few by name takes a tenth of the time.
  const mayHold =
    uids.size <= 8
      ? (text: string) => [...uids].some((uid) => text.includes(uid))
      : (text: string) => text.match(ANY_UID)?.some((uid) => uids.has(uid));
  for await (const [file, text] of textsOf(root, files)) {
    if (!mayHold(text)) continue;
    const uid = identityIn(file, text);
    if (uid === null) continue;
    const { relativePath, kind } = file;
    holders.set(uid, [...(holders.get(uid) ?? []), { relativePath, kind }]);
  }
  for (const held of holders.values()) held.sort((a, b) => (a.relativePath < b.relativePath ? -1 : 1));

  const reserved = await reservedIdentities(root);
  return {
    scanProblems,
    holdersOf: (uid) => holders.get(uid) ?? [],
    reservedBy(uid) {
      const record = reserved.get(uid);
      return record && { tombstoneUid: record.tombstone_uid, originalPath: record.original_path };
    },
  };
}

/** Each file with its text. One that cannot be read has an empty text: it holds nothing that anybody could use. */
export async function* textsOf(
  root: string,
  files: readonly IdentityFile[],
): AsyncGenerator<[file: IdentityFile, text: string]> {
  for (let first = 0; first < files.length; first += FILES_IN_A_PORTION) {
    const portion = files.slice(first, first + FILES_IN_A_PORTION);
    const texts = await readPortion(root, portion);
    for (const [index, file] of portion.entries()) yield [file, texts[index] ?? ""];
    await othersHadTheirTurn();
  }
}

async function readPortion(root: string, files: readonly IdentityFile[]): Promise<(string | null)[]> {
  const paths = files.map(({ relativePath }) => relativePath);
  try {
    return await readEntryFiles(root, paths);
  } catch {
    return Promise.all(paths.map((path) => readEntryFile(root, path).catch(() => null)));
  }
}

/** The valid identity that an object's text carries, or null. */
export function identityIn({ format }: Pick<IdentityFile, "format">, text: string): string | null {
  const uid = (format === "markdown" ? parseMarkdownUncached(text).data : yamlMapping(text))[
    OBJECT_UID_FIELD
  ];
  return isValidObjectUid(uid) ? uid : null;
}

function yamlMapping(text: string): Record<string, unknown> {
  try {
    const document = yamlCompat.load(text);
    return typeof document === "object" && document !== null ? (document as Record<string, unknown>) : {};
  } catch {
    return {};
  }
}

// ---- The proof ---------------------------------------------------------------------------------------------

/** After the write, is each identity held by exactly the object that is written, and by nothing else? */
export function proveIdentityOccupancy(
  occupancy: IdentityOccupancy,
  targets: readonly OccupancyTarget[],
): OccupancyProof {
  const isShared = targets.some(({ objectUid }) => occupancy.holdersOf(objectUid).length > 1);
  // A folder that could not be listed may hold any identity.
  if (occupancy.scanProblems.length > 0 || isShared) return { ok: false, kind: "not-unique" };

  for (const [index, target] of targets.entries()) {
    const { objectUid, relativePath, operation } = target;
    const twin = targets.slice(0, index).find((earlier) => earlier.objectUid === objectUid);
    const found = twin
      ? { conflict: "claimed-twice-in-intent" as const, holders: [twin] }
      : conflictOf(occupancy, target);
    if (!found) continue;
    const holders = found.holders.map((holder) => ({ relativePath: holder.relativePath, kind: holder.kind }));
    return {
      ok: false,
      kind: "occupied",
      conflict: found.conflict,
      objectUid,
      relativePath,
      operation,
      holders,
    };
  }
  return { ok: true };
}

function conflictOf(
  occupancy: IdentityOccupancy,
  { objectUid, relativePath, kind, operation, tombstoneUid }: OccupancyTarget,
): { conflict: OccupancyConflict; holders: readonly IdentityHolder[] } | null {
  const holders = occupancy.holdersOf(objectUid);
  const [holder] = holders;
  const isItself = holder !== undefined && withSlashes(holder.relativePath) === withSlashes(relativePath);
  if (holder && !isItself) return { conflict: "held-by-other", holders };
  if (operation === "update") return isItself ? null : { conflict: "update-not-found", holders };
  if (isItself) return { conflict: "create-slot-holds-uid", holders };

  const reservation = occupancy.reservedBy(objectUid);
  const removed = reservation ? [{ relativePath: `${reservation.originalPath} (removed)`, kind }] : [];
  if (operation === "create") return reservation ? { conflict: "tombstoned", holders: removed } : null;
  return reservation?.tombstoneUid === tombstoneUid && reservation !== undefined
    ? null
    : { conflict: "restore-not-reserved", holders: removed };
}

/** One sentence without its full stop: the caller says what that means for its own work. */
export function describeOccupancyConflict(refusal: OccupiedRefusal): string {
  const { conflict, objectUid: uid, relativePath: path, operation, holders } = refusal;
  const where = holders.map((holder) => `${holder.relativePath} (${holder.kind})`).join(", ");
  switch (conflict) {
    case "held-by-other":
      return `object_uid ${uid} for ${path} is already held by ${where}. A ${operation} may not leave a second object claiming an identity another object owns. Nothing was written, nothing was re-minted`;
    case "claimed-twice-in-intent":
      return `object_uid ${uid} would be written to both ${where} and ${path} by this one intent. Nothing was written`;
    case "create-slot-holds-uid":
      return `the create at ${path} found its slot already holding object_uid ${uid}. The slot is no longer empty, so this is not a create. Nothing was written`;
    case "update-not-found":
      return `the update at ${path} carries object_uid ${uid}, but the identity scan does not see this object holding it, so its identity cannot be vouched for. Nothing was written`;
    case "tombstoned":
      return `object_uid ${uid} for ${path} belongs to a removed object (${where}). A removed object keeps its identity, so nothing new may be created under it. Nothing was written`;
    case "restore-not-reserved": {
      const holder = where === "" ? "" : ` (${where} holds it)`;
      return `object_uid ${uid} is not held by the removal being restored${holder}, so restoring it would not bring back the same object. Nothing was written`;
    }
  }
}

function withSlashes(path: string): string {
  return path.replaceAll("\\", "/");
}
