// What an earlier decision means when the same change is listed again. This only classifies, and its one power is to
// withhold: no change that has landed is written a second time.

import {
  type DispositionFile,
  type DispositionRecord,
  pairKey,
  type ReconciliationVerdict,
  ruledFields,
} from "../../../common/collab/change-review.ts";
import type { UnresolvedRecoveryState } from "../../disk/recovery-records.ts";
import { dispositionKey, generationKey } from "./disposition-format.ts";
import type { EarlierRuling, EarlierRulings } from "./earlier-rulings.ts";

export type ReconciliationGate =
  | { state: "ready" }
  | { state: "recovery-pending" | "recovery-unknown"; detail: string };

export interface ServedEntryFacts {
  changesetUid: string;
  objectUid: string;
  offeredFields: readonly string[];
  /** A conflict offers nothing, and the owner may still take these. */
  takeableFields: readonly string[];
  proposalAttestation: string;
  /** A proposed new entry is never found under its handle: once accepted it has an identity of its own. */
  canonical: "present" | "absent" | "new";
}

export interface ReconciledListing {
  gate: ReconciliationGate;
  /** By pair key. */
  verdicts: Map<string, ReconciliationVerdict>;
  notices: string[];
}

const NOTICES: Partial<Record<ReconciliationVerdict["state"], string>> = {
  "identity-mismatch":
    "This change has the same name as one you already decided, but its contents are different, so your earlier decision does not answer for it.",
  unattested:
    "Tavro remembers you ruling on this change, but not which version of it. It is held back rather than shown again; reload after this collaborator sends an update to decide afresh.",
  "divergent-canonical":
    "Tavro recorded this change as applied to your entry, but your entry no longer matches. Nothing has been rewritten. Your copy is the one that counts.",
  "offer-grown":
    "This change now offers more than when you decided on it. What you already ruled on stands; only the new parts are shown.",
};

/** While a save is unfinished the owner's bytes are in flight, and what has landed could be offered again. */
export function reconciliationGate(recovery: UnresolvedRecoveryState): ReconciliationGate {
  if (recovery.state === "none") return { state: "ready" };
  if (recovery.state === "unknown") return { state: "recovery-unknown", detail: recovery.detail };
  const saves = recovery.count === 1 ? "a previous save was" : `${recovery.count} previous saves were`;
  return {
    state: "recovery-pending",
    detail: `${saves} left unfinished, so Tavro cannot yet tell which changes are already applied`,
  };
}

/** No file means that nothing was ever decided. One that cannot be read comes as a gate that is not ready. */
export function reconcileServedListing(
  served: readonly ServedEntryFacts[],
  file: DispositionFile | null,
  gate: ReconciliationGate,
  elsewhere: EarlierRulings = new Map(),
): ReconciledListing {
  const verdicts = new Map<string, ReconciliationVerdict>();
  if (gate.state !== "ready") return { gate, verdicts, notices: [gate.detail] };

  const records = new Map(Object.entries(file?.objects ?? {}));
  const decidedPairs = new Set(
    [...records.values()].map((each) => pairKey(each.changesetUid, each.objectUid)),
  );
  for (const now of served) {
    const pair = dispositionKey(now.changesetUid, now.objectUid);
    const record =
      records.get(generationKey(now.changesetUid, now.objectUid, now.proposalAttestation)) ??
      records.get(pair);
    const verdict = reconcileObject(now, record, { otherGenerations: decidedPairs.has(pair) });
    const earlier = record ? undefined : elsewhere.get(pair);
    verdicts.set(pair, earlier ? ruledElsewhere(verdict, earlier) : verdict);
  }
  const notices = new Set([...verdicts.values()].flatMap(({ notice }) => notice ?? []));
  return { gate, verdicts, notices: [...notices] };
}

/** What was taken elsewhere and is missing here stays on offer: otherwise it would be lost to this copy. */
function ruledElsewhere(
  verdict: ReconciliationVerdict,
  { taken, closed }: EarlierRuling,
): ReconciliationVerdict {
  const offerable = closed === "all" ? [] : verdict.offerable.filter((field) => !closed.includes(field));
  const isSettled = closed === "all" || (verdict.offerable.length > 0 && offerable.length === 0);
  return {
    ...verdict,
    offerable,
    ...(isSettled && { state: "settled", withheld: true }),
    takenElsewhere: [...taken],
    refusedElsewhere: closed === "all" ? [] : [...closed],
    ...(taken.length > 0
      ? { ruledElsewhere: offerable.every((field) => taken.includes(field)) ? "taken" : "partly-taken" }
      : isSettled && { ruledElsewhere: "refused" }),
  };
}

export function reconcileObject(
  now: ServedEntryFacts,
  record: DispositionRecord | undefined,
  { otherGenerations }: { otherGenerations: boolean },
): ReconciliationVerdict {
  const { changesetUid, objectUid, proposalAttestation, offeredFields, takeableFields } = now;
  const verdict = (state: ReconciliationVerdict["state"], offerable: readonly string[] | "withheld") => ({
    changesetUid,
    objectUid,
    ...(state !== "unattested" && { proposalAttestation }),
    state,
    withheld: offerable === "withheld",
    offerable: offerable === "withheld" ? [] : [...offerable],
    ...(NOTICES[state] !== undefined && { notice: NOTICES[state] }),
  });
  if (!record) {
    const all = [...offeredFields, ...takeableFields];
    return verdict(otherGenerations ? "identity-mismatch" : "unruled", all);
  }
  if (record.provenance.proposalAttestation === undefined) return verdict("unattested", "withheld");
  // It exists now, and what was left out of it cannot be added by creating it again.
  if (now.canonical === "new" && record.acceptedFields.length > 0) return verdict("settled", "withheld");
  if (!appliedStateLooksIntact(record, now)) return verdict("divergent-canonical", "withheld");
  // Refused while it was held and offered nothing. The hold may end, but its author has had their answer.
  if (record.wholeRejected && record.originalOffer.length === 0) return verdict("settled", "withheld");

  const ruled = ruledFields(record);
  const open = offeredFields.filter((field) => !ruled.has(field));
  const addedFields = open.filter((field) => !record.originalOffer.includes(field));
  if (addedFields.length > 0) return { ...verdict("offer-grown", addedFields), addedFields };
  // What the owner has written since in a field that was decided is theirs.
  open.push(...takeableFields.filter((field) => record.originalOffer.includes(field) && !ruled.has(field)));
  return open.length === 0 ? verdict("settled", "withheld") : verdict("partially-settled", open);
}

/** A field that was written is no difference any more. If it is on offer again, the owner has taken it back. */
export function appliedStateLooksIntact(record: DispositionRecord, now: ServedEntryFacts): boolean {
  if (record.acceptedFields.length === 0) return true;
  return (
    now.canonical !== "absent" && !record.acceptedFields.some((field) => now.offeredFields.includes(field))
  );
}

/** Keeping the first of two would let the order of arrival decide what the owner reviews. */
export function refuseConflictingDeliveries(
  deliveries: readonly { changesetUid: string; attestation: string }[],
): { ok: true } | { ok: false; kind: "conflicting-duplicate"; changesetUid: string; reason: string } {
  const seen = new Map<string, string>();
  for (const { changesetUid, attestation } of deliveries) {
    if ((seen.get(changesetUid) ?? attestation) !== attestation) {
      const reason = `two different versions of ${JSON.stringify(changesetUid)} arrived together, so Tavro cannot tell which one you would be deciding about`;
      return { ok: false, kind: "conflicting-duplicate", changesetUid, reason };
    }
    seen.set(changesetUid, attestation);
  }
  return { ok: true };
}
