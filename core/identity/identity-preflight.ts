/*
 * What it would take to give every object of an older world an identity, found without writing anything. The plan's
 * fingerprint stands for exactly what the person was shown; a run that would do anything else is refused.
 */
import { createHash } from "node:crypto";
import { access, constants, stat, statfs } from "node:fs/promises";
import { join } from "node:path";

import type {
  DiskSpaceEstimate,
  EntryIdentityPreflight,
  MigrationEligibility,
  ObjectIdentityRecord,
  ScanProblem,
} from "../../common/identity.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { readEntryFileBytes } from "../disk/world-file-access.ts";
import { canReach } from "../base/file-presence.ts";
import { normalizeWorldPath, type WorldLocations } from "../world/world-locations.ts";
import { IDENTITY_MIGRATION_OBJECTS, loadManifest } from "../world/world-manifest.ts";
import { giveIdentity } from "../formats/identity-line.ts";
import { inPortions } from "../base/in-portions.ts";
import { scanObjectIdentity } from "../world/occupancy/identity-scan.ts";
import { generateObjectUid } from "../disk/object-uid.ts";
import { MANIFEST_RELATIVE_PATH } from "../world/occupancy/occupancy-places.ts";
import { byCodeUnits } from "../../common/text-order.ts";

/** Raised, it makes every earlier approval void. */
export const PLAN_FINGERPRINT_VERSION = 3;

/**
 * The check asks for nothing but the known path of a world identity, so a caller can pass any
 * object with that one method.
 */
type KnownLocations = Pick<WorldLocations, "getWorldLocation">;

/**
 * Eligibility and scan problems do not end the work early: they are reported beside the two lists,
 * so the caller must look at them before it acts on `toMigrate`. Each record that is not yet
 * identified ends up in exactly one of `toMigrate` and `blockers`.
 */
export async function preflightEntryIdentityMigration(
  root: string,
  folderToType: FolderMap,
  locations: KnownLocations,
): Promise<EntryIdentityPreflight> {
  const eligibility = await checkMigrationEligibility(root, locations);
  const { records, counts, countsByKind, scanProblems } = await scanObjectIdentity(root, folderToType);
  const toMigrate: ObjectIdentityRecord[] = [];
  const blockers: ObjectIdentityRecord[] = [];
  const open = records.filter(({ state }) => state !== "identified");
  // Only a record in state "missing" is tried out on its file. One in any other open state is its
  // own obstacle and goes to the blockers unchanged.
  const obstacles = await inPortions(open, async (record) =>
    record.state === "missing" ? obstacleOf(root, record) : record,
  );
  // The index is what ties an answer to its record, so the answers must stand in the order of
  // `open`. A null means that nothing is in the way.
  for (const [index, obstacle] of obstacles.entries()) {
    if (obstacle) blockers.push(obstacle);
    else toMigrate.push(open[index]!);
  }
  // A world in which every object has its identity is still not complete while its manifest
  // records a lower migration level: the two lists are empty then, but there is something left to
  // record.
  const alreadyComplete =
    eligibility.ok &&
    eligibility.identityMigration >= IDENTITY_MIGRATION_OBJECTS &&
    toMigrate.length + blockers.length + scanProblems.length === 0;
  return {
    eligibility,
    totalEntryFiles: records.length,
    counts,
    countsByKind,
    diskSpace: await estimateDiskSpace(root, toMigrate),
    planFingerprint: computePlanFingerprint(eligibility, toMigrate, blockers, alreadyComplete, scanProblems),
    toMigrate,
    blockers,
    alreadyComplete,
    scanProblems,
  };
}

/**
 * Why this object's file cannot be given its line, as the record of a blocker; null when it can. Found out only by the
 * run, one such file would stop it in the same place every time.
 */
async function obstacleOf(root: string, record: ObjectIdentityRecord): Promise<ObjectIdentityRecord | null> {
  const { relativePath, kind, contentHash } = record;
  try {
    const bytes = await readEntryFileBytes(root, relativePath);
    // It changed since it was scanned: the run looks again.
    if (bytes === null || entryByteHash(bytes.toString("utf8")) !== contentHash) return null;
    // A rehearsal: the edited bytes are dropped and the new identity is used nowhere else, so its
    // random value cannot reach the plan or its fingerprint.
    const edit = giveIdentity(bytes, kind, generateObjectUid());
    if (!edit.ok) return { ...record, state: "unparseable", reason: edit.detail };
    // Rejects when the file may not be written, which leads to the same blocker as a failed read.
    await access(join(root, relativePath), constants.W_OK);
    return null;
  } catch (error) {
    // Path, kind and content hash stay those of the scan. Only state and reason are replaced, and
    // the new state goes into the fingerprint.
    return {
      ...record,
      state: "unreadable",
      reason: `the file is locked or may only be read (${messageOf(error)})`,
    };
  }
}

// ---- Whether this world may be migrated --------------------------------------------------------------------

export async function checkMigrationEligibility(
  root: string,
  locations: KnownLocations,
): Promise<MigrationEligibility> {
  const load = await loadManifest(root);
  if (load.state === "absent") {
    return {
      ok: false,
      reason: "no-manifest",
      message:
        "This world does not have an identity yet. Give it one first: entry identities are recorded against the world that owns them.",
    };
  }
  if (load.state !== "valid") {
    return {
      ok: false,
      reason: "manifest-problem",
      message:
        "This world's identity file cannot be used, so migration would have nowhere to record that it finished. Resolve that first.",
      load,
    };
  }
  const { world_uid: worldUid, identity_migration: identityMigration } = load.manifest;
  const known = await locations.getWorldLocation(worldUid);
  const otherPath = known && normalizeWorldPath(known.path);
  // The folder is looked for only when its path differs from this one. A world that was moved
  // passes, because its old path can no longer be reached; a copy whose original is still there
  // does not.
  if (otherPath !== undefined && otherPath !== normalizeWorldPath(root) && (await canReach(otherPath))) {
    return {
      ok: false,
      reason: "duplicate-location",
      message:
        "Another folder with this same world identity also exists. Migrating both separately would give the same entries two different identities. Resolve which folder is this world first.",
      otherPath,
    };
  }
  return { ok: true, worldUid, identityMigration };
}

// ---- Free space --------------------------------------------------------------------------------------------

const MEBIBYTE = 1024 * 1024;

/** Each file is needed twice: its copy in the backup, and its new text beside the old one until all of them land. */
export async function estimateDiskSpace(
  root: string,
  toMigrate: readonly ObjectIdentityRecord[],
): Promise<DiskSpaceEstimate> {
  // The manifest is counted too, since the run rewrites it to record the new level.
  const paths = [MANIFEST_RELATIVE_PATH, ...toMigrate.map(({ relativePath }) => relativePath)];
  // A file whose size cannot be read counts as 0 instead of failing the whole estimate.
  const sizes = await inPortions(paths, (path) =>
    stat(join(root, path)).then(
      (status) => status.size,
      () => 0,
    ),
  );
  const size = sizes.reduce((sum, one) => sum + one, 0);
  // Twice the size plus a reserve of 5 percent of that, but at least one mebibyte. Files of 4 MiB
  // need 8 + 1 = 9 MiB, as 5 percent would be only 0.4; files of 100 MiB need 200 + 10 = 210 MiB.
  // The reserve outgrows its minimum above 10 MiB of files.
  const requiredBytes = 2 * size + Math.max(MEBIBYTE, Math.ceil(2 * size * 0.05));
  let availableBytes: number;
  try {
    const { bsize, bavail } = await statfs(root);
    // `bavail` counts the blocks open to ordinary users, which can be fewer than all free ones.
    availableBytes = bsize * bavail;
  } catch (error) {
    const reason = `could not read free space for ${root}: ${messageOf(error)}`;
    return { state: "unverified", requiredBytes, reason };
  }
  // NaN would fail every comparison and pass for "insufficient" below, so an unusable number is
  // told apart first.
  if (!Number.isFinite(availableBytes) || availableBytes < 0) {
    return { state: "unverified", requiredBytes, reason: "free-space probe returned an unusable value" };
  }
  const state = availableBytes >= requiredBytes ? "sufficient" : "insufficient";
  return { state, requiredBytes, availableBytes };
}

/** Why a run was refused for its space. */
export function describeSpace(estimate: DiskSpaceEstimate): string {
  // Any state but "unverified" gets the sentence about too little space, so this is to be called
  // only once a run is refused.
  if (estimate.state === "unverified") {
    return `Tavro could not check how much free space this drive has, and will not rewrite your world without knowing. (${estimate.reason}) Nothing was changed.`;
  }
  const inMegabytes = (bytes: number) => `${(bytes / MEBIBYTE).toFixed(1)} MB`;
  return `Not enough free space: about ${inMegabytes(estimate.requiredBytes)} is needed for the backup and the migration, and ${inMegabytes(estimate.availableBytes)} is available. Nothing was changed.`;
}

// ---- The plan's fingerprint --------------------------------------------------------------------------------

export function computePlanFingerprint(
  eligibility: MigrationEligibility,
  toMigrate: readonly ObjectIdentityRecord[],
  blockers: readonly ObjectIdentityRecord[],
  alreadyComplete: boolean,
  scanProblems: readonly ScanProblem[],
): string {
  // Sorted by path, so the order in which the scan met the files does not change the fingerprint.
  // The content hash makes an edit to any listed file change it. A blocker's reason is left out.
  const rows = (records: readonly ObjectIdentityRecord[]) =>
    records
      .toSorted((a, b) => byCodeUnits(a.relativePath, b.relativePath))
      .map(({ relativePath, kind, state, contentHash }) => [relativePath, kind, state, contentHash ?? null]);
  // Message and other path are left out: rewording a message keeps earlier approvals valid, while
  // another world, level or reason does not.
  const identity = eligibility.ok
    ? { ok: true, worldUid: eligibility.worldUid, identityMigration: eligibility.identityMigration }
    : { ok: false, reason: eligibility.reason };
  const plan = {
    v: PLAN_FINGERPRINT_VERSION,
    identity,
    alreadyComplete,
    migrate: rows(toMigrate),
    blockers: rows(blockers),
    scanProblems: scanProblems
      .toSorted((a, b) => byCodeUnits(a.folder, b.folder))
      .map(({ kind, folder, reason }) => [kind, folder, reason]),
  };
  // The text depends on the order of keys and row columns above, so reordering them changes every
  // fingerprint just as a new version does.
  return createHash("sha256").update(JSON.stringify(plan), "utf8").digest("hex");
}
