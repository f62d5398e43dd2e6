/** What became of the owner’s verdicts: those still owed, and those that the collaborator reads back. */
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

export type VerdictReadOutcome =
  | { outcome: "decided"; verdicts: RecordedVerdictSummary[] }
  | { outcome: "undecided" }
  | { outcome: "unknown-change-set"; reason: string }
  | { outcome: "refused"; code: string; reason: string }
  | { outcome: "unreachable"; reason: string };

export type VerdictLookupResult = VerdictReadOutcome | { outcome: "not-collaborating"; reason: string };
