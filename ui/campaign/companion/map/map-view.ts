/** What a player can do on the map, and what a press and a release there mean. */
import {
  type Cell,
  clampedCell,
  type GridSize,
  isSameCell,
} from "../../../../common/campaign/board/cells.ts";
import type { MapProjection } from "../../../../common/campaign/board/projected-map.ts";
import type { SharedEntry } from "../../../../common/campaign/shared-payload.ts";

/**
 * What may be moved and what may be opened are worked out apart: a piece needs no owner to open an
 * entry, and a mover needs no known entry.
 */
export function playerMapView(
  { tokens, permissions }: MapProjection,
  { chairKey, mayPing }: { chairKey: string; mayPing: boolean },
  known: readonly SharedEntry[],
) {
  // Both are needed: without a chair key the list of movable pieces stays empty, whatever the
  // permission says.
  const mayMove = permissions.playersMayMoveOwnTokens && chairKey !== "";
  const movableTokenIds = tokens
    .filter(({ ownerAudienceKey }) => mayMove && ownerAudienceKey === chairKey)
    .map(({ id }) => id);
  const knownUids = new Set(known.map(({ projectionUid }) => projectionUid));
  // Pieces whose projectionRef is missing or not among the known entries drop out. Two pieces with
  // the same reference both stay in, so one entry can be listed twice here.
  const openableTokens = tokens.flatMap(({ id, name, projectionRef }) =>
    projectionRef !== undefined && knownUids.has(projectionRef)
      ? [{ tokenId: id, projectionUid: projectionRef, label: name || "This piece" }]
      : [],
  );
  const hint = [
    movableTokenIds.length > 0 && "Drag your piece to move it.",
    mayPing && "Tap a square to ping it.",
  ]
    .filter(Boolean)
    .join(" ");
  return { movableTokenIds, openableTokens, hint };
}

/** As shares of the map's width and height. */
export interface MapPoint {
  xShare: number;
  yShare: number;
}

export interface MapPress extends MapPoint {
  tokenId: string | null;
}

/**
 * Shares are scaled to the grid and rounded down: with 20 columns an xShare of 0.37 gives 7.4, so
 * column 7. A share of exactly 1 gives 20, one past the last column, hence the clamp.
 */
export const cellAt = ({ xShare, yShare }: MapPoint, grid: GridSize): Cell =>
  clampedCell({ cx: Math.floor(xShare * grid.cols), cy: Math.floor(yShare * grid.rows) }, grid);

export type DragOutcome =
  | { kind: "ping"; cell: Cell }
  | { kind: "move"; tokenId: string; cell: Cell }
  | { kind: "nothing"; because: "ping-not-offered" | "dragged-nothing" | "same-cell" };

export function dragOutcome(
  grid: GridSize,
  press: MapPress,
  release: MapPoint,
  { mayPing }: { mayPing: boolean },
): DragOutcome {
  // Measured in squares, not in shares, so the threshold below means the same on any grid. With 30
  // columns, going from 0.50 to 0.51 is 0.3 of a square and still a tap.
  const cells = Math.hypot(
    (release.xShare - press.xShare) * grid.cols,
    (release.yShare - press.yShare) * grid.rows,
  );
  const [from, cell] = [cellAt(press, grid), cellAt(release, grid)];
  // Distance is judged before squares are compared, so a tap that slips over a line pings the
  // pressed square and moves nothing, even on a piece.
  if (cells < 1 / 3)
    return mayPing ? { kind: "ping", cell: from } : { kind: "nothing", because: "ping-not-offered" };
  if (press.tokenId === null) return { kind: "nothing", because: "dragged-nothing" };
  return isSameCell(from, cell)
    ? { kind: "nothing", because: "same-cell" }
    : { kind: "move", tokenId: press.tokenId, cell };
}
