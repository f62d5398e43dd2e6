/** The board's tools: each is a step from a map and what is in hand to the next ones, taken at one cell. */
import { cellLabel, isSameCell, type Cell } from "../../../common/campaign/board/cells.ts";
import type { BattleMap, MapPiece } from "../store/battle-maps.ts";
import { addMarker, addToken, addWall, changeToken, cover, uncover } from "./map-edits.ts";

export type BoardTool =
  | "select"
  | "move"
  | "token"
  | "marker"
  | "wall"
  | "fog"
  | "fog-cover"
  | "measure"
  | "template";

/**
 * The fields stand apart from each other, and applyTool leaves alone those its tool does not use:
 * a wall that was begun stays begun while something else is measured.
 */
export interface BoardInteraction {
  selectedTokenId: string | null;
  wallStart: Cell | null;
  measureFrom: Cell | null;
  measureTo: Cell | null;
  templateOrigin: Cell | null;
}

export const NO_INTERACTION: BoardInteraction = {
  selectedTokenId: null,
  wallStart: null,
  measureFrom: null,
  measureTo: null,
  templateOrigin: null,
};

export interface ToolForm {
  tokenName: string;
  tokenSide: MapPiece["side"];
  markerNote: string;
}

export interface BoardState {
  map: BattleMap;
  interaction: BoardInteraction;
}

/** Of several on one cell, the one that is drawn on top. */
export const tokenAt = (map: BattleMap, cell: Cell): MapPiece | null =>
  map.tokens.findLast((token) => isSameCell(token.initialCell, cell)) ?? null;

/**
 * Null too when the selected id is no longer on the map, as after the token was removed.
 */
export const selectedToken = ({ map, interaction }: BoardState): MapPiece | null =>
  map.tokens.find(({ id }) => id === interaction.selectedTokenId) ?? null;

/**
 * Changes none of its arguments: each case builds the next state. Tools that leave the map alone
 * hand back the same object, so memoised layers fed from its parts have nothing new to paint.
 */
export function applyTool(
  tool: BoardTool,
  map: BattleMap,
  cell: Cell,
  interaction: BoardInteraction,
  form: ToolForm,
): BoardState {
  // `change` is laid over what is in hand, so fields it does not name are kept; a move or a fog
  // stroke passes none.
  const next = (nextMap: BattleMap, change: Partial<BoardInteraction> = {}) => ({
    map: nextMap,
    interaction: { ...interaction, ...change },
  });
  const { wallStart, measureFrom, measureTo } = interaction;
  switch (tool) {
    case "select":
      return next(map, { selectedTokenId: tokenAt(map, cell)?.id ?? null });
    case "move": {
      const token = selectedToken({ map, interaction });
      return next(token ? changeToken(map, token.id, { initialCell: cell }) : map);
    }
    case "token": {
      // A blank name gives way to a number one above the count of tokens present: with two on the
      // board the next is "Token 3".
      const name = form.tokenName.trim() ? form.tokenName : `Token ${map.tokens.length + 1}`;
      return next(addToken(map, { name, side: form.tokenSide, initialCell: cell }));
    }
    case "marker":
      return next(addMarker(map, cell, form.markerNote.trim() ? form.markerNote : "Marker"));
    case "wall":
      // A second press on the first corner would lay a wall without length.
      if (!wallStart || isSameCell(wallStart, cell)) return next(map, { wallStart: cell });
      return next(addWall(map, wallStart, cell), { wallStart: null });
    case "fog":
      return next(uncover(map, [cell]));
    case "fog-cover":
      return next(cover(map, [cell]));
    // The first press sets the start, the second the end, and a third begins afresh from its own
    // cell and drops the old end.
    case "measure":
      return next(
        map,
        measureFrom && !measureTo ? { measureTo: cell } : { measureFrom: cell, measureTo: null },
      );
    case "template":
      return next(map, { templateOrigin: cell });
    default:
      return tool satisfies never;
  }
}

/** Escape takes back one thing at a time. Null when nothing is in hand. */
export function cancelInteraction(
  interaction: BoardInteraction,
): { interaction: BoardInteraction; said: string } | null {
  const without = (change: Partial<BoardInteraction>, said: string) => ({
    interaction: { ...interaction, ...change },
    said,
  });
  // The order of these checks is fixed, whatever was taken up last: wall, measurement, template,
  // selection. One call takes back the first it finds, so calling it until it answers null empties
  // the hand.
  const { wallStart, measureFrom, measureTo, templateOrigin, selectedTokenId } = interaction;
  if (wallStart) return without({ wallStart: null }, `Wall from ${cellLabel(wallStart)} cancelled.`);
  if (measureFrom ?? measureTo)
    return without({ measureFrom: null, measureTo: null }, "Measurement cleared.");
  if (templateOrigin) return without({ templateOrigin: null }, "Template taken off the board.");
  return selectedTokenId === null ? null : without({ selectedTokenId: null }, "Selection cleared.");
}
