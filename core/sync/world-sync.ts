/** Syncs a world by the route that fits it, or deletes its copy. Both throw when the disk or the database fails. */
import { createKeyedQueue } from "../../common/keyed-queue.ts";
import type { DeleteSyncedCopyResult, PersonalSyncResult } from "../../common/sync/sync-results.ts";
import { singleFlightPerWorld } from "../base/single-flight.ts";
import { persistenceRouteOf, readLineageActivation } from "../disk/lineage-fence.ts";
import { withSystemWriteSlot } from "../disk/system-write-quiesce.ts";
import { systemWriteAllowed } from "../disk/system-writers.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { loadManifest } from "../world/world-manifest.ts";
import { syncHistoryWorld } from "./history-sync.ts";
import { PLAIN_SYNC_WRITER, requireNoUnfinishedSaveLocked, syncPlainWorld } from "./plain-sync.ts";
import { syncBaseOf } from "./sync-base.ts";
import type { SyncSetting } from "./sync-steps.ts";

/** A deletion in the middle of a sync would leave half a copy behind. */
const turns = createKeyedQueue();

/** A second sync joins the one that runs. History cannot be switched on until it has ended. */
export function syncDesktopWorld(setting: SyncSetting): Promise<PersonalSyncResult> {
  const { root, accountId } = setting;
  // The account is part of the key, so a sync for another account doesn't join this one and get
  // its result. Such a sync waits in the queue instead, which is keyed by the world's folder
  // alone.
  return singleFlightPerWorld(`${PLAIN_SYNC_WRITER} ${accountId}`, root, () =>
    withSystemWriteSlot(root, () => turns.run(root, () => syncByItsRoute(setting))),
  );
}

/**
 * Refusals that the user can act on come back as `ok: false` with a message, while errors from the
 * awaited calls pass through to the caller.
 */
async function syncByItsRoute(setting: SyncSetting): Promise<PersonalSyncResult> {
  const { root } = setting;
  const plain = await systemWriteAllowed(root, PLAIN_SYNC_WRITER);
  if (!plain.allowed) {
    const saving = persistenceRouteOf(await readLineageActivation(root));
    if (saving.route === "refused") {
      return { ok: false, reason: "failed", message: `Sync now did not run: ${saving.message}` };
    }
    // Only a tracked world whose switch is over goes on from here. With `tracked` and `isPassing`
    // false, the code falls through to the history sync; with `tracked` and `isPassing` true, it
    // asks the user to wait.
    if (saving.route !== "tracked" || plain.isPassing) {
      const message =
        "Vodeziz' Eviz history is being switched on for this world right now, so Sync now waited. Try again in a moment. Nothing was changed.";
      return { ok: false, reason: "failed", message };
    }
  }
  const identity = await loadManifest(root);
  if (identity.state !== "valid") {
    const message = "This world needs an identity before it can sync. Add one in Settings → World.";
    return { ok: false, reason: "no-identity", message };
  }
  // The transaction covers this check alone and has ended before the chosen sync starts.
  await withWorldTransaction(root, () => requireNoUnfinishedSaveLocked(root));
  return (plain.allowed ? syncPlainWorld : syncHistoryWorld)(setting, identity.manifest.world_uid);
}

/**
 * Deletion shares the sync's queue and key, so it starts only after a running sync of the same
 * world has ended.
 */
export function deleteSyncedWorldCopy(setting: SyncSetting): Promise<DeleteSyncedCopyResult> {
  return turns.run(setting.root, async () => {
    const identity = await loadManifest(setting.root);
    // A failed read can't tell whether a copy exists, so it must not be reported as nothing
    // removed.
    if (identity.state === "read-error") throw new Error("this world's identity could not be read");
    if (identity.state !== "valid") return { ok: true, removed: false };
    const { world_uid } = identity.manifest;
    const removed = await setting.remote.deleteWorld(world_uid);
    // The base goes last: if the remote deletion throws, the base is still there beside the copy
    // it belongs to.
    await syncBaseOf(setting, world_uid).remove();
    return { ok: true, removed };
  });
}
