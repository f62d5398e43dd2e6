import type { ReactNode } from "react";

/** What can be done with the things that are chosen; floats at the bottom of their list. */
export function SelectionDock(props: {
  children: ReactNode;
  actions: ReactNode;
  "data-testid"?: string | undefined;
}) {
  return (
    <div className="hvk-selection" role="region" aria-label="Selection" data-testid={props["data-testid"]}>
      <span>{props.children}</span>
      {props.actions}
    </div>
  );
}
