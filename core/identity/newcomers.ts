/*
 * Files that another program put into a world which keeps a history. Nothing can be recorded in such a world while one of
 * its objects has no identity, so they are given one as soon as they are met. Until somebody changes them in Tavro they
 * are no part of the history, like all that is older than it.
 */
import type { ObjectIdentityRecord } from "../../common/identity.ts";
import { breaksOffEarly } from "../../common/markdown-text.ts";
import type { ByteToken } from "../../common/persistence.ts";
import { inPortions } from "../base/in-portions.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { discardStaged, finaliseStagedWrites, stagePreparedWrites } from "../disk/landing.ts";
import { generateObjectUid } from "../disk/object-uid.ts";
import type { PreparedWrite } from "../disk/persistence-types.ts";
import { unresolvedRecoveryState } from "../disk/recovery-records.ts";
import { readEntryFile } from "../disk/world-file-access.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { factsOf, isSettled } from "../formats/file-readings.ts";
import { beginWithIdentity, giveIdentity, mendIdentity, reidentifyBytes } from "../formats/identity-line.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import type { IdentityOccupancy } from "../world/occupancy/identity-occupancy.ts";
import { inspectIdentityPath } from "../world/occupancy/identity-scan.ts";
import { occupancyForProof } from "../world/occupancy/occupancy-index.ts";
import {
  IDENTITY_MIGRATION_OBJECTS,
  loadManifest,
  recordIdentityMigration,
} from "../world/world-manifest.ts";
import { newIdentityOf, prepareIdentity } from "./identity-migration.ts";

/**
 * `only` names the files that are meant, in a world whose owner has not given all their identities. A file that cannot be
 * read is left as it is. The caller holds the world's lock.
 */
export async function identifyNewcomersLocked(root: string, only?: ReadonlySet<string>): Promise<void> {
  if ((await unresolvedRecoveryState(root)).state !== "none") return;
  const { folderToType } = folderMapsOf(await listSchemaFolders(root));
  const occupancy = await occupancyForProof(root, folderToType);
  const identity = await loadManifest(root);
  const worldUid = identity.state === "valid" ? identity.manifest.world_uid : generateObjectUid();
  const prepared = await inPortions(occupancy.withoutIdentity, async (path) => {
    if (only && !only.has(path)) return null;
    const found = await inspectIdentityPath(root, path, folderToType);
    if (found.kind !== "record") return null;
    const { record } = found;
    const isEmptied =
      record.state === "no-frontmatter" && breaksOffEarly((await readEntryFile(root, path)) ?? "");
    const facts = isEmptied && factsOf(root, path);
    // Another program may be about to write into it, and would not find it again.
    if (facts && !isSettled(facts)) return null;
    const uid =
      (isEmptied && formerIdentityOf(record, occupancy)) || newIdentityOf(record, worldUid, occupancy);
    if (record.state === "missing") return prepareIdentity(root, record, giveIdentity, uid);
    if (record.state === "malformed") return prepareIdentity(root, record, mendIdentity, uid);
    return record.state === "no-frontmatter" ? prepareIdentity(root, record, beginWithIdentity, uid) : null;
  });
  const writes = prepared.flatMap((one) => (one?.status === "ready" ? [one.write] : []));
  if (writes.length > 0 && !(await writeIdentities(root, writes))) return;
  if (only) return;
  // No history begins before every object has its identity, but git or a backup may bring back a manifest from before that.
  await recordIdentityMigration(root, IDENTITY_MIGRATION_OBJECTS);
}

/** A file that was emptied is still that of the same object, unless this has another file by now. */
function formerIdentityOf(
  { relativePath }: ObjectIdentityRecord,
  { formerlyAt, holdersOf, reservedBy }: IdentityOccupancy,
): string | null {
  const uid = formerlyAt?.(relativePath);
  return uid !== undefined && holdersOf(uid).length === 0 && !reservedBy(uid) ? uid : null;
}

/**
 * A backup brought back the file of an object that was deleted for good. Nothing ever has that identity again, so the file
 * gets one of its own. Answers the token of its text then, or null when it stays as it was. The caller holds the world's lock.
 */
export async function identifyReturnedLocked(
  root: string,
  path: string,
  spentUid: string,
): Promise<ByteToken | null> {
  const { folderToType } = folderMapsOf(await listSchemaFolders(root));
  const found = await inspectIdentityPath(root, path, folderToType);
  if (found.kind !== "record") return null;
  const newUid = generateObjectUid();
  const replaceUid: typeof giveIdentity = (bytes, kind, uid) => reidentifyBytes(bytes, kind, spentUid, uid);
  const prepared = await prepareIdentity(root, found.record, replaceUid, newUid);
  if (prepared.status !== "ready" || !(await writeIdentities(root, [prepared.write]))) return null;
  return prepared.write.proposedByteHash;
}

async function writeIdentities(root: string, writes: PreparedWrite[]): Promise<boolean> {
  const staging = await stagePreparedWrites(root, writes);
  if (!staging.ok) return false;
  // Each file is whole by itself. A record of them all would be one that no opening of this world may finish.
  const { ok } = await finaliseStagedWrites(staging.staged);
  if (!ok) await discardStaged(staging.staged);
  signalIdentityFilesWritten(root, "files that another program added were given an identity");
  return ok;
}
