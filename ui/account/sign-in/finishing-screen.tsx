/** Shows what came of a mail's link or of a typed code. */
import { useState } from "react";
import { Navigate, useLocation } from "react-router";

import type { AuthCallbackAction, AuthCallbackOutcome } from "../../../common/account/account.ts";
import { LinkButton } from "../../widgets/link-button.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { isSignInProblem } from "../failure-texts.ts";
import { EmailChangeCodes } from "../page/email-change.tsx";
import { AuthHeading, AuthWindow, BackToTavro } from "../parts/auth-window.tsx";
import { AccountProblemNotice, LocalWorkNote } from "../parts/notices.tsx";
import { BlockingState, DetailsDisclosure, ResolvedSummary, StatusGlyph } from "../parts/status-pieces.tsx";

/**
 * Picks the one member of the outcome union with the given status, so each part below receives
 * just the fields that belong to its case.
 */
type Outcome<Status> = Extract<AuthCallbackOutcome, { status: Status }>;

/**
 * The wording and the way onward for each action. A finished action uses only "done"; a failed one
 * uses "doing" for what was interrupted, and "again" with its route for the button. The full
 * Record makes a new action a compile error until it has its texts.
 */
const ACTIONS: Record<
  AuthCallbackAction,
  { doing: string; done: string; again: string; againRoute: string }
> = {
  confirm: {
    doing: "Confirming your address",
    done: "Your address is confirmed.",
    again: "Go to your account",
    againRoute: ACCOUNT_ROUTES.home,
  },
  recovery: {
    doing: "Resetting your password",
    done: "You are signed in.",
    again: "Ask for a new code",
    againRoute: ACCOUNT_ROUTES.forgot,
  },
  "email-change": {
    doing: "Changing your address",
    done: "Your address has changed.",
    again: "Go to your account",
    againRoute: ACCOUNT_ROUTES.security,
  },
};

/**
 * Picks the view by the status of the outcome carried in the router's navigation state, so whoever
 * navigates here has to put it there.
 */
export function FinishingScreen() {
  // The key differs for each navigation. Used as React key of the window, it builds the content
  // anew when a second outcome arrives while this screen is open, so no state from the first one
  // remains.
  const { state, key } = useLocation();
  const outcome = (state as { outcome?: AuthCallbackOutcome } | null)?.outcome;
  // Opened without an outcome, there is nothing to show. Replacing the history entry keeps the
  // back button from landing here and being redirected again.
  if (!outcome) return <Navigate to={ACCOUNT_ROUTES.home} replace />;
  return (
    <AuthWindow
      key={key}
      topStrip
      wide={outcome.status === "confirmation-pending"}
      footer={<LocalWorkNote />}
    >
      {outcome.status === "signed-in" && <Finished outcome={outcome} />}
      {outcome.status === "confirmation-pending" && <HalfConfirmed />}
      {outcome.status === "failed" && <Failed outcome={outcome} />}
      {outcome.status === "rejected" && (
        <BlockingState
          glyph="◌"
          title="Tavro could not use that link."
          text="It is not a link from one of our emails, or part of it is missing. Nothing has changed. You can type the email’s code instead."
          actions={<BackToTavro look="primary" />}
        />
      )}
    </AuthWindow>
  );
}

/**
 * The row with the address is left out when the identity has no email.
 */
function Finished({ outcome: { action, identity } }: { outcome: Outcome<"signed-in"> }) {
  return (
    <>
      <StatusGlyph kind="ok" label="Done" glyph="✓" />
      <AuthHeading title={ACTIONS[action].done} />
      {identity.email && <ResolvedSummary rows={[{ k: "Signed in as", v: identity.email }]} />}
      <div className="hvk-actions">
        <BackToTavro look="primary">Carry on</BackToTavro>
        <LinkButton href={`#${ACCOUNT_ROUTES.home}`}>Open your account</LinkButton>
      </div>
    </>
  );
}

/** The sentence in the link is not shown: anybody can write one. */
function HalfConfirmed() {
  // Reached when one of the two addresses is confirmed and the other is not, so the code form is
  // offered right here instead of a way out.
  return (
    <>
      <StatusGlyph kind="warn" label="One step to go" glyph="◷" />
      <AuthHeading title="One more to go.">
        We wrote to both your old and your new address. Your address changes once the other one is confirmed
        too.
      </AuthHeading>
      <EmailChangeCodes />
    </>
  );
}

/**
 * A sign-in problem gets a short line such as "Resetting your password was not finished.", with
 * the explanation left to the notice below it. Other codes get the advice in text and no notice.
 */
function Failed({ outcome: { action, code, message } }: { outcome: Outcome<"failed"> }) {
  // Taken once, when the failure first appears. A plain new Date() in the body would move on with
  // each render, and the time a person quotes would no longer be that of the failure.
  const [time] = useState(() => new Date());
  const { doing, again, againRoute } = ACTIONS[action];
  // Only for a rate limit is the message from the outcome shown. Other codes get a fixed sentence,
  // as does a sign-in problem, which does not use this text at all.
  const text =
    code === "rate-limited"
      ? message
      : "It may have expired or been used already, or it was asked for on another computer. Please request a new one.";
  return (
    <>
      <BlockingState
        glyph="◌"
        title="That link did not work."
        text={isSignInProblem(code) ? `${doing} was not finished.` : text}
      />
      {isSignInProblem(code) && <AccountProblemNotice code={code} />}
      <div className="hvk-actions">
        <LinkButton look="primary" href={`#${againRoute}`}>
          {again}
        </LinkButton>
      </div>
      <DetailsDisclosure operation={doing} time={time} />
    </>
  );
}
