/*
 * Asks for the second step of signing in, in one form whose submit button does one of two things.
 * The status asked for at the start tells whether the account has a verified authenticator. If
 * not, submitting enrols one and keeps the answer, which shows the picture and the key and turns
 * the same form into one that checks a code. A code that is accepted clears the owner's two-step
 * store and calls onDone. Refusals are thrown, and come back as the problem shown in the form.
 */
import { useState } from "react";

import type { MfaFailureCode, TotpEnrolment } from "../../common/account/account.ts";
import { bridge } from "../bridge/devadidov.ts";
import { Button } from "../widgets/button.tsx";
import { ServiceNotice } from "../widgets/service-notice.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { Spinner } from "../widgets/spinner.tsx";
import { TextField } from "../widgets/text-field.tsx";
import { useAttempt } from "../widgets/use-attempt.ts";
import { useOwnerTwoStepStore } from "./owner-operation.ts";
import { useAnswer } from "./page/use-answer.ts";

/**
 * Partial, because not each code has words of its own. The others get the general sentence in
 * refuse.
 */
const FAILURES: Partial<Record<MfaFailureCode, string>> = {
  "invalid-code": "A code has six digits.",
  "wrong-code": "That code was not right. Codes change every 30 seconds; type the one shown now.",
  "not-signed-in": "You are not signed in. Sign in and try again.",
};

/**
 * Returns never, so it can stand as a branch of an expression in enrol, and the compiler knows
 * that verify goes on only with a good answer.
 */
function refuse(code: MfaFailureCode): never {
  throw new Error(FAILURES[code] ?? "That did not go through. Try again in a moment.");
}

const askStatus = () => bridge().accountMfaStatus();

/** Sets up an authenticator app if the account has none, and asks for its code. */
export function TwoStepPanel({ onDone }: { onDone: () => void }) {
  const [status, askAgain] = useAnswer(askStatus);
  const [enrolment, setEnrolment] = useState<TotpEnrolment>();
  const [code, setCode] = useState("");
  const { isBusy, problem, attempt } = useAttempt();

  async function enrol(): Promise<void> {
    const answer = await bridge().accountMfaEnrol();
    setEnrolment(answer.ok ? answer.value : refuse(answer.code));
  }

  async function verify(): Promise<void> {
    // Apps often show codes in groups, so "123 456" is sent as "123456". The factor id is there
    // only after enrolling in this panel; for an authenticator set up earlier it is undefined.
    const answer = await bridge().accountMfaVerify(code.replaceAll(/\s/g, ""), enrolment?.factorId);
    if (!answer.ok) refuse(answer.code);
    // Cleared before onDone, so that whatever the caller does next no longer finds the old demand
    // for a code.
    useOwnerTwoStepStore.getState().clear();
    onDone();
  }

  // The status is not asked again after enrolling, so the enrolment counts by itself. Without it
  // the form would offer the setup once more instead of the code field.
  const hasAuthenticator = enrolment !== undefined || (status?.ok === true && status.value.hasVerifiedFactor);
  return (
    <form
      className="account-two-step"
      onSubmit={(event) => {
        // Keeps the browser from sending the form and loading the page anew, which would lose the
        // key that is shown only once.
        event.preventDefault();
        // Enter in the field submits as well as the button, so a second attempt is held off here
        // while one is running.
        if (!isBusy) void attempt(hasAuthenticator ? verify : enrol);
      }}
    >
      <h1 className="hvk-title">Two-step sign-in</h1>
      <p className="hvk-text">
        The owner’s tools need a code from an authenticator app as well as your usual sign-in.
      </p>
      {status === undefined && <Spinner>Checking your sign-in…</Spinner>}
      {status !== undefined && !status?.ok && (
        <ServiceNotice why="unreachable" onRetry={() => askAgain()}>
          Tavro could not check your sign-in.
        </ServiceNotice>
      )}
      {enrolment && (
        <>
          <img
            src={enrolment.qrCodeDataUrl}
            alt="The code to scan with your authenticator app"
            width={176}
            height={176}
          />
          <p className="hvk-note">
            Scan it, or type this key into the app. It is shown only once:{" "}
            <span className="hvk-code" data-testid="two-step-secret">
              {enrolment.secret}
            </span>
          </p>
        </>
      )}
      {hasAuthenticator && (
        <TextField
          label="Six-digit code"
          voice={false}
          autoFocus
          inputMode="numeric"
          autoComplete="one-time-code"
          value={code}
          onChange={setCode}
        />
      )}
      {problem && (
        <SeverityNotice severity="danger" live>
          {problem}
        </SeverityNotice>
      )}
      {status?.ok && (
        <div className="hvk-actions">
          <Button look="primary" type="submit" busy={isBusy} busyLabel="One moment…">
            {hasAuthenticator ? "Check the code" : "Set up an authenticator app"}
          </Button>
        </div>
      )}
    </form>
  );
}
