/**
 * What became of a landing, as the saves answer it. Each family has its own words; which outcome is which refusal is the same
 * for all.
 */
import type { PersistenceStatus } from "../../common/persistence.ts";
import type { LandingOutcome } from "../disk/persistence-types.ts";

type Landed = Extract<LandingOutcome, { outcome: "landed" }>;
type NotLanded = Exclude<LandingOutcome, Landed>;

export const NOTHING_REPLACED = "No file was replaced: every object still holds exactly what it held before.";

export interface RefusalWords {
  /** Follows the reason why nothing could be begun. */
  notBegun: string;
  /** The same where the landing could not be recorded; absent where that needs no words of its own. */
  notRecorded?: string;
  /** Another program changed a file, as `message` says. */
  changed: (message: string, relativePath: string) => string;
  /** Another program took the path of a new file. */
  taken: (relativePath: string) => string;
  /** Follows the reason of the interruption. `replaced` tells how far the landing came. */
  interrupted: (replaced: string) => string;
}

export function refusalOfLanding(
  landing: NotLanded,
  files: number,
  words: RefusalWords,
): {
  status: Extract<
    PersistenceStatus,
    "write-failed" | "editor-stale" | "target-exists" | "interrupted-recoverable"
  >;
  error: string;
} {
  const { message } = landing;
  switch (landing.outcome) {
    case "stage-failed":
      return { status: "write-failed", error: `${message}. ${words.notBegun}` };
    case "record-failed":
      return { status: "write-failed", error: `${message}. ${words.notRecorded ?? words.notBegun}` };
    case "target-changed":
      return { status: "editor-stale", error: words.changed(message, landing.relativePath) };
    case "create-claimed":
      return { status: "target-exists", error: words.taken(landing.relativePath) };
    case "interrupted": {
      const replaced = `${landing.touchedPaths.length} of ${files} file(s) had already been replaced`;
      return { status: "interrupted-recoverable", error: `${message}. ${words.interrupted(replaced)}` };
    }
    case "landed-bytes-differ":
      return { status: "write-failed", error: message };
  }
}

/** `recordLeft` follows the reason why the landing's own record is still there. */
export function savedStatusOf(
  { cleanupFailure }: { cleanupFailure?: string | null },
  recordLeft = "Every file was written and verified; only Tavro's own note about the change could not be removed.",
): { status: "saved" | "saved-cleanup-pending"; notice?: string } {
  if (!cleanupFailure) return { status: "saved" };
  return { status: "saved-cleanup-pending", notice: `${cleanupFailure}. ${recordLeft}` };
}
