/** Everything that must be at the table before it is moved onto a stage: the map's tiles, the art, the sound. */
import { create } from "zustand";

import { counted } from "../../../common/display-words.ts";
import type { ProjectionRegistry } from "../audience/projection-registry.ts";
import { mediaTransport, tileTransport } from "../board/table-transport.ts";
import { loadMapArt, type MapArtLoad, mapArtProblem } from "../board/tiles/map-art.ts";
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
  /** Long enough for the game master to wonder. */
  | { phase: "sending"; sent: number; of: number; isLong: boolean }
  | { phase: "delivered"; tilesHeld: number }
  | { phase: "failed"; detail: string };

export const useTileStatus = create<{ sessionUid: string | null; status: TileStatus }>(() => ({
  sessionUid: null,
  status: { phase: "unsent" },
}));

export const sendingSentence = ({ sent, of }: Extract<TileStatus, { phase: "sending" }>): string =>
  of === 0 ? "Sending the map…" : `Sending the map: ${sent} of ${counted(of, "part")} sent…`;

const WONDERS_AFTER_MS = 2000;
const TURN_MS = 3000;

let table: {
  sessionUid: string;
  ledger: MediaLedger;
  tiles: ReturnType<typeof createTileDelivery>;
  /** Held for as long as it is on the stage, or it would be decoded again for every change. */
  mapArt: MapArtLoad | null;
} | null = null;

/** What this session's table is known to hold. A new one holds nothing. */
export function tableHoldings(sessionUid: string) {
  if (table?.sessionUid !== sessionUid) {
    table = { sessionUid, ledger: new Map(), tiles: createTileDelivery(tileTransport), mapArt: null };
  }
  return table;
}

/** As it is kept for a Tavro that is started anew. */
export interface KeptHoldings {
  sessionUid: string;
  /** By audience key. */
  tiles: Record<string, string[]>;
  files: Record<string, string>;
}

export function holdingsToKeep(sessionUid: string): KeptHoldings {
  const { ledger, tiles } = tableHoldings(sessionUid);
  return { sessionUid, tiles: tiles.held(), files: Object.fromEntries(ledger) };
}

export function takeUpHoldings({ sessionUid, tiles, files }: KeptHoldings): void {
  const holdings = tableHoldings(sessionUid);
  holdings.tiles.takeUp(tiles);
  for (const [uid, contentKey] of Object.entries(files))
    if (!holdings.ledger.has(uid)) holdings.ledger.set(uid, contentKey);
}

export interface StageMediaRequest {
  sessionUid: string;
  scene: CampaignScene;
  map: BattleMap | null;
  previews: readonly ScenePreview[];
  registry: ProjectionRegistry;
  isSameWorld: () => boolean;
}

type SentTiles =
  | { ok: true; tiles: ReadonlyMap<string, readonly string[]> }
  | { ok: false; sentence: string };

export type StageMedia =
  | (Extract<SentTiles, { ok: true }> & {
      /** Whoever is given the list of their tiles sees them, so this is the last step before the stage itself. */
      showTiles: () => Promise<boolean>;
    })
  | Extract<SentTiles, { ok: false }>;

const LOOK_FOR_PRESSES_MS = 100;

/**
 * Null when something else has to reach the table first. What is on its way then arrives by itself, nothing follows it, and
 * the next delivery goes on from there.
 */
export async function deliverStageMedia(
  request: StageMediaRequest,
  isOvertaken: () => boolean,
): Promise<StageMedia | null> {
  const before = useTileStatus.getState();
  let isWanted = true;
  let looking: ReturnType<typeof setInterval> | undefined;
  const overtaken = new Promise<null>((resolve) => {
    looking = setInterval(() => isOvertaken() && resolve(null), LOOK_FOR_PRESSES_MS);
  });
  const media = await Promise.race([sendStageMedia(request, () => isWanted), overtaken]).finally(() =>
    clearInterval(looking),
  );
  if (media) return media;
  isWanted = false;
  useTileStatus.setState(before);
  return null;
}

async function sendStageMedia(request: StageMediaRequest, isWanted: () => boolean): Promise<StageMedia> {
  const { sessionUid, scene, previews, registry } = request;
  const transport = { ...mediaTransport(request.isSameWorld), isWanted };
  const before = useTileStatus.getState();
  const tell = (status: TileStatus) => isWanted() && useTileStatus.setState({ sessionUid, status });
  const deliver = await tileDelivery(request, transport, tell);
  const fail = (detail: string) => tell({ phase: "failed", detail });
  const ahead = await deliver({ isAhead: true });
  if (!ahead.ok) {
    fail(ahead.sentence);
    return ahead;
  }
  if (isWanted()) useTileStatus.setState(before);
  const preflight = { previews, ledger: tableHoldings(sessionUid).ledger, transport };
  const sentence =
    (await sceneArtPreflight(preflight, registry)) ??
    (await sceneSoundPreflight(preflight, scene.audio?.assetRef));
  if (sentence !== null) return { ok: false, sentence };
  return {
    ...ahead,
    async showTiles() {
      const shown = await deliver({ isAhead: false });
      if (!shown.ok) {
        fail(shown.sentence);
        return false;
      }
      const tilesHeld = Math.max(0, ...Array.from(shown.tiles.values(), (held) => held.length));
      tell(shown.tiles.size > 0 ? { phase: "delivered", tilesHeld } : { phase: "unsent" });
      return true;
    },
  };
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

async function tileDelivery(
  { sessionUid, map, previews }: StageMediaRequest,
  { isWanted, ...files }: Required<MediaTransport>,
  tellStatus: (status: TileStatus) => void,
): Promise<(when: { isAhead: boolean }) => Promise<SentTiles>> {
  const holdings = tableHoldings(sessionUid);
  const { tiles: atTable } = holdings;
  if (!map || !previews.some((preview) => preview.map)) {
    holdings.mapArt = null;
    // The table keeps the tiles of the last map, or all of it would be sent again when it comes back.
    return async () => ({ ok: true, tiles: new Map() });
  }
  const load = await loadMapArt(map.art.path, files);
  holdings.mapArt = load;
  const problem = mapArtProblem(load);
  if (problem) return async () => ({ ok: false, sentence: problem });
  const source = load.kind === "art" ? tileSourceOf(map, load) : null;
  return async (when) => {
    const tiles = new Map<string, readonly string[]>();
    let [sent, isLong] = [0, false];
    const lacking = previews.map((one) =>
      when.isAhead && source && one.map ? atTable.countLacking(one.audienceKey, source) : 0,
    );
    const of = lacking.reduce((sum, count) => sum + count, 0);
    const tell = () => tellStatus({ phase: "sending", sent, of, isLong });
    const wonder = () => {
      isLong = true;
      tell();
    };
    const timer = when.isAhead ? setTimeout(wonder, WONDERS_AFTER_MS) : undefined;
    try {
      // In turns: what all have of a large map can be shown before the rest.
      const unfinished = [...previews];
      for (let preview = unfinished.shift(); preview; preview = unfinished.shift()) {
        const { audienceKey, choice, map: ownMap } = preview;
        if (when.isAhead) tell();
        const endOfTurn = Date.now() + TURN_MS;
        const isOwnTurn = () => isWanted() && (!when.isAhead || Date.now() < endOfTurn);
        const drive = await atTable.deliver(audienceKey, ownMap && source, { ...when, isWanted: isOwnTurn });
        sent += drive.uploaded;
        if (drive.ok) tiles.set(audienceKey, drive.authorised);
        else if (drive.because === "superseded" && drive.uploaded > 0 && isWanted()) unfinished.push(preview);
        else return { ok: false, sentence: tileFailureSentence(drive, choice.label) };
      }
      return { ok: true, tiles };
    } finally {
      clearTimeout(timer);
    }
  };
}
