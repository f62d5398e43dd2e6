/** Exactly the bytes that each audience may have. They come from the very functions that draw the previews. */
import { audienceChoices } from "../../audience/audience-choices.ts";
import { payloadForAudience } from "../../audience/audience-payload.ts";
import type { ProjectionRegistry } from "../../audience/projection-registry.ts";
import { buildShareSource, type ShareSource } from "../../audience/share-source.ts";
import type { CampaignWorld } from "../../campaign-world.ts";
import { type LiveStage, stageViewOf } from "../../scenes/live-stage.ts";
import { buildScenePreviews, sceneMapOf, type ScenePreview } from "../../scenes/scene-projection.ts";
import type { BattleMap } from "../../store/battle-maps.ts";
import type { Campaign } from "../../store/campaign-record.ts";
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
}

export interface BuiltStage {
  shares: AudienceShare[];
  previews: ScenePreview[];
  /** Null unless somebody is sent it. */
  map: BattleMap | null;
  /** Equal for two stages exactly when the table would notice no difference. */
  fingerprint: string;
}

export function buildPublication(input: StageInput): BuiltStage {
  const { campaign, registry, live, scene } = input;
  const { source, payloads } = knowledgeOf(input);
  const previews = scene
    ? buildScenePreviews({ campaign, scene, source, registry, stage: stageViewOf(live, scene) })
    : [];
  const shares = payloads.map((share): AudienceShare => {
    const preview = previews.find(({ audienceKey }) => audienceKey === share.audienceKey);
    return {
      ...share,
      ...(preview && { sceneBytes: preview.bytes }),
      ...(preview?.mapBytes && { mapBytes: preview.mapBytes }),
    };
  });
  const map = scene && previews.some((preview) => preview.map) ? sceneMapOf(scene, campaign.maps) : null;
  const fingerprint = JSON.stringify([shares, map && [map.art, map.grid, map.permissions]]);
  return { shares, previews, map, fingerprint };
}

interface Knowledge {
  madeFrom: readonly unknown[];
  source: ShareSource["source"];
  payloads: AudienceShare[];
}

const lastKnowledge = new WeakMap<CampaignWorld, Knowledge>();

/** This walks the whole world, and most changes of an evening are a token or the fog, which alter nothing of it. */
function knowledgeOf({ campaign, world, conditionNames, registry, live, scene }: StageInput): Knowledge {
  const liveScene = live.blackout ? null : scene;
  const madeFrom = [
    conditionNames,
    registry,
    liveScene,
    ...Object.entries({ ...campaign, maps: null }).flat(),
  ];
  const last = lastKnowledge.get(world);
  if (last?.madeFrom.length === madeFrom.length && last.madeFrom.every((part, at) => part === madeFrom[at]))
    return last;

  const share = buildShareSource(world.inputs, campaign);
  const sources = { campaign, share, facts: world.facts, conditionNames, liveScene };
  const payloads = audienceChoices(campaign).map(({ audience, key }) => ({
    audienceKey: key,
    bytes: JSON.stringify(payloadForAudience(sources, audience, registry)),
  }));
  const knowledge = { madeFrom, source: share.source, payloads };
  lastKnowledge.set(world, knowledge);
  return knowledge;
}
