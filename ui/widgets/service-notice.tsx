import type { ReactNode } from "react";
import { Icon, type IconName } from "./icon.tsx";
import { LinkButton } from "./link-button.tsx";
import { RetryButton } from "./retry-button.tsx";
import { type Severity, SeverityNotice } from "./severity-notice.tsx";

/** Name the first that holds. */
export type ServiceAbsence = "not-configured" | "signed-out" | "unreachable";

const SIGNS: Record<ServiceAbsence, IconName> = {
  "not-configured": "unplug",
  "signed-out": "log-in",
  unreachable: "cloud-off",
};

/** What it means for the person, and what they can do. */
export const NOT_CONFIGURED_HELP =
  "This copy was made without Tavro’s online services. Install a released Tavro to use them.";

export interface ServiceNoticeProps {
  why: ServiceAbsence;
  /** What is so: "Sign in to send feedback." */
  children: ReactNode;
  /** What works all the same: "Your installed packs work as before." */
  stillWorks?: string | undefined;
  /** Offered while the service cannot be reached. */
  onRetry?: (() => unknown) | undefined;
  /** A feature's own tone and button take the place of the usual ones; null is no button. */
  severity?: Severity | undefined;
  action?: ReactNode;
  "data-testid"?: string | undefined;
}

/** Stands once, above the part of a screen that needs a service which is away. */
export function ServiceNotice(props: ServiceNoticeProps) {
  const { why, children, stillWorks, severity = "info", action = usualAction(props) } = props;
  return (
    <SeverityNotice
      severity={severity}
      glyph={<Icon name={SIGNS[why]} />}
      actions={action}
      live
      data-testid={props["data-testid"] ?? "service-notice"}
    >
      {children}
      {stillWorks && ` ${stillWorks}`}
      {why === "not-configured" && ` ${NOT_CONFIGURED_HELP}`}
    </SeverityNotice>
  );
}

function usualAction({ why, onRetry }: ServiceNoticeProps): ReactNode {
  if (why === "signed-out")
    return (
      <LinkButton size="small" href="#/account">
        Sign in
      </LinkButton>
    );
  return why === "unreachable" && onRetry && <RetryButton className="hvk-button--small" onRetry={onRetry} />;
}
