/** What a window does about the account by itself: at its start, when a mail's link arrives, and as time passes. */
import { useEffect } from "react";
import type { DataRouter } from "react-router";

import type { AuthCallbackOutcome } from "../../common/account/account.ts";
import { bridge } from "../bridge/devadidov.ts";
import { leaveForms } from "../services/close-guard.ts";
import { LIBRARY_ROUTE } from "../widgets/routes.ts";
import { ACCOUNT_ROUTES, noteAddress, returnRoute } from "./account-routes.ts";
import { useAccountStore } from "./account-store.ts";

export interface ResumedRecovery {
  returnTo: string;
  resumedRecovery: true;
  email: string | null;
}

const RETRY_RESTORE_MS = 60_000;
const FRESH_FOR_MS = 5 * 60_000;

/** Once a window. Nothing waits for it. */
export function useAccountBoot(router: DataRouter): void {
  useEffect(() => {
    // A link that started the application has its own screen.
    let mayResume = true;
    noteAddress({ pathname: LIBRARY_ROUTE, search: "" });
    noteAddress(router.state.location);
    const stops = [
      router.subscribe(({ location }) => noteAddress(location)),
      bridge().onAccountCallback((outcome) => {
        mayResume = false;
        showOutcome(outcome, (route, options) => leaveForms(() => router.navigate(route, options)));
      }),
      keepAccountFresh(),
    ];
    const start = async () => {
      await useAccountStore.getState().load();
      const resumed = mayResume ? await halfFinishedReset() : null;
      if (resumed && mayResume) await router.navigate(ACCOUNT_ROUTES.newPassword, { state: resumed });
    };
    start().catch((error: unknown) => console.warn("[devadidov] the account did not start:", error));
    return () => {
      mayResume = false;
      for (const stop of stops) stop();
      useAccountStore.setState(useAccountStore.getInitialState());
    };
  }, [router]);
}

/** For a link and a typed code alike. The sign-in counts at once, even if unsaved work keeps the screen from changing. */
export function showOutcome(
  outcome: AuthCallbackOutcome,
  navigate: (route: string, options: { state: unknown }) => unknown,
): void {
  if (outcome.status === "signed-in") useAccountStore.getState().setSignedIn(outcome.identity);
  const isReset = outcome.status === "signed-in" && outcome.action === "recovery";
  navigate(isReset ? ACCOUNT_ROUTES.newPassword : ACCOUNT_ROUTES.finishing, { state: { outcome } });
}

async function halfFinishedReset(): Promise<ResumedRecovery | null> {
  const { identity } = useAccountStore.getState();
  if (!identity || (await bridge().accountRecoveryPending()) !== identity.userId) return null;
  return { returnTo: returnRoute(), resumedRecovery: true, email: identity.email };
}

/** A start without a network is made good once there is one, and a change made elsewhere is seen on coming back. */
function keepAccountFresh(): () => void {
  let askedAt = performance.now();
  const restoreAgain = () => {
    const { session, load } = useAccountStore.getState();
    if (session.status === "backend-unavailable" && navigator.onLine) void load();
  };
  const lookAgain = () => {
    if (performance.now() - askedAt < FRESH_FOR_MS) return;
    askedAt = performance.now();
    void useAccountStore.getState().refreshAccount();
  };
  const timer = setInterval(restoreAgain, RETRY_RESTORE_MS);
  window.addEventListener("online", restoreAgain);
  window.addEventListener("focus", lookAgain);
  return () => {
    clearInterval(timer);
    window.removeEventListener("online", restoreAgain);
    window.removeEventListener("focus", lookAgain);
  };
}
