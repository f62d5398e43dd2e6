/** What one token can see of the others. Walls exist for this alone, and never leave the game master's machine. */
import { centreOf } from "../../../common/campaign/board/area-templates.ts";
import { cellLabel, type Cell } from "../../../common/campaign/board/cells.ts";
import { counted } from "../../../common/display-words.ts";
import type { BattleMap, MapPiece, MapWall } from "../store/battle-maps.ts";
import { tokenLabel } from "./map-labels.ts";

/**
 * What the selected token has between itself and one other token. `blocked` and `sentence` come
 * from the same wall, so they cannot disagree.
 */
export interface SightLine {
  tokenId: string;
  nameLabel: string;
  cellLabel: string;
  blocked: boolean;
  sentence: string;
}

/** A wall's very end blocks too, or one could look through the joint of two. A line that runs along a wall is clear. */
function crossingAt(from: Cell, to: Cell, { x1, y1, x2, y2 }: MapWall): number | null {
  const start = centreOf(from);
  // Centres lie alike in their cells, so the difference of two cells is also the way from centre
  // to centre.
  const [lineX, lineY] = [to.cx - from.cx, to.cy - from.cy];
  const [wallX, wallY] = [x2 - x1, y2 - y1];
  // Zero when the two run in parallel, and also when both tokens share a cell and the line has no
  // length. Returning here avoids a division by zero.
  const slant = lineX * wallY - lineY * wallX;
  if (slant === 0) return null;
  // Both are shares of a length. From cell (0, 0) to (4, 0), with a centre at (0.5, 0.5) and a
  // wall from (2, 0) to (2, 1), `slant` is 4, `onLine` 1.5 / 4 = 0.375 and `onWall` 2 / 4 = 0.5,
  // so the wall blocks.
  const onLine = ((x1 - start.x) * wallY - (y1 - start.y) * wallX) / slant;
  const onWall = ((x1 - start.x) * lineY - (y1 - start.y) * lineX) / slant;
  return onLine > 0 && onLine < 1 && onWall >= 0 && onWall <= 1 ? onLine : null;
}

function nearestWall(from: Cell, to: Cell, walls: readonly MapWall[]): MapWall | null {
  let [nearest, distance]: [MapWall | null, number] = [null, Infinity];
  for (const wall of walls) {
    // A wall that is not crossed counts as endlessly far and never wins. Of two at the same
    // distance, the first in the list stays.
    const at = crossingAt(from, to, wall) ?? Infinity;
    if (at < distance) [nearest, distance] = [wall, at];
  }
  return nearest;
}

export function sightLines({ tokens, walls }: BattleMap, tokenId: string): SightLine[] {
  const viewer = tokens.find(({ id }) => id === tokenId);
  // A token that is not on the map sees nothing, so the list is empty and not an error.
  if (!viewer) return [];
  return tokens
    .filter((token) => token !== viewer)
    .map((token) => {
      const wall = nearestWall(viewer.initialCell, token.initialCell, walls);
      const nameLabel = tokenLabel(token);
      return {
        tokenId: token.id,
        nameLabel,
        cellLabel: cellLabel(token.initialCell),
        blocked: wall !== null,
        sentence: wall
          ? `${nameLabel} is behind the wall from (${wall.x1}, ${wall.y1}) to (${wall.x2}, ${wall.y2}).`
          : `${nameLabel} is in the open from here.`,
      };
    });
}

export function sightSummary(lines: readonly SightLine[], selected: MapPiece | null, walls: number): string {
  // The order matters: the list is also empty when no token is found, so the selection is asked
  // about first.
  if (!selected) return "Select a token to see what it can and cannot see.";
  if (lines.length === 0) return "There is nothing else on the board to see.";
  if (walls === 0) return "There are no walls on this map, so nothing blocks anything.";
  const blocked = lines.filter((line) => line.blocked).length;
  return blocked === 0
    ? `Nothing is blocked from here: ${counted(walls, "wall")} on this map, and ${walls === 1 ? "it is not" : "none of them is"} in the way.`
    : `${blocked} of ${lines.length} blocked from here.`;
}
