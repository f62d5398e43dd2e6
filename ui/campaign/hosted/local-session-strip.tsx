/*
 * Shows one sentence and one button that either start or end a session in the held campaign:
 * localSessionControls picks which from the campaign, the table state and the live session, and
 * the press writes the change through changeCampaign.
 */
import { Button } from "../../widgets/button.tsx";
import { firstPress } from "../first-press.ts";
import { changeCampaign, useCampaign } from "../held-campaign.ts";
import { useUnansweredStage } from "../scenes/played-stage.ts";
import { endSession, startSession } from "../store/sessions.ts";
import { mintUid } from "../store/uids.ts";
import { localSessionControls } from "./hosted-session-follow.ts";
import { useTableState } from "./live-state-watch.ts";
import { useLiveSession } from "./use-closing.ts";

/** Starts and ends an evening at a real table, with no hosting. */
export function LocalSessionStrip() {
  const asked = useTableState((table) => table.asked);
  const control = localSessionControls(useCampaign(), { asked, sessionUid: useLiveSession() });
  const mayBeHosted = useUnansweredStage();
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on each render.
  if (!control || mayBeHosted) return null;
  const press = () => {
    const atIso = new Date().toISOString();
    changeCampaign((campaign) =>
      control.kind === "end"
        ? endSession(campaign, control.sessionUid, atIso)
        : startSession(campaign, mintUid(), atIso),
    );
  };
  return (
    <div className="table-local-session">
      <p className="hvk-note">{control.sentence}</p>
      <Button size="small" onClick={firstPress(press)}>
        {control.label}
      </Button>
    </div>
  );
}
