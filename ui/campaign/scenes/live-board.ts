/** The pieces of a live map: what the service is told of them, and where it says that they stand now. */
import { audienceKey, DM, playerAudience } from "../../../common/campaign/audiences.ts";
import { type Cell, clampedCell, isSameCell } from "../../../common/campaign/board/cells.ts";
import { isRevealed, revealedOnGrid } from "../../../common/campaign/board/fog-rects.ts";
import type { RuntimeBoardDto, SessionSnapshotDto } from "../../../common/campaign/hosted/wire-types.ts";
import { isFilledText, isMapping } from "../../../common/unknown-values.ts";
import { drawableGrid } from "../board/map-edits.ts";
import { ownerOfToken } from "../board/map-projection.ts";
import type { BattleMap, MapPiece } from "../store/battle-maps.ts";
import type { Campaign } from "../store/campaign-record.ts";
import { patched, replaceIn } from "../store/lists.ts";
import { uidFromParts } from "../store/uids.ts";
import type { ScenePreview } from "./scene-projection.ts";

/** The name under which the service keeps a piece's place for a whole session. It tells nothing of the map. */
export const tokenHandle = (sessionUid: string, mapUid: string, tokenId: string): string =>
  uidFromParts(sessionUid, mapUid, tokenId);

export function buildRuntimeBoard(table: {
  map: BattleMap | null;
  previews: readonly ScenePreview[];
  sessionUid: string;
}): Omit<RuntimeBoardDto, "generation"> | null {
  const { map, sessionUid } = table;
  const players = table.previews.filter(
    (one) => one.audienceKey.startsWith("player:") && one.projectedTokens.length > 0,
  );
  if (!map || players.length === 0) return null;
  const grid = drawableGrid(map.grid);
  const tokens = map.tokens.flatMap((token) => {
    const projections = players.flatMap((preview) =>
      preview.projectedTokens
        .filter(({ preparedTokenId }) => preparedTokenId === token.id)
        .map(({ tokenUid }) => ({ tokenUid, audienceKey: preview.audienceKey })),
    );
    if (projections.length === 0) return [];
    const { cx, cy } = clampedCell(token.initialCell, grid);
    const owner = ownerOfToken(token);
    const ownerAudienceKey = audienceKey(owner === undefined ? DM : playerAudience(owner));
    return {
      logicalUid: tokenHandle(sessionUid, map.map_uid, token.id),
      ownerAudienceKey,
      col: cx,
      row: cy,
      projections,
    };
  });
  return { cols: grid.cols, rows: grid.rows, tokens };
}

export type LiveSnapshot = Pick<SessionSnapshotDto, "generation" | "tokens">;

const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;

/** One piece that cannot be read refuses them all: a board that is partly true misleads. */
export function readLiveSnapshot(answer: unknown): LiveSnapshot | null {
  if (!isMapping(answer) || answer["outcome"] !== "ok" || !isMapping(answer["value"])) return null;
  const { generation = null, tokens } = answer["value"];
  if ((generation !== null && !isCount(generation)) || !Array.isArray(tokens)) return null;
  const read = tokens.flatMap((token: unknown) => {
    const { tokenUid, col, row } = isMapping(token) ? token : ({} as Record<string, unknown>);
    return isFilledText(tokenUid) && isCount(col) && isCount(row) ? { tokenUid, col, row } : [];
  });
  return read.length === tokens.length ? { generation, tokens: read } : null;
}

/** By token id: the cell that the table was told, and where it has the piece now. */
export type Places = ReadonlyMap<string, { published: Cell; live: Cell }>;

export function placesOf(snapshot: LiveSnapshot, previews: readonly ScenePreview[]): Places {
  const standing = new Map(snapshot.tokens.map(({ tokenUid, col, row }) => [tokenUid, { cx: col, cy: row }]));
  const places = new Map<string, { published: Cell; live: Cell }>();
  for (const { map, projectedTokens } of previews) {
    const sent = new Map(map?.tokens.map(({ id, cell }) => [id, cell]));
    for (const { tokenUid, preparedTokenId } of projectedTokens) {
      const [published, live] = [sent.get(tokenUid), standing.get(tokenUid)];
      if (published && live && !isSameCell(published, live)) places.set(preparedTokenId, { published, live });
    }
  }
  return places;
}

/**
 * The pieces whose prepared cell must follow them, for it decides which players are sent a piece: those that have left
 * a room which is covered now, and whatever is not of the party and was taken into the dark. A player who goes on
 * through the dark is sent their own piece all the same.
 */
export function placesAcrossFog({ tokens, fog, grid }: BattleMap, places: Places = new Map()): Places {
  const revealed = revealedOnGrid(fog.revealed, drawableGrid(grid));
  const pieces = new Map(tokens.map((token) => [token.id, token]));
  return new Map(
    [...places].filter(([id, { published, live }]) => {
      const piece = pieces.get(id);
      if (!piece) return false;
      const wasSeen = isRevealed(revealed, published);
      if (isRevealed(revealed, live)) return !wasSeen;
      return ownerOfToken(piece) === undefined && (piece.side === "npc" || !wasSeen);
    }),
  );
}

/** As if the game master had moved each piece to where the players left it. */
export function withPlaces(campaign: Campaign, mapUid: string, places: Places): Campaign {
  const settle = (token: MapPiece): MapPiece => {
    const place = places.get(token.id);
    return place && isSameCell(place.published, token.initialCell)
      ? { ...token, initialCell: place.live }
      : token;
  };
  const maps = replaceIn(
    campaign.maps,
    (map) => map.map_uid === mapUid,
    (map) => patched(map, { tokens: replaceIn(map.tokens, ({ id }) => places.has(id), settle) }),
  );
  return patched(campaign, { maps });
}
