/*
 * Asks for the code mailed to a new address and passes the outcome on to showOutcome, together
 * with the router's navigate function. The full step adds a heading and a way back around the
 * form, while the form and the back button are also exported for use on their own.
 */
import { useNavigate } from "react-router";

import { bridge } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { AuthHeading } from "../parts/auth-window.tsx";
import { EmailCodeForm } from "../parts/email-code-form.tsx";
import { showOutcome } from "../use-account-boot.ts";

export function ConfirmAddressStep({ email, onBack }: { email: string; onBack: () => void }) {
  return (
    <>
      <AuthHeading title="Confirm your address">
        Type the code from our email, or open its link on this computer.
      </AuthHeading>
      <ConfirmAddressForm email={email} autoFocus />
      <OtherAddressButton onClick={onBack} />
    </>
  );
}

/**
 * Needs the address for two things: the code form works with it, and a resend asks for a new mail
 * to that same address.
 */
export function ConfirmAddressForm({ email, autoFocus = false }: { email: string; autoFocus?: boolean }) {
  const navigate = useNavigate();
  return (
    <EmailCodeForm
      email={email}
      purpose="confirm"
      submitLabel="Confirm address"
      autoFocus={autoFocus}
      onResend={() => bridge().accountResendVerification(email)}
      onOutcome={(outcome) => showOutcome(outcome, navigate)}
    />
  );
}

export function OtherAddressButton({ onClick }: { onClick: () => void }) {
  return (
    <div>
      <Button look="link" onClick={onClick}>
        Use a different address
      </Button>
    </div>
  );
}
