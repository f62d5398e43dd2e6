/** The selected Scene and the open map as one audience would receive them, drawn from its own copy alone. */
import { cellLabel } from "../../../common/campaign/board/cells.ts";
import type { MapProjection } from "../../../common/campaign/board/projected-map.ts";
import { inWords } from "../../../common/display-words.ts";
import type { AudienceChoice } from "../audience/audience-choices.ts";
import { projectionRequest } from "../audience/projection-registry.ts";
import { notePreview } from "../audience/shown-previews.ts";
import { shareSourceOf } from "../audience/share-source.ts";
import { AudienceBoard } from "../board/audience-board.tsx";
import { mapPreviewSentences, mapSummary } from "../board/map-lists.ts";
import { projectMap } from "../board/map-projection.ts";
import { useOpenMap } from "../board/open-map.ts";
import { useUncoveredPicture } from "../board/tiles/uncovered-picture.ts";
import { useCampaignWorld } from "../campaign-world.ts";
import { heldRegistry, useCampaign } from "../held-campaign.ts";
import { useLiveStage } from "../hosted/use-live-stage.tsx";
import { CampaignSection } from "../section-card.tsx";
import { mapName, type BattleMap } from "../store/battle-maps.ts";
import { sceneTitle } from "./deck-view.ts";
import { projectedBoxes } from "./frame-boxes.ts";
import { stageViewOf } from "./live-stage.ts";
import { previewSceneForAudience, sceneMapOf, whatReachesSentence } from "./scene-projection.ts";
import { StageFrame } from "./stage-frame.tsx";
import { sceneOf } from "./use-scene.ts";

/**
 * Draws up to two previews for one audience: the selected Scene, and the map that is open. Either
 * can be missing without the other. Both are projected for this audience from the same source and
 * registry, and the drawing works from the projected result.
 */
export function AudienceStagePreview({ choice }: { choice: AudienceChoice }) {
  const campaign = useCampaign();
  const { inputs } = useCampaignWorld();
  const { live, scene: onTable } = useLiveStage();
  const map = useOpenMap();
  const share = shareSourceOf(inputs, campaign);
  const { source } = share;
  const registry = heldRegistry();
  const { selectedSceneUid } = campaign.sceneDeck;
  // When the selected Scene is the one on the table, the live stage's own Scene object is used;
  // otherwise it is looked up in the campaign's deck.
  const scene = onTable?.scene_uid === selectedSceneUid ? onTable : sceneOf(campaign, selectedSceneUid);
  // A stage is passed on just when the live Scene is the selected one. With null the preview
  // stands for a Scene with every piece put out, and the eyebrow below tells the reader which of
  // the two this is.
  const stage = scene && live?.liveSceneUid === scene.scene_uid ? stageViewOf(live, scene) : null;
  const preview = scene && previewSceneForAudience({ campaign, scene, source, registry, stage }, choice);
  // Previews are noted for a Scene on the table alone, as a rehearsal has no live stage to belong
  // to. Each note carries the objects it was made from. A Scene without map bytes still notes an
  // empty map.
  if (preview && stage) {
    const madeFrom = [campaign, share, live, scene];
    notePreview("Scene", choice.key, madeFrom, preview.bytes);
    notePreview("map", choice.key, madeFrom, preview.mapBytes ?? "");
  }
  const board = scene && sceneMapOf(scene, campaign.maps);
  // Hooks must run in the same order on each render, so this is called even without a Scene or a
  // map, and the missing values go in as undefined.
  const tiles = useUncoveredPicture(board?.art.path, preview?.map);
  return (
    <>
      {scene && preview && (
        <CampaignSection
          eyebrow={stage ? "Scene, as it is on the table" : "Scene, with every piece put on the stage"}
          title={sceneTitle(scene)}
        >
          <p>{whatReachesSentence(preview, choice.label)}</p>
          <StageFrame
            boxes={projectedBoxes(preview, source, registry, tiles)}
            spotlight={preview.payload.spotlightProjectionUid}
          />
        </CampaignSection>
      )}
      {map && (
        <MapPreview
          map={map}
          label={choice.label}
          sent={projectMap(map, { request: projectionRequest(campaign, choice.audience, registry), source })}
        />
      )}
    </>
  );
}

/**
 * The board and the names come from sent, the audience's copy. The full map gives the title, the
 * picture's path, the summary for the sentences, and whether there are walls to mention.
 */
function MapPreview({ map, sent, label }: { map: BattleMap; sent: MapProjection; label: string }) {
  const tiles = useUncoveredPicture(map.art.path, sent);
  const { headline, detail, wallNote } = mapPreviewSentences(mapSummary(map), sent, label);
  // Lists the words this audience can read on the map. A token whose name was not sent is skipped,
  // so it adds no gap to the sentence; markers are listed with their notes. With nothing to read,
  // the paragraph is not drawn.
  const named = [
    ...sent.tokens.flatMap(({ name, cell }) => (name === undefined ? [] : `${name} at ${cellLabel(cell)}`)),
    ...sent.markers.map(({ note, cell }) => `“${note}” at ${cellLabel(cell)}`),
  ];
  return (
    <CampaignSection eyebrow="Map" title={mapName(map)}>
      <p>{headline}</p>
      <p className="hvk-note">{detail}</p>
      <AudienceBoard map={sent} tiles={tiles} />
      {named.length > 0 && <p>They read: {inWords(named)}.</p>}
      {map.walls.length > 0 && <p className="hvk-note">{wallNote}</p>}
    </CampaignSection>
  );
}
