/*
 * Shows what the GM has put on the table: the stage with its boxes, readable texts, links to
 * entries, and the map. ScenePage turns the scene and the known entries into boxes and announces
 * their number, and Shown decides which parts to draw. Scene and map are independent, so either
 * can appear without the other.
 */
import { Link } from "react-router";

import { counted } from "../../../../common/display-words.ts";
import { buttonClass } from "../../../widgets/button.tsx";
import { EmptyState } from "../../../widgets/empty-state.tsx";
import { Fold } from "../frame-parts.tsx";
import { PlayerMap } from "../map/player-map.tsx";
import { PlayerStage } from "../stage/player-stage.tsx";
import { readableSceneTexts, stageBoxes, type StageBox } from "../stage/stage-boxes.ts";
import { phaseBanner } from "../table/player-state.ts";
import { useCompanionView } from "../table/table-context.ts";
import { useSessionAddress } from "../use-session-address.ts";
import { entryTitle } from "./lore.ts";
import { SharedProse } from "./shared-prose.tsx";

export function ScenePage() {
  const { scene, known } = useCompanionView();
  // Without a scene there are no boxes, but Shown still runs because there may be a map.
  const shown = scene ? stageBoxes(scene, known) : [];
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
  const { pageAt } = useSessionAddress();
  // A map on its own is enough to skip the empty message.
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
  // When every box is the current map, the stage is left out, because PlayerMap below draws that
  // map anyway. This also holds with no boxes, as `every` is true for an empty list. One portrait
  // beside the map is enough to bring the stage back.
  const isOnlyTheMap = map !== null && boxes.every(({ mapUid }) => mapUid === map.map_uid);
  // Boxes without an entry add nothing, and two boxes that share one entry object give a single
  // link.
  const entries = new Set(boxes.flatMap(({ entry }) => entry ?? []));
  // The stage is keyed by the scene, so another scene mounts it afresh, while a change of boxes
  // within the same scene updates it in place.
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
          {entries.size > 0 && (
            <nav className="companion-row" aria-label="Entries you can read">
              {Array.from(entries, (entry) => (
                <Link
                  key={entry.projectionUid}
                  className={buttonClass()}
                  to={pageAt("/play/known", { entry: entry.projectionUid })}
                >
                  {entryTitle(entry)}
                </Link>
              ))}
            </nav>
          )}
        </div>
      )}
      {map && <PlayerMap key={map.map_uid} map={map} />}
    </>
  );
}
