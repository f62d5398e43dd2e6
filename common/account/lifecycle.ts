/** The answers about deleting an account and exporting what it holds. Dates are the service's text. */

export interface LifecycleFailure {
  readonly kind: "not-configured" | "signed-out" | "unreachable" | "account-missing" | "bad-response";
}

/**
 * The dates and the grace period exist only on the "ok" form, so the kind has to be checked first.
 * Either date may still be null there.
 */
export type DeletionStatusAnswer =
  | {
      readonly kind: "ok";
      readonly accountStatus: string;
      readonly deletionRequestedAt: string | null;
      readonly deletionScheduledFor: string | null;
      readonly graceDays: number;
    }
  | LifecycleFailure;

/**
 * A repeated request that finds a deletion already scheduled counts as "ok", told apart by its
 * outcome, not as a refusal.
 */
export type DeletionRequestAnswer =
  | {
      readonly kind: "ok";
      readonly outcome: "scheduled" | "already_scheduled";
      readonly requestedAt: string | null;
      readonly scheduledFor: string | null;
    }
  | { readonly kind: "owns-shared-worlds" | "platform-owner" | "email-unverified" | "not-permitted" }
  | LifecycleFailure;

/**
 * Having nothing to cancel is likewise "ok" with "not_pending", whereas "too-late" is a kind of
 * its own and carries no account status.
 */
export type DeletionCancelAnswer =
  | {
      readonly kind: "ok";
      readonly outcome: "cancelled" | "not_pending";
      readonly accountStatus: string | null;
    }
  | { readonly kind: "too-late" }
  | LifecycleFailure;

export type AccountExportAnswer =
  | { readonly kind: "ok"; readonly path: string }
  | { readonly kind: "cancelled" | "write-failed" }
  | LifecycleFailure;
