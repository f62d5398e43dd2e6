/** The middle and the right of Run: the board or the stage, and the fight or the running order. */
import { useState } from "react";
import { Button } from "../../widgets/button.tsx";
import { EmptyState } from "../../widgets/empty-state.tsx";
import { Segments } from "../../widgets/segments.tsx";
import { PlayedBoard } from "../board/played-board.tsx";
import { TileDeliveryPanel } from "../board/tile-delivery-panel.tsx";
import { TABLE_UNANSWERED } from "../hosted/closing-warnings.ts";
import { FightPanel, hasFightToShow } from "../fights/fight-panel.tsx";
import { SceneFightStrip } from "../fights/fight-strip.tsx";
import { useCampaign } from "../held-campaign.ts";
import { Seen } from "../section-card.tsx";
import { patched } from "../store/lists.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import { sceneTitle } from "./deck-view.ts";
import { useEarlyDelivery } from "./early-delivery.ts";
import { preparedBoxes } from "./frame-boxes.ts";
import { putSceneOnStage, type LiveStage } from "./live-stage.ts";
import { playHere, usePlayedStage, useUnansweredStage } from "./played-stage.ts";
import { RunningOrder } from "./running-order.tsx";
import { sceneMapOf } from "./scene-projection.ts";
import { DeliveryNoteLine } from "./sound-panel.tsx";
import { StageFrame } from "./stage-frame.tsx";
import { editScene, sceneOf, usePieceNames } from "./use-scene.ts";

/**
 * The left part follows the Scene that is live, and the right part shows the fight if there is one
 * to show, else what may be put on next. Both draw on usePlayedStage, so a hosted table and play
 * on this machine look the same from here.
 */
export function RunRoom() {
  const campaign = useCampaign();
  const { live } = usePlayedStage();
  const isUnanswered = useUnansweredStage();
  // A live uid that no longer leads to a Scene counts as nothing on the table.
  const scene = sceneOf(campaign, live.liveSceneUid);
  // The key mounts PlayedScene anew for another Scene; without it the choice of board or stage
  // would carry over. "Play on this machine" records the campaign through playHere, after which
  // the table no longer counts as unanswered and the local stage takes over.
  return (
    <>
      {scene ? (
        <PlayedScene key={scene.scene_uid} scene={scene} live={live} />
      ) : (
        <section className="hvk-room__work">
          {isUnanswered ? (
            <EmptyState
              icon="unplug"
              title="Your table does not answer"
              body={TABLE_UNANSWERED}
              action={{ label: "Play on this machine", onClick: () => playHere(campaign.campaign_uid) }}
            />
          ) : (
            <EmptyState
              icon="clapperboard"
              title="Nothing is on the table"
              body="Choose a Scene that is marked Ready, and put it on."
            />
          )}
        </section>
      )}
      {hasFightToShow(campaign, scene) ? <FightPanel scene={scene} /> : <UpNext />}
    </>
  );
}

/**
 * "as const" keeps the two values literal, to match the type of the surface state.
 */
const SURFACES = [
  { value: "board", label: "Board" },
  { value: "stage", label: "Stage" },
] as const;

function PlayedScene({ scene, live }: { scene: CampaignScene; live: LiveStage }) {
  const names = usePieceNames();
  const map = sceneMapOf(scene, names.maps);
  // mapMode only sets where the Scene opens. Changing it later does not move a GM who is already
  // looking at one of the two.
  const [surface, setSurface] = useState<"board" | "stage">(scene.mapMode ? "board" : "stage");
  // Both are needed: a Scene without a map falls back to the stage whatever the state says, and
  // then has no chooser either.
  const isBoard = map !== null && surface === "board";
  const chooser = map && (
    <Segments label="What you look at" options={SURFACES} value={surface} onChange={setSurface} />
  );
  // The stage lists revealed pieces by the uid of the item, so the map's own map_uid would not be
  // found there.
  const mapUid = scene.items.find(({ kind }) => kind === "map")?.uid ?? "";
  // Darkness is told first, since it hides a revealed map too. On the stage surface no warning
  // about the map is given; the value is then false and nothing is drawn.
  const unseen = live.blackout
    ? "The stage is dark. Your players see nothing."
    : isBoard &&
      !live.revealed.includes(mapUid) &&
      "This map is not on the stage, so your players do not see it.";
  // "|| undefined" takes the attribute away when the stage is lit. React would write a false as
  // data-dark="false", which a selector for the bare attribute still matches.
  return (
    <section className="hvk-room__work hvk-play" aria-label={isBoard ? "Board" : "Stage"}>
      {isBoard ? (
        <PlayedBoard key={map.map_uid} map={map} />
      ) : (
        <div className="hvk-scene scene-played" data-dark={live.blackout || undefined}>
          <StageFrame isPlayed boxes={preparedBoxes(scene, names, live)} spotlight={live.spotlightItemUid} />
        </div>
      )}
      <div className="scene-foot">
        {chooser}
        {unseen && <Seen by="gm">{unseen}</Seen>}
        {isBoard && <TileDeliveryPanel />}
      </div>
      <SceneFightStrip scene={scene} />
    </section>
  );
}

function UpNext() {
  const campaign = useCampaign();
  const stage = usePlayedStage();
  // The Scene chosen in the deck, not the one that is live: this pane is about what comes next.
  const scene = sceneOf(campaign, campaign.sceneDeck.selectedSceneUid);
  // A trial run: the new state is dropped, and only "ok" and the detail are used, to enable the
  // button or say why not. The time can therefore be left empty. The real change happens in
  // stage.putLive.
  const put = scene && putSceneOnStage(stage.live, campaign.sceneDeck, scene.scene_uid, "");
  // Files go ahead only for a Scene that could be put on now; for any other the hook gets null.
  const notes = useEarlyDelivery(put?.ok ? scene : null);
  // The replacement gives the detail exactly one full stop: "not ready" and "not ready." both end
  // as "not ready." Marking a draft ready edits the Scene, and the trial above is then run again
  // with the new status.
  return (
    <aside className="hvk-pane" aria-label="Running order">
      <RunningOrder />
      {scene && put && (
        <div className="hvk-stack hvk-pane__last scene-next">
          {notes.map((note) => (
            <DeliveryNoteLine key={note.note} {...note} />
          ))}
          {!put.ok && (
            <p className="hvk-note">
              “{sceneTitle(scene)}”: {put.detail.replace(/\.?$/, ".")}
            </p>
          )}
          {scene.status === "draft" && (
            <Button onClick={() => editScene(scene, (now) => patched(now, { status: "ready" }))}>
              Mark it ready
            </Button>
          )}
          {/* Never busy: whoever has put on the wrong Scene does not wait for its map to choose another. */}
          <Button disabled={!put.ok} onClick={() => stage.putLive(scene.scene_uid)}>
            Put it on the table
          </Button>
        </div>
      )}
    </aside>
  );
}
