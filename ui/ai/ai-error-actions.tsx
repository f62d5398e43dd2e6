/*
 * Turns a failure's kind and sentence into the one control that can help with it. Both components
 * take the same props: the notice shows the sentence and hands everything on to the actions, which
 * can also stand alone. The choice itself is made by aiErrorAction; here it only becomes a link, a
 * button or a report form. No state is kept, so a new kind or message changes the control on the
 * next render.
 */
import { OpenAccountLink, SignInLink } from "../account/account-links.tsx";
import { Button } from "../widgets/button.tsx";
import { ReportProblem } from "../widgets/report-problem.tsx";
import { NOT_CONFIGURED_HELP } from "../widgets/service-notice.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";
import { aiErrorAction, isNotConfigured } from "./ai-error-action.ts";

export interface AiErrorProps {
  kind?: string | null | undefined;
  message?: string | null | undefined;
  /** Begins the test ids of the controls. */
  testId: string;
  /** The place of the failure, for a report. */
  where: string;
  /**
   * Without it a failure that could be retried gets no control at all.
   */
  onRetry?: (() => void) | undefined;
}

/** The sentence of a failure, and under it the way forward. */
export function AiErrorNotice(props: AiErrorProps) {
  return (
    <SeverityNotice severity="danger" live className="ai-error" data-testid={props.testId}>
      <p>{props.message}</p>
      <AiErrorActions {...props} />
    </SeverityNotice>
  );
}

/** The way forward alone, for a screen that shows the sentence itself. */
export function AiErrorActions({ kind, message, testId, where, onRetry }: AiErrorProps) {
  const followUp = aiErrorAction(kind, message);
  if (followUp === "report") {
    // A failure without a kind still gets a report, with no details beside its message.
    const details = kind ? [`kind: ${kind}`] : [];
    return (
      <>
        {isNotConfigured(message) && <p>{NOT_CONFIGURED_HELP}</p>}
        <ReportProblem
          where={where}
          message={message ?? ""}
          details={details}
          data-testid={`${testId}-report`}
        />
      </>
    );
  }
  // Returns before the wrapper is drawn, so no empty row of actions is left under the sentence.
  if (followUp === null || (followUp === "retry" && !onRetry)) return null;
  return (
    <div className="hvk-actions">
      {followUp === "sign-in" && <SignInLink data-testid={`${testId}-sign-in`} />}
      {followUp === "confirm-email" && (
        <OpenAccountLink label="Confirm your email" data-testid={`${testId}-confirm-email`} />
      )}
      {followUp === "account" && <OpenAccountLink data-testid={`${testId}-open-account`} />}
      {followUp === "retry" && (
        <Button size="small" onClick={() => onRetry?.()} data-testid={`${testId}-retry`}>
          Try again
        </Button>
      )}
    </div>
  );
}
