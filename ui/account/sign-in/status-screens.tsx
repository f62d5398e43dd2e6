/** What stands in place of a sign-in form while filling one in would be of no use. */
import { type ReactNode, useState } from "react";
import { Navigate } from "react-router";

import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { Spinner } from "../../widgets/spinner.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { AuthHeading, AuthWindow, BackToTavro, useIsOnline } from "../parts/auth-window.tsx";
import { AccountProblemNotice, LocalWorkNote } from "../parts/notices.tsx";
import { StatusGlyph } from "../parts/status-pieces.tsx";

/**
 * Checks in a fixed order: an account not yet loaded, then somebody already signed in, then states
 * that block signing in, and last the connection. The children are rendered only when none of
 * these stands in the way.
 */
export function WhenSignInIsPossible({ children }: { children: ReactNode }) {
  const { status, session, load } = useAccountStore();
  const isOnline = useIsOnline();
  // A connection that drops later must not take away what has been typed.
  const [hasBeenOnline, setHasBeenOnline] = useState(isOnline);
  // Setting state while rendering makes React render again at once; the second condition keeps
  // that to a single time. The flag never goes back to false, so online and then offline keeps the
  // form, while offline from the start shows OfflineScreen.
  if (isOnline && !hasBeenOnline) setHasBeenOnline(true);
  // Fixed at the first render. A sign-in that succeeds while the form is open thus does not set
  // off the redirect below, and where to go next is left to the code that handles it.
  const [wasSignedIn] = useState(session.status === "authenticated");

  if (status !== "ready") return <CheckingScreen />;
  if (wasSignedIn && session.status === "authenticated") return <Navigate to={ACCOUNT_ROUTES.home} replace />;
  if (session.status === "not-configured" || session.status === "storage-unavailable") {
    // The session's status and the notice's code name the same trouble differently, so one is
    // translated into the other.
    const code = session.status === "not-configured" ? "configuration-missing" : "secure-storage-unavailable";
    return (
      <AuthWindow topStrip>
        <AuthHeading title="Sign in" />
        <AccountProblemNotice code={code} onRetry={load} extraBody="Your worlds work as before." />
      </AuthWindow>
    );
  }
  // One status has two readings: with a connection the service is at fault, without one the
  // connection is.
  if (session.status === "backend-unavailable") return isOnline ? <BackendDownScreen /> : <OfflineScreen />;
  return hasBeenOnline ? children : <OfflineScreen />;
}

export function CheckingScreen() {
  return (
    <AuthWindow topStrip>
      <Spinner>Checking your account…</Spinner>
    </AuthWindow>
  );
}

function OfflineScreen() {
  return (
    <AuthWindow topStrip connectivity="offline" footer={<LocalWorkNote />}>
      <StatusGlyph kind="dead" label="Offline" glyph="◌" />
      <AuthHeading title="You are offline.">
        Signing in needs a connection, so there is nothing useful to fill in here yet. Everything local
        carries on exactly as it is.
      </AuthHeading>
      <div className="hvk-actions">
        <BackToTavro look="primary" />
        <Button onClick={() => location.reload()}>Check again</Button>
        <SignOutAnyway />
      </div>
    </AuthWindow>
  );
}

function BackendDownScreen() {
  return (
    <AuthWindow topStrip connectivity="degraded" footer={<LocalWorkNote />}>
      <StatusGlyph kind="warn" label="Sign-in not answering" glyph="⚠" />
      <AuthHeading title="Tavro’s sign-in is not answering.">
        You are online. This one is on us, and it is usually brief. Machines already signed in keep working,
        and nothing about your account has changed.
      </AuthHeading>
      <div className="hvk-actions">
        <Button look="primary" onClick={() => location.reload()}>
          Try again
        </Button>
        <BackToTavro />
        <SignOutAnyway />
      </div>
    </AuthWindow>
  );
}

/** Taking a sign-in off this computer needs no service. */
function SignOutAnyway() {
  // OfflineScreen can also appear for somebody who is signed out and has no connection, and then
  // there is nothing to sign out of. Only this status brings the link.
  const hasSession = useAccountStore((account) => account.session.status === "backend-unavailable");
  return (
    hasSession && (
      <LinkButton look="quiet" href={`#${ACCOUNT_ROUTES.signOut}`}>
        Sign out…
      </LinkButton>
    )
  );
}
