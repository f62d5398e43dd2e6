/**
 * The last look at a publication, which trusts no projection: it holds the finished bytes against what the game master was
 * shown, and searches them for what only their machine should know. Names are not searched for, because a game master may
 * choose to say one.
 */
import type { PublicationPayload } from "../../../../common/campaign/shared-payload.ts";
import { mediaReferences } from "../../store/campaign-record.ts";
import { isAsPreviewed, payloadMadeFrom, type PreviewedPart } from "../../audience/shown-previews.ts";
import { shareSourceOf } from "../../audience/share-source.ts";
import type { AudienceShare } from "./generation-store.ts";
import type { StageInput } from "./publication.ts";

const ANY_UUID = /[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}/gi;

/** A player can write anything, also what their own page was sent. Their words are no secret of the game master's. */
function withoutPlayersWords(bytes: string): string {
  const { material: _own, ledger: _party, ...rest } = JSON.parse(bytes) as PublicationPayload;
  return JSON.stringify(rest);
}

/** In words for the game master; empty when all is well. */
export function leaksIn(
  shares: readonly AudienceShare[],
  { campaign, world, registry }: Pick<StageInput, "campaign" | "world" | "registry">,
): string[] {
  const canonical = new Set([
    campaign.campaign_uid,
    ...campaign.sceneDeck.scenes.flatMap((scene) => [scene.scene_uid, ...scene.items.map(({ uid }) => uid)]),
    ...campaign.maps.flatMap((map) => [map.map_uid, ...map.tokens.map(({ id }) => id)]),
  ]);
  const paths = mediaReferences(campaign).filter((path) => path.includes("/"));
  const found = new Set<string>();
  for (const { audienceKey, bytes, sceneBytes = "", mapBytes = "" } of shares) {
    const text = [withoutPlayersWords(bytes), sceneBytes, mapBytes].join("\n");
    for (const [uid] of text.matchAll(ANY_UUID)) {
      const entryName = world.objectNames.get(uid);
      const mintedFor = registry.sourceOf(uid)?.audienceKey ?? audienceKey;
      if (entryName !== undefined) found.add(`a canonical identifier (that of “${entryName}”)`);
      else if (canonical.has(uid) || mintedFor !== audienceKey) found.add(`a canonical identifier (${uid})`);
    }
    for (const path of paths)
      if (text.includes(JSON.stringify(path).slice(1, -1)))
        found.add(`something shaped like a path (${path})`);
  }
  return [...found];
}

/** Whose copy is not what the game master was last shown of it, and in which part. */
export function unlikePreviews(
  shares: readonly AudienceShare[],
  { campaign, world, conditionNames, live, scene, board }: StageInput,
): { audienceKey: string; part: PreviewedPart }[] {
  const share = shareSourceOf(world.inputs, campaign);
  const liveScene = live.blackout ? null : scene;
  const known = payloadMadeFrom({ campaign, share, facts: world.facts, conditionNames, liveScene });
  const stage = [campaign, share, live, scene];
  return shares.flatMap(({ audienceKey, bytes, sceneBytes = "", mapBytes = "" }) => {
    const isLike = (part: PreviewedPart, madeFrom: readonly unknown[], text: string) =>
      isAsPreviewed(part, audienceKey, madeFrom, text);
    if (!isLike("payload", known, bytes)) return { audienceKey, part: "payload" as const };
    if (!isLike("Scene", stage, sceneBytes)) return { audienceKey, part: "Scene" as const };
    // Of a map that is still on its way, players have less than any preview shows.
    return board || isLike("map", stage, mapBytes) ? [] : { audienceKey, part: "map" as const };
  });
}
