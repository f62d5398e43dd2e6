// The one way to change a world file of fixed role. A family never writes its file: it says which version it
// prepared its change against and how to turn the bytes on disk into new ones. Inside the world's lock the file is
// read once; that one read is compared, prepared from, and replaced.

import path from "node:path";
import type { ExpectedPrior, SingletonFamily, SingletonSaveOutcome } from "../../common/one-file.ts";
import { ABSENT, AT_NEXT_OPENING } from "../../common/persistence.ts";
import type { ByteToken, IntentDerivation, PersistenceStatus } from "../../common/persistence.ts";
import { hasText, messageOf } from "../../common/unknown-values.ts";
import { entryByteHash, tokenOfText } from "../disk/byte-token.ts";
import { commitPreparedWrites } from "../disk/landing.ts";
import {
  dispatchSingletonIntentLocked,
  type SingletonIntent,
  type SingletonMemberPlan,
} from "./persistence-dispatcher.ts";
import type { LandingOutcome } from "../disk/persistence-types.ts";
import { unfinishedLandingProblem } from "../disk/recovery-records.ts";
import { lineageDoubt, readLineageActivation } from "../disk/lineage-fence.ts";
import { isSystemWriterId, systemWriteAllowed } from "../disk/system-writers.ts";
import { readPriorBytes } from "../disk/prior-bytes.ts";
import { withWorldTransaction } from "../disk/world-transaction.ts";
import { refusalOfLanding, savedStatusOf } from "./landing-answer.ts";
import { causeOfRefusal, withRefusalCause } from "./refusal-cause.ts";
import { isSingletonFamily, singletonLabel, singletonPath } from "../formats/singleton-keys.ts";
import {
  expectedPriorFrom,
  requireWritablePriorState,
  SingletonWriteRefused,
  staleClause,
} from "../formats/singleton-write-gate.ts";
import type { StrictReader, WritablePrior } from "../formats/singleton-write-gate.ts";

/** From the file's text, or null when there is none, to the new text. Null or the same text changes nothing. */
export type SingletonPreparation = (prior: string | null) => string | null | Promise<string | null>;

export interface SingletonSaveRequest extends SingletonIntent {
  /** Absent means that the change is planned from whatever the file holds by then. */
  expected?: ByteToken;
  /**
   * Runs inside the world's lock, after the token comparison and before the landing. It is not
   * called when that comparison fails, and a throw from it becomes an `unpreparable` refusal.
   */
  prepare: SingletonPreparation;
}

/**
 * What a family writer hands to `saveSingleton`, which fills in a missing derivation from the
 * origin.
 */
export interface SingletonSaveSpec extends Omit<SingletonSaveRequest, "derivation"> {
  derivation?: IntentDerivation;
  /** `skip` is for automatic repairs, which may decline without disturbing anyone. Absent means `refuse`. */
  onRefusal?: "refuse" | "skip";
}

type Refusal = Extract<SingletonSaveOutcome, { ok: false }>;
type Success = Extract<SingletonSaveOutcome, { ok: true }>;

/**
 * The cause hangs on the identity of the outcome object: a spread copy of a refusal has none.
 * Undefined for a success and for a refusal that no error led to.
 */
export function singletonRefusalCause(outcome: SingletonSaveOutcome): unknown {
  return causeOfRefusal(outcome);
}

/**
 * `error` is the whole sentence; `reason` is the bare clause, for callers that put their own frame
 * around it. It is left out of the answer when there is none.
 */
function refuse(
  status: PersistenceStatus,
  error: string,
  { reason, cause }: { reason?: string; cause?: unknown } = {},
): Refusal {
  return withRefusalCause({ ok: false, status, error, ...(reason !== undefined && { reason }) }, cause);
}

export function persistSingletonIntent(
  root: string,
  request: SingletonSaveRequest,
): Promise<SingletonSaveOutcome> {
  // One lock spans the choice of route, the read, the preparation and the landing, so no other
  // save that takes it can come between them.
  return withWorldTransaction(root, () => persistSingletonIntentLocked(root, request));
}

/** For a caller inside the world's lock. */
export async function persistSingletonIntentLocked(
  root: string,
  request: SingletonSaveRequest,
): Promise<SingletonSaveOutcome> {
  // Checked before dispatch because the dispatcher records any derivation but "generated" as
  // "authored": an `automatic-system` change without a system writer would enter a history under
  // the wrong name.
  const problem = singletonRequestProblem(request);
  if (problem) return refuse("invalid-intent", problem);
  // At most one of the two steps runs. For a world with a history the dispatcher takes the plan
  // and records it itself; the ordinary step plans and lands on its own.
  return dispatchSingletonIntentLocked(root, request, {
    planLocked: () => planSingletonMemberLocked(root, request),
    ordinaryLocked: () => saveOrdinarilyLocked(root, request),
  });
}

async function saveOrdinarilyLocked(
  root: string,
  request: SingletonSaveRequest,
): Promise<SingletonSaveOutcome> {
  // The second question is asked only when the first finds no objection. Both come before the
  // plan, which relies on there being no unfinished landing.
  const refusal = (await writerRefusal(root, request)) ?? (await unfinishedLandingRefusal(root));
  if (refusal) return refusal;

  const plan = await planSingletonMemberLocked(root, request);
  if (!plan.ok) return plan;
  const { relativePath, current, candidate } = plan;
  if (candidate === null) return { ok: true, status: "unchanged", token: current };

  // Hashed from the text about to be written, so the caller can pass it as `expected` with its
  // next save.
  const token = entryByteHash(candidate);
  // The hash from the plan's read goes along because `prepare` may have taken a while, and a
  // program outside the lock may have written meanwhile.
  const landing = await commitPreparedWrites(root, [
    { relativePath, currentByteHash: current, proposedBytes: candidate, proposedByteHash: token },
  ]);
  return outcomeOfLanding(landing, relativePath, token);
}

/** Writes nothing. The caller holds the world's lock and has found no unfinished landing. */
export async function planSingletonMemberLocked(
  root: string,
  member: Pick<SingletonSaveRequest, "family" | "expected" | "prepare">,
): Promise<SingletonMemberPlan> {
  const relativePath = singletonPath(member.family);
  let priorRaw: string | null;
  // Null means that there is no file. A file that exists but cannot be read must not pass for
  // that, or the save would replace content nobody has seen.
  try {
    priorRaw = await readPriorBytes(path.join(root, relativePath));
  } catch (error) {
    return refuse(
      "unreadable-target",
      `Tavro could not read ${relativePath} (${messageOf(error)}), so it cannot prove what this save would overwrite. Nothing was written.`,
      { cause: error },
    );
  }

  const current = tokenOfText(priorRaw);
  // Without an expected token the comparison below holds by itself, and the change is planned from
  // what was just read.
  const expected = member.expected ?? current;
  // Expecting "absent" and finding "x" gives `target-exists`; expecting the hash of "x" and
  // finding another text or no file gives `editor-stale`.
  if (expected !== current) {
    const reason = staleReason(expected, priorRaw);
    return refuse(
      expected === ABSENT ? "target-exists" : "editor-stale",
      `${relativePath}: ${reason}. Nothing was written. Reload to see the current version.`,
      { reason },
    );
  }

  let candidate: string | null;
  try {
    // Gets the same text that was just compared, not a second read.
    candidate = await member.prepare(priorRaw);
  } catch (error) {
    return refuse("unpreparable", `${relativePath}: ${messageOf(error)}`, { cause: error });
  }
  // The same text becomes null, which the callers answer as unchanged. An empty string is not
  // null: where no file exists, it plans an empty one. Null from `prepare` cannot delete a file.
  return { ok: true, relativePath, priorRaw, current, candidate: candidate === priorRaw ? null : candidate };
}

/** The entry point of family writers. Null when a `skip` save was refused; any other refusal throws. */
export async function saveSingleton(root: string, spec: SingletonSaveSpec): Promise<Success | null> {
  const { onRefusal, ...request } = spec;
  // A default that agrees with the origin; `singletonRequestProblem` refuses a system writer with
  // any other derivation, and anyone else with this one.
  const derivation = spec.derivation ?? (spec.origin?.kind === "system" ? "automatic-system" : "authored");
  const outcome = await persistSingletonIntent(root, { ...request, derivation });
  if (outcome.ok) return outcome;

  const reason = outcome.reason ?? outcome.error;
  const label = singletonLabel(spec.family);
  // Covers an error thrown by `prepare` as well: it is told in the warning and not rethrown.
  if (onRefusal === "skip") {
    console.warn(`[${label}] file left unchanged: ${reason}`);
    return null;
  }
  // The original error goes first, so a family's RangeError reaches its caller as a RangeError. A
  // refusal without a cause, such as a stale token, is wrapped with its status.
  throw (
    singletonRefusalCause(outcome) ??
    new SingletonWriteRefused(label, path.join(root, singletonPath(spec.family)), reason, outcome.status)
  );
}

/** The strict read with which a person's edit begins: of a file that may be rewritten and is still what they decided on. */
export async function requirePriorOfDecision<Value>(
  root: string,
  family: SingletonFamily,
  understand: StrictReader<Value>,
  expected: ByteToken | undefined,
): Promise<WritablePrior<Value>> {
  const target = path.join(root, singletonPath(family));
  const label = singletonLabel(family);
  // No lock is taken here, so the file may change after this answer. The save that follows must
  // still carry its token to be compared again.
  const prior = await requireWritablePriorState(target, label, understand);
  refuseUnlessDecisionHolds(prior, expected, label, target);
  return prior;
}

/**
 * For a save that carries the token its screen was built from: refuses unless the strict read just made found those
 * very bytes. Run before anything is built.
 */
export function refuseUnlessDecisionHolds(
  prior: WritablePrior<unknown>,
  expected: ByteToken | undefined,
  label: string,
  target: string,
): void {
  // No token means that the caller claims nothing about the version it saw.
  if (expected === undefined || expected === tokenOfExpectedPrior(expectedPriorFrom(prior))) return;
  const why = staleReason(expected, prior.kind === "absent" ? null : prior.bytes);
  throw new SingletonWriteRefused(label, target, why, expected === ABSENT ? "target-exists" : "editor-stale");
}

/**
 * Brings both kinds of prior into the form that `expected` has: an absent one becomes "absent",
 * the bytes "{}" become their hash.
 */
export function tokenOfExpectedPrior(expected: ExpectedPrior): ByteToken {
  return tokenOfText(expected.kind === "absent" ? null : expected.bytes);
}

/**
 * Call it once the two are known to differ. Expecting no file says that one was created; otherwise
 * the clause tells a deleted file from a changed one.
 */
export function staleReason(expected: ByteToken, actual: string | null): string {
  return staleClause({ expectedAbsent: expected === ABSENT, isGone: actual === null });
}

/**
 * Answers with the first problem found, or null. The checks repeat what the types promise, since a
 * cast can carry a wrong value past them.
 */
function singletonRequestProblem(request: SingletonSaveRequest): string | null {
  const { family, intent, subsystem, origin, derivation, expected } = request;
  if (!isSingletonFamily(family)) return `'${String(family)}' is not a singleton family`;
  if (!hasText(intent) || !hasText(subsystem)) {
    return "every singleton save states its action and subsystem";
  }
  const isSystem = origin?.kind === "system";
  if (isSystem && !isSystemWriterId(origin.writer)) {
    return `'${origin.writer}' is not a system writer with a policy`;
  }
  // Compares two booleans, so it refuses both mismatches: a person's change marked
  // `automatic-system`, and a system writer's change marked `authored`.
  if (isSystem !== (derivation === "automatic-system")) {
    return "only a system writer makes automatic-system changes, and it makes nothing else";
  }
  // Otherwise a malformed token would be reported as a file that changed. Any other string passes
  // here and has to match later.
  if (expected !== undefined && (typeof expected !== "string" || expected === "")) {
    return "the expected state is not a token";
  }
  return null;
}

async function writerRefusal(
  root: string,
  { family, origin }: SingletonSaveRequest,
): Promise<Refusal | null> {
  // A system writer is judged by its own policy alone and does not reach the check of the history
  // below. The id is tested again to narrow its type.
  if (origin?.kind === "system" && isSystemWriterId(origin.writer)) {
    const permission = await systemWriteAllowed(root, origin.writer);
    return permission.allowed ? null : refuse("system-writer-fenced", permission.reason);
  }
  const activation = await readLineageActivation(root);
  // Any other state refuses, also one that could not be determined: doubt about a history counts
  // as having one.
  if (activation.state === "not-activated") return null;
  return refuse(
    "lineage-active-fenced",
    `${singletonPath(family)} was not saved: ${lineageDoubt(activation)}, and world configuration has no tracked save route yet. Nothing was written.`,
  );
}

async function unfinishedLandingRefusal(root: string): Promise<Refusal | null> {
  const problem = await unfinishedLandingProblem(root);
  return problem === null ? null : refuse("recovery-pending", problem);
}

function outcomeOfLanding(
  landing: LandingOutcome,
  relativePath: string,
  token: ByteToken,
): SingletonSaveOutcome {
  // The new bytes are in place even if tidying up failed, so the status stays "saved" and just the
  // notice tells of the remainder.
  if (landing.outcome === "landed") {
    const { notice } = savedStatusOf(
      landing,
      "The save landed and was verified; only Tavro's own note about it could not be removed.",
    );
    return { ok: true, status: "saved", token, ...(notice && { notice }) };
  }
  // `create-claimed` means that something took the place of a file this save meant to create,
  // hence the clause for an expected absence.
  const expectedAbsent = landing.outcome === "create-claimed";
  const reason = staleClause({ expectedAbsent, isGone: false });
  const stale = () => `${relativePath}: ${reason}. Nothing was written.`;
  const { status, error } = refusalOfLanding(landing, 1, {
    notBegun: `${relativePath} still holds exactly what it held before.`,
    changed: stale,
    taken: stale,
    // Unlike the stale sentence, this one does not claim that nothing was written.
    interrupted: () => `Tavro recorded what this save was doing and will finish it ${AT_NEXT_OPENING}.`,
  });
  // The short reason goes only with the two outcomes it describes. For the others `saveSingleton`
  // falls back to the full error.
  return refuse(status, error, expectedAbsent || landing.outcome === "target-changed" ? { reason } : {});
}
