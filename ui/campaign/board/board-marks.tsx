/** Tokens and markers as the game master sees them. They are drawn for a cell of `UNIT` pixels and scaled with the board. */
import { memo, useMemo } from "react";
import { worldAssetAddressFor } from "../../../common/asset-url.ts";
import type { Cell, GridSize } from "../../../common/campaign/board/cells.ts";
import { blockAround } from "../../../common/campaign/board/fog-rects.ts";
import { tokenLetters } from "../../../common/campaign/board/projected-map.ts";
import { Icon } from "../../widgets/icon.tsx";
import type { MapMarker, MapPiece } from "../store/battle-maps.ts";
import type { BoardInteraction, BoardTool } from "./board-tools.ts";
import type { FightMarkState } from "./fight-marks.ts";
import { markerLabel, tokenLabel } from "./map-labels.ts";

export const UNIT = 40;
const RADIUS = 14;

/**
 * Half a cell is added because `cx` and `cy` name a cell's top left corner: B1, with `cx` 1, lands
 * at x 60.
 */
export const atCentre = ({ cx, cy }: Cell) => `translate(${(cx + 0.5) * UNIT} ${(cy + 0.5) * UNIT})`;

function ShutEye() {
  return (
    <g transform="translate(15 -15)">
      <circle className="hvk-token__shut" r={9} />
      <g transform="translate(-6 -6)">
        <Icon name="eye-off" size={12} strokeWidth={2.5} />
      </g>
    </g>
  );
}

/** Over a token whose centre is at the origin. */
function FightMark({ mark: { ring, defeated, turn }, r }: { mark: FightMarkState; r: number }) {
  const radius = r + 4;
  // With `r` at 14 the radius is 18 and the way round about 113. A stepped ring is then four arcs
  // of about 26 with gaps of 2, each starting 3 degrees past its quarter so that the gaps sit
  // about centred. A value of 0.3 lights two quarters, as `Math.ceil(1.2)` is 2, and the last
  // quarter goes dark only at 0.
  const round = 2 * Math.PI * radius;
  // Draws one dash of `length` and then a gap as long as the whole ring, so the dash does not
  // repeat. `from` is its starting angle in degrees, clockwise from three o'clock, which is why a
  // full ring starts at -90 to begin at the top.
  const arc = (length: number, from: number, isOn: boolean) => (
    <circle
      key={from}
      className="hvk-token__health"
      data-on={isOn || undefined}
      r={radius}
      transform={`rotate(${from})`}
      strokeDasharray={`${length} ${round}`}
    />
  );
  return (
    <>
      {ring && !defeated && (
        <>
          <circle className="hvk-token__back" r={radius} />
          {ring.stepped
            ? [0, 1, 2, 3].map((step) => arc(round / 4 - 2, step * 90 - 87, step < Math.ceil(ring.value * 4)))
            : arc(round * ring.value, -90, true)}
        </>
      )}
      {defeated && (
        <>
          <circle className="hvk-token__down" r={r} />
          <text style={{ fontSize: r * 1.1 }}>✕</text>
        </>
      )}
      {turn && (
        <>
          <circle className="hvk-token__turn" r={radius + 4} />
          <text className="hvk-board__label" y={-radius - 14}>
            TURN
          </text>
        </>
      )}
    </>
  );
}

interface TokenMarkProps {
  token: MapPiece;
  mark: FightMarkState | undefined;
  isSelected: boolean;
}

export const TokenMark = memo(function TokenMark({ token, mark, isSelected }: TokenMarkProps) {
  const portrait = token.presentation === "portrait" && token.art?.path;
  // In SVG what comes later is drawn on top, so the fight mark and the shut eye must follow the
  // disc and the portrait. During a fight the side recorded there wins over the token's own, and a
  // defeated token drops its letters because FightMark sets a cross in their place.
  return (
    <g
      className="hvk-token"
      data-side={mark?.side ?? token.side}
      data-seen={token.initiallyHidden ? "gm" : "players"}
      transform={atCentre(token.initialCell)}
    >
      <title>{tokenLabel(token)}</title>
      {isSelected && <circle className="board-selected" r={RADIUS + 5} />}
      <circle className="hvk-token__disc" r={RADIUS} />
      {portrait ? (
        <image
          className="board-portrait"
          href={worldAssetAddressFor(portrait)}
          x={-13}
          y={-13}
          width={26}
          height={26}
          preserveAspectRatio="xMidYMin slice"
        />
      ) : (
        !mark?.defeated && <text>{tokenLetters(token.name)}</text>
      )}
      {mark && <FightMark mark={mark} r={RADIUS} />}
      {token.initiallyHidden && <ShutEye />}
    </g>
  );
});

export const MarkerMark = memo(function MarkerMark({ marker }: { marker: MapMarker }) {
  return (
    <g data-seen={marker.dmOnly ? "gm" : "players"} transform={atCentre(marker.cell)}>
      <title>{markerLabel(marker)}</title>
      <text className="hvk-board__flag">⚑</text>
      {marker.dmOnly && <ShutEye />}
    </g>
  );
});

interface HandMarksProps {
  interaction: BoardInteraction;
  covered: readonly Cell[];
  cursor: Cell;
  tool: BoardTool;
  grid: GridSize;
}

/** What is in hand: the template, a wall or a measurement under way, and the cursor in the shape of its tool. */
export function HandMarks({
  interaction: { wallStart, measureFrom, measureTo },
  covered,
  cursor,
  tool,
  grid,
}: HandMarksProps) {
  // One path holds a square for each covered cell, (2, 3) giving `M2 3h1v1h-1z`. The memo spares
  // rebuilding it when the cursor moves but `covered` is the same array.
  const template = useMemo(() => covered.map(({ cx, cy }) => `M${cx} ${cy}h1v1h-1z`).join(""), [covered]);
  // An `inset` of 0 joins the cells' top left corners, as walls do, and 0.5 joins their centres: a
  // measurement from (0, 0) to (3, 0) is `M0.5 0.5L3.5 0.5`.
  const line = (from: Cell, to: Cell, inset: number) =>
    `M${from.cx + inset} ${from.cy + inset}L${to.cx + inset} ${to.cy + inset}`;
  // The fog tools act on a whole block, so the cursor outlines the one that `cover` and `uncover`
  // find with the same `blockAround`.
  const { x, y, w, h } =
    tool === "fog" || tool === "fog-cover"
      ? blockAround(cursor, grid)
      : { x: cursor.cx, y: cursor.cy, w: 1, h: 1 };
  // The group is scaled by `UNIT`, so paths, radii and the cursor count in cells here, unlike the
  // tokens, which count in pixels.
  return (
    <g className="board-hand" transform={`scale(${UNIT})`}>
      <path className="board-template" d={template} />
      {wallStart && <path className="hvk-board__wall" d={line(wallStart, cursor, 0)} />}
      {measureFrom && <path className="board-measure" d={line(measureFrom, measureTo ?? cursor, 0.5)} />}
      {tool === "wall" ? (
        <circle className="hvk-board__cursor" cx={x} cy={y} r={0.18} />
      ) : (
        <rect className="hvk-board__cursor" x={x} y={y} width={w} height={h} rx={0.07} />
      )}
    </g>
  );
}
