/** Changes to the board and the cards. Pieces are named by place, since a stranger's table may repeat an id. */
import {
  boardOf,
  type BoardRegion,
  type BoardPiece,
  onBoard,
  piecesOf,
  type ProvingGroundSession,
  type TablePieces,
} from "../../../common/campaign/proving-ground/session.ts";
import { useProvingGroundSessionStore } from "./session-store.ts";

/**
 * The order matters: new pieces take their colours from this list in turn.
 */
export const PIECE_COLOURS = [
  { value: "#d9a441", label: "Gold" },
  { value: "#d1584a", label: "Red" },
  { value: "#6fae62", label: "Green" },
  { value: "#5b8fd6", label: "Blue" },
  { value: "#a279d1", label: "Violet" },
  { value: "#ece6d8", label: "White" },
] as const;

/**
 * A share of the board's width or height; it leaves a corner to take hold of.
 */
const SMALLEST_REGION = 0.03;

/**
 * Wraps round, so place 6 is Gold again. The remainder is a valid index for any whole place from 0
 * up.
 */
const nthColour = (place: number) => PIECE_COLOURS[place % PIECE_COLOURS.length]!.value;

/**
 * The old board and cards are taken out before the new ones go in. Spreading over the whole
 * session instead would let a removed board survive.
 */
export function changePieces(make: (pieces: ProvingGroundSession) => TablePieces): void {
  useProvingGroundSessionStore.getState().change((session) => {
    const { board, cards } = make(session);
    const { board: _board, cards: _cards, ...rest } = session;
    return { ...rest, ...piecesOf(board, cards) };
  });
}

/**
 * Does nothing to a session without a board: `make` is not called and the cards stay.
 */
export function changeTokens(make: (tokens: BoardPiece[]) => BoardPiece[]): void {
  changePieces(({ board, cards }) =>
    piecesOf(board && boardOf(board.imageRef, make(board.tokens ?? []), board.regions), cards),
  );
}

/**
 * `make` gets an empty list when no region is marked yet.
 */
export function changeRegions(make: (regions: BoardRegion[]) => BoardRegion[]): void {
  changePieces(({ board, cards }) =>
    piecesOf(board && boardOf(board.imageRef, board.tokens, make(board.regions ?? [])), cards),
  );
}

/** Each new piece lands beside the one before, not on top of it. */
export function newToken(place: number): BoardPiece {
  // Rows of five, three rows deep: place 6 lands at x 0.35, y 0.73, and place 15 is back on the
  // first spot.
  const [x, y] = [0.2 + (place % 5) * 0.15, 0.6 + (Math.floor(place / 5) % 3) * 0.13];
  return { id: crypto.randomUUID(), label: "", shape: "circle", colour: nthColour(place), x, y };
}

export function newRegion(place: number): BoardRegion {
  // Six steps down the diagonal. The last starts at 0.58 and ends at 0.88, still on the board.
  const corner = 0.08 + (place % 6) * 0.1;
  return {
    id: crypto.randomUUID(),
    label: "",
    colour: nthColour(place + 3),
    x: corner,
    y: corner,
    w: 0.3,
    h: 0.3,
  };
}

/**
 * If the limits cross, `high` wins.
 */
const between = (low: number, value: number, high: number) => Math.min(high, Math.max(low, value));

export const movedToken = (token: BoardPiece, dx: number, dy: number): BoardPiece => ({
  ...token,
  x: onBoard(token.x + dx),
  y: onBoard(token.y + dy),
});

/**
 * Stops at the edge with its size kept: x 0.6, width 0.3, moved by 0.2 ends at 0.7.
 */
export const movedRegion = (region: BoardRegion, dx: number, dy: number): BoardRegion => ({
  ...region,
  x: between(0, region.x + dx, 1 - region.w),
  y: between(0, region.y + dy, 1 - region.h),
});

/**
 * The upper left corner stays put while the size changes.
 */
export const resizedRegion = (region: BoardRegion, dx: number, dy: number): BoardRegion => ({
  ...region,
  w: between(SMALLEST_REGION, region.w + dx, 1 - region.x),
  h: between(SMALLEST_REGION, region.h + dy, 1 - region.y),
});
