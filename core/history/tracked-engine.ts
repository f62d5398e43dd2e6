// The executors as the dispatcher knows them. It lies on a lower floor, so it is handed this when the application starts.

import { attestIdentityMigrationLocked } from "../identity/identity-attestation.ts";
import type { TrackedPersistence } from "../saving/tracked-persistence.ts";
import { committedChangeSetsInCommitOrder, readJournal } from "./journal/change-journal.ts";
import { recoverInterruptedTrackedCrossFamily } from "./saves/tracked-recovery.ts";
import { persistTrackedCrossFamilyIntentLocked } from "./saves/tracked-save.ts";
import { persistTrackedSingletonLocked, readTrackedSingletonBase } from "./saves/tracked-singleton-save.ts";

export const trackedEngine: TrackedPersistence = {
  attestIdentityMigrationLocked,
  persistCrossFamilyLocked: (root, intent, attestation) =>
    persistTrackedCrossFamilyIntentLocked(root, intent, attestation, attestation),
  readSingletonBase: readTrackedSingletonBase,
  async persistSingletonLocked(root, save) {
    const result = await persistTrackedSingletonLocked(root, save);
    if (result.status !== "saved-sidecar-lagging") return result;
    // To the dispatcher an answer with a `detail` is a refusal, and this save has landed.
    console.warn(`[devadidov] ${result.detail}`);
    return { status: result.status, relativePath: result.relativePath };
  },
  recoverInterrupted: recoverInterruptedTrackedCrossFamily,
  /** Also those before a damaged end. */
  readCommittedChangeSets: async (root, worldUid) =>
    committedChangeSetsInCommitOrder(await readJournal(root, worldUid)),
};
