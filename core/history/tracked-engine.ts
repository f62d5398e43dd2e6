// The executors as the dispatcher knows them. It lies on a lower floor, so it is handed this when the application starts.

import { attestIdentityMigrationLocked } from "../identity/identity-attestation.ts";
import { identifyNewcomersLocked } from "../identity/newcomers.ts";
import type { TrackedPersistence } from "../saving/tracked-persistence.ts";
import { committedChangeSetsInCommitOrder, readJournal } from "./journal/change-journal.ts";
import { recordOutsideChanges } from "./saves/outside-changes.ts";
import { recoverInterruptedTrackedCrossFamily } from "./saves/tracked-recovery.ts";
import { persistTrackedCrossFamilyIntentLocked } from "./saves/tracked-save.ts";
import { persistTrackedSingletonLocked, readTrackedSingletonBase } from "./saves/tracked-singleton-save.ts";

export const trackedEngine: TrackedPersistence = {
  async attestIdentityMigrationLocked(root, claims) {
    const proof = await attestIdentityMigrationLocked(root, claims);
    const isIncomplete = proof.status === "refused" && proof.reason === "uid-missing";
    return isIncomplete && (await identifyNewcomersLocked(root))
      ? attestIdentityMigrationLocked(root, claims)
      : proof;
  },
  async persistCrossFamilyLocked(root, intent, attestation) {
    const save = () => persistTrackedCrossFamilyIntentLocked(root, intent, attestation, attestation);
    const outcome = await save();
    if (!("outside" in outcome) || !outcome.outside) return outcome;
    return (await recordOutsideChanges(root, outcome.outside)) ? save() : outcome;
  },
  async readSingletonBase(root, family) {
    const read = await readTrackedSingletonBase(root, family);
    if (read.ok || !read.outside) return read;
    return (await recordOutsideChanges(root, read.outside)) ? readTrackedSingletonBase(root, family) : read;
  },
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
