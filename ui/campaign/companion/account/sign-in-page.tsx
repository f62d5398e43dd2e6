/*
 * Shows one form that serves three steps: signing in, making an account, and typing a mailed code.
 * Submitting hands the current step to `take`, which asks the account, then shows a sentence for a
 * failure or moves on to the code where one is needed. After a sign-in or a code that worked, no
 * step is set here; the sign-in itself lives in the account, whose `facts` store this page reads.
 * What was typed is held above the steps, so a later step can use what an earlier one collected.
 */
import { type FormEvent, useState } from "react";
import { useStore } from "zustand";

import type { AuthFailure } from "../../../../common/account/auth-errors.ts";
import { MARKETING_CONSENT_WORDING } from "../../../../common/account/news-consent.ts";
import { Button } from "../../../widgets/button.tsx";
import { SeverityNotice } from "../../../widgets/severity-notice.tsx";
import { TickBox } from "../../../widgets/tick.tsx";
import { companionRefusalText } from "../client/companion-request.ts";
import { LoneScreen, TypedLine } from "../frame-parts.tsx";
import type { CompanionAccount } from "./companion-account.ts";

/**
 * The keys serve twice: they name the step on show and, in `underWay`, the request that is
 * running.
 */
const STEPS = {
  "sign-in": { heading: "Sign in to join the table", action: "Sign in", busy: "Signing in…" },
  "sign-up": { heading: "Make a Tavro account", action: "Make my account", busy: "Making it…" },
  code: { heading: "Check your email", action: "Confirm", busy: "Checking…" },
};

/** The desktop's sentences speak of worlds on this computer, and it has a page for a forgotten password. */
function sentenceOf({ code, message }: AuthFailure): string {
  // The message is kept and a way out added, because none of the three steps here is for a
  // forgotten password.
  if (code === "invalid-credentials")
    return `${message} If you have forgotten the password, choose “I have no account yet”: for an address that has one, Tavro mails you a code that signs you in.`;
  // Here the message is replaced whole, since the person is looking at a code field.
  if (code === "recovery-required")
    return "That code is wrong or has run out. Check the newest email from Tavro.";
  return code === "network-unavailable"
    ? "Tavro could not connect to sign you in. Check your internet connection, then try again."
    : message;
}

/**
 * `ended` picks the sentence at the top and `remembers` the note at the foot. Both come from the
 * store, so the wording changes by itself once the first answer about the sign-in is in.
 */
export function SignInPage({ account }: { account: CompanionAccount }) {
  const { ended, remembers } = useStore(account.facts);
  const [step, setStep] = useState<keyof typeof STEPS>("sign-in");
  const [email, setEmail] = useState("");
  // Kept after the step changes to the code: "Send a new code" signs up again with the same email
  // and password.
  const [password, setPassword] = useState("");
  const [code, setCode] = useState("");
  const [wantsNews, setWantsNews] = useState(false);
  // Holds which request runs, not merely that one does. On the code step a running "sign-up" marks
  // the button for a new code as busy, while Confirm stays as it is.
  const [underWay, setUnderWay] = useState<keyof typeof STEPS | null>(null);
  const [problem, setProblem] = useState<string | null>(null);
  const [wasSentAgain, setSentAgain] = useState(false);

  /** Answers whether it worked. */
  async function take(asked: keyof typeof STEPS): Promise<boolean> {
    // One request at a time: a press while another is under way answers false and leaves its state
    // alone.
    if (underWay) return false;
    setUnderWay(asked);
    setProblem(null);
    setSentAgain(false);
    // `ask` turns a rejected call into a failure answer, so the lines below still run and the
    // buttons come free again.
    const answer = await account.ask<object>((runtime) => {
      if (asked === "code") return runtime.browserVerifyEmailCode(email, code);
      return asked === "sign-up"
        ? runtime.browserSignUp(email, password, wantsNews)
        : runtime.browserSignIn(email, password);
    });
    setUnderWay(null);
    if (!answer.ok) setProblem(sentenceOf(answer));
    // Two ways lead to the code: a sign-up that worked, and a failure with "email-not-verified",
    // whichever step was asked. A sign-in to an unconfirmed address therefore sets the problem and
    // the step together, and the notice is read above the Confirm button.
    if (answer.ok ? asked === "sign-up" : answer.code === "email-not-verified") setStep("code");
    return answer.ok;
  }

  function submit(event: FormEvent): void {
    // Without this the browser would send the form itself and load the page anew, losing all that
    // was typed.
    event.preventDefault();
    void take(step);
  }

  // From the code step this is "sign-in", as it is from "sign-up", so the quiet button leads back.
  const otherStep = step === "sign-in" ? "sign-up" : "sign-in";
  const { heading, action, busy } = STEPS[step];
  return (
    <LoneScreen icon="log-in" heading={heading} phase="signed-out" testId="player-sign-in">
      <p className="hvk-text">
        {step === "code"
          ? `Type the code that Tavro sent to ${email.trim()}.`
          : ended
            ? companionRefusalText("unauthenticated")
            : "Your GM admits you by your Tavro account. The link alone lets nobody in."}
      </p>
      <form className="companion-form" onSubmit={submit}>
        {step === "code" ? (
          <TypedLine
            label="Code"
            value={code}
            onChange={setCode}
            inputMode="numeric"
            autoComplete="one-time-code"
            required
          />
        ) : (
          <>
            <TypedLine
              label="Email"
              type="email"
              value={email}
              onChange={setEmail}
              autoComplete="email"
              required
            />
            <TypedLine
              label="Password"
              type="password"
              value={password}
              onChange={setPassword}
              autoComplete={step === "sign-up" ? "new-password" : "current-password"}
              required
            />
          </>
        )}
        {step === "sign-up" && (
          <TickBox checked={wantsNews} onChange={setWantsNews}>
            <span>
              {MARKETING_CONSENT_WORDING.label}
              <span className="hvk-note hvk-line">{MARKETING_CONSENT_WORDING.description}</span>
            </span>
          </TickBox>
        )}
        {problem && (
          <SeverityNotice severity="danger" live>
            {problem}
          </SeverityNotice>
        )}
        <Button type="submit" look="primary" busy={underWay === step} busyLabel={busy}>
          {action}
        </Button>
        {step === "code" && (
          // Whoever signs up once more is sent another code.
          <Button busy={underWay === "sign-up"} onClick={() => void take("sign-up").then(setSentAgain)}>
            {wasSentAgain ? "A new code is on its way" : "Send a new code"}
          </Button>
        )}
        <Button
          look="quiet"
          onClick={() => {
            setStep(otherStep);
            // The sentence belonged to the step being left. Email and password stay, so they need
            // not be typed twice.
            setProblem(null);
          }}
        >
          {otherStep === "sign-up" ? "I have no account yet" : "Back to signing in"}
        </Button>
      </form>
      <p className="hvk-note">
        {remembers
          ? "This browser keeps you signed in until you sign out."
          : "You stay signed in until this page is closed or loaded again."}
      </p>
    </LoneScreen>
  );
}
