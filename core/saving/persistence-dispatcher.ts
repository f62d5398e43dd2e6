// Every save of world content passes here. Inside the world's lock the world's history is read once, and that one
// answer decides: an ordinary world takes the caller's ordinary body, a world whose history this build may extend is
// saved through the recorded executors, any other world is refused. A decision read outside the lock could be stale by
// the time the bytes land.
//
// Operations whose names end in `Locked` are for a caller inside the world's transaction. Lock order: the world's
// lock, then the asset manifest's.

import type { SingletonFamily, SingletonSaveOutcome } from "../../common/one-file.ts";
import { AT_NEXT_OPENING, NOT_RECORDABLE } from "../../common/persistence.ts";
import type {
  ByteToken,
  IntentDerivation,
  IntentOrigin,
  PersistenceStatus,
} from "../../common/persistence.ts";
import {
  ordinaryPersistenceRefusalMessage,
  persistenceRouteOf,
  readLineageActivation,
  worldOpenCompatibility,
} from "../disk/lineage-fence.ts";
import type { PersistenceRoute } from "../disk/lineage-fence.ts";
import { savedStatusOf } from "./landing-answer.ts";
import { withRefusalCause } from "./refusal-cause.ts";
import { withAssetManifestLock } from "../disk/asset-manifest-lock.ts";
import { entryByteHash } from "../disk/byte-token.ts";
import type { FolderMap } from "../formats/entry-file-format.ts";
import { ADOPT_CURRENT, currentTrackedPersistence } from "./tracked-persistence.ts";
import type {
  AttestationClaims,
  IdentityAttestation,
  ToleratedCollision,
  TrackedCrossFamilyOutcome,
  TrackedIntent,
  TrackedMemberResult,
  TrackedPersistence,
  TrackedRefusal,
} from "./tracked-persistence.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";

/** The statuses of a recorded save that every caller knows by the same name. */
export const SHARED_CROSS_FAMILY_STATUSES: readonly PersistenceStatus[] = [
  "editor-stale",
  "target-exists",
  "unreadable-target",
  "unpreparable",
  "identity-changed",
  "recovery-pending",
  "write-failed",
  "invalid-intent",
];

export function trackedRefusalDetail(detail: string): string {
  return `This world keeps a revision history, and this change could not be recorded in it (${detail}). Nothing was written.`;
}

function trackedInterruptionDetail(detail: string): string {
  return `${detail}. Tavro recorded this change in the world's history and will finish it ${AT_NEXT_OPENING}.`;
}

/** The caller holds the world's lock, and acts on this one answer for the rest of its save. */
export async function persistenceRouteLocked(root: string): Promise<PersistenceRoute> {
  const route = persistenceRouteOf(await readLineageActivation(root));
  const canOpenAnyway = route.route === "refused" && (await worldOpenCompatibility(root)).ok;
  return canOpenAnyway ? { ...route, message: `${route.message} ${OPEN_AGAIN}` } : route;
}

/** The world became like this while it was open: as it opens, the person is offered to go on. */
const OPEN_AGAIN = "Open this world again, and Tavro offers a way to go on.";

type TrackedRoute = Extract<PersistenceRoute, { route: "tracked" }>;
type Refused = { ok: false; status: PersistenceStatus; error: string; member?: number };

/** The proof without which nothing is recorded, and the engine that records. */
async function openTrackedLocked(
  root: string,
  route: TrackedRoute,
  claims: AttestationClaims = {},
): Promise<{ ok: true; tracked: TrackedPersistence; attestation: IdentityAttestation } | Refused> {
  const tracked = currentTrackedPersistence();
  if (!tracked) {
    return refused("lineage-active-fenced", ordinaryPersistenceRefusalMessage(route.activation));
  }
  const attestation = await tracked.attestIdentityMigrationLocked(root, claims);
  if (attestation.status === "refused") {
    const isManifestLost = attestation.reason.startsWith("manifest-");
    return refused(
      "lineage-refused",
      `${NOT_RECORDABLE} ${attestation.detail} Nothing was written.${isManifestLost ? ` ${OPEN_AGAIN}` : ""}`,
    );
  }
  if (attestation.worldUid !== route.historyUid) {
    return refused(
      "lineage-refused",
      `This world's revision history belongs to a different world identity than the one in its identity file, so Tavro will not add to it. Nothing was written. ${OPEN_AGAIN}`,
    );
  }
  return { ok: true, tracked, attestation };
}

// ---- A settings file by itself -----------------------------------------------------------------------------

export interface SingletonIntent {
  family: SingletonFamily;
  /** The action in plain words. */
  intent: string;
  subsystem: string;
  /** Absent means the user. */
  origin?: IntentOrigin;
  derivation: IntentDerivation;
}

export type SingletonMemberPlan =
  | {
      ok: true;
      relativePath: string;
      priorRaw: string | null;
      current: ByteToken;
      /** Null when nothing changes. */
      candidate: string | null;
    }
  | Extract<SingletonSaveOutcome, { ok: false }>;

/** `planLocked` decides the file's new text for the history; the ordinary body does so itself. */
export async function dispatchSingletonIntentLocked(
  root: string,
  { origin, family, intent, subsystem, derivation }: SingletonIntent,
  steps: {
    planLocked: () => Promise<SingletonMemberPlan>;
    ordinaryLocked: () => Promise<SingletonSaveOutcome>;
  },
): Promise<SingletonSaveOutcome> {
  // The ordinary body holds the policy of system writers, and refuses them in any world with a history.
  if (origin?.kind === "system") return steps.ordinaryLocked();
  const route = await persistenceRouteLocked(root);
  if (route.route === "refused") return refused(route.status, route.message);
  if (route.route === "ordinary") return steps.ordinaryLocked();

  const opened = await openTrackedLocked(root, route);
  if (!opened.ok) return opened;
  const plan = await steps.planLocked();
  if (!plan.ok) return plan;
  const { current: expected, candidate: text } = plan;
  if (text === null) return { ok: true, status: "unchanged", token: expected };
  const member = {
    family: "singleton",
    action: { family },
    text,
    expected,
    derivation: derivation === "generated" ? "generated" : "authored",
  } as const;
  const outcome = await withAssetManifestLock(root, () =>
    recordLocked(root, opened, { intent, subsystem, members: [member] }),
  );
  if (!isLanded(outcome)) return crossFamilyRefusal(outcome);
  const { notice } = savedStatusOf(outcome);
  return { ok: true, status: "saved", token: entryByteHash(text), ...(notice && { notice }) };
}

// ---- Intents across families -------------------------------------------------------------------------------

export interface BuiltIntentRefusal {
  ok: false;
  status: PersistenceStatus;
  error: string;
  member?: number;
}

/** What the caller decided under the locks; no intent means that there is nothing to do. */
export type BuiltIntent<Intent> = { ok: true; intent: Intent | null } | BuiltIntentRefusal;

export interface CrossFamilySaved {
  ok: true;
  status: "saved" | "saved-cleanup-pending";
  results: TrackedMemberResult[];
  notice?: string;
}

/**
 * `build` reads what it needs and decides the intent inside the locks, where no other writer can come between; it must
 * not write. The ordinary body runs it itself, after its own checks.
 */
export function dispatchBuiltCrossFamilyIntent<Intent extends TrackedIntent>(
  root: string,
  build: () => Promise<BuiltIntent<Intent>>,
  typeToFolder: FolderMap,
  ordinaryLocked: () => Promise<CrossFamilySaved | BuiltIntentRefusal>,
  options: { tolerateCollision?: ToleratedCollision } = {},
): Promise<CrossFamilySaved | BuiltIntentRefusal> {
  return withBothLocks(root, async () => {
    const route = await persistenceRouteLocked(root);
    if (route.route === "refused") return refused(route.status, route.message);
    if (route.route === "ordinary") return ordinaryLocked();

    // A caller that writes no entry, such as the import of a bare picture, brings no map and so claims nothing of it.
    const claim = Object.keys(typeToFolder).length === 0 ? {} : { typeToFolder };
    const opened = await openTrackedLocked(root, route, { ...claim, ...options });
    if (!opened.ok) return opened;
    const built = await build();
    if (!built.ok) return built;
    if (!built.intent) return { ok: true, status: "saved", results: [] };

    const outcome = await recordLocked(root, opened, built.intent);
    if (!isLanded(outcome)) return crossFamilyRefusal(outcome);
    return { ok: true, ...savedStatusOf(outcome), results: outcome.results };
  });
}

// ---- A collaborator's proposal -----------------------------------------------------------------------------

/** The caller has checked who accepts, and afterwards tells the collaborator: that may use the network, so not in here. */
export function dispatchCoupledAcceptance<Landing>(
  root: string,
  typeToFolder: FolderMap,
  steps: {
    ordinaryLocked: () => Promise<Landing>;
    trackedLocked: (attestation: IdentityAttestation) => Promise<Landing>;
  },
): Promise<Landing | BuiltIntentRefusal> {
  return withBothLocks(root, async () => {
    const route = await persistenceRouteLocked(root);
    if (route.route === "refused") return refused(route.status, route.message);
    if (route.route === "ordinary") return steps.ordinaryLocked();
    const opened = await openTrackedLocked(root, route, { typeToFolder });
    return opened.ok ? steps.trackedLocked(opened.attestation) : opened;
  });
}

// ---- Opening a world, reading its history ------------------------------------------------------------------

export type TrackedLoadRecovery =
  | { kind: "not-tracked" }
  | { kind: "recovered" | "blocked" | "unusable"; detail: string };

/** Run before the ordinary recovery of a world that is being opened. A blocked world stays closed. */
export async function recoverTrackedWorldForLoad(root: string): Promise<TrackedLoadRecovery> {
  const route = persistenceRouteOf(await readLineageActivation(root));
  if (route.route === "ordinary") return { kind: "not-tracked" };
  // Told now, and not by every save that follows.
  if (route.route === "refused") {
    const { activation, message } = route;
    return activation.state === "indeterminate"
      ? unusableHistory(activation.detail)
      : { kind: "unusable", detail: message };
  }
  const tracked = currentTrackedPersistence();
  if (!tracked) return { kind: "blocked", detail: ordinaryPersistenceRefusalMessage(route.activation) };

  const recovery = await tracked.recoverInterrupted(root, route.historyUid);
  switch (recovery.status) {
    case "nothing-to-recover":
    case "committed":
    case "abandoned":
      return { kind: "recovered", detail: recovery.status };
  }
  const why = ("detail" in recovery && recovery.detail) || recovery.status;
  const isUnusable = ["lineage-unhealthy", "collaboration-ineligible"].includes(recovery.status);
  return isUnusable ? unusableHistory(why) : { kind: "blocked", detail: why };
}

/** No save was interrupted here, and nobody is to fear for one. */
function unusableHistory(why: string): TrackedLoadRecovery {
  const detail = `This world's revision history is not as Tavro left it, as may happen with a backup, a program that syncs folders or a copied world. You can open it anyway: your texts stay exactly as they are. (${why})`;
  return { kind: "unusable", detail };
}

export type CommittedWorldHistory =
  | { kind: "ordinary" }
  | { kind: "tracked"; sets: unknown[] }
  | { kind: "refused"; message: string };

export async function readCommittedWorldHistory(root: string): Promise<CommittedWorldHistory> {
  const route = await persistenceRouteLocked(root);
  if (route.route === "ordinary") return { kind: "ordinary" };
  if (route.route === "refused") return { kind: "refused", message: route.message };
  const tracked = currentTrackedPersistence();
  if (!tracked) return { kind: "refused", message: ordinaryPersistenceRefusalMessage(route.activation) };
  return { kind: "tracked", sets: await tracked.readCommittedChangeSets(root, route.historyUid) };
}

// ---- Shared ------------------------------------------------------------------------------------------------

function withBothLocks<Result>(root: string, work: () => Promise<Result>): Promise<Result> {
  return withWorldTransaction(root, () => withAssetManifestLock(root, work));
}

function recordLocked(
  root: string,
  { tracked, attestation }: { tracked: TrackedPersistence; attestation: IdentityAttestation },
  intent: TrackedIntent,
): Promise<TrackedCrossFamilyOutcome> {
  return tracked.persistCrossFamilyLocked(root, { ...intent, bases: ADOPT_CURRENT }, attestation);
}

function isLanded(
  outcome: TrackedCrossFamilyOutcome,
): outcome is Exclude<TrackedCrossFamilyOutcome, TrackedRefusal> {
  return "results" in outcome;
}

function crossFamilyRefusal({ status, detail, member, cause }: TrackedRefusal): Refused {
  if (status === "interrupted-write")
    return refused("interrupted-recoverable", trackedInterruptionDetail(detail));
  const shared = SHARED_CROSS_FAMILY_STATUSES.find((known) => known === status);
  const refusal = shared
    ? refused(shared, detail, member)
    : refused("lineage-refused", trackedRefusalDetail(detail), member);
  return withRefusalCause(refusal, cause);
}

function refused(status: PersistenceStatus, error: string, member?: number): Refused {
  return { ok: false, status, error, ...(member !== undefined && { member }) };
}
