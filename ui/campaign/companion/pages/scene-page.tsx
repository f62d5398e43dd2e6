import { counted } from "../../../../common/display-words.ts";
import { EmptyState } from "../../../widgets/empty-state.tsx";
import { Fold } from "../frame-parts.tsx";
import { PlayerMap } from "../map/player-map.tsx";
import { PlayerStage } from "../stage/player-stage.tsx";
import { readableSceneTexts, stageBoxes, type StageBox } from "../stage/stage-boxes.ts";
import { phaseBanner } from "../table/player-state.ts";
import { useCompanionView } from "../table/table-context.ts";
import { SharedProse } from "./shared-prose.tsx";

export function ScenePage() {
  const { scene } = useCompanionView();
  const shown = scene ? stageBoxes(scene) : [];
  return (
    <>
      {/* Whoever does not see the stage hears that there is more on it. */}
      <p className="hvk-hidden" role="status">
        {shown.length > 0 && `Your GM shows ${counted(shown.length, "thing")}.`}
      </p>
      <Shown boxes={shown} />
    </>
  );
}

function Shown({ boxes }: { boxes: readonly StageBox[] }) {
  const { scene, map, state } = useCompanionView();
  if (boxes.length === 0 && !map) {
    // A dark stage and an empty one look alike: what is withheld leaves no gap.
    const body = state.phase === "waiting" ? phaseBanner(state).text : "What your GM shows appears here.";
    return (
      <EmptyState
        icon="clapperboard"
        title="Nothing on the table"
        body={body}
        data-testid="player-scene-empty"
      />
    );
  }
  const isOnlyTheMap = map !== null && boxes.every(({ mapUid }) => mapUid === map.map_uid);
  return (
    <>
      {scene && !isOnlyTheMap && (
        <div className="hvk-stack hvk-stack--tight">
          <PlayerStage key={scene.projectionUid} boxes={boxes} map={map} transition={scene.transition} />
          {readableSceneTexts(scene).map(({ projectionUid, label, lines }) => (
            <Fold key={projectionUid} summary={label}>
              <SharedProse markdown={lines.join("\n\n")} />
            </Fold>
          ))}
        </div>
      )}
      {map && <PlayerMap key={map.map_uid} map={map} />}
    </>
  );
}
