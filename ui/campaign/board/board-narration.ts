/** The board in words: one sentence for each action, and what stands on a cell. */
import { cellLabel, isSameCell, type Cell } from "../../../common/campaign/board/cells.ts";
import { counted } from "../../../common/display-words.ts";
import type { BattleMap } from "../store/battle-maps.ts";
import { selectedToken, type BoardInteraction, type BoardState, type BoardTool } from "./board-tools.ts";
import { markerLabel, TOKEN_SIDE_LABELS, tokenLabel, visibilityLabel } from "./map-labels.ts";

/**
 * `before` and `after` must be the two sides of one press at `cell`. The sentences read from
 * `after`; `before` is needed for a finished wall alone, since laying it empties `wallStart`.
 */
export function narrateTool(tool: BoardTool, cell: Cell, before: BoardState, after: BoardState): string {
  const here = cellLabel(cell);
  const { tokens, markers, walls, fog } = after.map;
  const { wallStart, measureFrom, measureTo } = after.interaction;
  const selected = selectedToken(after);
  const start = (from: Cell | null) => (from ? cellLabel(from) : "its start");
  // Regions are rectangles, not strokes: uncovering around A1 lifts four cells as one rectangle,
  // and covering around C3 then takes B2 away, leaving an L that needs two.
  const regions = counted(fog.revealed.length, "revealed region");
  switch (tool) {
    case "select":
      return selected
        ? `Selected ${tokenLabel(selected)} at ${here}.`
        : `Nothing to select at ${here}. Selection cleared.`;
    case "move":
      return selected
        ? `Moved ${tokenLabel(selected)} to ${here}.`
        : "Nothing is selected, so nothing moved. Pick the Select tool and choose a token first, or select one from the Tokens list.";
    case "token": {
      // The new token is the last one, because `addToken` appends.
      const token = tokens.at(-1);
      return `Placed ${token ? tokenLabel(token) : "a token"} at ${here}. ${counted(tokens.length, "token")} on the board.`;
    }
    case "marker": {
      const marker = markers.at(-1);
      return `Planted ${marker ? markerLabel(marker) : "a marker"} at ${here}. ${counted(markers.length, "marker")} on the board.`;
    }
    case "wall":
      // A start still in hand means that this press set it, or set it again on the same corner;
      // applyTool clears it once the wall is laid.
      return wallStart
        ? `Wall started at ${here}. Move to the other corner and press Enter to finish it, or Escape to put it down.`
        : `Wall laid from ${start(before.interaction.wallStart)} to ${here}. ${counted(walls.length, "wall")} on the board.`;
    case "fog":
      return `Uncovered the block around ${here}. ${regions} in all.`;
    case "fog-cover":
      return `Put the block around ${here} back under fog. ${regions} in all.`;
    case "measure":
      return measureTo
        ? `Measured from ${start(measureFrom)} to ${here}. The distance is in “How far is it?”.`
        : `Measuring from ${here}. Move to the far cell and press Enter.`;
    case "template":
      return `Template placed at ${here}. What it covers is in “What does the shape cover?”.`;
    default:
      // Type checking fails here when a tool is added to BoardTool without its own sentence.
      return tool satisfies never;
  }
}

export function describeCell(map: BattleMap, cell: Cell, interaction: BoardInteraction): string {
  const things = [
    ...map.tokens
      .filter((token) => isSameCell(token.initialCell, cell))
      .map((token) => {
        const selected = token.id === interaction.selectedTokenId ? " Selected." : "";
        return `${tokenLabel(token)}, ${TOKEN_SIDE_LABELS[token.side]}. ${visibilityLabel({ isHidden: token.initiallyHidden })}.${selected}`;
      }),
    ...map.markers
      .filter((marker) => isSameCell(marker.cell, cell))
      .map((marker) => `Marker: ${markerLabel(marker)}. ${visibilityLabel({ isHidden: marker.dmOnly })}.`),
  ];
  const inHand = (
    [
      [interaction.wallStart, "A wall starts here."],
      [interaction.measureFrom, "Measuring from here."],
      [interaction.measureTo, "Measuring to here."],
      [interaction.templateOrigin, "The template sits here."],
    ] as const
  ).flatMap(([place, sentence]) => (isSameCell(place, cell) ? sentence : []));
  // "Empty." speaks of tokens and markers alone, so a bare cell can read "C3. Empty. A wall starts
  // here."
  return [`${cellLabel(cell)}.`, ...(things.length > 0 ? things : ["Empty."]), ...inHand].join(" ");
}

/** Tables count a diagonal step as one cell or as the crow flies, so both are told where they differ. */
export function distanceSentence(from: Cell, to: Cell, feetPerCell: number): string {
  const [across, down] = [Math.abs(to.cx - from.cx), Math.abs(to.cy - from.cy)];
  // A diagonal step counts as one cell, so A1 to D5, 3 across and 4 down, is 4 cells and 20 feet
  // at 5 feet each. The straight line, `Math.hypot(3, 4)`, is 5 cells or 25 feet.
  const steps = Math.max(across, down);
  // Rounded to a tenth of a foot, so one diagonal cell of 5 feet, about 7.071, is told as 7.1.
  const feet = (cells: number) => counted(Math.round(cells * feetPerCell * 10) / 10, "foot", "feet");
  const straight = across > 0 && down > 0 ? ` In a straight line, ${feet(Math.hypot(across, down))}.` : "";
  return `${cellLabel(from)} to ${cellLabel(to)} is ${counted(steps, "cell")}: ${feet(steps)}.${straight}`;
}
