/** The two ways in without a password: ask for a mail, then type its code. Neither tells whether an address is known. */
import { useState } from "react";
import { useNavigate } from "react-router";

import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { AuthHeading, AuthWindow } from "../parts/auth-window.tsx";
import { type AcceptedOutcome, EmailCodeForm } from "../parts/email-code-form.tsx";
import { AccountForm, emailError, EmailField } from "../parts/fields.tsx";
import { AuthTroublePanel, FailureNotice } from "../parts/notices.tsx";
import { showOutcome } from "../use-account-boot.ts";
import { useAccountRequest } from "../use-account-request.ts";
import { OtherAddressButton } from "./confirm-address-step.tsx";
import { useEnter, useTypedEmail } from "./entering.ts";
import { ResetSteps } from "./reset-steps.tsx";
import { WhenSignInIsPossible } from "./status-screens.tsx";

/**
 * Both texts for after the mail stay conditional, since a successful answer is no proof that the
 * address has an account. MailedCodeScreen shows them once a request has succeeded, and the ones
 * for before until then.
 */
const WAYS = {
  "sign-in": {
    title: "Sign in with a code",
    before: "We will email you a code to type here. You need no password for this.",
    after: "If that address has an account, a code is on its way to it.",
    submitLabel: "Sign in",
    // Wrapped in a function so that the bridge is looked up at each request, not when this module
    // loads.
    ask: (email: string) => bridge().accountSendSignInCode(email),
  },
  recovery: {
    title: "Set a new password",
    before: "We will email you a code. Type it here, then choose a new password.",
    after:
      "If that address has an account, a code is on its way to it. Type it here, or open the email’s link on this computer.",
    submitLabel: "Continue",
    ask: (email: string) => bridge().accountRequestPasswordReset(email),
  },
};

export const SignInCodeScreen = () => <MailedCodeScreen purpose="sign-in" />;
export const ForgotPasswordScreen = () => <MailedCodeScreen purpose="recovery" />;

/**
 * Holds both steps in one component: mailedTo is null while the address is being asked for, and a
 * string once a mail was requested. The progress of a reset follows it from step 0 to step 1; step
 * 2 belongs to the screen that sets the password.
 */
function MailedCodeScreen({ purpose }: { purpose: keyof typeof WAYS }) {
  const way = WAYS[purpose];
  const [email, setEmail] = useTypedEmail();
  const [attempted, setAttempted] = useState(false);
  // Keeps the address that the request was made with, without its surrounding blanks. Sending
  // again and checking the code both use this one, so neither depends on the state of the field.
  const [mailedTo, setMailedTo] = useState<string | null>(null);
  const { isBusy, failure, send } = useAccountRequest();
  const navigate = useNavigate();
  const enter = useEnter();

  async function submit(): Promise<void> {
    setAttempted(true);
    // The attempt is noted before this check, so that a refused address shows its error at the
    // field. Until the first attempt the field stays without one.
    if (emailError(email) !== undefined) return;
    // Moves on only when the answer is ok. After a failed request mailedTo stays null, so the
    // address remains on screen below the notice, whose retry runs submit again.
    if ((await send<unknown>(() => way.ask(email.trim())))?.ok) setMailedTo(email.trim());
  }

  // A sign-in code that was accepted enters with the identity it brought. Every other outcome goes
  // to showOutcome, and so does each one of a recovery, even when it signs the person in.
  function finish(outcome: AcceptedOutcome): void {
    if (purpose === "sign-in" && outcome.status === "signed-in") void enter(outcome.identity);
    else showOutcome(outcome, navigate);
  }

  return (
    <WhenSignInIsPossible>
      <AuthWindow topStrip footer={<AuthTroublePanel />}>
        <AuthHeading title={way.title}>{mailedTo === null ? way.before : way.after}</AuthHeading>
        {purpose === "recovery" && <ResetSteps active={mailedTo === null ? 0 : 1} isBusy={isBusy} />}
        <FailureNotice failure={failure} title="No code was sent" onRetry={submit} />
        {mailedTo === null ? (
          <AccountForm label={way.title} onSubmit={submit}>
            <EmailField
              value={email}
              onChange={setEmail}
              error={attempted ? emailError(email) : undefined}
              readOnly={isBusy}
              autoFocus
            />
            <div className="hvk-actions">
              <Button type="submit" look="primary" busy={isBusy} busyLabel="Sending…">
                Email me a code
              </Button>
              <LinkButton look="quiet" href={`#${ACCOUNT_ROUTES.home}`}>
                Back to signing in
              </LinkButton>
            </div>
          </AccountForm>
        ) : (
          <>
            <EmailCodeForm
              email={mailedTo}
              purpose={purpose}
              submitLabel={way.submitLabel}
              autoFocus
              onResend={() => way.ask(mailedTo)}
              onOutcome={finish}
            />
            <OtherAddressButton onClick={() => setMailedTo(null)} />
          </>
        )}
      </AuthWindow>
    </WhenSignInIsPossible>
  );
}
