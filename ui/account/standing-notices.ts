/*
 * Watches the account store while the component using the hook is mounted, and pushes a notice
 * when the account's status changes under an unchanged user.
 */
import { useEffect } from "react";

import type { AccountStatus } from "../../common/account/account.ts";
import { useNotificationStore } from "../services/notifications.ts";
import { ACCOUNT_ROUTES } from "./account-routes.ts";
import { useAccountStore } from "./account-store.ts";

const MESSAGES: Partial<Record<AccountStatus, string>> = {
  suspended: "This account has been suspended. Every world on this machine is unaffected.",
  active: "This account is active again. Hosted services are available.",
};

/** Tells of a change in the standing of one account. Signing out, or in as somebody else, is none. */
export function useAccountStandingNotices(): void {
  // The effect returns what subscribe returns, the function that ends the subscription on unmount.
  useEffect(
    () =>
      useAccountStore.subscribe(({ snapshot }, { snapshot: before }) => {
        if (snapshot.userId !== before.userId || snapshot.accountStatus === before.accountStatus) return;
        // From suspended to active the key reads standing:suspended->active, so each direction has
        // its own. A status without a text in MESSAGES gets the general one.
        useNotificationStore.getState().push({
          kind: "account",
          dedupeKey: `standing:${before.accountStatus}->${snapshot.accountStatus}`,
          message:
            MESSAGES[snapshot.accountStatus] ??
            "The standing of this account has changed. Local work is unaffected.",
          to: ACCOUNT_ROUTES.home,
        });
      }),
    [],
  );
}
