/*
 * Takes a code that was mailed to one address, has it checked over the bridge and hands only an
 * accepted outcome to the caller. The form draws what useEmailCode holds: the typed text and two
 * separate requests, one for the check and one for the resend. Starting either clears the messages
 * of the other, so the person reads about the latest step only.
 */
import { useState } from "react";

import type { AuthCallbackOutcome, EmailCodePurpose } from "../../../common/account/account.ts";
import { type AuthAnswer, authFailure } from "../../../common/account/auth-errors.ts";
import { normaliseEmailCode } from "../../../common/account/typed-codes.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { Button, type ButtonLook } from "../../widgets/button.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { codeCheckFailureText } from "../failure-texts.ts";
import { useAccountRequest } from "../use-account-request.ts";
import { AccountField, AccountForm } from "./fields.tsx";
import { FailureNotice, InlineAlert } from "./notices.tsx";

/**
 * The outcomes that count as success. "failed" and "rejected" are turned into failures before they
 * could reach onOutcome.
 */
export type AcceptedOutcome = Extract<AuthCallbackOutcome, { status: "signed-in" | "confirmation-pending" }>;

interface EmailCodeFormProps {
  email: string;
  purpose: EmailCodePurpose;
  submitLabel: string;
  look?: ButtonLook;
  autoFocus?: boolean;
  /**
   * Only whether the answer is ok matters to the form; its value is not looked at, hence the
   * unknown.
   */
  onResend: () => Promise<AuthAnswer<unknown>>;
  /** Hears only of a code that was accepted; the form explains the others itself. */
  onOutcome: (outcome: AcceptedOutcome) => void;
}

export function EmailCodeForm(props: EmailCodeFormProps) {
  const { email, submitLabel, look = "primary", autoFocus = false } = props;
  const { code, setCode, isMistyped, wasResent, check, resend, submit, sendAgain } = useEmailCode(props);
  return (
    <AccountForm label={`Code for ${email}`} onSubmit={submit}>
      {check.failure && <InlineAlert {...codeCheckFailureText(check.failure.code)} />}
      <FailureNotice failure={resend.failure} title="No new code was sent" />
      {wasResent && (
        <InlineAlert tone="info" title="A new code is on its way" body="The earlier one no longer works." />
      )}
      <AccountField
        label={`Code sent to ${email}`}
        error={isMistyped ? "Type the digits from the email. There are at least six." : undefined}
      >
        {(control) => (
          <TextInput
            {...control}
            className="account-code"
            value={code}
            onChange={setCode}
            inputMode="numeric"
            autoComplete="one-time-code"
            autoFocus={autoFocus}
            readOnly={check.isBusy}
          />
        )}
      </AccountField>
      <div className="hvk-actions">
        <Button type="submit" look={look} busy={check.isBusy} busyLabel="Checking…">
          {submitLabel}
        </Button>
        <Button look="quiet" busy={resend.isBusy} busyLabel="Sending…" onClick={() => void sendAgain()}>
          Send a new code
        </Button>
      </div>
    </AccountForm>
  );
}

function useEmailCode({ email, purpose, onResend, onOutcome }: EmailCodeFormProps) {
  const [code, setCode] = useState("");
  const [attempted, setAttempted] = useState(false);
  const [wasResent, setResent] = useState(false);
  // Two requests, so that checking and resending each have their own busy state and failure, and
  // only the button that was pressed shows as busy.
  const check = useAccountRequest();
  const resend = useAccountRequest();
  const isCode = normaliseEmailCode(code) !== null;

  // Translates the outcome into the answer that check.send works with. A "failed" outcome brings
  // its own code, while "rejected" is reported as "unknown". Once these two are gone, the type is
  // narrowed to the accepted ones.
  async function verify(): Promise<AuthAnswer<AcceptedOutcome>> {
    const outcome = await bridge().accountVerifyEmailCode(email, code, purpose);
    if (outcome.status === "rejected") return authFailure("unknown");
    return outcome.status === "failed" ? authFailure(outcome.code) : { ok: true, value: outcome };
  }

  async function submit(): Promise<void> {
    setAttempted(true);
    setResent(false);
    resend.forgetFailure();
    // Text that is no code never reaches the bridge. The answer is then null, onOutcome is not
    // called, and the hint under the field explains why, because attempted is already set.
    const answer = isCode ? await check.send(verify) : null;
    if (answer?.ok) onOutcome(answer.value);
  }

  async function sendAgain(): Promise<void> {
    setResent(false);
    check.forgetFailure();
    // When the resend fails, the typed text stays, since no new code has replaced the one it came
    // from.
    if (!(await resend.send(onResend))?.ok) return;
    setResent(true);
    // Reset together with the text. Otherwise the emptied field would at once be marked as
    // mistyped.
    setAttempted(false);
    setCode("");
  }

  // The hint is derived and not stored, so it goes as soon as the text becomes a valid code,
  // without another submit.
  return { code, setCode, isMistyped: attempted && !isCode, wasResent, check, resend, submit, sendAgain };
}
