/** The board of a Scene that is being run. The panes are taken, so what a tool needs floats over it. */
import { CampaignSection } from "../section-card.tsx";
import type { BattleMap } from "../store/battle-maps.ts";
import { BoardCanvas } from "./board-canvas.tsx";
import { tokenLabel } from "./map-labels.ts";
import { MarkerList } from "./map-panel.tsx";
import { sightLines, sightSummary } from "./sight-lines.ts";
import { TokenVisibility } from "./token-panel.tsx";
import { ToolOptions } from "./tool-options.tsx";
import { useBoard } from "./use-board.ts";

/**
 * One board state is made here and handed to the canvas and every panel, so that a token selected
 * on the canvas is the one described beside it.
 */
export function PlayedBoard({ map }: { map: BattleMap }) {
  const board = useBoard(map);
  // The selected token's panel shows only with the select and move tools. Its lines of sight are
  // worked out from `board.drawn`, and the map adds the number of walls for the wording.
  const { selected, tool } = board;
  return (
    <BoardCanvas board={board}>
      <div className="hvk-canvas__panel board-options">
        <ToolOptions board={board} />
        {tool === "marker" && <MarkerList board={board} />}
        {selected && (tool === "select" || tool === "move") && (
          <CampaignSection title={tokenLabel(selected)}>
            <TokenVisibility board={board} token={selected} />
            <p className="hvk-note">
              {sightSummary(sightLines(board.drawn, selected.id), selected, map.walls.length)}
            </p>
          </CampaignSection>
        )}
      </div>
    </BoardCanvas>
  );
}
