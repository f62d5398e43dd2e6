/*
 * Shows the two dialogs that change a speaker of a transcript, and sends the change to the core
 * over the bridge. Both take the same props, so the panel can keep either one in its state and
 * render it the same way. Checks and wording come from the speaker-changes module. A rename that
 * fails throws and does not reach onDone, whereas a removal reports success and failure alike
 * through onDone.
 */
import { useState } from "react";

import type { SessionTranscript, TranscriptSpeaker } from "../../../common/capture/transcript.ts";
import { bridge } from "../../bridge/devadidov.ts";
import { AppDialog, DialogText } from "../../widgets/app-dialog.tsx";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import {
  removeLinesDialog,
  removeLinesResult,
  TRANSCRIPT_FAILURES,
  validateSpeakerName,
} from "./speaker-changes.ts";

export interface SpeakerDialogProps {
  transcript: SessionTranscript;
  speaker: TranscriptSpeaker;
  /**
   * Called when the dialog has finished its work. Null means there is nothing to tell, as after a
   * rename; onDismiss is for leaving without a change.
   */
  onDone: (said: { ok: boolean; text: string } | null) => void;
  onDismiss: () => void;
}

export function RenameSpeakerDialog({
  transcript: { captureId },
  speaker,
  onDone,
  onDismiss,
}: SpeakerDialogProps) {
  const [typed, setTyped] = useState(speaker.displayName);
  // Each refusal leaves as a thrown Error with a sentence for the person, so onDone runs only once
  // the core has accepted the name.
  async function rename(): Promise<void> {
    const checked = validateSpeakerName(typed, speaker.displayName);
    if (!checked.ok) throw new Error(checked.message);
    // A rejected call is given the shape of a refusal, so one check below covers both.
    const answer = await bridge()
      .sessionCaptureRelabelSpeaker({ captureId, speakerKey: speaker.speakerKey, displayName: checked.name })
      .catch(() => ({ ok: false, reason: "unreachable" }) as const);
    if (!answer.ok) throw new Error(`The name was not changed. ${TRANSCRIPT_FAILURES[answer.reason]}`);
    onDone(null);
  }
  return (
    <FormDialog
      title="Rename this speaker"
      text="The name changes in this transcript only."
      actLabel="Rename"
      busyLabel="Renaming…"
      onAct={rename}
      onDismiss={onDismiss}
      testId="rename-speaker"
    >
      <TextField label="Name" value={typed} onChange={setTyped} voice={false} autoFocus />
    </FormDialog>
  );
}

export function RemoveLinesDialog({
  transcript: { captureId, status },
  speaker,
  onDone,
  onDismiss,
}: SpeakerDialogProps) {
  const [isBusy, setBusy] = useState(false);
  const { title, body, confirm, cancel } = removeLinesDialog(speaker.displayName, {
    isRunning: status === "recording",
  });
  // Busy is not reset here: the panel takes the dialog away in onDone, whether the removal worked
  // or not.
  async function remove(): Promise<void> {
    setBusy(true);
    const answer = await bridge()
      .sessionCaptureRemoveSpeakerSegments({ captureId, speakerKey: speaker.speakerKey })
      .catch(() => null);
    // The choice hangs on ok and not on the count, so a removal of 0 lines stays a success. A
    // refusal and a rejected call both become null.
    onDone(removeLinesResult(speaker.displayName, answer?.ok ? answer.removedSegments : null));
  }
  // While the removal runs there is no onClose and "Keep them" is disabled, so the dialog stays
  // until the answer is in.
  return (
    <AppDialog
      title={title}
      onClose={isBusy ? undefined : onDismiss}
      actions={
        <>
          <Button look="quiet" autoFocus disabled={isBusy} onClick={onDismiss}>
            {cancel}
          </Button>
          <Button look="danger-primary" busy={isBusy} onClick={() => void remove()}>
            {confirm}
          </Button>
        </>
      }
    >
      {body.map((paragraph) => (
        <DialogText key={paragraph}>{paragraph}</DialogText>
      ))}
    </AppDialog>
  );
}
