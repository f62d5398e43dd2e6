import { Button } from "./button.tsx";
import { SeverityNotice } from "./severity-notice.tsx";

export interface ChangedElsewhereProps {
  /** What was being edited, such as "This variable". */
  what: string;
  /** Absent when it was removed there, and so there is nothing to show. */
  onShowSaved?: (() => void) | undefined;
  /** Lets the next save replace what was saved elsewhere. */
  onKeepMine: () => void;
}

/** Another program or another person was quicker. Nothing was saved, and nobody's words go unless the person says so. */
export function ChangedElsewhere({ what, onShowSaved, onKeepMine }: ChangedElsewhereProps) {
  return (
    <SeverityNotice
      severity="danger"
      live
      actions={
        <>
          {onShowSaved && (
            <Button size="small" onClick={onShowSaved}>
              Show what is saved
            </Button>
          )}
          <Button size="small" onClick={onKeepMine}>
            Keep mine
          </Button>
        </>
      }
    >
      {what} was {onShowSaved ? "changed" : "removed"} elsewhere since you opened it. Nothing was saved.
    </SeverityNotice>
  );
}
