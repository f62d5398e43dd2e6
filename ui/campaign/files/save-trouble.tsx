/** A campaign saves itself. This is what the game master sees, on every screen, when it could not. */
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { addBanner } from "../../services/frame-state.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import { campaignSaved, heldCampaign, heldHandle, holdCampaign, useHeldCampaign } from "../held-campaign.ts";
import { campaignLabel, type Opened, openCampaignFile, saveAsCopy } from "./campaign-files.ts";
import type { Unavailable } from "../store/campaign-store.ts";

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

function SaveTrouble() {
  const { save, campaign } = useHeldCampaign();
  const { isBusy, problem, attempt } = useAttempt();
  const action = (label: string, act: () => Promise<void>) => (
    <Button size="small" disabled={isBusy} onClick={() => void attempt(act)}>
      {label}
    </Button>
  );

  if (!campaign) return null;
  const name = campaignLabel(campaign);
  if (save.kind === "failed") {
    return (
      <SeverityNotice severity="danger" variant="banner" live actions={action("Try again", tryAgain)}>
        <b>Your latest changes to the campaign “{name}” are not saved.</b> {save.sentence}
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
      <b>The file of the campaign “{name}” was changed outside this window.</b> Tavro has stopped saving, so
      that neither version is lost. {problem}
    </SeverityNotice>
  );
}

addBanner(SaveTrouble);
