/*
 * Draws the map for a player and turns presses, drags and key steps on it into pings and moves of
 * pieces. Tiles and pings come from TableMapContext, while pieces, markers and uncovered parts
 * come from the map prop. A pointer passes through press, follow and release, which share the drag
 * state, and dragOutcome decides at the end what it meant. Drags and key steps meet in one
 * function that sends the new cell and, on success, refreshes the table before the notice appears.
 * The last move sent is remembered, so that the map itself can settle a move whose answer was
 * lost.
 */
import {
  type CSSProperties,
  type PointerEvent,
  use,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { Link } from "react-router";

import { type Cell, cellLabel, clampedCell, isSameCell } from "../../../../common/campaign/board/cells.ts";
import type { MapProjection } from "../../../../common/campaign/board/projected-map.ts";
import { buttonClass } from "../../../widgets/button.tsx";
import { letGoOfSelectedText } from "../../../widgets/selected-text.ts";
import { Spinner } from "../../../widgets/spinner.tsx";
import { OutcomeLine } from "../frame-parts.tsx";
import { useMedia } from "../media/use-media.ts";
import { moveNotice } from "../table/outcome-notices.ts";
import { useCompanionView, useTable } from "../table/table-context.ts";
import { useSending } from "../table/use-sending.ts";
import { useSessionAddress } from "../use-session-address.ts";
import {
  BareGround,
  PingLayer,
  PlayerDragGhost,
  PlayerMarkerLayer,
  PlayerTileLayer,
  PlayerTileProblem,
  PlayerTokenLayer,
} from "./map-layers.tsx";
import { cellAt, dragOutcome, type MapPoint, type MapPress, playerMapView } from "./map-view.ts";
import type { TileMap } from "./tile-map.ts";
import { TableMapContext } from "./use-table-map.ts";

export function PlayerMap({ map }: { map: MapProjection }) {
  // Here null means that nothing is loaded for this map yet, a string names a problem, and an
  // object is a whole picture. The context has to be provided above this component.
  const { tiles } = use(TableMapContext)!;
  if (tiles === null) return <Spinner>Fetching the map…</Spinner>;
  if (typeof tiles !== "string") return <Board map={map} tileMap={tiles} />;
  // A map without a picture has no tiles, nor has one that is wholly dark. Whoever has a piece there plays on.
  const isBare = tiles === "nothing-authorised" && map.revealed.length + map.tokens.length > 0;
  return isBare ? <Board map={map} tileMap={null} /> : <PlayerTileProblem problem={tiles} />;
}

/**
 * The rectangle is measured at each event, so scrolling between press and release does no harm. It
 * belongs to the element with the handler, not to the piece under the pointer. Once the pointer is
 * captured, shares can fall below 0 or above 1, and cellAt has to cope with that.
 */
function pointOf({ currentTarget, clientX, clientY }: PointerEvent): MapPoint {
  const { left, top, width, height } = currentTarget.getBoundingClientRect();
  return { xShare: (clientX - left) / width, yShare: (clientY - top) / height };
}

/** The player's own piece, or else the middle of the first uncovered part. */
function openingCell({ tokens, revealed: [first] }: MapProjection): Cell {
  const own = tokens.find(({ ownerAudienceKey }) => ownerAudienceKey !== undefined);
  // Halves are fine, since the result is only scrolled to: a part at x 4 that is 5 wide gives cx
  // 6.5. With no piece and nothing uncovered, the map opens at its first cell.
  return own?.cell ?? (first ? { cx: first.x + first.w / 2, cy: first.y + first.h / 2 } : { cx: 0, cy: 0 });
}

function Board({ map, tileMap }: { map: MapProjection; tileMap: TileMap | null }) {
  const { grid, tokens, markers } = map;
  const table = useTable();
  const { chairKey, known, state } = useCompanionView();
  const isInReach = state.phase === "playing";
  const { pings } = use(TableMapContext)!;
  const { pageAt } = useSessionAddress();
  // One flag feeds both the hint and the meaning of a tap, so a ping is offered only while the
  // channel is ready.
  const mayPing = pings.isReady;
  const { movableTokenIds, openableTokens, hint } = playerMapView(map, { chairKey, mayPing }, known);
  const faces = useMedia(
    tokens.flatMap(({ artProjectionUid: id }) => (id ? [{ id, priority: 3, mode: "blob" }] : [])),
  );
  const moving = useSending(moveNotice);
  const { status, forget } = moving;
  // A ref, because noting the move should not cause a render; the effect below reads it when the
  // status or the pieces change.
  const sent = useRef<{ id: string; to: Cell }>(null);
  // Where the answer was lost, the piece's new place is the answer.
  useEffect(() => {
    // Piece and cell must both match the last move sent. Notices of any other tone stay, even if
    // the piece stands there.
    const hasArrived = tokens.some(
      ({ id, cell }) => id === sent.current?.id && isSameCell(cell, sent.current.to),
    );
    if (status?.tone === "unknown" && hasArrived) forget();
  }, [status, tokens, forget]);
  // After an outage the map is the answer, whether the piece has moved or not.
  useEffect(() => {
    if (isInReach) forget();
  }, [isInReach, forget]);
  // The press keeps its exact point for measuring the distance at release; over is just the cell
  // where the ghost is drawn.
  const [drag, setDrag] = useState<{ press: MapPress; over: Cell } | null>(null);

  const scroller = useRef<HTMLDivElement>(null);
  // Worked out once per mount, so later moves of the piece do not pull the view away from where
  // the player scrolled.
  const [opening] = useState(() => openingCell(map));
  useLayoutEffect(() => {
    const frame = scroller.current!;
    // Half a cell is added to aim at the cell's middle, and half the frame is taken off to centre
    // it. With 20 columns, cx 4, a scroll width of 2000 and a frame of 500, that is 450 - 250 =
    // 200. The browser itself limits values beyond either end.
    frame.scrollLeft = ((opening.cx + 0.5) / grid.cols) * frame.scrollWidth - frame.clientWidth / 2;
    frame.scrollTop = ((opening.cy + 0.5) / grid.rows) * frame.scrollHeight - frame.clientHeight / 2;
  }, [opening, grid.cols, grid.rows]);

  // Drags and the token layer's onStep both end here. The target is clamped before it is compared,
  // so a step off the grid becomes the piece's own cell and sends nothing.
  function move(tokenProjectionUid: string, to: Cell): void {
    const cell = clampedCell(to, grid);
    // An arrow key at the edge of the map.
    if (tokens.some((token) => token.id === tokenProjectionUid && isSameCell(token.cell, cell))) return;
    const { cx: toCol, cy: toRow } = cell;
    moving.run(async () => {
      // Noted before the request leaves, so that there is something to compare with if no answer
      // comes back.
      sent.current = { id: tokenProjectionUid, to: cell };
      const answer = await table.client.campaignSessionMoveToken({ tokenProjectionUid, toCol, toRow });
      // The sentence says where the piece is drawn, so the piece is drawn there first.
      if (answer.outcome === "ok") await table.refresh();
      return answer;
    });
  }

  function press(event: PointerEvent): void {
    // Further fingers and the other mouse buttons start nothing.
    if (!event.isPrimary || event.button !== 0) return;
    letGoOfSelectedText();
    const point = pointOf(event);
    const over = cellAt(point, grid);
    // Only a movable piece is picked up. A press on any other gives a null tokenId: dragging from
    // it does nothing, but a tap there can still ping.
    const piece = tokens.find(({ id, cell }) => movableTokenIds.includes(id) && isSameCell(cell, over));
    // With the pointer captured, moves and the release reach the board even outside its edges.
    // Otherwise a drag let go beside the map would leave the ghost hanging.
    event.currentTarget.setPointerCapture(event.pointerId);
    setDrag({ press: { ...point, tokenId: piece?.id ?? null }, over });
  }

  function follow(event: PointerEvent): void {
    // Without a held piece there is no ghost to move. The state changes only when the pointer
    // enters another cell, which spares a render at every small movement.
    const over = drag?.press.tokenId ? cellAt(pointOf(event), grid) : null;
    if (drag && over && !isSameCell(over, drag.over)) setDrag({ ...drag, over });
  }

  function release(event: PointerEvent): void {
    if (!drag) return;
    // The ghost goes whatever the outcome; drag still holds this render's value for the lines
    // below.
    setDrag(null);
    const outcome = dragOutcome(grid, drag.press, pointOf(event), { mayPing });
    if (outcome.kind === "ping") pings.ping(outcome.cell);
    if (outcome.kind === "move") move(outcome.tokenId, outcome.cell);
  }

  const draggedId = drag?.press.tokenId ?? null;
  const notes = markers.filter(({ note }) => note !== "");
  // Keyed by entry, so two pieces with the same entry give one link, which carries the label of
  // the later piece.
  const entries = new Map(openableTokens.map(({ projectionUid, label }) => [projectionUid, label]));
  return (
    <div className="hvk-stack">
      <div className="companion-map" ref={scroller} role="group" aria-label="Map" tabIndex={0}>
        <div
          className="hvk-board"
          data-theme="hearth"
          data-theme-mode="dark"
          data-testid="player-map"
          style={{ "--cols": grid.cols, "--rows": grid.rows } as CSSProperties}
          onPointerDown={press}
          onPointerMove={follow}
          onPointerUp={release}
          onPointerCancel={() => setDrag(null)}
        >
          {tileMap ? (
            <PlayerTileLayer tileMap={tileMap} revealed={map.revealed} />
          ) : (
            <BareGround revealed={map.revealed} />
          )}
          <div className="map-layer map-grid" />
          <PlayerTokenLayer
            tokens={tokens}
            movableTokenIds={movableTokenIds}
            draggedId={draggedId}
            faceOf={(uid) => faces.sourceOf(uid)}
            onStep={move}
          />
          <PlayerMarkerLayer markers={markers} />
          {drag && draggedId && <PlayerDragGhost cell={drag.over} />}
          {/* One beside the map would stretch it. */}
          <PingLayer pings={pings.live.filter(({ cell }) => isSameCell(cell, clampedCell(cell, grid)))} />
        </div>
      </div>
      {hint && <p className="hvk-note">{hint}</p>}
      <OutcomeLine notice={status} testId="player-move-notice" />
      {notes.map(({ id, cell, note }) => (
        <p key={id} className="hvk-note">{`⚑ ${cellLabel(cell)}: ${note}`}</p>
      ))}
      {entries.size > 0 && (
        <nav className="companion-row" aria-label="Pieces you know">
          {Array.from(entries, ([entry, label]) => (
            <Link key={entry} className={buttonClass()} to={pageAt("/play/known", { entry })}>
              {label}
            </Link>
          ))}
        </nav>
      )}
    </div>
  );
}
