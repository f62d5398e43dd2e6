/** Personal sync. The page names nothing: the world is the open one, and the account the one that is signed in. */
import { basename } from "node:path";

import { accountCalls } from "../../common/bridge/account.ts";
import type { SyncRefusal } from "../../common/sync/sync-results.ts";
import { messageOf } from "../../common/unknown-values.ts";
import { createAuthClient, readSession } from "../account/sign-in-client.ts";
import { pushTo } from "../shell/push.ts";
import { supabaseRemote } from "../sync/account-copy.ts";
import type { SyncSetting } from "../sync/sync-steps.ts";
import { deleteSyncedWorldCopy, syncDesktopWorld } from "../sync/world-sync.ts";
import { activeWorldRoot } from "../world/world-lease.ts";
import type { BridgeRegistry } from "./registry.ts";

/**
 * `Device` is fixed at registration, while `Watcher` belongs to one request.
 * `withOpenWorldAndAccount` adds the world and the account to make a whole setting.
 */
type Device = Pick<SyncSetting, "dataFolder" | "deviceBin">;
type Watcher = Pick<SyncSetting, "stop" | "onProgress">;

/**
 * For work that nobody can stop: the controller is not kept, so its signal never aborts.
 */
const UNWATCHED: Watcher = { stop: new AbortController().signal, onProgress: () => undefined };
const STOPPED = "You stopped the sync. Nothing was lost, and the next one carries on from here.";

interface Refusals {
  notConfigured: string;
  signedOut: string;
  failed: (why: string) => string;
}

/**
 * The stop and run channels share `stopper`. A stop aborts the current controller and at once puts
 * a new one in its place, because an aborted signal stays aborted and would end every later sync
 * too. A stop pressed while nothing runs does not touch the next run.
 */
export function registerSyncChannels(registry: BridgeRegistry, device: Device): void {
  let stopper = new AbortController();
  registry.handle(accountCalls.personalSyncStop, () => {
    stopper.abort();
    stopper = new AbortController();
  });
  registry.handleFrom(accountCalls.personalSyncRun, async ({ window }) => {
    const watcher: Watcher = {
      stop: stopper.signal,
      onProgress: (progress) => pushTo(window, accountCalls.onPersonalSyncProgress, progress),
    };
    const result = await withOpenWorldAndAccount({ ...device, ...watcher }, syncDesktopWorld, {
      notConfigured:
        "Tavro cannot sync just now. It is not anything you did. Update Tavro, then try again. If it keeps happening, contact support.",
      signedOut: "Sign in to your Tavro account to sync.",
      failed: (why) => `Sync did not finish: ${why}. Nothing on this computer was lost; try again.`,
    });
    // Asks the signal this run began with, since `stopper` holds a fresh one after a stop. A sync
    // that finished well despite the stop still reports success.
    return !result.ok && watcher.stop.aborted ? { ok: false, reason: "stopped", message: STOPPED } : result;
  });
  registry.handle(accountCalls.personalSyncDeleteCopy, () =>
    withOpenWorldAndAccount({ ...device, ...UNWATCHED }, deleteSyncedWorldCopy, {
      notConfigured: "Tavro cannot reach your account just now. Update Tavro, then try again.",
      signedOut: "Sign in to your Tavro account first.",
      failed: (why) =>
        `The synced copy was not deleted: ${why}. Nothing on this computer changed; try again.`,
    }),
  );
}

/**
 * Checks the world, the configuration and the sign-in in that order and returns the first refusal;
 * `work` runs only when all three are there.
 */
async function withOpenWorldAndAccount<Result>(
  device: Device & Watcher,
  work: (setting: SyncSetting) => Promise<Result>,
  refusals: Refusals,
): Promise<Result | SyncRefusal> {
  const root = activeWorldRoot();
  if (root === null) return { ok: false, reason: "no-world", message: "Open a world first." };
  try {
    const backend = await createAuthClient();
    if (!backend.ok) return { ok: false, reason: "not-configured", message: refusals.notConfigured };
    const session = await readSession(backend.client);
    if (!session) return { ok: false, reason: "signed-out", message: refusals.signedOut };
    const remote = supabaseRemote(backend.client, session.user.id, device.stop);
    // The `await` keeps a rejection of `work` inside this `try`; a bare `return` would let it
    // escape.
    return await work({ ...device, root, worldName: basename(root), accountId: session.user.id, remote });
  } catch (error) {
    // The refusal sentences put their own full stop after the reason, so `Connection lost.` gives
    // up its last one first.
    return { ok: false, reason: "failed", message: refusals.failed(messageOf(error).replace(/\.$/, "")) };
  }
}
