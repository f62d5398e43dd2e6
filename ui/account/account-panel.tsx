import type { SessionRestoreOutcome } from "../../common/account/account.ts";
import { LinkButton } from "../widgets/link-button.tsx";
import { SettingRow } from "../widgets/setting-row.tsx";
import { ACCOUNT_ROUTES } from "./account-routes.ts";
import { useAccountStore } from "./account-store.ts";

const NOTES: Record<SessionRestoreOutcome["status"], string> = {
  authenticated: "Your password, your address and your data are on the account page.",
  "signed-out": "Nobody is signed in. Your worlds do not need an account.",
  revoked: "You have been signed out. Your worlds do not need an account.",
  "backend-unavailable": "You are signed in, but Tavro cannot reach your account just now.",
  "not-configured": "Accounts are not set up in this copy of Tavro. Your worlds do not need one.",
  "storage-unavailable": "This computer has no secure place to keep a sign-in. Your worlds do not need one.",
};

/** The account's row in the settings. */
export function AccountPanel() {
  const isReady = useAccountStore((account) => account.status === "ready");
  const { status } = useAccountStore((account) => account.session);
  const email = useAccountStore((account) => account.identity?.email);
  const canSignIn = status === "signed-out" || status === "revoked";
  const hasSession = status === "authenticated" || status === "backend-unavailable";
  return (
    <SettingRow
      title={email ? `Signed in as ${email}` : "Your Tavro account"}
      note={isReady ? NOTES[status] : "Checking your account…"}
      data-testid="settings-account-panel"
    >
      <div className="hvk-actions">
        {hasSession && (
          <LinkButton look="quiet" href={`#${ACCOUNT_ROUTES.signOut}`}>
            Sign out…
          </LinkButton>
        )}
        {isReady && status !== "not-configured" && (
          <LinkButton href={`#${ACCOUNT_ROUTES.home}`}>
            {canSignIn ? "Sign in" : "Open your account"}
          </LinkButton>
        )}
      </div>
    </SettingRow>
  );
}
