/** What the ways into an account share. */
import { useNavigate } from "react-router";
import { create } from "zustand";

import type { AccountIdentity } from "../../../common/account/account.ts";
import { useNotificationStore } from "../../services/notifications.ts";
import { returnRoute } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";

const useTypedEmailStore = create(() => ({ email: "" }));

/** An address is typed once, whichever of the sign-in screens a person tries next. */
export function useTypedEmail(): readonly [email: string, setEmail: (email: string) => void] {
  return [useTypedEmailStore((typed) => typed.email), (email) => useTypedEmailStore.setState({ email })];
}

/** Answers what ends a sign-in: back to what the person was doing. */
export function useEnter(): (identity: AccountIdentity) => Promise<void> {
  const navigate = useNavigate();
  return async (identity) => {
    // The answer can take a while, and they may have gone on to something else.
    if (location.hash.startsWith("#/account")) await navigate(returnRoute(), { replace: true });
    useAccountStore.getState().setSignedIn(identity);
    useTypedEmailStore.setState({ email: "" });
    useNotificationStore.getState().push({ kind: "account", message: "You are signed in." });
  };
}
