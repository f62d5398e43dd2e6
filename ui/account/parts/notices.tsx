/*
 * Turns failed account requests into notices and holds the standing help texts around signing in.
 * A failure enters at FailureNotice, which sends sign-in problems to AccountProblemNotice and
 * words the others itself. Both end in InlineAlert, which sets the severity and the role for
 * screen readers. The help panel and the note on local work take no failure. Nothing here keeps
 * state, so a notice disappears once its caller passes a null failure.
 */
import type { ReactNode } from "react";

import type { AuthErrorCode, AuthFailure } from "../../../common/account/auth-errors.ts";
import { SUPPORT_EMAIL, SUPPORT_SITE } from "../../../common/maker.ts";
import { bridgeIfPresent } from "../../bridge/devadidov.ts";
import { Button } from "../../widgets/button.tsx";
import { LinkButton } from "../../widgets/link-button.tsx";
import { RetryButton } from "../../widgets/retry-button.tsx";
import { type Severity, SeverityNotice } from "../../widgets/severity-notice.tsx";
import { ACCOUNT_ROUTES } from "../account-routes.ts";
import { isSignInProblem, type NoticeTone, refusalText, signInProblemText } from "../failure-texts.ts";

/**
 * Typed as a full Record, so a new tone does not compile until it has a severity.
 */
const SEVERITIES: Record<NoticeTone, Severity> = { info: "info", warning: "warn", error: "danger" };

interface InlineAlertProps {
  tone: NoticeTone;
  title: string;
  body?: ReactNode;
  live?: boolean;
  /** Stands under the text. */
  children?: ReactNode;
}

/**
 * Only a live error gets the role "alert", which interrupts a screen reader. Other combinations
 * get "status", which waits for a pause. A caller that shows an error as part of the page from the
 * start can pass live as false.
 */
export function InlineAlert({ tone, title, body, live = true, children }: InlineAlertProps) {
  return (
    <div role={live && tone === "error" ? "alert" : "status"}>
      <SeverityNotice severity={SEVERITIES[tone]} className="account-alert">
        <strong>{title}</strong>
        {body && <p>{body}</p>}
        {children}
      </SeverityNotice>
    </div>
  );
}

interface AccountProblemNoticeProps {
  code: AuthErrorCode;
  onRetry?: (() => unknown) | undefined;
  extraBody?: string;
}

export function AccountProblemNotice({ code, onRetry, extraBody }: AccountProblemNoticeProps) {
  // The same reference is shown to the person, set as a data attribute and passed on when they
  // contact support, so that all three agree.
  const { title, body, reference } = signInProblemText(code);
  const text = <span data-reference={reference}>{extraBody ? `${body} ${extraBody}` : body}</span>;
  return (
    <InlineAlert tone="warning" title={title} body={text}>
      <div className="hvk-actions">
        {onRetry && <RetryButton className="hvk-button--small" onRetry={onRetry} />}
        <Button size="small" onClick={() => void bridgeIfPresent()?.contactSupport(reference)}>
          Contact support
        </Button>
        <span className="hvk-note">Reference {reference}</span>
      </div>
    </InlineAlert>
  );
}

interface FailureNoticeProps {
  failure: AuthFailure | null;
  /** What did not happen. */
  title: string;
  onRetry?: () => unknown;
}

/**
 * Chooses the notice by the kind of failure. The title is used only for refusals, because a
 * sign-in problem brings its own, and onRetry only for sign-in problems, because the refusal
 * notice has no retry button. A caller can therefore pass both without looking at the code first.
 */
export function FailureNotice({ failure, title, onRetry }: FailureNoticeProps) {
  if (!failure) return null;
  if (isSignInProblem(failure.code)) return <AccountProblemNotice code={failure.code} onRetry={onRetry} />;
  return <InlineAlert tone="error" title={title} body={refusalText(failure)} />;
}

export function AuthTroublePanel() {
  return (
    <details className="account-trouble">
      <summary>Trouble signing in?</summary>
      <ul>
        <li>
          <strong>Forgotten your password?</strong>{" "}
          <LinkButton look="link" href={`#${ACCOUNT_ROUTES.forgot}`}>
            Set a new one with a code
          </LinkButton>
        </li>
        <li>
          <strong>No code in your inbox?</strong> It can take a minute or two. Check your spam folder, then
          send yourself a new one from the same screen.
        </li>
        <li>
          <strong>Offline?</strong> Signing in needs a connection for a moment. Your worlds do not.
        </li>
      </ul>
      <p className="hvk-note">
        Still stuck? Email <a href={`mailto:${SUPPORT_EMAIL}`}>{SUPPORT_EMAIL}</a> or visit{" "}
        <a href={`https://${SUPPORT_SITE}`} target="_blank" rel="noreferrer noopener">
          the support page
        </a>
        .
      </p>
    </details>
  );
}

/**
 * Children replace the standard text completely. Only null or undefined brings the standard text
 * back, so an empty string leaves an empty paragraph.
 */
export function LocalWorkNote({ children }: { children?: ReactNode }) {
  return (
    <p className="hvk-note account-local-note">
      {children ?? (
        <>
          <strong>Your worlds are files on this disk.</strong> Once this computer has signed in, Tavro opens,
          edits and exports them with no connection, whatever this page says.
        </>
      )}
    </p>
  );
}
