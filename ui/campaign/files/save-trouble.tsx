/** A campaign saves itself. This is what the game master sees, on every screen, when it could not. */
import { bridge } from "../../bridge/devadidov.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { addBanner } from "../../services/frame-state.ts";
import { Button } from "../../widgets/button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useAttempt } from "../../widgets/use-attempt.ts";
import {
  campaignSaved,
  changeCampaign,
  heldCampaign,
  heldHandle,
  holdCampaign,
  useHeldCampaign,
} from "../held-campaign.ts";
import { campaignLabel, type Opened, openCampaignFile, saveAsCopy } from "./campaign-files.ts";
import type { CampaignHandle, Unavailable } from "../store/campaign-store.ts";

/** False when another campaign, or another world, was opened while the answer was on its way. */
function holdInstead(handle: CampaignHandle | null, answer: Opened | Unavailable): boolean {
  // Handles are compared by identity, and a finished save replaces the handle too. While the state
  // is `stale` no save runs, so a difference here means that something else was held or released.
  if (heldHandle() !== handle) return false;
  // Thrown after the check above, so a failed answer for a campaign that is no longer held is
  // dropped without a word.
  if (answer.outcome !== "opened") throw new Error(answer.detail);
  holdCampaign(answer.handle, answer.campaign);
  return true;
}

async function loadTheFile(): Promise<void> {
  // Taken before the question is asked, because the campaign may be closed or exchanged while the
  // dialog stands open.
  const handle = heldHandle();
  const isSure = await confirmDialog("What you changed here since the last save is lost.", {
    title: "Load the file?",
    okLabel: "Load the file",
    cancelLabel: "Not now",
    danger: true,
  });
  // Holding the loaded campaign replaces the one in memory and sets the save state back to
  // `saved`, which takes this banner away.
  if (isSure && handle) holdInstead(handle, await openCampaignFile(bridge(), handle.campaignUid));
}

async function keepMineAsACopy(): Promise<void> {
  const [handle, campaign] = [heldHandle(), heldCampaign()];
  if (!handle || !campaign) return;
  const copy = await saveAsCopy(bridge(), { handle, campaign }, "");
  // Read before `holdInstead` puts the copy in its place. Whatever was typed while the copy was
  // being written is in `latest` but not in `campaign`.
  const latest = heldCampaign();
  if (!holdInstead(handle, copy) || !latest || latest === campaign) return;
  // The later edits go onto the copy, which keeps its own uid and name so that it does not turn
  // back into the first campaign. This change also starts a save with the copy's handle.
  changeCampaign(({ campaign_uid, name }) => ({ ...latest, campaign_uid, name }));
}

/** How it went shows in the notice itself. */
async function tryAgain(): Promise<void> {
  // A failed save does not throw here: it lands in the save state, whose sentence the banner
  // draws. After a failure `campaignSaved` writes again even if nothing has changed since.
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
