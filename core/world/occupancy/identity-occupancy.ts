/*
 * Who holds an identity, and the proof that a write leaves each of its identities with exactly the object it writes.
 * Copying a file in a file manager copies its identity too, so this is a matter of fact and not of trust. Nothing here
 * repairs anything: an identity that is taken is reported.
 */
import type {
  IdentityCollision,
  IdentityHolder,
  MigrationObjectKind,
  ObjectIdentityRecord,
  ObjectIdentityReport,
  ScanProblem,
} from "../../../common/identity.ts";
import { codeOrMessage } from "../../../common/unknown-values.ts";
import type { FolderMap } from "../../formats/entry-file-format.ts";
import { TRASH_DIR } from "../../formats/tombstone-record.ts";
import { reservedIdentities } from "../../formats/tombstone-store.ts";
import type { IdentityMemory } from "./identity-memory.ts";
import { scanObjectIdentity } from "./identity-scan.ts";
import { byCodeUnits } from "../../../common/text-order.ts";

/** The record in the Bin that keeps a removed object's identity. */
export interface UidReservation {
  tombstoneUid: string;
  originalPath: string;
}

export interface IdentityOccupancy {
  report: ObjectIdentityReport;
  /** The paths of the objects that have no valid identity, or cannot be read. */
  withoutIdentity: readonly string[];
  /** What such an object had for its identity, as long as this was seen. */
  formerlyAt?(relativePath: string): string | undefined;
  /** The live objects with this identity, sorted by path. */
  holdersOf(uid: string): readonly IdentityHolder[];
  reservedBy(uid: string): UidReservation | undefined;
}

export interface OccupancyTarget {
  objectUid: string;
  relativePath: string;
  kind: MigrationObjectKind;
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

export interface NotUniqueRefusal {
  ok: false;
  kind: "not-unique";
  collisions: readonly IdentityCollision[];
  scanProblems: readonly ScanProblem[];
}

export type OccupancyProof = { ok: true } | NotUniqueRefusal | OccupiedRefusal;

// ---- Reading the world -------------------------------------------------------------------------------------

export interface OccupancyScan {
  records: readonly ObjectIdentityRecord[];
  scanProblems: readonly ScanProblem[];
  reserved: ReadonlyMap<string, UidReservation>;
}

/** The one full scan. Whatever answers for a world's identities begins with it. */
export async function scanOccupancy(
  root: string,
  folderToType: FolderMap,
  memory: IdentityMemory | null = null,
): Promise<OccupancyScan> {
  const { records, scanProblems } = await scanObjectIdentity(root, folderToType, memory);
  try {
    return { records, scanProblems, reserved: await readReservations(root) };
  } catch (error) {
    return { records, scanProblems: [...scanProblems, trashProblem(error)], reserved: new Map() };
  }
}

/** Throws when the Bin is there but cannot be listed. */
export async function readReservations(root: string): Promise<Map<string, UidReservation>> {
  const reservations = new Map<string, UidReservation>();
  for (const [uid, record] of await reservedIdentities(root)) {
    reservations.set(uid, { tombstoneUid: record.tombstone_uid, originalPath: record.original_path });
  }
  return reservations;
}

/** While the Bin cannot be read, nothing can be proved unique. */
export function trashProblem(error: unknown): ScanProblem {
  return {
    kind: "entry",
    folder: TRASH_DIR,
    reason: `the trash could not be read (${codeOrMessage(error)})`,
  };
}

/** A value that is no identity claims nothing. */
export function holdersAndCollisions(records: readonly ObjectIdentityRecord[]): {
  byUid: Map<string, IdentityHolder[]>;
  identified: number;
  collisions: IdentityCollision[];
} {
  const byUid = new Map<string, IdentityHolder[]>();
  let identified = 0;
  for (const { state, objectUid, relativePath, kind } of records) {
    if (state !== "identified") continue;
    identified += 1;
    const uid = objectUid as string;
    const holder = { relativePath, kind };
    const holders = byUid.get(uid);
    if (holders) holders.push(holder);
    else byUid.set(uid, [holder]);
  }
  return { byUid, identified, collisions: collisionsAmong(byUid) };
}

/** Sorts the holders of each shared identity as well. */
export function collisionsAmong(byUid: ReadonlyMap<string, readonly IdentityHolder[]>): IdentityCollision[] {
  const collisions: IdentityCollision[] = [];
  for (const [objectUid, unsorted] of byUid) {
    if (unsorted.length < 2) continue;
    const holders = unsorted.toSorted((a, b) => byCodeUnits(a.relativePath, b.relativePath));
    collisions.push({
      objectUid,
      holders,
      crossKind: holders.some(({ kind }) => kind !== holders[0]!.kind),
    });
  }
  return collisions.sort((a, b) => byCodeUnits(a.objectUid, b.objectUid));
}

/** Reads the whole world. A save asks `occupancyForProof` instead, which answers the same and seldom has to. */
export async function buildObjectIdentityOccupancy(
  root: string,
  folderToType: FolderMap,
): Promise<IdentityOccupancy> {
  const { records, scanProblems, reserved } = await scanOccupancy(root, folderToType);
  const { byUid, identified, collisions } = holdersAndCollisions(records);
  return {
    report: { totalObjects: records.length, identified, collisions, scanProblems },
    withoutIdentity: records.flatMap(({ state, relativePath }) =>
      state === "identified" ? [] : relativePath,
    ),
    holdersOf: (uid) =>
      collisions.find(({ objectUid }) => objectUid === uid)?.holders ?? byUid.get(uid) ?? [],
    reservedBy: (uid) => reserved.get(uid),
  };
}

export async function buildObjectIdentityIndex(
  root: string,
  folderToType: FolderMap,
): Promise<ObjectIdentityReport> {
  return (await buildObjectIdentityOccupancy(root, folderToType)).report;
}

// ---- The proof ---------------------------------------------------------------------------------------------

export type UidOccupancy =
  | { state: "unproven"; scanProblems: readonly ScanProblem[] }
  | { state: "absent" }
  | { state: "duplicated"; holders: readonly IdentityHolder[] }
  | { state: "self"; holder: IdentityHolder }
  | { state: "held-by-other"; holders: readonly IdentityHolder[] };

/** What an identity is to the object at a path. */
export function classifyUidOccupancy(
  { report, holdersOf }: IdentityOccupancy,
  uid: string,
  targetRelativePath: string,
): UidOccupancy {
  const { scanProblems } = report;
  // A folder that could not be listed may hold any identity.
  if (scanProblems.length > 0) return { state: "unproven", scanProblems };
  const holders = holdersOf(uid);
  const [holder] = holders;
  if (!holder) return { state: "absent" };
  if (holders.length > 1) return { state: "duplicated", holders };
  return withSlashes(holder.relativePath) === withSlashes(targetRelativePath)
    ? { state: "self", holder }
    : { state: "held-by-other", holders };
}

/** After the write, is each identity held by exactly the object that is written, and by nothing else? */
export function proveIdentityOccupancy(
  occupancy: IdentityOccupancy,
  targets: readonly OccupancyTarget[],
): OccupancyProof {
  const { scanProblems } = occupancy.report;
  if (scanProblems.length > 0) return { ok: false, kind: "not-unique", collisions: [], scanProblems };
  const uids = new Set(targets.map(({ objectUid }) => objectUid));
  const collisions = occupancy.report.collisions.filter(({ objectUid }) => uids.has(objectUid));
  if (collisions.length > 0) return { ok: false, kind: "not-unique", collisions, scanProblems: [] };

  for (const [index, target] of targets.entries()) {
    const { objectUid, relativePath, operation } = target;
    const twin = targets.slice(0, index).find((earlier) => earlier.objectUid === objectUid);
    const found = twin
      ? {
          conflict: "claimed-twice-in-intent" as const,
          holders: [{ relativePath: twin.relativePath, kind: twin.kind }],
        }
      : conflictOf(occupancy, target);
    if (found) return { ok: false, kind: "occupied", ...found, objectUid, relativePath, operation };
  }
  return { ok: true };
}

function conflictOf(
  occupancy: IdentityOccupancy,
  { objectUid, relativePath, kind, operation, tombstoneUid }: OccupancyTarget,
): { conflict: OccupancyConflict; holders: readonly IdentityHolder[] } | null {
  const found = classifyUidOccupancy(occupancy, objectUid, relativePath);
  if (found.state === "held-by-other") return { conflict: "held-by-other", holders: found.holders };
  if (operation === "update") {
    return found.state === "self" ? null : { conflict: "update-not-found", holders: [] };
  }
  if (found.state === "self") return { conflict: "create-slot-holds-uid", holders: [found.holder] };

  const reservation = occupancy.reservedBy(objectUid);
  const removed = reservation ? [{ relativePath: `${reservation.originalPath} (removed)`, kind }] : [];
  if (operation === "create") return reservation ? { conflict: "tombstoned", holders: removed } : null;
  return reservation !== undefined && reservation.tombstoneUid === tombstoneUid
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
