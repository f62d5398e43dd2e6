// The executors as the dispatcher knows them. It lies on a lower floor, so it is handed this when the application starts.

import { attestIdentityMigrationLocked } from "../identity/identity-attestation.ts";
import { identifyNewcomersLocked, identifyReturnedLocked } from "../identity/newcomers.ts";
import type { TrackedPersistence } from "../saving/tracked-persistence.ts";
import { committedChangeSetsInCommitOrder, readJournal } from "./journal/change-journal.ts";
import { recordOutsideChanges, recordReturns } from "./saves/outside-changes.ts";
import {
  recoverInterruptedTrackedCrossFamily,
  settleByHandLocked,
  settleOpenSetLocked,
} from "./saves/tracked-recovery.ts";
import { persistTrackedCrossFamilyIntentLocked } from "./saves/tracked-save.ts";

export const trackedEngine: TrackedPersistence = {
  async attestIdentityMigrationLocked(root, claims) {
    const proof = await attestIdentityMigrationLocked(root, claims);
    if (proof.status !== "refused") return proof;
    if (proof.reason === "uid-missing" || proof.reason === "migration-incomplete") {
      await identifyNewcomersLocked(root);
    }
    // A history begins in a world that is sound. What others damage later must not end it.
    return attestIdentityMigrationLocked(root, { ...claims, goesPastDamage: true });
  },
  async persistCrossFamilyLocked(root, intent, attestation) {
    let { members } = intent;
    const save = () =>
      persistTrackedCrossFamilyIntentLocked(root, { ...intent, members }, attestation, attestation);
    let outcome = await save();
    if (outcome.status === "interrupted-change" && (await settleOpenSetLocked(root))) outcome = await save();
    for (let files = 0; files < members.length && "spent" in outcome && outcome.spent; files++) {
      const { spent, member: index } = outcome;
      const expected = await identifyReturnedLocked(root, spent.path, spent.objectUid);
      if (expected === null) break;
      members = members.map((member, at) => (at === index ? { ...member, expected } : member));
      outcome = await save();
    }
    // What came back from the Bin, was changed and then removed again takes three sets.
    for (let sets = 0; sets < 3 && "outside" in outcome && outcome.outside; sets++) {
      if (!(await recordOutsideChanges(root, outcome.outside))) break;
      outcome = await save();
    }
    // What left before the world had identities comes back without one, and the page reads it next.
    const bringsBack = intent.members.some((member) => "action" in member && member.action === "restore");
    if (bringsBack && "results" in outcome) {
      const { returned } = outcome;
      // It is back either way, and the next save or opening tries again.
      await identifyNewcomersLocked(root)
        .then(() => recordReturns(root, returned))
        .catch((error: unknown) =>
          console.warn("[devadidov] what came back from the Bin is not in the history yet:", error),
        );
    }
    return outcome;
  },
  recoverInterrupted: recoverInterruptedTrackedCrossFamily,
  settleByHandLocked,
  /** Also those before a damaged end. */
  readCommittedChangeSets: async (root, worldUid) => [
    ...committedChangeSetsInCommitOrder(await readJournal(root, worldUid)),
  ],
};
