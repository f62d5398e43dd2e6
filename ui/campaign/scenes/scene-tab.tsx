/** The Scene tab: Scenes are prepared in one mode and run in the other. */
import { Fragment } from "react";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { LocalSessionStrip } from "../hosted/local-session-strip.tsx";
import { useRunFrame } from "../campaign-tabs.ts";
import { useCampaign } from "../held-campaign.ts";
import { LeftPane } from "../section-card.tsx";
import { PiecePane } from "./piece-pane.tsx";
import { RunRoom } from "./run-room.tsx";
import { RunningOrder, startBlankScene } from "./running-order.tsx";
import { SceneEditor } from "./scene-editor.tsx";
import { ScenePane } from "./scene-pane.tsx";
import { StageControls } from "./stage-controls.tsx";
import { sceneOf, useSceneTab } from "./use-scene.ts";

/**
 * Draws the Scene tab and switches it between preparing and running. The mode lives in the
 * useSceneTab store: the segments write it, and SceneTab reads it to pick both the content of the
 * left pane and the room beside it. PrepareRoom takes the selected Scene from the campaign but the
 * chosen piece from that same store, so the two can disagree and have to be matched up on each
 * render.
 */
const MODES = [
  { value: "prepare", label: "Prepare" },
  { value: "run", label: "Run" },
] as const;

export function SceneTab() {
  const { mode } = useSceneTab();
  // Called in both modes with a flag, because a hook may not be called conditionally.
  useRunFrame(mode === "run");
  // One left pane for both modes, so that the switch keeps the focus.
  return (
    <div className="hvk-room">
      <LeftPane label={mode === "run" ? "The Scene on the table" : "Running order"}>
        <div className="scene-modes">
          <Segments
            label="Scene tab"
            options={MODES}
            value={mode}
            onChange={(next) => useSceneTab.setState({ mode: next })}
          />
        </div>
        {mode === "run" ? <StageControls /> : <RunningOrder />}
        {mode === "prepare" && (
          <div className="hvk-pane__last">
            <LocalSessionStrip />
          </div>
        )}
      </LeftPane>
      {mode === "run" ? <RunRoom /> : <PrepareRoom />}
    </div>
  );
}

function PrepareRoom() {
  const campaign = useCampaign();
  const { itemUid } = useSceneTab();
  const scene = sceneOf(campaign, campaign.sceneDeck.selectedSceneUid);
  // Covers a campaign without Scenes as well as one where none is selected; only the title
  // differs.
  if (!scene) {
    return (
      <section className="hvk-room__work">
        <EmptyState
          icon="clapperboard"
          title={campaign.sceneDeck.scenes.length === 0 ? "No Scenes yet" : "No Scene is chosen"}
          body="A Scene holds the pictures, words, entries and map for one moment of play."
          action={{ label: "Make a Scene", onClick: startBlankScene }}
        />
      </section>
    );
  }
  // The stored uid may belong to a piece that is not in this Scene. It then matches nothing, and
  // the Scene's own pane is shown.
  const chosen = scene.items.find(({ uid }) => uid === itemUid) ?? null;
  // The keys remount the editor and panes when another Scene or piece is chosen, so local state
  // from the last one cannot carry over.
  return (
    <Fragment key={scene.scene_uid}>
      <SceneEditor scene={scene} chosen={chosen} />
      {chosen ? <PiecePane key={chosen.uid} scene={scene} item={chosen} /> : <ScenePane scene={scene} />}
    </Fragment>
  );
}
