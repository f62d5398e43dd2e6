// What the planners of the Bin share. Each reads and proves one member of an intent under the world's lock and writes
// nothing; everything it plans lands in the one landing of the intent.

import type { ByteToken, PersistenceStatus } from "../../../common/persistence.ts";
import { ABSENT } from "../../../common/persistence.ts";
import { entryByteHash } from "../../disk/byte-token.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import type { PreparedWrite } from "../../disk/persistence-types.ts";
import {
  describeOccupancyConflict,
  type IdentityOccupancy,
  type OccupancyTarget,
  proveIdentityOccupancy,
} from "../occupancy/identity-occupancy.ts";
import {
  serialiseTombstone,
  type TombstoneEvent,
  type TombstoneRecord,
  tombstoneRecordPath,
  withEvent,
} from "../../formats/tombstone-record.ts";
import type { StoredTombstone, TombstoneReading } from "../../formats/tombstone-store.ts";

/** One for each intent. */
export interface BinContext {
  folderToType: FolderMap;
  typeToFolder: FolderMap;
  /** The acting subsystem and the time, as every record of the intent notes them. */
  subsystem: string;
  at: string;
  /** The folders of entry types that come back in the same intent, each with its type. */
  restoringFolders: FolderMap;
  identities: BinIdentities;
  /** See `readCompanions`. */
  companions(): Promise<ReadonlyMap<string, string>>;
  /** See `readMediaUsers`. Read once for all pictures that leave: maps and campaigns can be large. */
  mediaUsers(): Promise<readonly string[] | null>;
}

/** What a removal and a restore ask of the world's identities. Each is read once for a whole intent. */
export interface BinIdentities {
  /** Claims the identity of an object that is removed. False when an earlier removal still keeps it. */
  claimForRemoval(uid: string): Promise<boolean>;
  occupancy(): Promise<IdentityOccupancy>;
}

export interface BinRefusal {
  ok: false;
  status: PersistenceStatus;
  error: string;
}

export function refuse(status: PersistenceStatus, error: string): BinRefusal {
  return { ok: false, status, error };
}

export function eventOf(event: TombstoneEvent["event"], { at, subsystem }: BinContext): TombstoneEvent {
  return { event, at, subsystem };
}

// ---- Records -----------------------------------------------------------------------------------------------

export interface RecordWrite {
  write: PreparedWrite;
  /** Of the record after the landing. */
  token: ByteToken;
}

export function newRecordWrite(record: TombstoneRecord): RecordWrite {
  return recordWrite(record, ABSENT);
}

/** The record as it will say that its removal was restored or purged. */
export function settledRecordWrite(
  { record, token }: StoredTombstone,
  event: "restored" | "purged",
  context: BinContext,
): RecordWrite {
  return recordWrite(withEvent(record, eventOf(event, context)), token);
}

function recordWrite(record: TombstoneRecord, currentByteHash: ByteToken): RecordWrite {
  const proposedBytes = serialiseTombstone(record);
  const token = entryByteHash(proposedBytes);
  const relativePath = tombstoneRecordPath(record.tombstone_uid);
  return { write: { relativePath, currentByteHash, proposedBytes, proposedByteHash: token }, token };
}

/** Why a record that was asked for by its uid cannot be used. Lists name the Bin; files and objects name the trash. */
export function unusableRecord(
  reading: Extract<TombstoneReading, { ok: false }>,
  word: "trash" | "Bin" = "trash",
): BinRefusal {
  if (reading.status === "absent") {
    return refuse("editor-stale", `that item is no longer in the ${word}; nothing was changed`);
  }
  return refuse(
    reading.status === "malformed" ? "trash-damaged" : "unreadable-target",
    `the ${word} record could not be trusted (${reading.detail}); it was left exactly as it is`,
  );
}

/** A restore or purge acts on the record that the person saw. */
export function changedSinceShown(
  { token }: StoredTombstone,
  expected: ByteToken,
  word: "trash" | "Bin" = "trash",
): BinRefusal | null {
  if (token === expected) return null;
  return refuse("editor-stale", `that ${word} item changed since the list was shown; nothing was changed`);
}

/** What came back or was erased once is settled for good. */
export function alreadySettled({ record }: StoredTombstone): BinRefusal | null {
  if (record.state === "trashed") return null;
  return refuse("editor-stale", `that item was already ${record.state}; nothing was changed`);
}

// ---- Identities --------------------------------------------------------------------------------------------

/** Refuses what would leave one identity with two objects. */
export async function identityRefusal(
  { identities }: BinContext,
  targets: readonly OccupancyTarget[],
): Promise<BinRefusal | null> {
  const proof = proveIdentityOccupancy(await identities.occupancy(), targets);
  if (proof.ok) return null;
  return refuse(
    "identity-occupied",
    proof.kind === "occupied"
      ? `${describeOccupancyConflict(proof)}; the trashed copy was kept`
      : "the world's object identities could not be proven unique, so a restore cannot be checked; nothing was restored",
  );
}

// ---- Files, byte for byte ----------------------------------------------------------------------------------

/** Removes a file only while its raw bytes are those that were proven. */
export function removalOf(relativePath: string, rawHash: ByteToken): PreparedWrite {
  return {
    relativePath,
    currentByteHash: rawHash,
    proposedBytes: "",
    proposedByteHash: ABSENT,
    remove: true,
    rawBytes: true,
  };
}

/** Creates a file from these exact bytes, or from those of the file at an absolute path. */
export function copyTo(
  relativePath: string,
  opaqueSource: string | Uint8Array,
  rawHash: ByteToken,
): PreparedWrite {
  return {
    relativePath,
    currentByteHash: ABSENT,
    proposedBytes: "",
    proposedByteHash: rawHash,
    opaqueSource,
  };
}

/** A file in git's own folder can be a program that runs at the next commit, and no removal of ours took one. */
export function leadsIntoGit(path: string): BinRefusal {
  return refuse(
    "trash-damaged",
    `${path} lies in git's own folder, where nothing is restored; the item was kept`,
  );
}
