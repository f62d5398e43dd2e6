import type { ReactNode } from "react";

import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";

export interface FileOfferProps {
  title: string;
  /** What will come of it, and that nobody has to. */
  description: string;
  action: string;
  busyLabel: string;
  isBusy: boolean;
  problem: string | null;
  onStart: () => void;
  /** What follows once the file has been read, in place of the button. */
  children: ReactNode;
  "data-testid"?: string | undefined;
}

/** Offers to make more of a file than a stored file. */
export function FileOffer(props: FileOfferProps) {
  const { title, description, action, busyLabel, isBusy, problem, onStart, children } = props;
  return (
    <section className="read-section read-offer" data-testid={props["data-testid"]}>
      <h2 className="read-heading">{title}</h2>
      <p className="hvk-text">{description}</p>
      {children || (
        <>
          <Button busy={isBusy} busyLabel={busyLabel} onClick={onStart}>
            {action}
          </Button>
          {problem && (
            <SeverityNotice severity="danger" live>
              {problem}
            </SeverityNotice>
          )}
        </>
      )}
    </section>
  );
}
