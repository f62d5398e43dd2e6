/** Exactly the bytes that each audience may have. They come from the very functions that draw the previews. */
import { audienceChoices } from "../../audience/audience-choices.ts";
import { payloadForAudience } from "../../audience/audience-payload.ts";
import { lastAnswer } from "../../audience/last-answer.ts";
import type { ProjectionRegistry } from "../../audience/projection-registry.ts";
import { shareSourceOf } from "../../audience/share-source.ts";
import type { CampaignWorld } from "../../campaign-world.ts";
import type { RequiredMedia } from "../../scenes/media-delivery.ts";
import { type LiveStage, stageViewOf } from "../../scenes/live-stage.ts";
import { buildScenePreviews, sceneMapOf, type ScenePreview } from "../../scenes/scene-projection.ts";
import type { BattleMap } from "../../store/battle-maps.ts";
import type { Campaign } from "../../store/campaign-record.ts";
import { replaceIn } from "../../store/lists.ts";
import type { ConditionNames } from "../../store/conditions.ts";
import type { CampaignScene } from "../../store/scene-deck.ts";
import type { AudienceShare } from "./generation-store.ts";

export interface StageInput {
  campaign: Campaign;
  world: CampaignWorld;
  conditionNames: ConditionNames;
  registry: ProjectionRegistry;
  live: LiveStage;
  /** Null between Scenes: players still have what they know, their character and the fight. */
  scene: CampaignScene | null;
  /** In place of the campaign's map of this uid, while players are yet to be sent what was uncovered of it. */
  board?: BattleMap | null;
}

export interface BuiltStage {
  shares: AudienceShare[];
  /** The pictures of entries that players hold whole. */
  entryArt: RequiredMedia[];
  previews: ScenePreview[];
  /** Null unless somebody is sent it. */
  map: BattleMap | null;
  /** Equal for two stages exactly when the table would notice no difference. */
  fingerprint: string;
}

/** Most changes of an evening are a token or the fog, which alter nothing of what the players know. */
const keepPayloads = () => lastAnswer<{ share: AudienceShare; art: RequiredMedia[] }[]>();
let keptPayloads = keepPayloads();

/** When they turn out not to be what they should, the next publication makes them anew. */
export function forgetPayloads(): void {
  keptPayloads = keepPayloads();
}

export function buildPublication(input: StageInput): BuiltStage {
  const { campaign, world, conditionNames, registry, live, scene, board } = input;
  const share = shareSourceOf(world.inputs, campaign);
  const from = {
    campaign,
    share,
    facts: world.facts,
    conditionNames,
    liveScene: live.blackout ? null : scene,
  };
  const madeFrom = [
    world,
    conditionNames,
    registry,
    from.liveScene,
    ...Object.entries({ ...campaign, maps: null }).flat(),
  ];
  const payloads = keptPayloads(madeFrom, () =>
    audienceChoices(campaign).map(({ audience, key: audienceKey, label: audienceLabel }) => {
      const payload = payloadForAudience(from, audience, registry);
      const drawn = payload.entries.flatMap(({ artProjectionUid = "", pictures = [] }) => [
        artProjectionUid,
        ...pictures,
      ]);
      const art = drawn.flatMap((sessionMediaUid): RequiredMedia[] => {
        const gmLocalPath = registry.sourceOf(sessionMediaUid)?.sourceUid;
        return gmLocalPath
          ? [{ sessionMediaUid, gmLocalPath, mediaKind: "image", audienceKey, audienceLabel }]
          : [];
      });
      return { share: { audienceKey, bytes: JSON.stringify(payload) }, art };
    }),
  );
  const maps = board
    ? replaceIn(
        campaign.maps,
        ({ map_uid }) => map_uid === board.map_uid,
        () => board,
      )
    : campaign.maps;
  const previews = scene
    ? buildScenePreviews({
        campaign: { ...campaign, maps },
        scene,
        source: share.source,
        registry,
        stage: stageViewOf(live, scene),
      })
    : [];
  const shares = payloads.map(({ share: known }): AudienceShare => {
    const preview = previews.find(({ audienceKey }) => audienceKey === known.audienceKey);
    return {
      ...known,
      ...(preview && { sceneBytes: preview.bytes }),
      ...(preview?.mapBytes && { mapBytes: preview.mapBytes }),
    };
  });
  const map = scene && previews.some((preview) => preview.map) ? sceneMapOf(scene, maps) : null;
  const fingerprint = [
    ...shares.flatMap(({ audienceKey, bytes, sceneBytes, mapBytes }) => [
      audienceKey,
      bytes,
      sceneBytes,
      mapBytes,
    ]),
    JSON.stringify(map && [map.art, map.grid, map.permissions]),
  ].join("\n");
  return { shares, entryArt: payloads.flatMap(({ art }) => art), previews, map, fingerprint };
}
