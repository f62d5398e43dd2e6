/**
 * The last look at a publication, which trusts no projection: it searches the finished bytes for what only the game
 * master's machine should know. Names are not searched for, because a game master may choose to say one.
 */
import type { PublicationPayload } from "../../../../common/campaign/shared-payload.ts";
import { mediaReferences } from "../../store/campaign-record.ts";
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
