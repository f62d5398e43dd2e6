/*
 * Shows the form for a new account and carries it through to a signed-in person or to a mailed
 * code. The form is rendered inside a gate, WhenSignInIsPossible. Submitting checks the input here
 * first, then sends it, and the status in the answer decides between entering at once and the step
 * that confirms the address. The typed email is shared with other sign-in screens, while the rest
 * of the form lives only as long as this component.
 */
import { useState } from "react";

import { MARKETING_CONSENT_WORDING } from "../../../common/account/news-consent.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { AuthHeading, AuthModeSwitch, AuthWindow } from "../parts/auth-window.tsx";
import { AccountForm, emailError, EmailField, NewPasswordField } from "../parts/fields.tsx";
import { AuthTroublePanel, FailureNotice } from "../parts/notices.tsx";
import { isAcceptablePassword } from "../password-rules.ts";
import { useAccountRequest } from "../use-account-request.ts";
import { ConfirmAddressStep } from "./confirm-address-step.tsx";
import { useEnter, useTypedEmail } from "./entering.ts";
import { WhenSignInIsPossible } from "./status-screens.tsx";

export function CreateAccountScreen() {
  return (
    <WhenSignInIsPossible>
      <AuthWindow topStrip footer={<AuthTroublePanel />}>
        <CreateAccountForm />
      </AuthWindow>
    </WhenSignInIsPossible>
  );
}

function CreateAccountForm() {
  const [email, setEmail] = useTypedEmail();
  const [password, setPassword] = useState("");
  const [wantsNews, setWantsNews] = useState(false);
  const [attempted, setAttempted] = useState(false);
  // Null while the form is showing. An address here switches the component to the confirmation
  // step.
  const [mailedTo, setMailedTo] = useState<string | null>(null);
  const { isBusy, failure, send } = useAccountRequest();
  const enter = useEnter();

  async function submit(): Promise<void> {
    // Set before the check, so that a refused attempt makes the fields show their errors.
    setAttempted(true);
    if (emailError(email) !== undefined || !isAcceptablePassword(password)) return;
    // The check above ignores spaces around the address, so they have to be removed here before it
    // is sent.
    const answer = await send(() => bridge().accountSignUp(email.trim(), password, wantsNews));
    // Covers both a missing answer and a refusal. The form keeps what was typed, so a retry sends
    // the current input again.
    if (!answer?.ok) return;
    // An active account comes with an identity and can be entered straight away. With the other
    // status the address from the answer, not the typed one, goes to the confirmation step.
    if (answer.value.status === "active") await enter(answer.value.identity);
    else setMailedTo(answer.value.email);
  }

  // Stands after all the hooks, which must run in the same order on each render. Because the
  // component stays mounted, going back finds the password and the tick box as they were.
  if (mailedTo !== null) return <ConfirmAddressStep email={mailedTo} onBack={() => setMailedTo(null)} />;
  return (
    <>
      <AuthHeading title="Create your account" />
      <AuthModeSwitch mode="create" />
      <FailureNotice failure={failure} title="No account was created" onRetry={submit} />
      <AccountForm label="Create account" onSubmit={submit}>
        <EmailField
          value={email}
          onChange={setEmail}
          error={attempted ? emailError(email) : undefined}
          readOnly={isBusy}
          autoFocus
        />
        <NewPasswordField value={password} onChange={setPassword} attempted={attempted} readOnly={isBusy} />
        <TickBox checked={wantsNews} onChange={setWantsNews}>
          <span>
            {MARKETING_CONSENT_WORDING.label}
            <span className="hvk-note hvk-line">{MARKETING_CONSENT_WORDING.description}</span>
          </span>
        </TickBox>
        <div className="hvk-actions">
          <Button type="submit" look="primary" busy={isBusy} busyLabel="Creating your account…">
            Create account
          </Button>
        </div>
      </AccountForm>
    </>
  );
}
