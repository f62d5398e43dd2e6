/*
 * Lets a person who holds an identity choose a new password, and otherwise says that the reset has
 * run out and offers to ask for another code. The identity in the account store decides between
 * the two. The form leaves its state, sending and failures to usePasswordChange; once that reports
 * a finished update, a closing page takes the form's place and tells whether the other machines
 * were signed out.
 */
import { useLocation } from "react-router";

import type { AccountIdentity, PasswordUpdate } from "../../../common/account/account.ts";
import { isMapping } from "../../../common/unknown-values.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { AuthHeading, AuthWindow, BackToTavro } from "../parts/auth-window.tsx";
import { AccountForm } from "../parts/fields.tsx";
import { FailureNotice, InlineAlert, LocalWorkNote } from "../parts/notices.tsx";
import { PasswordChangeFields, usePasswordChange } from "../parts/password-change.tsx";
import { BlockingState, StatusGlyph } from "../parts/status-pieces.tsx";
import { ResetSteps } from "./reset-steps.tsx";
import { WhenSignInIsPossible } from "./status-screens.tsx";

/** The end of a reset: its code has signed the person in, and the old password still stands. */
export function NewPasswordScreen() {
  const identity = useAccountStore((account) => account.identity);
  // The key ties the form's state to one user: should the identity change to another userId, React
  // mounts a fresh form, and what was typed for the first one is gone.
  if (identity) return <NewPasswordForm key={identity.userId} identity={identity} />;
  // Without an identity there is nobody to set a password for. The wrapper shows its own screen
  // instead when asking for a new code would not work either.
  return (
    <WhenSignInIsPossible>
      <AuthWindow topStrip footer={<LocalWorkNote />}>
        <BlockingState
          glyph="◌"
          title="This reset has run out."
          text="Your password has not changed. Ask for a new code to set another one."
          actions={
            <LinkButton look="primary" href={`#${ACCOUNT_ROUTES.forgot}`}>
              Ask for a new code
            </LinkButton>
          }
        />
      </AuthWindow>
    </WhenSignInIsPossible>
  );
}

function NewPasswordForm({ identity }: { identity: AccountIdentity }) {
  const form = usePasswordChange("recovery");
  const state: unknown = useLocation().state;
  // Navigation state can have any shape or be missing, so it is checked before it is read. Only
  // the value true brings up the notice about an unfinished reset.
  const isResumed = isMapping(state) && state.resumedRecovery === true;
  // Stands after the hooks, which must run in the same order on every render.
  if (form.done) return <PasswordSet update={form.done} />;
  return (
    <AuthWindow topStrip>
      <AuthHeading title="Choose a new password">
        {identity.email && `For ${identity.email}. `}Every other machine will have to sign in again.
      </AuthHeading>
      <ResetSteps active={2} isBusy={form.isBusy} />
      {isResumed && (
        <InlineAlert
          tone="info"
          title="Your password reset is not finished"
          body="Tavro closed before you had chosen a new password."
        />
      )}
      <FailureNotice failure={form.failure} title="That password was not accepted" onRetry={form.submit} />
      <AccountForm label="Choose a new password" onSubmit={form.submit}>
        <PasswordChangeFields form={form} autoFocus />
        <div className="hvk-actions">
          <Button type="submit" look="primary" busy={form.isBusy} busyLabel="Setting your password…">
            Set password
          </Button>
        </div>
      </AccountForm>
    </AuthWindow>
  );
}

function PasswordSet({ update }: { update: PasswordUpdate }) {
  // Any answer other than revoked is treated as not signed out, so the page warns and links to the
  // sign-out page with the global scope.
  const areOthersOut = update.otherSessions === "revoked";
  return (
    <AuthWindow footer={<LocalWorkNote />}>
      <StatusGlyph kind="ok" label="Done" glyph="✓" />
      <AuthHeading title="Your new password is set.">
        You are signed in here.{areOthersOut && " Every other machine has been signed out."}
      </AuthHeading>
      {!areOthersOut && (
        <InlineAlert
          tone="warning"
          title="Other machines may still be signed in"
          body="Tavro could not sign them out just now."
        >
          <div className="hvk-actions">
            <LinkButton size="small" href={`#${ACCOUNT_ROUTES.signOut}?scope=global`}>
              Sign out everywhere…
            </LinkButton>
          </div>
        </InlineAlert>
      )}
      <div className="hvk-actions">
        <BackToTavro look="primary" />
      </div>
    </AuthWindow>
  );
}
