import type { ReactNode } from "react";
import { Button } from "./button.tsx";
import { Icon, type IconName } from "./icon.tsx";

export interface EmptyStateProps {
  icon: IconName;
  /** What is missing: "No maps yet". */
  title: string;
  body?: ReactNode;
  action?: { label: string; onClick: () => void; "data-testid"?: string | undefined } | undefined;
  "data-testid"?: string | undefined;
}

/** How a button begins that makes something. On any other a plus would promise the same. */
const MAKES_SOMETHING = /^(New|Add|Make|Prepare) /;

export function EmptyState({ icon, title, body, action, "data-testid": testId }: EmptyStateProps) {
  return (
    <div className="hvk-empty" data-testid={testId}>
      <Icon name={icon} size={22} />
      <h2 className="hvk-heading">{title}</h2>
      {body && <p className="hvk-text">{body}</p>}
      {action && (
        <div className="hvk-actions">
          <Button look="primary" onClick={action.onClick} data-testid={action["data-testid"]}>
            {MAKES_SOMETHING.test(action.label) && <Icon name="plus" size={15} />}
            {action.label}
          </Button>
        </div>
      )}
    </div>
  );
}
