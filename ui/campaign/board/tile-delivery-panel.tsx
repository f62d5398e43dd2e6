/** Where the delivery of the live map's picture stands. */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { retryStage } from "../hosted/publishing/stage-changes.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { sendingSentence, useTileStatus } from "../scenes/stage-media.ts";
import { CampaignNotice } from "../section-card.tsx";

export function TileDeliveryPanel() {
  const { live } = useLiveStage();
  const { sessionUid, status } = useTileStatus();
  if (sessionUid !== live?.sessionUid || status.phase === "unsent") return null;
  if (status.phase === "failed") {
    return (
      <CampaignNotice
        tone="warn"
        headline="Your table’s map is not up to date."
        detail={status.detail}
        actions={
          <Button size="small" onClick={() => void retryStage()}>
            Try again
          </Button>
        }
      />
    );
  }
  return (
    <p className="hvk-note">
      {/* Not that this is all that is uncovered: the last change may still wait here for a line. */}
      {status.phase === "sending"
        ? sendingSentence(status)
        : `Your table holds ${status.tilesHeld > 0 ? counted(status.tilesHeld, "tile") : "nothing"} of this map’s picture.`}
    </p>
  );
}
