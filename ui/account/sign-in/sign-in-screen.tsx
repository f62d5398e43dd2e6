/*
 * Signs a person in with address and password, once WhenSignInIsPossible lets the form appear. A
 * submit checks both fields, sends them through useAccountRequest and hands the accepted answer to
 * enter. A refusal shows up as a notice above the form, save for an unverified address, which
 * swaps the form for the step that confirms it.
 */
import { useState } from "react";

import { authErrorMessage } from "../../../common/account/auth-errors.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { useAccountStore } from "../account-store.ts";
import { AuthHeading, AuthModeSwitch, AuthWindow } from "../parts/auth-window.tsx";
import { AccountForm, emailError, EmailField, PasswordField } from "../parts/fields.tsx";
import { AuthTroublePanel, FailureNotice, InlineAlert } from "../parts/notices.tsx";
import { useAccountRequest } from "../use-account-request.ts";
import { ConfirmAddressStep } from "./confirm-address-step.tsx";
import { useEnter, useTypedEmail } from "./entering.ts";
import { WhenSignInIsPossible } from "./status-screens.tsx";

export function SignInScreen() {
  return (
    <WhenSignInIsPossible>
      <AuthWindow topStrip footer={<AuthTroublePanel />}>
        <SignInForm />
      </AuthWindow>
    </WhenSignInIsPossible>
  );
}

function SignInForm() {
  const [email, setEmail] = useTypedEmail();
  const [password, setPassword] = useState("");
  const [attempted, setAttempted] = useState(false);
  const { isBusy, failure, send, forgetFailure } = useAccountRequest();
  const wasRevoked = useAccountStore((account) => account.session.status === "revoked");
  const enter = useEnter();
  // Worked out on every render, but shown only after the first attempt. The trim serves the check
  // for emptiness alone: a password of three blanks is refused, while one with a blank at its end
  // is sent as typed.
  const errors = { email: emailError(email), password: password.trim() ? undefined : "Type your password." };

  async function submit(): Promise<void> {
    setAttempted(true);
    // Either message stops the request; the password's is looked at only when the address has
    // none.
    if (errors.email ?? errors.password) return;
    const answer = await send(() => bridge().accountSignIn(email.trim(), password));
    if (answer?.ok) await enter(answer.value);
  }

  // SignInForm stays mounted while this step is shown, so address and password are kept in its
  // state. Going back forgets the failure, and the form returns with both still filled in.
  if (failure?.code === "email-not-verified")
    return <ConfirmAddressStep email={email.trim()} onBack={forgetFailure} />;
  return (
    <>
      <AuthHeading title="Welcome back" />
      <AuthModeSwitch mode="sign-in" />
      {wasRevoked && !attempted && <InlineAlert tone="info" title={authErrorMessage("session-revoked")} />}
      <FailureNotice failure={failure} title="You were not signed in" onRetry={submit} />
      <AccountForm label="Sign in" onSubmit={submit}>
        <EmailField
          value={email}
          onChange={setEmail}
          error={attempted ? errors.email : undefined}
          readOnly={isBusy}
          autoFocus
        />
        <PasswordField
          value={password}
          onChange={setPassword}
          error={attempted ? errors.password : undefined}
          readOnly={isBusy}
          aside={<a href={`#${ACCOUNT_ROUTES.forgot}`}>Forgotten it?</a>}
        />
        <div className="hvk-actions">
          <Button type="submit" look="primary" busy={isBusy} busyLabel="Signing in…">
            Sign in
          </Button>
          <LinkButton look="quiet" href={`#${ACCOUNT_ROUTES.code}`}>
            Email me a code instead
          </LinkButton>
        </div>
      </AccountForm>
    </>
  );
}
