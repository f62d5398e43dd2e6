// What the owner decided before, and which of it never reached the collaborators.

import {
  type DispositionFile,
  type LabelledDisposition,
  pairKey,
  type StoredDispositionsAnswer,
  type UnreportedDecisionsAnswer,
} from "../../../common/collab/change-review.ts";
import { messageOf } from "../../../common/unknown-values.ts";
import { unresolvedRecoveryState } from "../../disk/recovery-records.ts";
import { loadManifest } from "../../world/world-manifest.ts";
import { finishInterruptedDecisions } from "../acceptance/decision-settling.ts";
import type { LiveSessionAuthority } from "../session/session-authority.ts";
import { unreportedVerdicts } from "../verdicts/pending-verdicts.ts";
import { type ReconciledListing, reconciliationGate } from "./decision-reconciliation.ts";
import { DispositionStoreError } from "./disposition-format.ts";
import { readDispositions } from "./disposition-store.ts";
import { type DurableHistory, type ReviewDesk, servedReconciliation } from "./served-proposals.ts";
import { currentWorldBinding, isSameWorld } from "./world-binding.ts";

interface Failure {
  status: string;
  error: string;
}

/**
 * An error is present only when something could not be read. A world without a manifest gives a
 * null file and no error.
 */
export interface HistoryReading {
  history: DurableHistory;
  error?: Failure;
}

const NO_IDENTITY: Failure = {
  status: "no-world-identity",
  error: "this world's identity could not be read",
};

/** A read that fails closes the gate, so that every change is withheld and none is offered again. */
export async function readDurableHistory(
  session: LiveSessionAuthority,
  root: string,
): Promise<HistoryReading> {
  // Taken before the manifest is looked at, so a world without one is still answered with its real
  // gate and not with an assumed one.
  const gate = reconciliationGate(await unresolvedRecoveryState(root));
  const load = await loadManifest(root);
  if (load.state === "absent") return { history: { file: null, gate } };
  if (load.state !== "valid") return unreadableHistory(NO_IDENTITY);
  const worldUid = load.manifest.world_uid;
  // Comes before the dispositions are read, so that the file returned below is read after the
  // unfinished decisions have been dealt with. With any gate other than ready nothing is finished,
  // and the stored file is read as it stands.
  if (gate.state === "ready") await finishInterruptedDecisions(session, root, worldUid);
  try {
    return { history: { file: await readDispositions(root, worldUid), gate } };
  } catch (error) {
    return unreadableHistory(failureOf(error));
  }
}

function unreadableHistory(error: Failure): HistoryReading {
  // The same text goes into the gate and the error: a caller that looks only at the gate still
  // learns why nothing is offered.
  return { history: { file: null, gate: { state: "recovery-unknown", detail: error.error } }, error };
}

function failureOf(error: unknown): Failure {
  // The store's own errors keep their kind as the status. Anything else that was thrown becomes
  // read-failed.
  return {
    status: error instanceof DispositionStoreError ? error.kind : "read-failed",
    error: messageOf(error),
  };
}

/** By the very verdicts that govern what can be accepted, so that the screen and the core never disagree. */
export function labelStoredDispositions(
  file: DispositionFile | null,
  served: ReconciledListing | null,
): LabelledDisposition[] {
  // A null file gives an empty list. A null listing still gives one label for each record, and all
  // of them are unserved.
  return Object.values(file?.objects ?? {}).map((record) => {
    const found = served?.verdicts.get(pairKey(record.changesetUid, record.objectUid));
    // The pair alone is not enough, because a changeset and object can be served again with
    // another proposal. If the record carries attestation A and the verdict found for its pair
    // carries B, the verdict is dropped and the record is labelled unserved.
    const verdict = found?.proposalAttestation === record.provenance.proposalAttestation ? found : undefined;
    if (verdict?.state === "offer-grown") {
      return { record, compatibility: "offer-changed", addedFields: [...(verdict.addedFields ?? [])] };
    }
    // A verdict in any other state also ends as unserved, even when its attestation matches.
    const isAboutIt = verdict?.state === "settled" || verdict?.state === "partially-settled";
    return { record, compatibility: isAboutIt ? "matches" : "unserved" };
  });
}

export async function storedDispositionsForCurrentWorld(desk: ReviewDesk): Promise<StoredDispositionsAnswer> {
  const none: StoredDispositionsAnswer = { ok: true, dispositions: [], file: null };
  const moved: StoredDispositionsAnswer = {
    ok: false,
    status: "world-changed",
    error: "the world moved while these decisions were being read, so they were not published",
  };
  // Taken before the first wait, so that both checks below compare against the world for which the
  // question was asked.
  const binding = currentWorldBinding();
  if (!binding) return none;
  const load = await loadManifest(binding.root);
  // Checked before the load state is judged. Otherwise a world that closed meanwhile could be
  // reported as one without decisions.
  if (!isSameWorld(binding)) return moved;
  if (load.state === "absent") return none;
  if (load.state !== "valid") return { ok: false, ...NO_IDENTITY };
  try {
    const file = await readDispositions(binding.root, load.manifest.world_uid);
    // The second wait needs its own check. From here to the answer nothing waits, so file and
    // labels belong to the same open world. A changed sign-in does not count as a move here.
    if (!isSameWorld(binding)) return moved;
    return {
      ok: true,
      dispositions: labelStoredDispositions(file, servedReconciliation(desk, binding)),
      file,
    };
  } catch (error) {
    return { ok: false, ...failureOf(error) };
  }
}

/** Sends nothing and asks nobody, so it answers the same offline. */
export async function unreportedDecisionsForCurrentWorld(): Promise<UnreportedDecisionsAnswer> {
  const root = currentWorldBinding()?.root;
  if (root === undefined) return { outcome: "no-world" };
  try {
    const load = await loadManifest(root);
    if (load.state === "absent") return { outcome: "none" };
    // These two states carry a reason to show. A state that is neither these, absent nor valid
    // falls through to the version message below.
    if (load.state === "invalid" || load.state === "read-error") {
      return {
        outcome: "unreadable",
        detail: `this world’s identity file could not be read (${load.reason})`,
      };
    }
    if (load.state !== "valid") {
      return {
        outcome: "unreadable",
        detail: "this world’s identity file was written by a different version of Tavro",
      };
    }
    const queue = await unreportedVerdicts(root, load.manifest.world_uid);
    if (queue.state === "unreadable") return { outcome: "unreadable", detail: queue.detail };
    const decisions = queue.unreported.map(({ changesetUid, state, attempts, lastFailure }) => {
      return { changesetUid, reason: state, attempts, detail: lastFailure ?? null };
    });
    // An empty queue gives the same answer as a world without a manifest, so unreported always
    // comes with at least one decision.
    return decisions.length === 0 ? { outcome: "none" } : { outcome: "unreported", decisions };
  } catch (error) {
    // An empty message falls back to the fixed text too, which a test for null alone would let
    // through.
    return { outcome: "unreadable", detail: messageOf(error) || "the report queue could not be read" };
  }
}
