/*
 * Resets the community in two stages: it first asks the service what would be removed, and then
 * shows those counts in a dialog that wants a typed phrase. One state value drives the whole
 * course, so the busy button, the failure notice, the dialog and the closing message exclude one
 * another.
 */
import { useState } from "react";

import type { OwnerOperationResult } from "../../../common/owner/answers.ts";
import { OWNER_COMMUNITY_RESET_PHRASE } from "../../../common/owner/vocabulary.ts";
import { Button } from "../../widgets/button.tsx";
import { FormDialog } from "../../widgets/form-dialog.tsx";
import { SettingRow } from "../../widgets/setting-row.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextField } from "../../widgets/text-field.tsx";
import { RESET_COUNT_LABELS } from "../model/community-forms.ts";
import { useOwnerCommunityStore } from "../model/community-store.ts";
import { OwnerFailureNotice } from "../owner-failure-notice.tsx";

export function ResetCommunity() {
  const { previewReset, save } = useOwnerCommunityStore();
  // Null is at rest, "counting" is waiting for the preview, an object is the preview's answer,
  // good or failed, and "done" follows a finished reset.
  const [step, setStep] = useState<
    "counting" | "done" | OwnerOperationResult<"community-reset-preview"> | null
  >(null);
  const [typed, setTyped] = useState("");
  // The typeof of null is "object" as well, so the resting state also comes out as null here.
  const preview = typeof step === "object" ? step : null;

  // Serves both the first press and a retry after a failure. The typed phrase is cleared first, so
  // that one left from an earlier dialog cannot unlock the new one.
  async function count(): Promise<void> {
    setTyped("");
    setStep("counting");
    setStep(await previewReset());
  }

  // The phrase must match exactly, capitals and spaces included, and is sent along as typed.
  // "done" is set only when the save resolves, so a rejected reset keeps the dialog open.
  return (
    <>
      <SettingRow
        title="Reset the community"
        note="Removes everybody’s progress, Score and badges. Programmes, polls and reports stay."
      >
        <Button look="danger" busy={step === "counting"} busyLabel="Counting…" onClick={() => void count()}>
          Reset…
        </Button>
      </SettingRow>
      {step === "done" && (
        <SeverityNotice severity="ok" live>
          The community was reset.
        </SeverityNotice>
      )}
      {preview?.ok === false && <OwnerFailureNotice failure={preview} onRetry={count} />}
      {preview?.ok && (
        <FormDialog
          title="Reset the community?"
          text={`This cannot be undone.${preview.value.preview.liveRun ? " It ends the live week." : ""} It removes:`}
          actLabel="Reset the community"
          busyLabel="Resetting…"
          canAct={typed === OWNER_COMMUNITY_RESET_PHRASE}
          onAct={() => save({ op: "community-reset", confirm: typed }).then(() => setStep("done"))}
          onDismiss={() => setStep(null)}
          testId="community-reset"
        >
          <ul>
            {RESET_COUNT_LABELS.map(([name, words]) => (
              <li key={name}>
                <strong>{preview.value.preview[name].toLocaleString("en-GB")}</strong> {words}
              </li>
            ))}
          </ul>
          <TextField
            label={`Type ${OWNER_COMMUNITY_RESET_PHRASE} to confirm`}
            voice={false}
            autoComplete="off"
            value={typed}
            onChange={setTyped}
          />
        </FormDialog>
      )}
    </>
  );
}
