/** The client renews its token on a timer of its own, inside no operation of ours. This turns that into notices too. */
import type { AuthChangeEvent, Session, Subscription } from "@supabase/supabase-js";

import { requireClient } from "./client-check.ts";
import { noteSignedInAccount, notifyAuthDiscontinuity, notifyAuthSettled } from "./session-notices.ts";

/** Named one by one, so that a new event of the library is a decision. `INITIAL_SESSION` reports no change. */
const DISCONTINUITY_EVENTS: readonly AuthChangeEvent[] = [
  "SIGNED_IN",
  "SIGNED_OUT",
  "TOKEN_REFRESHED",
  "USER_UPDATED",
  "PASSWORD_RECOVERY",
];

const REASONS = {
  "not-configured": "no account backend is configured",
  "storage-unavailable": "this computer has no secure place to keep a sign-in",
} as const;

export type AuthSubscriptionOutcome =
  | { readonly outcome: "subscribed" | "already-subscribed" }
  | {
      readonly outcome: "unavailable";
      readonly cause: keyof typeof REASONS | "refused";
      readonly reason: string;
    };

let subscription: Subscription | null = null;

export async function startAuthEventSubscription(): Promise<AuthSubscriptionOutcome> {
  if (authEventSubscriptionActive()) return { outcome: "already-subscribed" };
  try {
    const required = await requireClient();
    if (!required.ok)
      return { outcome: "unavailable", cause: required.reason, reason: REASONS[required.reason] };
    if (authEventSubscriptionActive()) return { outcome: "already-subscribed" };
    subscription = required.client.auth.onAuthStateChange(hear).data.subscription;
    return { outcome: "subscribed" };
  } catch (error) {
    const reason = (error instanceof Error && error.message) || "unknown";
    return { outcome: "unavailable", cause: "refused", reason };
  }
}

export function stopAuthEventSubscription(): void {
  try {
    subscription?.unsubscribe();
  } catch (error) {
    console.warn("[halvek] auth-event unsubscribe threw:", error);
  }
  subscription = null;
}

export function authEventSubscriptionActive(): boolean {
  return subscription !== null;
}

/** Must not answer a promise: the library would wait for it in the middle of its own work. */
function hear(event: AuthChangeEvent, session: Session | null): void {
  noteSignedInAccount(session?.user.id ?? null);
  if (!DISCONTINUITY_EVENTS.includes(event)) return;
  notifyAuthDiscontinuity();
  notifyAuthSettled();
}
