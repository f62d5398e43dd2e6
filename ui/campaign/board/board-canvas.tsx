/** The game master's board with its floating tools. */
import { Fragment, useId, useMemo, useRef, type ReactNode, type RefObject } from "react";
import { UndoButtons } from "../../services/undo-buttons.tsx";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import type { IconName } from "../../widgets/icon.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { useCampaign } from "../held-campaign.ts";
import { mapName } from "../store/battle-maps.ts";
import { FogLayer, GroundLayer, WallLayer } from "./board-layers.tsx";
import { atCentre, HandMarks, MarkerMark, TokenMark, UNIT } from "./board-marks.tsx";
import type { BoardTool } from "./board-tools.ts";
import { useBoardView, type BoardViewport } from "./board-view.ts";
import { fightMarks } from "./fight-marks.ts";
import { mapArtProblem, useMapArt } from "./tiles/map-art.ts";
import { BOARD_KEYS, useBoardInput, ZOOM_STEP } from "./use-board-input.ts";
import type { OpenBoard } from "./use-board.ts";
import { usePings } from "./use-pings.ts";

/**
 * Lays out the board with its tool buttons, notices and view controls, and draws the map in a
 * surface of its own. The outer component creates the frame reference, the viewport and the pings
 * once and hands them down, so that its buttons and the surface act on the same state. The surface
 * turns pointer and keyboard input into marks, and draws what moves in a separate svg from what
 * rests. In this table each tool stands with its title and icon, and the first tool of a group
 * also serves as the group's key, so no group may be empty.
 */
const TOOL_GROUPS: readonly (readonly [BoardTool, string, IconName])[][] = [
  [
    ["select", "Select", "mouse-pointer"],
    ["move", "Move", "move"],
  ],
  [
    ["token", "Token", "user-round"],
    ["marker", "Marker", "flag"],
    ["wall", "Wall", "castle"],
  ],
  [
    ["fog", "Uncover", "sun"],
    ["fog-cover", "Cover", "cloud"],
  ],
  [
    ["measure", "Measure", "ruler"],
    ["template", "Template", "shapes"],
  ],
];

/** `children` float over the board, under its tools. */
export function BoardCanvas({ board, children }: { board: OpenBoard; children?: ReactNode }) {
  const { map, grid, tool } = board;
  // Until there is a load of kind "art", the surface is given null for its picture and the rest of
  // the board is drawn all the same.
  const load = useMapArt(map.art.path);
  // Called once, here, because the button below arms the ping while the surface sends it and draws
  // the live ones. A second call in the surface would not be sure to share that armed state.
  const pings = usePings(board.live.isOnTable);
  // Three parties use this element: the viewport hook, the tool buttons that focus it, and the
  // surface that attaches it. It is null until the surface has mounted, hence the `?.` at the
  // focus call.
  const frame = useRef<HTMLDivElement>(null);
  // Held here and not in the surface, since the zoom and fit buttons change the same view that the
  // surface draws.
  const viewport = useBoardView(frame, grid);
  // One notice has room for one problem, and that of the picture goes first. With no load yet, or
  // a load without a problem, the `??` falls through to the live one.
  const problem = (load && mapArtProblem(load)) ?? board.live.problem;
  const { control } = pings;
  return (
    <div className="hvk-canvas board-room">
      <div className="board-top">
        <div className="hvk-canvas__panel hvk-graph__tools" role="toolbar" aria-label="Board tools">
          {TOOL_GROUPS.map((group, index) => (
            <Fragment key={group[0]![0]}>
              {index > 0 && <span className="hvk-divider" />}
              {group.map(([value, label, icon]) => (
                <Button
                  key={value}
                  look="quiet"
                  size="small"
                  icon={icon}
                  title={label}
                  pressed={tool === value}
                  onClick={() => {
                    board.chooseTool(value);
                    // A click leaves the focus on the button, but the input handlers sit on the
                    // frame, and key presses go to whatever has focus. Handing it back lets the
                    // board's keys work straight after a tool is chosen.
                    frame.current?.focus();
                  }}
                >
                  <span>{label}</span>
                </Button>
              ))}
            </Fragment>
          ))}
        </div>
        {problem && (
          <SeverityNotice severity="warn" className="hvk-canvas__panel" live>
            {problem}
          </SeverityNotice>
        )}
        {children}
      </div>
      <BoardSurface
        board={board}
        frame={frame}
        viewport={viewport}
        art={load?.kind === "art" ? load.art : null}
        pings={pings}
      />
      <div className="hvk-canvas__panel hvk-graph__tools hvk-graph__tools--view">
        <IconButton
          small
          look="quiet"
          icon="minus"
          label="Zoom out"
          onClick={() => viewport.zoom(1 / ZOOM_STEP)}
        />
        <IconButton small look="quiet" icon="plus" label="Zoom in" onClick={() => viewport.zoom(ZOOM_STEP)} />
        <Button look="quiet" size="small" onClick={viewport.fit}>
          Fit
        </Button>
        {!board.live.isOnTable && (
          <>
            <span className="hvk-divider" />
            <UndoButtons {...board.history} />
          </>
        )}
        {control.offered && (
          <>
            <span className="hvk-divider" />
            <Button
              look="quiet"
              size="small"
              icon="crosshair"
              pressed={control.armed}
              title={`${control.hint} ${control.note}`}
              onClick={() => pings.arm(!control.armed)}
            >
              {control.label}
            </Button>
          </>
        )}
      </div>
    </div>
  );
}

interface BoardSurfaceProps {
  board: OpenBoard;
  /**
   * Owned by the parent and attached to the frame element here; dropping it would leave the
   * viewport hook and the tool buttons without their element.
   */
  frame: RefObject<HTMLDivElement | null>;
  viewport: BoardViewport;
  art: ImageBitmap | null;
  pings: ReturnType<typeof usePings>;
}

/** All that changes under a moving mouse, and nothing else. */
function BoardSurface({ board, frame, viewport, art, pings }: BoardSurfaceProps) {
  const { drawn, grid, interaction } = board;
  const { view, size } = viewport;
  const { runningEncounter, encounters } = useCampaign();
  // The surface renders again as the mouse moves, so the marks are worked out anew only when the
  // running encounter, the map's uid or the encounters change. Tokens then look theirs up by id,
  // and one without a mark gets undefined.
  const marks = useMemo(
    () => fightMarks(runningEncounter, drawn.map_uid, encounters),
    [runningEncounter, drawn.map_uid, encounters],
  );
  // While a ping is armed, the input hook is handed where to send it and how to disarm; null means
  // that there is no ping to place.
  const input = useBoardInput(
    board,
    viewport,
    pings.control.armed ? { at: pings.send, cancel: () => pings.arm(false) } : null,
  );
  // Ties the frame to the hidden paragraph that describes its keys; a generated id keeps two
  // boards on one page from sharing one.
  const keysId = useId();
  // Undefined while nothing is dragged, and then every token stays in the resting svg. Otherwise
  // the token is skipped there by object identity and drawn at the cursor in the moving svg, so it
  // must come from this same `drawn.tokens` array or it would appear twice.
  const dragged = drawn.tokens.find(({ id }) => id === input.draggedId);
  // Marks are drawn in UNIT per cell and scaled to the cell size of the view. The scale applies
  // before the shift, so `view.x` and `view.y` are not scaled themselves: with a cell of 40 and an
  // x of 10, a point 3 UNIT across lands at 3 × 40 + 10 = 130.
  const transform = `translate(${view.x} ${view.y}) scale(${view.cell / UNIT})`;
  // An armed ping's hint takes the place of whatever the input has to say. When the result is
  // empty, the live paragraph below is hidden by its class but stays mounted, so that later words
  // arrive as a change to a region already there.
  const said = pings.control.armed ? pings.control.hint : input.said;
  return (
    <>
      <div
        ref={frame}
        className="board-frame"
        data-theme="hearth"
        data-theme-mode="dark"
        data-panning={input.isPanning || undefined}
        role="application"
        tabIndex={0}
        aria-label={`${mapName(drawn)}, ${grid.cols} by ${grid.rows} cells`}
        aria-describedby={keysId}
        onContextMenu={(event) => event.preventDefault()}
        {...input.handlers}
      >
        <GroundLayer view={view} size={size} grid={grid} art={art} />
        <FogLayer view={view} size={size} grid={grid} revealed={input.revealed} />
        <WallLayer view={view} size={size} walls={drawn.walls} />
        <svg className="hvk-board" aria-hidden>
          <g transform={transform}>
            {drawn.markers.map((marker) => (
              <MarkerMark key={marker.id} marker={marker} />
            ))}
            {drawn.tokens.map(
              (token) =>
                token !== dragged && (
                  <TokenMark
                    key={token.id}
                    token={token}
                    mark={marks.get(token.id)}
                    isSelected={token.id === interaction.selectedTokenId}
                  />
                ),
            )}
          </g>
        </svg>
        <svg className="hvk-board board-moving" aria-hidden>
          <g transform={transform}>
            <HandMarks
              interaction={interaction}
              covered={board.covered}
              cursor={input.cursor}
              tool={board.tool}
              grid={grid}
            />
            {dragged && (
              <TokenMark
                token={{ ...dragged, initialCell: input.cursor }}
                mark={marks.get(dragged.id)}
                isSelected
              />
            )}
            {pings.live.map(({ key, cell }) => (
              <circle key={key} className="hvk-board__ping" r={UNIT / 2} transform={atCentre(cell)} />
            ))}
          </g>
        </svg>
      </div>
      <p id={keysId} hidden>
        {BOARD_KEYS}
      </p>
      <p
        className={said ? "hvk-canvas__panel hvk-play__said" : "hvk-hidden"}
        aria-live="polite"
        data-testid="board-said"
      >
        {said}
      </p>
    </>
  );
}
