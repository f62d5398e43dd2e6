/*
 * Files that another program put into a world which keeps a history. Nothing can be recorded in such a world while one of
 * its objects has no identity, so they are given one as soon as they are met. Until somebody changes them in Tavro they
 * are no part of the history, like all that is older than it.
 */
import { inPortions } from "../base/in-portions.ts";
import { signalIdentityFilesWritten } from "../disk/identity-write-signal.ts";
import { discardStaged, finaliseStagedWrites, stagePreparedWrites } from "../disk/landing.ts";
import { unresolvedRecoveryState } from "../disk/recovery-records.ts";
import { listSchemaFolders } from "../formats/entry-types/schema-store.ts";
import { beginWithIdentity, giveIdentity } from "../formats/identity-line.ts";
import { folderMapsOf } from "../schemas/schema-folder-maps.ts";
import { inspectIdentityPath } from "../world/occupancy/identity-scan.ts";
import { occupancyForProof } from "../world/occupancy/occupancy-index.ts";
import { prepareIdentity } from "./identity-migration.ts";

/** Whether any file was given one. A damaged file is left as it is. The caller holds the world's lock. */
export async function identifyNewcomersLocked(root: string): Promise<boolean> {
  if ((await unresolvedRecoveryState(root)).state !== "none") return false;
  const { folderToType } = folderMapsOf(await listSchemaFolders(root));
  const { withoutIdentity } = await occupancyForProof(root, folderToType);
  const prepared = await inPortions(withoutIdentity, async (path) => {
    const found = await inspectIdentityPath(root, path, folderToType);
    if (found.kind !== "record") return null;
    const { record } = found;
    if (record.state === "missing") return prepareIdentity(root, record, giveIdentity);
    return record.state === "no-frontmatter" ? prepareIdentity(root, record, beginWithIdentity) : null;
  });
  const writes = prepared.flatMap((one) => (one?.status === "ready" ? [one.write] : []));
  if (writes.length === 0) return false;
  const staging = await stagePreparedWrites(root, writes);
  if (!staging.ok) return false;
  // Each file is whole by itself. A record of them all would be one that no opening of this world may finish.
  const { ok } = await finaliseStagedWrites(staging.staged);
  if (!ok) await discardStaged(staging.staged);
  signalIdentityFilesWritten(root, "files that another program added were given an identity");
  return ok;
}
