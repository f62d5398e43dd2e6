/** What became of the owner’s verdicts: those still owed, and those that the collaborator reads back. */
import { byCodeUnits } from "../text-order.ts";
import type { DraftToWriteOn } from "./submission.ts";
import type { ObjectVerdict } from "./verdict-report.ts";

/** A decision that stands in the owner's world, and that the collaborator was never told. */
export interface UnreportedVerdict {
  key: string;
  changesetUid: string;
  state: "refused" | "abandoned";
  attempts: number;
  lastFailure?: string;
}

/** A verdict as the collaborator reads it: what was decided, never by whom or against which copy. */
export interface RecordedVerdictSummary {
  changesetUid: string;
  proposalAttestation: string;
  reportKey: string;
  decidedAt: string;
  recordedAt: string;
  objects: ObjectVerdict[];
  note?: string;
}

/**
 * What one copy of the world has taken stays taken: another copy may keep its own version offline, and report that after it
 * without having known.
 */
export function withLaterRuling(earlier: ObjectVerdict | undefined, later: ObjectVerdict): ObjectVerdict {
  const taken = earlier?.wholeRejected ? [] : (earlier?.acceptedFields ?? []);
  if (taken.every((field) => later.acceptedFields.includes(field))) return later;
  const acceptedFields = [...new Set([...taken, ...later.acceptedFields])];
  const refused = new Set([...earlier!.rejectedFields, ...later.rejectedFields]);
  return {
    ...earlier,
    ...later,
    acceptedFields,
    rejectedFields: [...refused].filter((field) => !acceptedFields.includes(field)),
    wholeRejected: false,
  };
}

export interface VerdictSummary {
  objects: ObjectVerdict[];
  decidedAt: string;
  recordedAt: string;
  note: string | null;
}

interface Ruling extends Pick<RecordedVerdictSummary, "recordedAt" | "proposalAttestation"> {
  verdict: ObjectVerdict;
}

/** What was decided about an older version of the proposal says nothing of this one. */
function rulingAfter(earlier: Ruling | undefined, later: Ruling): Ruling {
  return earlier?.proposalAttestation === later.proposalAttestation
    ? { ...later, verdict: withLaterRuling(earlier.verdict, later.verdict) }
    : later;
}

/** The owner may decide parts of a change at different times. Of each entry the latest ruling counts. */
export function mergeVerdictRecords(records: readonly RecordedVerdictSummary[]): VerdictSummary {
  const summary = { decidedAt: "", recordedAt: "", note: null as string | null };
  const latest = new Map<string, Ruling>();
  const inOrder = records.toSorted((a, b) => byCodeUnits(a.recordedAt, b.recordedAt));
  for (const { objects, recordedAt, decidedAt, note = null, proposalAttestation } of inOrder) {
    if (recordedAt > summary.recordedAt) Object.assign(summary, { recordedAt, note });
    if (decidedAt > summary.decidedAt) summary.decidedAt = decidedAt;
    for (const verdict of objects) {
      const known = latest.get(verdict.objectUid);
      if (known?.recordedAt === recordedAt) continue;
      latest.set(verdict.objectUid, rulingAfter(known, { verdict, recordedAt, proposalAttestation }));
    }
  }
  return { ...summary, objects: [...latest.values()].map(({ verdict }) => verdict) };
}

export type VerdictReadOutcome =
  | { outcome: "decided"; verdicts: RecordedVerdictSummary[] }
  | { outcome: "undecided" }
  | { outcome: "unknown-change-set"; reason: string }
  | { outcome: "refused"; code: string; reason: string }
  | { outcome: "unreachable"; reason: string };

export type VerdictLookupResult = (VerdictReadOutcome | { outcome: "not-collaborating"; reason: string }) & {
  /** What the owner declined, or will never decide on. Its author may have it nowhere else. */
  notTaken?: DraftToWriteOn;
};
