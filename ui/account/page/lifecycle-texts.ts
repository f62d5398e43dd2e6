/*
 * Reduces an account's status to the three standings that screens choose by, and holds the
 * sentences for failed account requests. Both tables are typed by the kinds they answer, so a new
 * kind does not compile until it has a text.
 */
import type { AccountSnapshot } from "../../../common/account/account.ts";
import type { DeletionRequestAnswer, LifecycleFailure } from "../../../common/account/lifecycle.ts";

/**
 * Any status other than the two named ones counts as "ordinary".
 */
export function accountStanding({ accountStatus }: AccountSnapshot): "ordinary" | "suspended" | "closing" {
  if (accountStatus === "suspended") return "suspended";
  return accountStatus === "pending_deletion" ? "closing" : "ordinary";
}

export const LIFECYCLE_FAILURE_TEXTS: Record<LifecycleFailure["kind"], string> = {
  "not-configured": "This is not set up in this copy of Tavro.",
  "signed-out": "Your session has expired. Please sign in again.",
  unreachable: "Tavro could not reach your account. Try again in a moment.",
  "account-missing": "Tavro could not find your account. Please contact support.",
  "bad-response": "Tavro did not understand the answer. Try again in a moment.",
};

/**
 * Takes over the general failures and adds the refusals that only a deletion request can get. "ok"
 * has no entry, so callers must deal with success before they look up a text.
 */
export const DELETION_REFUSAL_TEXTS: Record<Exclude<DeletionRequestAnswer["kind"], "ok">, string> = {
  ...LIFECYCLE_FAILURE_TEXTS,
  "owns-shared-worlds": "You still own a world that other people are in. Hand it over first.",
  "platform-owner": "This account runs Tavro’s services, so it cannot be deleted from here.",
  "email-unverified": "Confirm your email address first, on your account page.",
  "not-permitted": "This account cannot be deleted from here just now. Please contact support.",
};
