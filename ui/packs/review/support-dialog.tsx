/*
 * Asks how to handle the support files of a pack before it is installed. The answers are local
 * state, edited through the shared choices component, and are turned into the choices for the core
 * only when Install is pressed. The dialog starts nothing by itself: the parent supplies the busy
 * flag and the handlers for installing and cancelling.
 */
import { useState } from "react";

import type { PackSupportChoices, PackSupportPlan } from "../../../common/packs/support.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { KEEP_EVERYTHING, supportChoicesOf } from "./support-answers.ts";
import { SupportChoices } from "./support-choices.tsx";

export interface SupportDialogProps {
  plan: PackSupportPlan;
  packName: string;
  isBusy: boolean;
  onInstall: (choices: PackSupportChoices) => void;
  onCancel: () => void;
}

export function SupportDialog({ plan, packName, isBusy, onInstall, onCancel }: SupportDialogProps) {
  // Holds only what the person has set. A type missing from the map falls back to its usual
  // answer, both on screen and in the choices sent.
  const [answers, setAnswers] = useState(KEEP_EVERYTHING);
  // While the install runs, onClose is undefined and Cancel is disabled, so the dialog can't be
  // dismissed halfway through.
  return (
    <AppDialog
      wide
      eyebrow="Install pack"
      title={packName}
      onClose={isBusy ? undefined : onCancel}
      data-testid="pack-support-ask"
      actions={
        <>
          <Button look="quiet" disabled={isBusy} onClick={onCancel} data-testid="pack-support-cancel">
            Cancel
          </Button>
          <Button
            look="primary"
            busy={isBusy}
            busyLabel="Installing…"
            onClick={() => onInstall(supportChoicesOf(plan, answers))}
            data-testid="pack-support-install"
          >
            Install
          </Button>
        </>
      }
    >
      <DialogText>
        {`This pack brings its own entry types${plan.calendar ? " and calendar" : ""}. Here is what changes. Nothing is written until you press Install.`}
      </DialogText>
      <div className="hvk-dialog__form">
        <SeverityNotice severity="info" glyph={<Icon name="shield" />}>
          <strong>Nothing you have made is replaced unless you choose it.</strong> Keep mine is chosen for
          each one below.
        </SeverityNotice>
        <SupportChoices plan={plan} answers={answers} onChange={setAnswers} />
      </div>
    </AppDialog>
  );
}
