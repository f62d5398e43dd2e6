/** Everything that must be at the table before it is moved onto a stage: the map's tiles, the art, the sound. */
import { create } from "zustand";

import type { ProjectionRegistry } from "../audience/projection-registry.ts";
import { mediaTransport, tileTransport } from "../board/table-transport.ts";
import { loadMapArt, mapArtProblem } from "../board/tiles/map-art.ts";
import { createTileDelivery, tileFailureSentence, tileSourceOf } from "../board/tiles/tile-delivery.ts";
import type { BattleMap } from "../store/battle-maps.ts";
import type { CampaignScene } from "../store/scene-deck.ts";
import {
  type MediaLedger,
  type MediaTransport,
  type RequiredMedia,
  sceneArtPreflight,
  sceneSoundPreflight,
  sendAllMedia,
} from "./media-delivery.ts";
import type { ScenePreview } from "./scene-projection.ts";

export type TileStatus =
  | { phase: "unsent" }
  | { phase: "sending"; done: number; audiences: number }
  | { phase: "delivered"; tilesHeld: number }
  | { phase: "failed"; detail: string };

export const useTileStatus = create<{ sessionUid: string | null; status: TileStatus }>(() => ({
  sessionUid: null,
  status: { phase: "unsent" },
}));

let table: {
  sessionUid: string;
  ledger: MediaLedger;
  deliverTiles: ReturnType<typeof createTileDelivery>;
} | null = null;

/** What this session's table is known to hold. A new one holds nothing. */
export function tableHoldings(sessionUid: string) {
  if (table?.sessionUid !== sessionUid) {
    table = { sessionUid, ledger: new Map(), deliverTiles: createTileDelivery(tileTransport) };
  }
  return table;
}

export interface StageMediaRequest {
  sessionUid: string;
  scene: CampaignScene;
  map: BattleMap | null;
  previews: readonly ScenePreview[];
  registry: ProjectionRegistry;
  isSameWorld: () => boolean;
}

export type StageMedia =
  | { ok: true; tiles: ReadonlyMap<string, readonly string[]> }
  | { ok: false; sentence: string };

export async function deliverStageMedia(request: StageMediaRequest): Promise<StageMedia> {
  const { sessionUid, scene, previews, registry } = request;
  const transport = mediaTransport(request.isSameWorld);
  const tiles = await deliverTiles(request, transport);
  const status: TileStatus = tiles.ok
    ? {
        phase: "delivered",
        tilesHeld: Math.max(0, ...Array.from(tiles.tiles.values(), (held) => held.length)),
      }
    : { phase: "failed", detail: tiles.sentence };
  useTileStatus.setState({ sessionUid, status });
  if (!tiles.ok) return tiles;
  const preflight = { previews, ledger: tableHoldings(sessionUid).ledger, transport };
  const sentence =
    (await sceneArtPreflight(preflight, registry)) ??
    (await sceneSoundPreflight(preflight, scene.audio?.assetRef));
  return sentence === null ? tiles : { ok: false, sentence };
}

/** After a publication, which does not wait for these: players read on, and their pages ask until a picture is there. */
export async function deliverEntryArt(
  sessionUid: string,
  art: readonly RequiredMedia[],
  isSameWorld: () => boolean,
): Promise<void> {
  const { ledger } = tableHoldings(sessionUid);
  for (const media of art) {
    if (ledger.has(media.sessionMediaUid)) continue;
    // Each reads its file anew: all of them together may be more than the memory holds.
    const failure = await sendAllMedia([media], ledger, mediaTransport(isSameWorld));
    // Another world has none of these files, and the table may still be open when the game master comes back.
    if (!isSameWorld()) return;
    // What the table will not have is not offered again with every change of the stage.
    if (failure && failure.delivery.because !== "failed") ledger.set(media.sessionMediaUid, "");
  }
}

async function deliverTiles(
  { sessionUid, map, previews }: StageMediaRequest,
  { read }: MediaTransport,
): Promise<StageMedia> {
  const holdings = tableHoldings(sessionUid);
  const load = await loadMapArt(map && previews.some((preview) => preview.map) ? map.art.path : "", read);
  const problem = mapArtProblem(load);
  if (problem) return { ok: false, sentence: problem };
  const source = map && load.kind === "art" ? tileSourceOf(map, load) : null;
  const tiles = new Map<string, readonly string[]>();
  for (const { audienceKey, choice, map: sent } of previews) {
    useTileStatus.setState({
      sessionUid,
      status: { phase: "sending", done: tiles.size, audiences: previews.length },
    });
    const drive = await holdings.deliverTiles(audienceKey, sent && source);
    if (!drive.ok) return { ok: false, sentence: tileFailureSentence(drive, choice.label) };
    tiles.set(audienceKey, drive.authorised);
  }
  return { ok: true, tiles };
}
