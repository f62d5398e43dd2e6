/**
 * The mouse and the keys on the board. A drag changes only what is drawn; the map changes once, when it is let go, so
 * that a table never sees a stroke that Escape then takes back.
 */
import { useState, type KeyboardEvent, type PointerEvent } from "react";
import {
  cellLabel,
  cellsAlong,
  clampedCell,
  isSameCell,
  type Cell,
} from "../../../common/campaign/board/cells.ts";
import { letGoOfSelectedText } from "../../widgets/selected-text.ts";
import { cellInGrid, type BattleMap } from "../store/battle-maps.ts";
import { describeCell, distanceSentence } from "./board-narration.ts";
import { tokenAt } from "./board-tools.ts";
import type { BoardView, BoardViewport } from "./board-view.ts";
import { FOG_EDITS, type FogTool, type OpenBoard } from "./use-board.ts";

/**
 * What a held pointer is doing. A pan keeps the view it began with, and in `click` the cell that
 * the tool is still to be used on if the hand hardly moves; null means it is a pan and nothing
 * else. Fog carries its own painted copy of the map for drawing. A span is a wall or a measurement
 * whose first end was set by the press.
 */
type Gesture =
  | { kind: "pan"; from: { x: number; y: number }; view: BoardView; click: Cell | null }
  | { kind: "token"; id: string; from: Cell }
  | { kind: "fog"; tool: FogTool; cells: Cell[]; painted: BattleMap }
  | { kind: "span"; from: Cell };

/**
 * Columns and rows for one press. The infinite steps rely on clampedCell to stop them at the edge,
 * so Home, End, PageUp and PageDown need no grid size here.
 */
const STEPS: Record<string, [number, number] | undefined> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
  Home: [-Infinity, 0],
  End: [Infinity, 0],
  PageUp: [0, -Infinity],
  PageDown: [0, Infinity],
};
const LONG_STEP = 5;
export const ZOOM_STEP = 1.3;
/** A hand that only means to click still moves this far. */
const CLICK_PX = 4;

export const BOARD_KEYS =
  "Arrow keys move the cursor, five cells with Shift. Enter uses the tool, Escape takes a step back. Plus and minus zoom, 0 fits.";

/** `ping` is given while the next press is to be one. */
export function useBoardInput(
  board: OpenBoard,
  viewport: BoardViewport,
  ping: { at: (cell: Cell) => void; cancel: () => void } | null,
) {
  const { tool, grid, drawn } = board;
  const { view } = viewport;
  const [place, setPlace] = useState<Cell>({ cx: 0, cy: 0 });
  const [gesture, setGesture] = useState<Gesture | null>(null);
  const [said, setSaid] = useState("");
  const [heard, setHeard] = useState(board.told);
  // Compared by identity, not by wording: useBoard makes a new object for each announcement, so
  // "Taken back." is said again after a second undo. Setting state while rendering makes React
  // render again before anything is shown.
  if (heard !== board.told) {
    setHeard(board.told);
    setSaid(board.told.sentence);
  }
  // A wall goes by the nearest corner, all else by the cell. There is one corner more than cells, each way.
  const byCorner = tool === "wall" && !ping;
  // A map of 8 by 6 cells gives a wall 9 by 7 corners, so 0 to 8 across and 0 to 6 down.
  const reach = byCorner ? { cols: grid.cols + 1, rows: grid.rows + 1 } : grid;
  // Clamped again on each render, because `place` may have been set under another reach: a cursor
  // on corner 8 has to come back to cell 7 when the tool is no longer the wall.
  const cursor = clampedCell(place, reach);

  function cellUnder(event: PointerEvent): Cell {
    const { left, top } = event.currentTarget.getBoundingClientRect();
    const whole = byCorner ? Math.round : Math.floor;
    return {
      cx: whole((event.clientX - left - view.x) / view.cell),
      cy: whole((event.clientY - top - view.y) / view.cell),
    };
  }

  function press(cell: Cell): void {
    if (!ping) return setSaid(board.apply(tool, cell));
    ping.at(cell);
    setSaid(`Pinged ${cellLabel(cell)}.`);
  }

  function onPointerDown(event: PointerEvent): void {
    letGoOfSelectedText();
    // With the pointer captured, moves and the release still arrive here when the hand leaves the
    // board.
    event.currentTarget.setPointerCapture(event.pointerId);
    const under = cellUnder(event);
    const cell = clampedCell(under, reach);
    const pan = (click: Cell | null) =>
      setGesture({ kind: "pan", from: { x: event.clientX, y: event.clientY }, view, click });
    // The unclamped cell is tested, so a press beside the map pans and does not use the tool on
    // the nearest edge cell.
    if (event.button !== 0 || !cellInGrid(under, reach)) return pan(null);
    setPlace(cell);
    if (ping) return press(cell);
    if (tool === "fog" || tool === "fog-cover") {
      return setGesture({ kind: "fog", tool, cells: [cell], painted: FOG_EDITS[tool](board.map, [cell]) });
    }
    if (tool === "wall" || tool === "measure") {
      const { wallStart, measureFrom, measureTo } = board.interaction;
      // A wall or a measurement can be made by two clicks or by one drag. The press that sets the
      // first end opens a span, and letting go elsewhere sets the other end. A press that already
      // finishes one opens none, or its release could start another.
      const isSecondEnd = tool === "wall" ? wallStart : measureFrom && !measureTo;
      if (!isSecondEnd) setGesture({ kind: "span", from: cell });
      return press(cell);
    }
    const token = tool === "select" || tool === "move" ? tokenAt(drawn, cell) : null;
    // With no token to take hold of, the press may still become a click. The tool then waits for
    // the release, so dragging the map with the token tool in hand puts nothing down.
    if (!token) return pan(cell);
    // Selecting first matters: the "move" on release acts on the selected token.
    setSaid(board.apply("select", cell));
    setGesture({ kind: "token", id: token.id, from: cell });
  }

  function onPointerMove(event: PointerEvent): void {
    if (gesture?.kind === "pan") {
      const [across, down] = [event.clientX - gesture.from.x, event.clientY - gesture.from.y];
      // Moved by 2 and 3 pixels is about 3.6 and still a click; 3 and 3 is about 4.2 and a pan.
      // Once `click` is null, coming back to the start does not make it a click again.
      if (gesture.click && Math.hypot(across, down) < CLICK_PX) return;
      if (gesture.click) setGesture({ ...gesture, click: null });
      return viewport.setView({ ...gesture.view, x: gesture.view.x + across, y: gesture.view.y + down });
    }
    const cell = clampedCell(cellUnder(event), reach);
    const { measureFrom, measureTo } = board.interaction;
    if (tool === "measure" && measureFrom && !measureTo && !isSameCell(cursor, cell))
      setSaid(distanceSentence(measureFrom, cell, grid.feetPerCell));
    setPlace((now) => (isSameCell(now, cell) ? now : cell));
    // Worked out from the newest gesture, since several moves may come before the next render. The
    // first cell along the way is dropped because the stroke already ends on it.
    setGesture((now) => {
      if (now?.kind !== "fog" || isSameCell(now.cells.at(-1)!, cell)) return now;
      const stroke = cellsAlong(now.cells.at(-1)!, cell).slice(1);
      return { ...now, cells: [...now.cells, ...stroke], painted: FOG_EDITS[now.tool](now.painted, stroke) };
    });
  }

  // Clearing the state leaves the local `gesture` as this render had it, so the branches below can
  // still read it. The whole fog stroke goes to board.paint at once and is therefore one step to
  // undo.
  function onPointerUp(event: PointerEvent): void {
    const cell = clampedCell(cellUnder(event), reach);
    setGesture(null);
    if (!gesture) return;
    if (gesture.kind === "fog") {
      setSaid(
        board.paint(gesture.tool, [...gesture.cells, ...cellsAlong(gesture.cells.at(-1)!, cell).slice(1)]),
      );
    } else if (gesture.kind === "pan") {
      if (gesture.click) press(gesture.click);
    } else if (!isSameCell(gesture.from, cell))
      setSaid(board.apply(gesture.kind === "token" ? "move" : tool, cell));
  }

  // Answers whether there was something to take back. A pan, token or fog gesture lives here alone
  // and ends here; the first end of a span is in the board's interaction, so that case goes on to
  // board.cancel.
  function escape(): boolean {
    if (ping) ping.cancel();
    setGesture(null);
    if (ping ?? (gesture && gesture.kind !== "span")) return true;
    const sentence = board.cancel();
    if (sentence) setSaid(sentence);
    return sentence !== null;
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { key } = event;
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const step = STEPS[key];
    if (step) {
      const length = event.shiftKey ? LONG_STEP : 1;
      // From column 5 of 8, Shift and the right arrow ask for 10 and get 7.
      const cell = clampedCell({ cx: cursor.cx + step[0] * length, cy: cursor.cy + step[1] * length }, reach);
      setPlace(cell);
      viewport.bringIntoSight(cell);
      setSaid(describeCell(drawn, cell, board.interaction));
    } else if (key === "Enter" || key === " ") press(cursor);
    else if (key === "+" || key === "=") viewport.zoom(ZOOM_STEP);
    else if (key === "-") viewport.zoom(1 / ZOOM_STEP);
    else if (key === "0") viewport.fit();
    else if (key !== "Escape" || !escape()) return;
    // Reached just by keys that did something. The rest returned above, so an Escape with nothing
    // to take back goes on to whatever else listens for it.
    event.preventDefault();
    event.stopPropagation();
  }

  return {
    cursor,
    said,
    isPanning: gesture?.kind === "pan" && !gesture.click,
    revealed: (gesture?.kind === "fog" ? gesture.painted : drawn).fog.revealed,
    draggedId: gesture?.kind === "token" ? gesture.id : null,
    handlers: {
      onPointerDown,
      onPointerMove,
      onPointerUp,
      onPointerCancel: () => setGesture(null),
      onKeyDown,
    },
  };
}
