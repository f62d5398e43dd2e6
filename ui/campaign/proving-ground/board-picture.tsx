/*
 * Draws the board picture with its regions and tokens on top, and lets them be moved when
 * `canMove` is set. Positions are shares of the board from 0 to 1, turned into percentages for the
 * styles, so pieces keep their place at any display size. While a piece is dragged, its draft
 * lives in the component alone; on release the finished piece is written to the session by its
 * place in the list. Tokens have one drag, regions two: one to move and one to size.
 */
import { type KeyboardEvent, type PointerEvent, useRef, useState } from "react";

import { worldAssetUrlFor } from "../../../common/asset-url.ts";
import type {
  BoardRegion,
  BoardPiece,
  ProvingGroundBoard,
} from "../../../common/campaign/proving-ground/session.ts";
import { letGoOfSelectedText } from "../../widgets/selected-text.ts";
import { changeRegions, changeTokens, movedRegion, movedToken, resizedRegion } from "./board-edits.ts";
import { plainColour, tokenGlyphStyle } from "./token-glyph.ts";

/**
 * A share of the board, so fifty presses cross it from side to side.
 */
const KEY_STEP = 0.02;
/**
 * Screen directions, with y growing downwards.
 */
const ARROWS: Record<string, [number, number]> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

const percent = (fraction: number) => `${fraction * 100}%`;

export function BoardPicture({ board, canMove }: { board: ProvingGroundBoard; canMove: boolean }) {
  // Holds the reference that failed rather than a yes or no, so a newly chosen picture is tried at
  // once without a reset.
  const [missing, setMissing] = useState<string | null>(null);
  const isMissing = missing === board.imageRef;
  return (
    <div>
      <div className="proving-board" role="group" aria-label="Board" data-bare={isMissing ? "" : undefined}>
        {!isMissing && (
          <img
            src={worldAssetUrlFor(board.imageRef)}
            alt=""
            draggable={false}
            onError={() => setMissing(board.imageRef)}
          />
        )}
        {board.regions?.map((region, place) => (
          <Region key={place} {...{ region, place, canMove }} />
        ))}
        {board.tokens?.map((token, place) => (
          <Token key={place} {...{ token, place, canMove }} />
        ))}
      </div>
      {isMissing && <p className="hvk-note">The board’s picture is not in this world.</p>}
    </div>
  );
}

/** A drag shows as it goes and is kept once, at its end. The arrow keys do the same in steps. */
function useDrag<Piece>(
  piece: Piece,
  shift: (piece: Piece, dx: number, dy: number) => Piece,
  keep: (piece: Piece) => void,
) {
  // Set only while the button is held. It is what tells a drag from a pointer merely passing over,
  // and no render depends on it.
  const start = useRef<{ x: number; y: number } | null>(null);
  // Null means that the stored piece is shown.
  const [dragged, setDragged] = useState<Piece | null>(null);
  /** As shares of the board, which the wheel may scroll away under a piece that is held. */
  function placeOf({ currentTarget, clientX, clientY }: PointerEvent) {
    // The handlers must sit on an element inside the board, or there is nothing to measure
    // against.
    const board = currentTarget.closest(".proving-board")!.getBoundingClientRect();
    return { x: (clientX - board.left) / board.width, y: (clientY - board.top) / board.height };
  }
  // Always shifts the stored piece by the whole way from the start, not the draft by the last
  // step. Pulled past the edge and back, a piece therefore follows the pointer again without an
  // offset.
  function draggedTo(event: PointerEvent, from: { x: number; y: number }): Piece {
    const { x, y } = placeOf(event);
    return shift(piece, x - from.x, y - from.y);
  }
  const handlers = {
    onPointerDown(event: PointerEvent) {
      if (event.button !== 0) return;
      letGoOfSelectedText();
      // Keeps the moves coming to this piece when the pointer leaves it, and makes sure that
      // `onLostPointerCapture` ends the drag.
      event.currentTarget.setPointerCapture(event.pointerId);
      start.current = placeOf(event);
    },
    onPointerMove(event: PointerEvent) {
      if (start.current) setDragged(draggedTo(event, start.current));
    },
    // Only keeps the result. The browser lets go of the capture right after, and the handler below
    // clears up.
    onPointerUp(event: PointerEvent) {
      if (start.current) keep(draggedTo(event, start.current));
    },
    // Also reached when the browser cancels the pointer. Nothing has been kept then, so the piece
    // springs back.
    onLostPointerCapture() {
      start.current = null;
      setDragged(null);
    },
    // Keys other than the arrows pass through, so Tab still moves the focus. For arrows the page's
    // scrolling is held off, and each press is kept at once.
    onKeyDown(event: KeyboardEvent) {
      const arrow = ARROWS[event.key];
      if (!arrow) return;
      event.preventDefault();
      keep(shift(piece, arrow[0] * KEY_STEP, arrow[1] * KEY_STEP));
    },
  };
  return { dragged, handlers };
}

function Token({ token, place, canMove }: { token: BoardPiece; place: number; canMove: boolean }) {
  const { dragged, handlers } = useDrag(token, movedToken, (moved) =>
    changeTokens((tokens) => tokens.with(place, moved)),
  );
  const { x, y, label, shape, colour } = dragged ?? token;
  return (
    <button
      type="button"
      className="proving-token"
      style={{ left: percent(x), top: percent(y) }}
      aria-label={`Token ${label || place + 1}`}
      disabled={!canMove}
      {...(canMove && handlers)}
    >
      <span style={tokenGlyphStyle(shape, colour)} />
      {label && <small>{label}</small>}
    </button>
  );
}

function Region({ region, place, canMove }: { region: BoardRegion; place: number; canMove: boolean }) {
  const keep = (changed: BoardRegion) => changeRegions((regions) => regions.with(place, changed));
  // Both drags start from the same stored region, and each has its own draft. The corner button
  // stands beside the name button, not inside it, so pressing it does not start a move as well.
  const moving = useDrag(region, movedRegion, keep);
  const sizing = useDrag(region, resizedRegion, keep);
  const { x, y, w, h, label, colour } = moving.dragged ?? sizing.dragged ?? region;
  return (
    <div
      className="proving-region"
      style={{
        left: percent(x),
        top: percent(y),
        width: percent(w),
        height: percent(h),
        color: plainColour(colour),
      }}
    >
      <button
        type="button"
        aria-label={`Region ${label || place + 1}`}
        disabled={!canMove}
        {...(canMove && moving.handlers)}
      >
        {label && <small>{label}</small>}
      </button>
      {canMove && (
        <button
          type="button"
          className="proving-region__corner"
          aria-label={`Size of region ${label || place + 1}`}
          {...sizing.handlers}
        />
      )}
    </div>
  );
}
