/** A campaign saves itself. This is what the game master sees, and is asked, when it could not. */
import { useEffect } from "react";

import { bridge } from "../../bridge/devadidov.ts";
import { pushLeaveGuard, useWindowCloseGuard } from "../../services/close-guard.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import {
  campaignSaved,
  heldCampaign,
  heldHandle,
  holdCampaign,
  releaseCampaign,
  useHeldCampaign,
} from "../held-campaign.ts";
import { type Opened, openCampaignFile, saveAsCopy } from "./campaign-files.ts";
import type { Unavailable } from "../store/campaign-store.ts";

/** True when all is saved, or the game master gives up what is not. */
export async function mayLeaveCampaign(): Promise<boolean> {
  if (await campaignSaved()) return true;
  const givesUp = await confirmDialog(
    "Your latest changes to this campaign are not saved. If you leave now, they are lost.",
    {
      title: "Leave without saving?",
      okLabel: "Discard and leave",
      cancelLabel: "Stay",
      danger: true,
    },
  );
  if (givesUp) releaseCampaign();
  return givesUp;
}

function holdOrThrow(answer: Opened | Unavailable): void {
  if (answer.outcome !== "opened") throw new Error(answer.detail);
  holdCampaign(answer.handle, answer.campaign);
}

async function loadTheFile(): Promise<void> {
  const isSure = await confirmDialog("What you changed here since the last save is lost.", {
    title: "Load the file?",
    okLabel: "Load the file",
    cancelLabel: "Not now",
    danger: true,
  });
  const handle = heldHandle();
  if (isSure && handle) holdOrThrow(await openCampaignFile(bridge(), handle.campaignUid));
}

async function keepMineAsACopy(): Promise<void> {
  const [handle, campaign] = [heldHandle(), heldCampaign()];
  if (handle && campaign) holdOrThrow(await saveAsCopy(bridge(), { handle, campaign }, ""));
}

/** How it went shows in the notice itself. */
async function tryAgain(): Promise<void> {
  await campaignSaved();
}

export function SaveTrouble() {
  const save = useHeldCampaign((state) => state.save);
  const { isBusy, problem, attempt } = useAttempt();
  const isUnsaved = save.kind !== "saved";
  useWindowCloseGuard(isUnsaved, { canSave: save.kind !== "stale" });
  useEffect(
    () =>
      isUnsaved
        ? pushLeaveGuard({ confirmLeave: mayLeaveCampaign, save: campaignSaved, discard: releaseCampaign })
        : undefined,
    [isUnsaved],
  );
  const action = (label: string, act: () => Promise<void>) => (
    <Button size="small" disabled={isBusy} onClick={() => void attempt(act)}>
      {label}
    </Button>
  );

  if (save.kind === "failed") {
    return (
      <SeverityNotice severity="danger" variant="banner" live actions={action("Try again", tryAgain)}>
        <b>Your latest changes are not saved.</b> {save.sentence}
      </SeverityNotice>
    );
  }
  if (save.kind !== "stale") return null;
  const actions = (
    <>
      {action("Load the file", loadTheFile)}
      {action("Keep mine as a copy", keepMineAsACopy)}
    </>
  );
  return (
    <SeverityNotice severity="danger" variant="banner" live actions={actions}>
      <b>This campaign’s file was changed outside this window.</b> Tavro has stopped saving, so that neither
      version is lost. {problem}
    </SeverityNotice>
  );
}
