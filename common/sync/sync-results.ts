/** What the core answers about personal sync. Every `message` and `reason` of a file is a whole sentence for the person. */

import type { EntryMove } from "../renames/entry-move.ts";

export interface SkippedFile {
  path: string;
  reason: string;
}

export interface SyncSummary {
  ok: true;
  /** Files and removals that were sent. */
  pushed: number;
  pulled: number;
  /** Removed here, because another device removed them. */
  deleted: number;
  /** The paths that were changed on both sides. */
  conflicts: string[];
  /** Those of them that no earlier sync knows, as after the copy was deleted: perhaps only one side changed them. Absent for none. */
  unsure?: string[];
  /** How many of these had been removed here, so that the Bin has no copy of them. Absent for none. */
  returned?: number;
  same: number;
  /** Replaced or removed by a device that may never have seen them, and so copied to the Bin. Absent for none. */
  kept?: number;
  /** Absent when no file was left alone. */
  skipped?: SkippedFile[];
}

export interface SyncRefusal<Reason = never> {
  ok: false;
  reason: "no-world" | "not-configured" | "signed-out" | "failed" | Reason;
  message: string;
}

export type PersonalSyncResult = SyncSummary | SyncRefusal<"no-identity" | "stopped">;

/** A sync begins by comparing, which it does not report. It cannot be stopped while it is `saving`. */
export type SyncProgress =
  | { step: "receiving" | "sending"; done: number; total: number }
  | {
      step: "saving";
      /**
       * Entries that have just got the file names that they have on the other device, and pictures that made way for others
       * of their names.
       */
      moved?: readonly EntryMove[];
    };

/** `removed` is false when the account held no copy of the world. */
export type DeleteSyncedCopyResult = { ok: true; removed: boolean } | SyncRefusal;
