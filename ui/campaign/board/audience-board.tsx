/** The board as one audience receives it. It can show nothing that is withheld, because it is given nothing else. */
import { useId } from "react";

import type { CellRect } from "../../../common/campaign/board/cells.ts";
import type { MapProjection } from "../../../common/campaign/board/projected-map.ts";

export function AudienceBoard({
  map: { grid, revealed, markers, tokens },
  tiles = [],
  label = "The board as this audience would receive it",
}: {
  map: MapProjection;
  /** The uncovered parts of its picture, where they are at hand. */
  tiles?: readonly { src: string; rect: CellRect }[] | undefined;
  label?: string;
}) {
  const clip = useId();
  const uncovered = revealed.map(({ x, y, w, h }) => `M${x} ${y}h${w}v${h}h${-w}z`).join("");
  return (
    <svg
      className="hvk-board audience-board"
      data-theme="hearth"
      data-theme-mode="dark"
      viewBox={`0 0 ${grid.cols} ${grid.rows}`}
      role="img"
      aria-label={label}
    >
      <rect className="audience-board__ground" width={grid.cols} height={grid.rows} />
      {tiles.length === 0 && <path className="audience-board__revealed" d={uncovered} />}
      {/* Over a slow line, a player's tiles still hold a room that was covered since. */}
      <clipPath id={clip}>
        <path d={uncovered} />
      </clipPath>
      <g clipPath={`url(#${clip})`}>
        {tiles.map(({ src, rect: { x, y, w, h } }) => (
          <image key={src} href={src} x={x} y={y} width={w} height={h} preserveAspectRatio="none" />
        ))}
      </g>
      {markers.map(({ id, cell }) => (
        <rect
          key={id}
          className="audience-board__marker"
          x={cell.cx + 0.3}
          y={cell.cy + 0.3}
          width={0.4}
          height={0.4}
        />
      ))}
      {tokens.map(({ id, cell, side }) => (
        <circle
          key={id}
          className="audience-board__token"
          data-side={side}
          cx={cell.cx + 0.5}
          cy={cell.cy + 0.5}
          r={0.35}
        />
      ))}
    </svg>
  );
}
