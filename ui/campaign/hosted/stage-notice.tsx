/*
 * Chooses at most one notice about the hosted stage and renders it through TableNotice. The cases
 * are tried in a fixed order: a long send under way, a failed press, a caveat about the pieces,
 * then edits the players have not been sent. The first that applies returns, so it hides those
 * after it. The retry, dismiss and send buttons act on the shared stage state, and the next render
 * picks again from what they changed.
 */
import { counted } from "../../../common/display-words.ts";
import { Button } from "../../widgets/button.tsx";
import { useCampaign } from "../held-campaign.ts";
import { sendingSentence, useTileStatus } from "../scenes/stage-media.ts";
import { mayDismiss, pressStage, retryStage, useStageState } from "./publishing/stage-changes.ts";
import { hasUnsentEdits, isSceneUnknown } from "./publishing/stage-presses.ts";
import { TableNotice } from "./table-notice.tsx";
import { useLiveSession } from "./use-closing.ts";

/** Wherever the table is not what this screen would have it be. */
export function StageNotice({ banner }: { banner?: boolean }) {
  const campaign = useCampaign();
  const sessionUid = useLiveSession();
  const { shown, failure, runtimeCaveat, busy } = useStageState();
  const map = useTileStatus();
  // With no stage held the left side is undefined, which differs even from a null session, so past
  // this line shown is set and belongs to the table now running.
  if (shown?.live.sessionUid !== sessionUid) return null;

  // The tile status carries its own session, so progress left over from another table is not
  // reported here.
  if (busy && map.sessionUid === sessionUid && map.status.phase === "sending" && map.status.isLong) {
    const detail = sendingSentence(map.status);
    return <TableNotice note={{ tone: "info", headline: "", detail }} banner={banner} />;
  }
  if (failure) {
    const { note, dropped } = failure;
    // Begins with a space because it is glued straight onto the end of note.detail.
    const also =
      dropped === 0 ? "" : ` ${counted(dropped, "later change was", "later changes were")} not sent either.`;
    return (
      <TableNotice note={{ ...note, detail: note.detail + also }} onRetry={retryStage} banner={banner}>
        {mayDismiss(failure) && (
          <Button look="quiet" size="small" onClick={() => useStageState.setState({ failure: null })}>
            Dismiss
          </Button>
        )}
      </TableNotice>
    );
  }
  if (runtimeCaveat !== null) {
    const headline = "The Scene is on the table, but its pieces may not move.";
    const note = { tone: "warn", headline, detail: runtimeCaveat, retryable: true } as const;
    return <TableNotice note={note} onRetry={retryStage} banner={banner} />;
  }
  const sceneUid = shown.live.liveSceneUid;
  // A null scene means that nothing is on the table, so there is no sent version for the edits to
  // differ from.
  if (sceneUid === null || !hasUnsentEdits(shown, campaign)) return null;
  const send = () =>
    pressStage({
      kind: "change",
      sceneUid,
      // Hands the stage state back untouched: this press is made for the sake of the edits, not to
      // alter what is shown.
      make: (state) => ({ state, kind: "reveal", line: "" }),
      forced: true,
    });
  const untilThen = isSceneUnknown(shown)
    ? " Tavro was started anew since: until then, no change of the map, the fight or what they know reaches them either."
    : "";
  const detail = `Your players still see it as it was. Your edits go with your next change of the stage, or now.${untilThen}`;
  return (
    <TableNotice
      note={{ tone: "info", headline: "You have edited the Scene on the table.", detail }}
      banner={banner}
    >
      <Button size="small" busy={busy} onClick={() => void send()}>
        Send the edits
      </Button>
    </TableNotice>
  );
}
