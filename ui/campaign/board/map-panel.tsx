/** The pane beside a map in preparation. */
import { dequal } from "dequal";
import { useState } from "react";
import { cellLabel, type CellRect } from "../../../common/campaign/board/cells.ts";
import { counted } from "../../../common/display-words.ts";
import { confirmDialog } from "../../services/dialogs.tsx";
import { newestQuestion } from "../../services/newest-question.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { Icon } from "../../widgets/icon.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { TextInput } from "../../widgets/text-input.tsx";
import { TickBox } from "../../widgets/tick.tsx";
import { CampaignSection } from "../section-card.tsx";
import { type BattleMap, LARGEST_GRID } from "../store/battle-maps.ts";
import { changeMarker, drawableGrid, gridFittedTo, removeFromMap, updateMap } from "./map-edits.ts";
import { wallLabel } from "./map-labels.ts";
import { mapSummary } from "./map-lists.ts";
import { MediaField } from "./media-field.tsx";
import { NumberBox } from "./number-box.tsx";
import { sightSummary } from "./sight-lines.ts";
import { TileDeliveryPanel } from "./tile-delivery-panel.tsx";
import { loadMapArt } from "./tiles/map-art.ts";
import { SightPanel, TokenEditor, TokenList } from "./token-panel.tsx";
import { ToolOptions } from "./tool-options.tsx";
import type { OpenBoard } from "./use-board.ts";
import { usePings } from "./use-pings.ts";

/**
 * Draws the controls around one open board: the selected token, the lists of tokens, markers and
 * walls, the fog, the picture with its grid, and what players may do. Everything reads the board
 * passed down from here, and changes go back through its edit as a function from the current map
 * to the next one. That matters most for fog and pictures, whose changes wait for a dialog or a
 * load before they are made. Whether the map is on the live table decides what is locked and what
 * the game master is told beforehand.
 */
export function MapPanel({ board }: { board: OpenBoard }) {
  const { map, selected, edit } = board;
  // The key makes React build the token editor afresh when another token is selected, so no local
  // state carries over from the one before.
  return (
    <aside className="hvk-pane" aria-label="Tokens and measures">
      <ToolOptions board={board} />
      {selected && <TokenEditor key={selected.id} board={board} token={selected} />}
      {selected && <SightPanel board={board} />}
      <TokenList board={board} />
      <MarkerList board={board} />
      <CampaignSection title="Walls and fog">
        <p className="hvk-note">
          {selected ? "" : `${sightSummary([], null, map.walls.length)} `}Walls are never sent to a player.
        </p>
        {map.walls.length > 0 && <WallList board={board} />}
        <div className="hvk-actions">
          <Button
            size="small"
            onClick={() => void changeAllFog(board, [{ x: 0, y: 0, w: board.grid.cols, h: board.grid.rows }])}
          >
            Uncover all…
          </Button>
          <Button
            size="small"
            disabled={map.fog.revealed.length === 0}
            onClick={() => void changeAllFog(board, [])}
          >
            Cover all…
          </Button>
        </div>
      </CampaignSection>
      <MapSettings board={board} />
      <CampaignSection title="At the table">
        <TickBox
          checked={map.permissions.playersMayMoveOwnTokens}
          onChange={(playersMayMoveOwnTokens) => edit((now) => updateMap(now, { playersMayMoveOwnTokens }))}
        >
          Players may move their own tokens
        </TickBox>
        {board.live.isOnTable && <TileDeliveryPanel />}
        <PingNote board={board} />
      </CampaignSection>
    </aside>
  );
}

function PingNote({ board: { live } }: { board: OpenBoard }) {
  const { control } = usePings(live.isOnTable);
  // The first note is for a running session that shows something else. In the other cases, also
  // with no session at all, the note comes from the ping control.
  return (
    <p className="hvk-note">
      {live.isLive && !live.isOnTable
        ? "This map is not on your table. Add it to a Scene and show that."
        : control.note}
    </p>
  );
}

/**
 * The list of rectangles itself says which way the change goes: an empty one covers, any other
 * uncovers. For a grid of 30 by 20 cells, “Uncover all” passes a single rectangle at 0, 0 that is
 * 30 wide and 20 high.
 */
async function changeAllFog({ edit, live }: OpenBoard, revealed: CellRect[]): Promise<void> {
  const verb = revealed.length > 0 ? "Uncover" : "Cover";
  const message = `The fog as you have drawn it is replaced.${live.isOnTable ? " Your table sees the change at once." : ""}`;
  if (
    await confirmDialog(message, {
      title: `${verb} the whole map?`,
      okLabel: `${verb} all`,
      cancelLabel: "Keep the fog",
      danger: true,
    })
  ) {
    // The new list takes the place of the old one instead of joining it, so every rectangle drawn
    // by hand is gone afterwards, whichever button was pressed. That is why the dialog comes
    // first.
    edit((map) => updateMap(map, { fog: { revealed } }));
  }
}

export function MarkerList({ board: { map, edit } }: { board: OpenBoard }) {
  if (map.markers.length === 0) return null;
  return (
    <CampaignSection title="Markers">
      {map.markers.map((marker) => {
        const { id, dmOnly, note } = marker;
        // The cell goes into the label of each control in the row, because the icon buttons show
        // no words and would otherwise sound the same in every row to a screen reader.
        const place = cellLabel(marker.cell);
        return (
          <div key={id} className="board-row">
            <span className="hvk-count">{place}</span>
            <TextInput
              aria-label={`Note of the marker at ${place}`}
              value={note}
              onChange={(next) => edit((now) => changeMarker(now, id, { note: next }))}
            />
            <IconButton
              small
              look="quiet"
              icon={dmOnly ? "eye-off" : "eye"}
              label={
                dmOnly ? `Show the marker at ${place} to players` : `Hide the marker at ${place} from players`
              }
              onClick={() => edit((now) => changeMarker(now, id, { dmOnly: !dmOnly }))}
            />
            <IconButton
              small
              look="quiet"
              icon="x"
              label={`Remove the marker at ${place}`}
              onClick={() => edit((now) => removeFromMap(now, "markers", id))}
            />
          </div>
        );
      })}
    </CampaignSection>
  );
}

/** The newest first, and drawn only while it is open: a map may have hundreds. */
function WallList({ board: { map, edit } }: { board: OpenBoard }) {
  // Follows the browser's own toggle event on the details element. While it is closed the list has
  // no rows, but the count in its summary still shows.
  const [isOpen, setOpen] = useState(false);
  // The order is turned with toReversed, which makes a new array. A plain reverse would turn the
  // walls of the map itself around in place, on every render.
  return (
    <details className="hvk-fold" onToggle={(event) => setOpen(event.currentTarget.open)}>
      <summary>
        <Icon name="chevron-right" className="hvk-chevron" />
        {counted(map.walls.length, "wall")}
      </summary>
      <ul className="board-list">
        {(isOpen ? map.walls.toReversed() : []).map((wall) => (
          <li key={wall.id} className="board-row">
            <span className="hvk-cue__text">{wallLabel(wall)}</span>
            <IconButton
              small
              look="quiet"
              icon="x"
              label={`Remove the wall from ${wallLabel(wall)}`}
              onClick={() => edit((now) => removeFromMap(now, "walls", wall.id))}
            />
          </li>
        ))}
      </ul>
    </details>
  );
}

/**
 * Each key names the grid field that its box both reads and writes, and as const keeps the keys
 * narrow enough for TypeScript to accept that lookup. The smallest values hold the figures to what
 * the map problems ask for: at least one column and row, and sizes above 0. The offsets have no
 * bounds here.
 */
const GRID_FIELDS = [
  { key: "cols", label: "Columns", min: 1, max: LARGEST_GRID, whole: true },
  { key: "rows", label: "Rows", min: 1, max: LARGEST_GRID, whole: true },
  { key: "cellSizePx", label: "Cell, pixels", min: 1, max: 2000 },
  { key: "feetPerCell", label: "Cell, feet", min: 0.1 },
  { key: "originXPx", label: "Offset across" },
  { key: "originYPx", label: "Offset down" },
] as const;

/** Then the next picture gets it spread over it too; one that was lined up by hand stays as it is. */
async function isGridSpread({ art, grid }: BattleMap): Promise<boolean> {
  // The grid counts as spread when fitting it to its present picture once more would change
  // nothing, compared by value. A map without a picture counts too. Any other outcome of the load
  // answers no, which leaves the grid alone.
  const load = await loadMapArt(art.path);
  return load.kind === "none" || (load.kind === "art" && dequal(gridFittedTo(grid, load.art), grid));
}

function MapSettings({ board: { map, edit, live } }: { board: OpenBoard }) {
  // Whoever leaves while a picture loads has chosen it all the same.
  const [ask] = useState(newestQuestion);
  // The second argument may be a promise, because whether the old picture was spread takes a load
  // to find out. It is asked about the map as drawn, before the new path is stored. On the table
  // the picker passes false, so only the picture changes, while the button below passes true.
  async function setPicture(path: string, { fitsGrid }: { fitsGrid: boolean | Promise<boolean> }) {
    // Each call makes itself the newest question. If a second picture is chosen while the first
    // still loads, the first finds itself unwanted afterwards and stops before it can overwrite
    // the later choice.
    const isWanted = ask();
    const [fits, load] = await Promise.all([fitsGrid, loadMapArt(path)]);
    if (!isWanted()) return;
    // The path is stored even if the picture could not be loaded. The grid is replaced only when
    // it should fit and a picture really came, and it is worked out from the grid of that moment,
    // not from the one drawn when loading began.
    edit((now) =>
      updateMap(now, {
        artPath: path,
        ...(fits && load.kind === "art" && { grid: gridFittedTo(drawableGrid(now.grid), load.art) }),
      }),
    );
  }
  // Each figure on the way to "140" would slide the picture under the fog and send the table what lay hidden.
  const isLocked = live.isOnTable;
  const { problems, problemsToReport } = mapSummary(map);
  // The picture field stands outside the fieldset on purpose of the lock: disabling the fieldset
  // stops the number boxes and the spread button, while the picture can still be exchanged. A
  // removed picture is stored as an empty path, which is what the summary tests for.
  return (
    <CampaignSection title="Picture and grid">
      {problems.map((problem, index) => (
        <SeverityNotice
          key={index}
          severity={problemsToReport.includes(problem) ? "warn" : "info"}
          variant="row"
        >
          {problem.sentence}
        </SeverityNotice>
      ))}
      <MediaField
        label="Picture"
        kind="image"
        path={map.art.path}
        onChange={(path = "") => void setPicture(path, { fitsGrid: !isLocked && isGridSpread(map) })}
      />
      {isLocked && (
        <p className="hvk-note">
          While this map is on the table, its grid stays as it is: moving it would show what lies under the
          fog. Another picture goes to your players at once, under the same fog.
        </p>
      )}
      <fieldset className="hvk-stack board-fieldset" disabled={isLocked}>
        <div className="board-numbers">
          {GRID_FIELDS.map(({ key, ...field }) => (
            <NumberBox
              key={key}
              {...field}
              value={map.grid[key]}
              onChange={(value) => edit((now) => updateMap(now, { grid: { ...now.grid, [key]: value } }))}
            />
          ))}
        </div>
        {map.art.path !== "" && (
          <Button size="small" onClick={() => void setPicture(map.art.path, { fitsGrid: true })}>
            Spread the columns over the picture
          </Button>
        )}
      </fieldset>
    </CampaignSection>
  );
}
