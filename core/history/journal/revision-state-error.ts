export type RevisionStateErrorKind =
  | "invalid-world-uid"
  | "invalid-target"
  | "unidentified-target"
  | "asset-target"
  | "empty-state-file"
  | "malformed-utf8"
  | "malformed-state-file"
  | "unsupported-format-version"
  | "foreign-lineage"
  | "inconsistent-state"
  | "invalid-target-key"
  | "untrusted-journal"
  | "duplicate-target"
  | "base-ahead-of-state"
  | "invalid-transition"
  | "unknown-target"
  | "stale-transition"
  | "lineage-mismatch"
  | "unverifiable-prefix"
  | "diverged"
  | "index-ahead-of-journal"
  | "state-behind-journal"
  | "lost-state"
  | "invalid-baseline"
  | "no-such-committed-set"
  | "out-of-order";

/** A refusal of the revision state. Failures of the disk and of the journal's reader are never wrapped in one. */
export class RevisionStateError extends Error {
  override readonly name = "RevisionStateError";
  readonly kind: RevisionStateErrorKind;

  constructor(kind: RevisionStateErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}
