// What saving into a world's revision history offers the dispatcher. The history's executors call back into the save
// engine, so they are handed over when the application starts instead of being imported. Imports nothing but types.

import type { SetAside } from "../../common/world.ts";
import type { CrossFamilyIntent, LandedMember } from "./cross-family-types.ts";

/** The proof, made inside the world's lock, that every object of the world has an identity of its own. */
export interface IdentityAttestation {
  status: "attested";
  worldUid: string;
  /** The world's own maps. A recorded save addresses files by these, never by its caller's. */
  typeToFolder: Readonly<Record<string, string>>;
  folderToType: Readonly<Record<string, string>>;
}

export interface AttestationClaims {
  /** Compared with the world's own map, never used in its place. */
  typeToFolder?: Readonly<Record<string, string>>;
  /** The duplicate identity that this very save is about to end. */
  tolerateCollision?: ToleratedCollision;
  /** A file without a readable identity holds up no save of others, nor does a damaged or second record in the Bin. */
  goesPastDamage?: boolean;
}

export interface ToleratedCollision {
  objectUid: string;
  relativePath: string;
}

/** Each member's revision is taken under the lock: requests carry byte tokens, not revision numbers. */
export const ADOPT_CURRENT = "adopt-current";

/** A recorded save takes the same members as any other, and answers each of them in the same words. */
export type TrackedIntent = CrossFamilyIntent;
export type TrackedMemberResult = LandedMember;

/** `status` is the executor's own word; the dispatcher turns what its callers do not know into `lineage-refused`. */
export interface TrackedRefusal {
  status: string;
  detail: string;
  member?: number;
  /** The error behind it, for callers inside the core. */
  cause?: unknown;
}

export type TrackedCrossFamilyOutcome =
  /** Lagging means that the change is on disk and committed, and only the revision state is behind. */
  | {
      status: "saved" | "saved-sidecar-lagging";
      results: TrackedMemberResult[];
      /** Why the landing's own record is still there, if it is. It refuses every later save. */
      cleanupFailure?: string | null;
    }
  | TrackedRefusal;

export type TrackedRecovery =
  | { status: "nothing-to-recover" | "committed" | "abandoned" }
  | { status: string; detail?: string };

export interface TrackedPersistence {
  attestIdentityMigrationLocked(
    root: string,
    claims: AttestationClaims,
  ): Promise<IdentityAttestation | { status: "refused"; reason: string; detail: string }>;
  /** The caller holds the world's lock and then the asset manifest's. */
  persistCrossFamilyLocked(
    root: string,
    intent: TrackedIntent & { bases: typeof ADOPT_CURRENT },
    attestation: IdentityAttestation,
  ): Promise<TrackedCrossFamilyOutcome>;
  /** Takes its own locks. */
  recoverInterrupted(root: string, historyUid: string): Promise<TrackedRecovery>;
  /** For a person who goes on without what keeps the world shut. The caller holds the world's lock. */
  settleByHandLocked(root: string): Promise<SetAside>;
  /** In commit order; writes nothing. */
  readCommittedChangeSets(root: string, historyUid: string): Promise<unknown[]>;
}

let trackedPersistence: TrackedPersistence | null = null;

/** Without it, a world that keeps a history cannot be changed. */
export function provideTrackedPersistence(tracked: TrackedPersistence | null): void {
  trackedPersistence = tracked;
}

export function currentTrackedPersistence(): TrackedPersistence | null {
  return trackedPersistence;
}
