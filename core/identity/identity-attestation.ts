/*
 * The proof that a world's changes can be recorded against stable identities. It is taken from the world's own files
 * alone, inside its lock and afresh each time: a caller's word that all is well proves nothing, and what was true at the
 * last save may not be true now.
 */
import type { ObjectIdentityReport } from "../../common/identity.ts";
import type { Schema } from "../../common/schemas.ts";
import { messageOf } from "../../common/unknown-values.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import type {
  AttestationClaims,
  IdentityAttestation,
  ToleratedCollision,
} from "../saving/tracked-persistence.ts";
import { listSchemasFromDisk } from "../formats/entry-types/schema-store.ts";
import { RESERVING_STATES } from "../formats/tombstone-record.ts";
import { readAllTombstones } from "../formats/tombstone-store.ts";
import { IDENTITY_MIGRATION_OBJECTS, loadManifest } from "../world/world-manifest.ts";
import type { IdentityOccupancy } from "../world/occupancy/identity-occupancy.ts";
import { occupancyForProof } from "../world/occupancy/occupancy-index.ts";

export const REQUIRED_IDENTITY_MIGRATION = IDENTITY_MIGRATION_OBJECTS;

/**
 * What the attestation says beyond the shared contract: the level found in the manifest and the
 * counts it was proven with.
 */
export interface IdentityMigrationAttestation extends IdentityAttestation {
  identityMigration: number;
  totals: { totalObjects: number; identified: number; reservations: number };
}

export type AttestationRefusalReason =
  | "manifest-absent"
  | "manifest-untrusted"
  | "migration-incomplete"
  | "schema-map-unreadable"
  | "schema-map-ambiguous"
  | "no-entry-schemas"
  | "schema-map-mismatch"
  | "scan-incomplete"
  | "uid-duplicated"
  | "uid-missing"
  | "tombstone-invalid"
  | "tombstone-conflict";

export interface AttestationRefusal {
  status: "refused";
  reason: AttestationRefusalReason;
  /**
   * The text for the person. Code should go by `reason`, as this one holds counts and paths that
   * vary.
   */
  detail: string;
}

/** Known by the very object and not by its fields, which anybody could write. */
const issued = new WeakSet<object>();

/**
 * A copy by spreading or by way of JSON fails, whatever its fields say. The set is weak, so
 * remembering a proof does not keep it in memory.
 */
export function isIssuedAttestation(value: unknown): value is IdentityMigrationAttestation {
  return typeof value === "object" && value !== null && issued.has(value);
}

/** The caller holds the world's lock. */
export async function attestIdentityMigrationLocked(
  root: string,
  claims: AttestationClaims & { folderToType?: FolderMap } = {},
): Promise<IdentityMigrationAttestation | AttestationRefusal> {
  const load = await loadManifest(root);
  if (load.state === "absent") {
    return refuse(
      "manifest-absent",
      "This world has no identity file (_world/world.yaml), so its changes cannot be recorded against stable identities.",
    );
  }
  // Any state other than `valid` stops here, and its name goes into the message.
  if (load.state !== "valid") {
    return refuse("manifest-untrusted", `This world's identity file cannot be trusted (${load.state}).`);
  }
  const { world_uid: worldUid, identity_migration: level } = load.manifest;
  // A higher level than the one needed passes too.
  if (level < REQUIRED_IDENTITY_MIGRATION) {
    return refuse(
      "migration-incomplete",
      `This world's object identities are not complete (level ${level}, ${REQUIRED_IDENTITY_MIGRATION} needed), so its changes cannot be recorded against stable identities.`,
    );
  }

  const maps = await ownFolderMaps(root);
  if ("status" in maps) return maps;
  const { typeToFolder, folderToType } = maps;
  // A claim that was not made is not compared. One that was must agree fully with the world's own
  // map, as the change was planned with it and its paths would otherwise lead to other folders.
  if (differs(claims.typeToFolder, typeToFolder) || differs(claims.folderToType, folderToType)) {
    return refuse(
      "schema-map-mismatch",
      "The type-to-folder map this change was planned with is not the world's own, so it was not recorded.",
    );
  }

  let occupancy: IdentityOccupancy;
  try {
    // The scan goes by the map just read from disk and not by the caller's, so a claim cannot
    // steer which folders are looked at.
    occupancy = await occupancyForProof(root, folderToType);
  } catch (error) {
    return refuse("scan-incomplete", `The world's identities could not be scanned (${messageOf(error)}).`);
  }
  const { report } = occupancy;
  // Null both when nothing is to be tolerated and when the named file does not hold the named
  // identity, so a claim that does not fit the world excuses nothing.
  const shared = claims.tolerateCollision ? sharedWith(claims.tolerateCollision, occupancy) : null;
  const problem = reportProblem(report, shared !== null);
  if (problem) return problem;
  // `goesPastDamage` lets objects without an identity pass, but not folders that could not be read
  // or live files that share an identity: those were refused just above.
  if (report.identified < report.totalObjects && !claims.goesPastDamage) {
    const { withoutIdentity } = occupancy;
    return refuse(
      "uid-missing",
      `${withoutIdentity.length} object(s) have no valid identity, so this world's identity migration is not complete. ${remedyFor(withoutIdentity)}`,
    );
  }

  const reservations = await provenReservations(root, occupancy, claims, shared);
  if (typeof reservations !== "number") return reservations;

  const { totalObjects, identified } = report;
  // Frozen at both levels. The proof is known by its object, so if its fields could be changed
  // afterwards, it would still count while saying something else.
  const attestation: IdentityMigrationAttestation = Object.freeze({
    status: "attested" as const,
    worldUid,
    identityMigration: level,
    typeToFolder: Object.freeze(typeToFolder),
    folderToType: Object.freeze(folderToType),
    totals: Object.freeze({ totalObjects, identified, reservations }),
  });
  // The only place where a proof is entered, reached after every check has passed.
  issued.add(attestation);
  return attestation;
}

async function ownFolderMaps(
  root: string,
): Promise<{ typeToFolder: FolderMap; folderToType: FolderMap } | AttestationRefusal> {
  let schemas: Schema[];
  try {
    schemas = await listSchemasFromDisk(root);
  } catch (error) {
    return refuse("schema-map-unreadable", `The world's types could not be read (${messageOf(error)}).`);
  }
  // A world without types would give two empty maps, and no entry could be found through them.
  if (schemas.length === 0) {
    return refuse(
      "no-entry-schemas",
      "This world has no types on disk, so no Entry can be addressed by its identity.",
    );
  }
  // Maps and not plain objects, since `has` on a map does not see inherited names such as
  // `constructor`.
  const typeToFolder = new Map<string, string>();
  const folderToType = new Map<string, string>();
  for (const { id, folder } of schemas) {
    // Each id and each folder may occur once, which makes the two maps exact inverses of each
    // other. Two types with the folder `characters` would leave it open which type a file there
    // has.
    if (typeToFolder.has(id) || folderToType.has(folder)) {
      return refuse(
        "schema-map-ambiguous",
        `Two types claim the same id or folder ('${id}' / '${folder}'), so Tavro cannot tell which objects are which.`,
      );
    }
    typeToFolder.set(id, folder);
    folderToType.set(folder, id);
  }
  return { typeToFolder: Object.fromEntries(typeToFolder), folderToType: Object.fromEntries(folderToType) };
}

/**
 * With equal numbers of keys, finding each own key in the claim also rules out extra ones. The
 * order of keys does not matter, and no claim counts as agreement.
 */
function differs(claimed: FolderMap | undefined, own: FolderMap): boolean {
  if (!claimed) return false;
  const keys = Object.keys(own);
  return (
    Object.keys(claimed).length !== keys.length ||
    keys.some((key) => !Object.hasOwn(claimed, key) || claimed[key] !== own[key])
  );
}

/** With whom the file that is about to get a new identity shares its old one; null when with nobody. */
function sharedWith(
  { objectUid, relativePath }: ToleratedCollision,
  { holdersOf }: IdentityOccupancy,
): "live-file" | "removed-object" | null {
  const holders = holdersOf(objectUid);
  // The file must hold the old identity at this moment; otherwise the tolerance is void.
  if (!holders.some((holder) => holder.relativePath === relativePath)) return null;
  // A file that is its only live holder can share it only with something in the Bin. That is
  // merely supposed here; `provenReservations` looks for the record and refuses if there is none.
  return holders.length > 1 ? "live-file" : "removed-object";
}

/** A world with several shared identities is put right one file at a time, so all of them are tolerated together. */
function reportProblem(report: ObjectIdentityReport, endsCollision: boolean): AttestationRefusal | null {
  const { scanProblems, collisions } = report;
  // This comes first and cannot be tolerated: in a part that was not read, further holders of an
  // identity could stand unseen.
  if (scanProblems.length > 0) {
    const some = firstThree(scanProblems.map(({ folder, reason }) => `${folder} (${reason})`));
    return refuse(
      "scan-incomplete",
      `Part of the world could not be read while proving its identities (${some}).`,
    );
  }
  if (collisions.length > 0 && !endsCollision) {
    // The count covers all collisions, but only the files of the first are named.
    const copies = collisions[0]!.holders.map(({ relativePath }) => relativePath).join(", ");
    return refuse(
      "uid-duplicated",
      `${collisions.length} identity value(s) are held by more than one object, so changes cannot be recorded against them. Look at ${copies}: choose the original where Tavro asks, and save again.`,
    );
  }
  return null;
}

function remedyFor(paths: readonly string[]): string {
  // With five paths, three are named and ` and 2 more` follows.
  const others = paths.length > 3 ? ` and ${paths.length - 3} more` : "";
  return `Look at ${paths.slice(0, 3).join(", ")}${others}: repair what is damaged there, or move it out of the world's folder.`;
}

/** How many identities the Bin reserves. Unlike an occupancy, this does not get over a damaged record. */
async function provenReservations(
  root: string,
  { holdersOf }: IdentityOccupancy,
  { tolerateCollision: tolerated, goesPastDamage }: AttestationClaims,
  shared: "live-file" | "removed-object" | null,
): Promise<number | AttestationRefusal> {
  let bin: Awaited<ReturnType<typeof readAllTombstones>>;
  try {
    bin = await readAllTombstones(root);
  } catch (error) {
    return refuse(
      "tombstone-invalid",
      `The world's removal records could not be read (${messageOf(error)}).`,
    );
  }
  // With `goesPastDamage` the damaged records are passed over, and the count rests on those that
  // could be read.
  if (bin.problems.length > 0 && !goesPastDamage) {
    return refuse("tombstone-invalid", `A removal record is damaged (${firstThree(bin.problems)}).`);
  }
  // Set only when the file's partner must be in the Bin. `shared` is not null only where a
  // collision was named in the claims, so `tolerated` is there.
  const endedHere = shared === "removed-object" ? tolerated!.objectUid : null;
  const reserved = new Set<string>();
  for (const { record } of bin.records) {
    const { object_uid: uid, state } = record;
    // A record without an identity, or in a state that no longer reserves one, neither counts nor
    // conflicts.
    if (uid === null || !RESERVING_STATES.includes(state)) continue;
    // So it is where two computers removed the same object before they met.
    if (reserved.has(uid) && !goesPastDamage) {
      return refuse("tombstone-conflict", `Two removal records reserve the same identity (${uid}).`);
    }
    // As with live files: two such identities could otherwise never be put right, each waiting for the other.
    if (holdersOf(uid).length > 0 && shared === null) {
      return refuse(
        "tombstone-conflict",
        `An identity reserved by a removed object (${uid}) is also held by a live one. Answer the question about it first: it stands at the top of the window, or of this world’s settings.`,
      );
    }
    reserved.add(uid);
  }
  // The proof of what `sharedWith` supposed. Without it, a file whose identity is shared with
  // nobody could be given a new one under the name of ending a collision.
  if (endedHere !== null && !reserved.has(endedHere)) {
    return refuse(
      "uid-duplicated",
      "The identity this change is about is neither shared with another file nor reserved by an item in the Bin, so there is nothing for it to end.",
    );
  }
  // Counts distinct identities: two records for the same one, let through by `goesPastDamage`,
  // make one reservation.
  return reserved.size;
}

function firstThree(texts: readonly string[]): string {
  return texts.slice(0, 3).join("; ");
}

function refuse(reason: AttestationRefusalReason, detail: string): AttestationRefusal {
  return { status: "refused", reason, detail };
}
