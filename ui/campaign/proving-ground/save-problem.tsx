/*
 * Shows why the table at hand could not be saved. The button passes `change` a function that
 * returns the session as it is, which is enough to queue another write.
 */
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useProvingGroundSessionStore } from "./session-store.ts";

export function SaveProblem() {
  const { saveProblem, change } = useProvingGroundSessionStore();
  if (saveProblem === null) return null;
  return (
    <SeverityNotice
      severity="danger"
      live
      actions={
        <Button size="small" onClick={() => change((session) => session)}>
          Save again
        </Button>
      }
    >
      The table was not saved. {saveProblem}
    </SeverityNotice>
  );
}
