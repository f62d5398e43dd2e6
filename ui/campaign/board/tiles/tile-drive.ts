/**
 * One delivery of a map to one audience: upload the tiles that it lacks, then declare all that it may keep. A drive
 * that stops on the way has declared nothing, so the audience keeps what it had.
 */
import {
  subdivideTile,
  tileOrders,
  type TileFog,
  type TileOrder,
} from "../../../../common/campaign/board/tile-orders.ts";
import { tileUid } from "../../../../common/campaign/board/tile-uid.ts";

export const TILE_BYTE_LIMIT = 2 * 1024 * 1024;
/** Cells a side, largest first. */
const TILE_SIZES = [32, 16, 8, 4, 2, 1];
/**
 * With cells of 70 pixels, 16 a side would be 1120 pixels and 8 a side is 560, so cutting starts
 * at 8. A cell wider than 640 pixels fits no size in the list and gets a tile to itself.
 */
const COMFORTABLE_TILE_PX = 640;

/** Every tile is a request of its own, so a map of small cells gets more of them in each. */
export const firstTileSize = (cellSizePx: number): number =>
  TILE_SIZES.find((size) => size * cellSizePx <= COMFORTABLE_TILE_PX) ?? 1;

export interface TileDriveRequest {
  mapUid: string;
  fog: TileFog;
  tileCells: number;
  audienceKey: string;
  /**
   * Uids made with this same `audienceKey`. One made for another audience would match nothing, and
   * its tile would be drawn and uploaded again.
   */
  alreadyHeld: ReadonlySet<string>;
}

export interface TileTransport {
  uploadTile: (
    uid: string,
    audienceKey: string,
    png: Uint8Array,
  ) => Promise<"stored" | "too-large" | "failed">;
  /**
   * `keep` is the whole list and not a change to it: a tile that is left out of it is given up,
   * even if it was uploaded a moment ago.
   */
  syncTiles: (audienceKey: string, keep: readonly string[]) => Promise<boolean>;
}

export type TileDrive =
  | {
      ok: true;
      uploaded: number;
      skipped: number;
      revoked: number;
      authorised: string[];
      subdivided: boolean;
    }
  | {
      ok: false;
      because: "too-large";
      uploaded: number;
      byteLength: number;
      /**
       * "withheld" was decided here, before anything was sent. "refused" is the transport's own
       * answer to a tile that had passed the limit here.
       */
      decision: "withheld" | "refused";
    }
  | { ok: false; because: "superseded" | "upload-failed" | "sync-failed" | "timed-out"; uploaded: number };

export async function driveTileDelivery(
  { mapUid, fog, tileCells, audienceKey, alreadyHeld }: TileDriveRequest,
  transport: TileTransport,
  render: (order: TileOrder) => Promise<Uint8Array>,
  mayGoOn = () => true,
): Promise<TileDrive> {
  // The size travels with its order, because parts of a divided tile are smaller than the rest and
  // must be divided further from their own size.
  const work = tileOrders(mapUid, fog, tileCells).map((order) => ({ order, size: tileCells }));
  const authorised: string[] = [];
  let [uploaded, skipped, subdivided] = [0, 0, false];

  for (let next = work.shift(); next; next = work.shift()) {
    const { order, size } = next;
    const uid = tileUid(mapUid, order.span.rect, order.signature, audienceKey);
    // A held tile is neither drawn nor sent, but it still has to be declared, or the sync at the
    // end would take it away.
    if (alreadyHeld.has(uid)) {
      skipped += 1;
      authorised.push(uid);
      continue;
    }
    const png = await render(order);
    const tooLarge = { ok: false, because: "too-large", uploaded, byteLength: png.length } as const;
    // The uid of a tile that is too big is never declared; its parts stand in for it. A tile of 8
    // cells a side is divided into parts of 4, and those into 2 if they are still too big. When no
    // parts come back, the whole drive ends.
    if (png.length > TILE_BYTE_LIMIT) {
      const smaller = TILE_SIZES.find((one) => one < size) ?? 0;
      const parts = subdivideTile(order, fog, smaller);
      if (parts.length === 0) return { ...tooLarge, decision: "withheld" };
      // The parts go to the front and pass through the same loop, so parts that an earlier try
      // delivered are skipped by their own uids.
      work.unshift(...parts.map((part) => ({ order: part, size: smaller })));
      subdivided = true;
      continue;
    }
    authorised.push(uid);
    // Asked after the drawing, which may have taken long, so that nothing is sent for a drive that
    // has been given up meanwhile.
    if (!mayGoOn()) return { ok: false, because: "superseded", uploaded };
    const answer = await transport.uploadTile(uid, audienceKey, png);
    if (answer === "too-large") return { ...tooLarge, decision: "refused" };
    if (answer !== "stored") return { ok: false, because: "upload-failed", uploaded };
    uploaded += 1;
  }

  if (!mayGoOn()) return { ok: false, because: "superseded", uploaded };
  if (!(await transport.syncTiles(audienceKey, authorised)))
    return { ok: false, because: "sync-failed", uploaded };
  // What was held and not met again counts as revoked: with 10 held and 7 skipped, that is 3.
  return {
    ok: true,
    uploaded,
    skipped,
    revoked: Math.max(0, alreadyHeld.size - skipped),
    authorised,
    subdivided,
  };
}
