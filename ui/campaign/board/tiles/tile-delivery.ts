/** Keeps each audience of one table supplied with the tiles of the map that it is shown, and with no others. */
import type { CellRect } from "../../../../common/campaign/board/cells.ts";
import { fogMask } from "../../../../common/campaign/board/fog-rects.ts";
import { type TileFog, tileOrders, type TileOrder } from "../../../../common/campaign/board/tile-orders.ts";
import { tileUid } from "../../../../common/campaign/board/tile-uid.ts";
import { sha256Hex } from "../../../../common/sha256.ts";
import { sizeInWords } from "../../scenes/media-delivery.ts";
import type { BattleMap } from "../../store/battle-maps.ts";
import { drawableGrid } from "../map-edits.ts";
import { driveTileDelivery, firstTileSize, type TileDrive, type TileTransport } from "./tile-drive.ts";
import { createTileDeliveryQueue, type TileSettlement } from "./tile-queue.ts";
import { renderTile } from "./tile-renderer.ts";

/** A map ready for cutting. */
export interface TileSource {
  mapUid: string;
  fog: TileFog;
  tileCells: number;
  render: (order: TileOrder) => Promise<Uint8Array>;
}

export function tileSourceOf(
  map: BattleMap,
  { art, contentKey }: { art: CanvasImageSource; contentKey: string },
): TileSource {
  const grid = drawableGrid(map.grid);
  const artSignature = [contentKey, grid.cellSizePx, grid.originXPx, grid.originYPx].join();
  // All audiences are under the same fog, so a tile is drawn for the first and kept for the others.
  const drawn = new Map<string, Promise<Uint8Array>>();
  return {
    mapUid: map.map_uid,
    fog: { ...fogMask(map.fog.revealed, grid), artSignature },
    tileCells: firstTileSize(grid.cellSizePx),
    render: (order) =>
      drawn.get(order.signature) ??
      drawn.set(order.signature, renderTile({ art, grid, ...order })).get(order.signature)!,
  };
}

const NO_MAP: TileSource = {
  mapUid: "",
  fog: { cols: 0, rows: 0, cells: new Uint8Array(), artSignature: "" },
  tileCells: 1,
  render: () => Promise.reject(new Error("There is no map to draw a tile of")),
};

const lookOf = ({ mapUid, fog }: TileSource) =>
  [mapUid, fog.artSignature, fog.cols, sha256Hex(fog.cells)].join();

const DEADLINE_MS = 180_000;

/** A new table holds no tiles, so each session has a delivery of its own. */
export function createTileDelivery(transport: TileTransport) {
  const queue = createTileDeliveryQueue({ deadlineMs: DEADLINE_MS });
  /** By audience key: the tiles that the service has confirmed, and what it shows of them; null when that is not known. */
  const ledger = new Map<string, { held: Set<string>; shown: { look: string; tiles: string[] } | null }>();
  /** By map: the signature of the picture that was sent last. */
  const artOfMap = new Map<string, string>();

  /**
   * Without a source the audience is shown no map, and gives up what it holds. What is sent ahead lies ready at the table,
   * and the audience is shown what it was. It stops between two tiles when it is not wanted any more, and the next one goes
   * on from there.
   */
  function deliver(
    audienceKey: string,
    given: TileSource | null,
    { isAhead = false, isWanted = (): boolean => true } = {},
  ): Promise<TileDrive> {
    const source = given ?? NO_MAP;
    const look = lookOf(source);
    // What changes nothing does not wait for the tile that is on its way.
    const settled = asShown(audienceKey, look);
    if (settled) return Promise.resolve(settled);
    if (given) artOfMap.set(source.mapUid, source.fog.artSignature);
    const run = async (mayGoOn: () => boolean): Promise<TileDrive> => {
      let hasSent = false;
      // Read now and not at the press: the drive before this one may have changed it.
      const known = ledger.get(audienceKey) ?? {
        held: new Set(),
        shown: { look: lookOf(NO_MAP), tiles: [] },
      };
      ledger.set(audienceKey, known);
      return (
        asShown(audienceKey, look) ??
        driveTileDelivery(
          { ...source, audienceKey, alreadyHeld: new Set(known.held) },
          {
            // Over a bad line, the next try goes on from here.
            async uploadTile(uid, ...tile) {
              const answer = await transport.uploadTile(uid, ...tile);
              if (answer === "stored" && mayGoOn()) known.held.add(uid);
              hasSent = true;
              return answer;
            },
            async syncTiles(key, keep) {
              if (isAhead) return true;
              // Until the service has answered, nobody knows which list it goes by.
              Object.assign(known, { held: new Set(), shown: null });
              const isTaken = (await transport.syncTiles(key, keep)) && mayGoOn();
              if (isTaken) Object.assign(known, { held: new Set(keep), shown: { look, tiles: [...keep] } });
              return isTaken;
            },
          },
          source.render,
          // One tile goes in any case, or whoever presses without a pause would keep the map from the table for ever.
          () => mayGoOn() && (isWanted() || !hasSent),
        )
      );
    };
    return new Promise((resolve) => {
      const settled = (settlement: TileSettlement) => {
        if (settlement.kind === "superseded")
          return resolve({ ok: false, because: "superseded", uploaded: 0 });
        resolve(settlement.outcome);
      };
      queue.submit({ key: audienceKey, run, settled });
    });
  }

  function asShown(audienceKey: string, look: string): TileDrive | null {
    const shown = ledger.get(audienceKey)?.shown;
    if (shown?.look !== look) return null;
    const authorised = [...shown.tiles];
    const skipped = authorised.length;
    return { ok: true, uploaded: 0, skipped, revoked: 0, authorised, subdivided: false };
  }

  /** Where the tiles of this map, as it is now, lie at the table already for each of these audiences. */
  function readyParts(audienceKeys: readonly string[], map: BattleMap): CellRect[] {
    const grid = drawableGrid(map.grid);
    const fog = { ...fogMask(map.fog.revealed, grid), artSignature: artOfMap.get(map.map_uid) ?? "" };
    return tileOrders(map.map_uid, fog, firstTileSize(grid.cellSizePx))
      .filter((order) => audienceKeys.every((key) => isHeld(key, order)))
      .map(({ span }) => span.rect);
  }

  const isHeld = (audienceKey: string, { mapUid, span, signature }: TileOrder) =>
    ledger.get(audienceKey)?.held.has(tileUid(mapUid, span.rect, signature, audienceKey)) ?? false;

  /** How many tiles this audience is yet to be sent. */
  const countLacking = (audienceKey: string, { mapUid, fog, tileCells }: TileSource): number =>
    tileOrders(mapUid, fog, tileCells).filter((order) => !isHeld(audienceKey, order)).length;

  /** By audience key: the tiles that lie at the table. */
  const held = () => Object.fromEntries(Array.from(ledger, ([key, known]) => [key, [...known.held]]));

  /** What another run of Tavro had sent. Which of it is shown, the table is told anew. */
  function takeUp(tiles: Record<string, readonly string[]>): void {
    for (const [key, uids] of Object.entries(tiles))
      if (!ledger.has(key)) ledger.set(key, { held: new Set(uids), shown: null });
  }

  return { deliver, readyParts, countLacking, held, takeUp };
}

export function tileFailureSentence(drive: Extract<TileDrive, { ok: false }>, label: string): string {
  if (drive.because === "too-large") {
    const who =
      drive.decision === "withheld"
        ? "is more than Tavro can send"
        : "is more than Tavro’s sharing service takes";
    return `A part of this map (${sizeInWords(drive.byteLength)}) ${who}, so ${label} was not sent the map. A smaller picture will go.`;
  }
  return {
    superseded: `The map changed while it was being sent to ${label}. Send it again.`,
    "upload-failed": `A part of the map did not reach your table, so ${label} still has the map as it was. Check your internet connection, then try again.`,
    "sync-failed": `Tavro could not tell whether the fog changed for ${label}. They may still see the map as it was. Try again.`,
    "timed-out": `Sending the map to ${label} took too long, so Tavro cannot tell how much of it they have. Try again.`,
  }[drive.because];
}
