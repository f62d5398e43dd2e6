/** A sync goes on when its card is left, and its outcome is there when the person comes back. */
import { create } from "zustand";

import type { EntryMove } from "../../../common/renames/entry-move.ts";
import type {
  DeleteSyncedCopyResult,
  PersonalSyncResult,
  SyncProgress,
  SyncRefusal,
} from "../../../common/sync/sync-results.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { tellCampaignsOfMoves } from "../../editing/rename/campaign-moves.ts";
import { followMovedEntry } from "../../editing/rename/entry-rename.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { asLongRun } from "../../services/long-runs.ts";
import { sayIfElsewhere } from "../../services/notifications.ts";
import { refreshVocabulary } from "../../store/vocabulary-store.ts";
import { refreshWorldData } from "../../store/world-data.ts";
import { resetWithWorld } from "../../store/world-reset.ts";
import { manifestOf, useWorldManifestStore } from "../../store/world-identity-store.ts";
import { useWorldStore } from "../../store/world-store.ts";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { syncSummaryText } from "./sync-texts.ts";

/**
 * The running kinds are compared by object as well as by kind: an action keeps the object it
 * showed and later asks whether that same object is still there.
 */
export type SyncActivity =
  | { kind: "idle" | "syncing" | "deleting" }
  | { kind: "synced"; result: PersonalSyncResult }
  | { kind: "deleted"; result: DeleteSyncedCopyResult };

interface SyncState {
  activity: SyncActivity;
  /** Null while the two sides are compared. */
  progress: SyncProgress | null;
}

export const useSyncStore = create<SyncState>()(() => ({ activity: { kind: "idle" }, progress: null }));

/**
 * Clears the progress with each change of activity, so a new sync starts with the comparing text
 * and not with the last count.
 */
const show = (activity: SyncActivity) => useSyncStore.setState({ activity, progress: null });
const shown = () => useSyncStore.getState().activity;
const isBusy = () => shown().kind === "syncing" || shown().kind === "deleting";
/**
 * Turns a rejected bridge call into an ordinary refusal, so the code after it has one kind of
 * result to handle.
 */
const failed = (error: unknown): SyncRefusal => ({ ok: false, reason: "failed", message: messageOf(error) });

/** Told after a restart too, when another world may be open. */
const syncOf = (folder: string | null) => ({
  name: `The sync of the world in ${folder}`,
  remedy: "Sync it again for the rest.",
});

// Going idle also replaces the object a running sync or deletion holds on to. When that work ends
// it finds another activity and leaves its outcome unshown.
resetWithWorld(() => show({ kind: "idle" }));
useWorldManifestStore.subscribe(({ resolution }) => {
  const activity = shown();
  const isMissed =
    activity.kind === "synced" && !activity.result.ok && activity.result.reason === "no-identity";
  // Only the failure for want of an identity is cleared, since a manifest answers just that one.
  // Other outcomes stay.
  if (isMissed && manifestOf(resolution)) show({ kind: "idle" });
});
useAccountStore.subscribe((now, before) => {
  // Compares user ids and not identity objects, so refreshing the same account keeps the outcome,
  // while signing in, signing out or changing accounts clears it.
  if (now.identity?.userId !== before.identity?.userId) show({ kind: "idle" });
});

export async function syncNow(): Promise<void> {
  if (isBusy()) return;
  // The path is kept from the start, because another world may be opened during the waits below.
  // Work on the world's data is done only while this path is still the open one.
  const { path } = useWorldStore.getState();
  const syncing = { kind: "syncing" } as const;
  show(syncing);
  const moves: EntryMove[] = [];
  let campaignsTold = Promise.resolve();
  function note(progress: SyncProgress): void {
    // Progress is shown only for the sync on display, but moves are noted below even after the
    // card was reset, as long as the same world is open.
    if (shown() === syncing) useSyncStore.setState({ progress });
    const moved = progress.step === "saving" && progress.moved;
    if (!moved || useWorldStore.getState().path !== path) return;
    moves.push(...moved);
    // Chained, so batches of moves are told one after another in the order they came. The catch
    // sits inside the chain: a batch that fails is logged, and neither holds back the next one nor
    // makes the later await throw.
    campaignsTold = campaignsTold
      .then(() => tellCampaignsOfMoves(moved))
      .catch((error: unknown) =>
        console.warn("[devadidov] the campaigns were not told of new file names:", error),
      );
  }
  const stopListening = bridge().onPersonalSyncProgress(note);
  const result = await asLongRun(syncOf(path), () => bridge().personalSyncRun().catch(failed));
  stopListening();
  // Waits for the campaigns before the world is reloaded and its links are led to the new names.
  await campaignsTold;
  if (mayHaveChangedFiles(result) && useWorldStore.getState().path === path) {
    // The entries are read again first, then what is built on them, and links are followed last,
    // when the store knows the files under their new names.
    await useWorldStore.getState().reload();
    refreshVocabulary();
    await refreshWorldData();
    await leadLinksTo(moves, path);
  }
  if (shown() === syncing) {
    show({ kind: "synced", result });
    tell(result.ok, result.ok ? syncSummaryText(result) : "The sync of this world did not finish.");
  }
  // Runs even if the outcome was not shown, so the account store learns that the session has
  // ended.
  if (!result.ok && result.reason === "signed-out") await useAccountStore.getState().refreshAccount();
}

/** They were made here while the entries got other names elsewhere. The next sync sends them. */
async function leadLinksTo(moves: readonly EntryMove[], path: string | null): Promise<void> {
  for (const move of moves) {
    // Asked before each move, since another world may have been opened while the last one was
    // followed.
    if (useWorldStore.getState().path !== path) return;
    await followMovedEntry(move).catch((error: unknown) =>
      console.warn("[devadidov] links kept an old file name:", error),
    );
  }
}

/** Why it failed may name a hidden entry, so the card alone tells that. */
function tell(isDone: boolean, message: string): void {
  sayIfElsewhere({ kind: isDone ? "account" : "problem", message, to: ACCOUNT_ROUTES.data });
}

export function stopSync(): void {
  void bridge().personalSyncStop();
}

/** A sync that stopped partway may have brought some in. */
function mayHaveChangedFiles(result: PersonalSyncResult): boolean {
  // Files only sent leave this computer as it was, so pushed is not counted: 5 sent and nothing
  // else gives false, one conflict gives true. Among refusals, only a failure or a stop can come
  // after files were written.
  return result.ok
    ? result.pulled + result.deleted + result.conflicts.length > 0
    : result.reason === "failed" || result.reason === "stopped";
}

export async function askToDeleteSyncedCopy(): Promise<void> {
  const { path } = useWorldStore.getState();
  const isWanted = await confirmDialog(
    "The copy of this world in your account is deleted. The world stays as it is on this computer and on your other devices. The next sync, from any of them, makes a new copy.",
    { title: "Delete the synced copy?", okLabel: "Delete the copy", cancelLabel: "Cancel", danger: true },
  );
  // All of this may have changed while the question was open: a sync may have begun, or another
  // world may have been opened, whose copy nobody agreed to delete.
  if (!isWanted || isBusy() || useWorldStore.getState().path !== path) return;
  const deleting = { kind: "deleting" } as const;
  show(deleting);
  const result = await bridge().personalSyncDeleteCopy().catch(failed);
  if (shown() !== deleting) return;
  show({ kind: "deleted", result });
  // Only a failure is told elsewhere. A deletion that worked is told by the card alone.
  if (!result.ok) tell(false, "The copy of this world in your account was not deleted.");
}
