/*
 * Signs out through the bridge, tells the person what came of it and brings the account store into
 * line. The answer, or a rejected call, becomes one report, which sets the wording, the kind of
 * notice and the result alike. The store turns to signed-out only when the sign-in is no longer
 * stored on this machine.
 */
import type { SignOutReport, SignOutScope } from "../../common/account/account.ts";
import { bridge } from "../bridge/devadidov.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { useAccountStore } from "./account-store.ts";

export const SIGN_OUT_TEXTS: Record<
  SignOutScope,
  { title: string; body: string; busy: string; confirm: string }
> = {
  local: {
    title: "Sign out on this machine?",
    body: "Your worlds stay where they are, and open as before. Other machines stay signed in.",
    busy: "Signing out…",
    confirm: "Sign out",
  },
  global: {
    title: "Sign out everywhere?",
    body: "Every machine that is signed in to this account, this one too, will have to sign in again. The worlds on them stay where they are.",
    busy: "Signing out everywhere…",
    confirm: "Sign out everywhere",
  },
};

const STILL_STORED =
  "Tavro could not remove your sign-in from this machine. Close any program that may be using Tavro’s data folder, then sign out again.";

/**
 * A sign-in that is still stored comes first, since it outweighs the scope: even if the other
 * machines were signed out, this one is not.
 */
export function signOutOutcomeText({ scope, remoteRevoked, stillStored }: SignOutReport): string {
  if (stillStored) return STILL_STORED;
  if (scope !== "global") return "Signed out on this machine. Your worlds stay where they are.";
  return remoteRevoked
    ? "Signed out on every machine. Your worlds stay where they are."
    : "Signed out on this machine. Tavro could not reach your other devices, so they may still be signed in. Sign in and try again when you have a connection.";
}

/** Tells the person what came of it. Answers whether they are signed out now. */
export async function signOut(scope: SignOutScope): Promise<boolean> {
  // A rejected call becomes a report with stillStored set, so callers get false and not an
  // exception, and the person is told to sign out again.
  const report = await bridge()
    .accountSignOut(scope)
    .then(
      ({ value }) => value,
      (): SignOutReport => ({ scope, localCleared: false, remoteRevoked: false, stillStored: true }),
    );
  // What is left to do must be seen, also by somebody who has switched the account's notices off.
  const isIncomplete = report.stillStored || (scope === "global" && !report.remoteRevoked);
  useNotificationStore
    .getState()
    .push({ kind: isIncomplete ? "security" : "account", message: signOutOutcomeText(report) });
  if (report.stillStored) return false;
  // A global sign-out that did not reach the other machines still gets here: with stillStored and
  // remoteRevoked both false, the notice is of the security kind and the answer is true.
  useAccountStore.getState().setSession({ status: "signed-out" });
  return true;
}
