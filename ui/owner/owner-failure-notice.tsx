/*
 * Turns an OwnerFailure into one of three notices, testing for the missing second step first, then
 * for an access check that could not be made; whatever is left shows its own message as a danger.
 */
import { isAuthorityUnavailable, type OwnerFailure } from "../../common/owner/failures.ts";
import { isTwoStepFailure } from "../account/owner-operation.ts";
import { RetryButton } from "../widgets/retry-button.tsx";
import { SeverityNotice } from "../widgets/severity-notice.tsx";

export function OwnerFailureNotice({ failure, onRetry }: { failure: OwnerFailure; onRetry?: () => unknown }) {
  // Without onRetry this is undefined, and the notices that take it as their actions show no
  // button. The two-step notice takes none even when onRetry is given, since its way on is to set
  // up the second step.
  const retry = onRetry && <RetryButton className="hvk-button--small" onRetry={onRetry} />;
  return (
    <div role="status">
      {isTwoStepFailure(failure) ? (
        <SeverityNotice severity="info">
          <strong className="hvk-line">Turn on two-step sign-in to use the Owner Console</strong>
          Nothing was done. The console needs a code from an authenticator app as well as your usual sign-in.
        </SeverityNotice>
      ) : isAuthorityUnavailable(failure) ? (
        <SeverityNotice severity="info" actions={retry}>
          <strong className="hvk-line">Tavro could not check platform access just now</strong>
          {failure.message} Nothing has changed about your access, and nothing was done to the account you
          were looking at.
        </SeverityNotice>
      ) : (
        <SeverityNotice severity="danger" actions={retry}>
          {failure.message}
        </SeverityNotice>
      )}
    </div>
  );
}
