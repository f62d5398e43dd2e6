/** What lies on a player's map. Everything is placed in cells, of the `--cols` and `--rows` that the board sets. */
import type { CSSProperties, KeyboardEvent } from "react";

import { type Cell, cellLabel, type CellRect } from "../../../../common/campaign/board/cells.ts";
import {
  type ProjectedMarker,
  type ProjectedToken,
  tokenLetters,
} from "../../../../common/campaign/board/projected-map.ts";
import { LinkButton } from "../../../widgets/link-button.tsx";
import { Button } from "../../../widgets/button.tsx";
import { Icon } from "../../../widgets/icon.tsx";
import { supportMailLink } from "../../../widgets/support-contact.ts";
import { TILE_PROBLEMS, type TileMap, type TileMapProblem } from "./tile-map.ts";

/**
 * Hands the rectangle to the style sheet as custom properties, in cells and not pixels. The cast
 * is needed because `CSSProperties` does not know such names.
 */
const covering = ({ x, y, w, h }: CellRect) => ({ "--x": x, "--y": y, "--w": w, "--h": h }) as CSSProperties;
/**
 * A single cell is a rectangle of one by one. The tokens, markers, pings and the drag ghost all
 * take their place from here.
 */
const onCell = ({ cx, cy }: Cell) => ({
  style: covering({ x: cx, y: cy, w: 1, h: 1 }),
  "data-cell": `${cx},${cy}`,
});

const percent = (part: number, whole: number) => `${(part / whole) * 100}%`;

/** These cells alone, of a layer that covers `extent`. Each outline goes back to the corner, so that no two are joined by a wedge. */
function cutTo(revealed: readonly CellRect[], extent: CellRect): string {
  // A cell position as a share of the layer, counted from the layer's own corner. With an extent
  // that starts at x 2 and is 8 wide, x 4 becomes (4 - 2) / 8, or 25%.
  const at = (x: number, y: number) =>
    `${percent(x - extent.x, extent.w)} ${percent(y - extent.y, extent.h)}`;
  // The way from the corner and the way back run along the same line and enclose nothing. The
  // outlines all turn the same way, so under the polygon's default fill rule rectangles that
  // overlap stay visible where they meet.
  const outlines = revealed.flatMap(({ x, y, w, h }) => [
    at(x, y),
    at(x + w, y),
    at(x + w, y + h),
    at(x, y + h),
    at(x, y),
    "0 0",
  ]);
  // The leading point matters when nothing is revealed: a polygon of one point hides the whole
  // layer, whereas an empty `polygon()` is invalid, would be ignored, and would leave the picture
  // uncut.
  return `polygon(${["0 0", ...outlines].join()})`;
}

interface TileLayerProps {
  tileMap: TileMap;
  /** Over a slow line the picture still holds a room that was covered since. */
  revealed: readonly CellRect[];
}

/**
 * The cut is made once, on the container, and so applies to all tiles. They are placed in percent
 * of `extent`, which lets them scale with the layer without being computed again.
 */
export function PlayerTileLayer({ tileMap: { placed, extent }, revealed }: TileLayerProps) {
  return (
    <div
      className="map-placed"
      style={{ ...covering(extent), clipPath: cutTo(revealed, extent) }}
      data-testid="player-tile-layer"
      data-tiles={placed.length}
    >
      {placed.map(({ tileUid, src, rect: { x, y, w, h } }) => (
        <img
          key={tileUid}
          className="map-tile"
          src={src}
          alt=""
          draggable={false}
          style={{
            left: percent(x - extent.x, extent.w),
            top: percent(y - extent.y, extent.h),
            width: percent(w, extent.w),
            height: percent(h, extent.h),
          }}
          data-testid="player-tile"
          data-rect={[x, y, w, h].join(",")}
        />
      ))}
    </div>
  );
}

/** For a map that has no picture. */
export function BareGround({ revealed }: { revealed: readonly CellRect[] }) {
  // The rectangles have no id of their own. The index will do as key, since these elements hold no
  // state that could end up on another rectangle.
  return revealed.map((rect, index) => (
    <div key={index} className="map-placed map-ground" style={covering(rect)} />
  ));
}

export function PlayerTileProblem({ problem }: { problem: TileMapProblem }) {
  // The buttons and the reference line appear only for a problem that has a `reference`; the
  // others show just their headline and detail.
  const { headline, detail, reference } = TILE_PROBLEMS[problem];
  return (
    <div className="hvk-empty" data-testid="player-tile-empty">
      <Icon name="map" />
      <h2 className="hvk-heading">{headline}</h2>
      <p className="hvk-text">{detail}</p>
      {reference && (
        <div className="hvk-actions" data-testid="player-tile-problem-actions" data-reference={reference}>
          <Button onClick={() => location.reload()}>Try again</Button>
          <LinkButton
            look="quiet"
            href={supportMailLink(`Hosted table: ${reference}`, `Reference ${reference}`)}
          >
            Contact support
          </LinkButton>
          <small className="hvk-note">Reference&nbsp;{reference}</small>
        </div>
      )}
    </div>
  );
}

/**
 * Steps in columns and rows, with rows counted downwards. The `undefined` in the type makes the
 * caller check for other keys.
 */
const ARROWS: Record<string, [number, number] | undefined> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

interface TokenLayerProps {
  tokens: readonly ProjectedToken[];
  movableTokenIds: readonly string[];
  draggedId: string | null;
  /**
   * Null, when there is no picture to show, makes the piece fall back to its letters or number.
   */
  faceOf(artUid: string | undefined): string | null;
  /**
   * The cell is not held to the board here: ArrowLeft in column 0 asks for `cx` -1.
   */
  onStep(tokenId: string, to: Cell): void;
}

export function PlayerTokenLayer(props: TokenLayerProps) {
  const { tokens, movableTokenIds, draggedId } = props;
  return (
    <div className="map-layer" data-testid="player-token-layer" data-tokens={tokens.length}>
      {tokens.map(({ id, side, name, presentation, cell, artProjectionUid, ownerAudienceKey }, index) => {
        const isMine = movableTokenIds.includes(id);
        const face = props.faceOf(artProjectionUid);
        // Names the piece as closely as the player may know it. An empty name counts as none, and
        // having an owner key goes before the side, so an unnamed piece of the player's is “Your
        // piece” and not “One of the party”.
        const title =
          name || (ownerAudienceKey ? "Your piece" : side === "party" ? "One of the party" : "Somebody");
        // A number is the place in `tokens` plus one, so it changes when their order does. With
        // `none` this is false, which React renders as nothing.
        const letters =
          presentation === "number"
            ? index + 1
            : presentation !== "none" && (ownerAudienceKey && !name ? "You" : tokenLetters(name ?? ""));
        const step = (event: KeyboardEvent) => {
          const arrow = ARROWS[event.key];
          if (!arrow) return;
          // Keeps the page from scrolling along with the piece. Other keys have returned before
          // this and keep their usual effect, so Tab still moves on.
          event.preventDefault();
          props.onStep(id, { cx: cell.cx + arrow[0], cy: cell.cy + arrow[1] });
        };
        // Pieces the player may not move get neither a tab stop nor a key handler. `data-dragged`
        // falls back to undefined to drop the attribute, as a plain false would be written out as
        // “false”.
        return (
          <span
            key={id}
            className="map-placed hvk-piece"
            {...onCell(cell)}
            role="img"
            title={title}
            aria-label={title}
            aria-description={cellLabel(cell) + (isMine ? ". The arrow keys move it." : "")}
            {...(isMine && { tabIndex: 0, onKeyDown: step })}
            data-testid="player-token"
            data-token={id}
            data-side={side}
            data-mine={isMine}
            data-dragged={id === draggedId || undefined}
            data-face={face ? "portrait" : "letters"}
          >
            {face ? <img src={face} alt="" draggable={false} data-testid="player-token-face" /> : letters}
          </span>
        );
      })}
    </div>
  );
}

/**
 * A marker without a note still needs a name for screen readers, hence “Marker”.
 */
export function PlayerMarkerLayer({ markers }: { markers: readonly ProjectedMarker[] }) {
  return (
    <div className="map-layer" data-testid="player-marker-layer" data-markers={markers.length}>
      {markers.map(({ id, cell, note }) => (
        <span
          key={id}
          className="map-placed map-marker"
          {...onCell(cell)}
          role="img"
          title={note}
          aria-label={note || "Marker"}
          data-testid="player-marker"
          data-marker={id}
        >
          ⚑
        </span>
      ))}
    </div>
  );
}

/**
 * Marks a cell during a drag and has neither role nor label, as the real piece in the token layer
 * already carries them.
 */
export function PlayerDragGhost({ cell }: { cell: Cell }) {
  return (
    <span
      className="map-placed hvk-piece hvk-piece--ghost"
      {...onCell(cell)}
      data-testid="player-drag-ghost"
    />
  );
}

/**
 * Keyed by the chair, so `pings` must hold at most one for each. When a chair's ping comes with
 * another cell, the same element is moved and no second one is added.
 */
export function PingLayer({ pings }: { pings: readonly { fromChair: string; cell: Cell }[] }) {
  return (
    <div className="map-layer" data-testid="player-ping-layer" data-pings={pings.length}>
      {pings.map(({ fromChair, cell }) => (
        <span key={fromChair} className="map-placed map-ping" {...onCell(cell)} data-testid="player-ping" />
      ))}
    </div>
  );
}
