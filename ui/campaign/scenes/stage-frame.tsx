/** The frame of a Scene with a box for each piece. It draws what it is handed, and knows no campaign. */
import type { ComponentProps, ComponentPropsWithRef, CSSProperties } from "react";
import type { MediaPlayback } from "../../../common/campaign/scenes/media-playback.ts";
import { ITEM_KIND_LABELS } from "../../../common/campaign/scenes/projected-scene.ts";
import type { Placement } from "../../../common/campaign/table-words.ts";
import { Icon } from "../../widgets/icon.tsx";
import { AudienceBoard } from "../board/audience-board.tsx";
import type { ScenePiece } from "../store/scene-deck.ts";
import { normalisePlacement } from "../store/scene-pieces.ts";
import { isOffFrame } from "./placement.ts";

export interface FrameBox {
  /**
   * Serves as React's key, as `data-piece`, by which the editor finds the pressed piece, and as
   * what `spotlight` is compared with. It must be unique within a frame.
   */
  key: string;
  kind: ScenePiece["kind"];
  placement: Placement;
  name?: string | undefined;
  lines: readonly string[];
  art?: MediaPlayback | undefined;
  /** Drawn in the art's place. */
  board?: ComponentProps<typeof AudienceBoard> | undefined;
  /**
   * The box is still drawn, but marked "gm" and given the crossed-out eye.
   */
  isHeldBack?: boolean;
}

/**
 * Percentages keep a piece in its place whatever size the frame has: an `xPct` of 25 is a quarter
 * of the width from the left. The editor's grip uses the same style, so it lies exactly over its
 * piece. A missing rotation counts as 0.
 */
export const placementStyle = ({
  xPct,
  yPct,
  widthPct,
  heightPct,
  rotationDeg = 0,
}: Placement): CSSProperties => ({
  left: `${xPct}%`,
  top: `${yPct}%`,
  width: `${widthPct}%`,
  height: `${heightPct}%`,
  rotate: `${rotationDeg}deg`,
});

interface StageFrameProps extends ComponentPropsWithRef<"div"> {
  boxes: readonly FrameBox[];
  /**
   * The key of one box; null or undefined for none.
   */
  spotlight?: string | null | undefined;
  /** Films can be played, not only looked at. */
  isPlayed?: boolean;
}

/**
 * The children come after the boxes, as the editor's grip must. `rest` is spread last, so a caller
 * can replace the class or the theme.
 */
export function StageFrame({ boxes, spotlight, isPlayed = false, children, ...rest }: StageFrameProps) {
  // A spotlight whose key matches no box dims nothing. With boxes a and b, "a" dims b, while "c"
  // leaves both as they are.
  const hasSpotlight = boxes.some(({ key }) => key === spotlight);
  // The box in the spotlight gives up its own placement for the one `normalisePlacement` returns
  // without arguments, and is therefore not marked as off the frame.
  return (
    <div className="hvk-stage" data-theme="hearth" data-theme-mode="dark" {...rest}>
      {boxes.map(({ key, kind, placement, name, lines, art, board, isHeldBack }) => (
        <div
          key={key}
          className="hvk-stage__box"
          style={placementStyle(key === spotlight ? normalisePlacement() : placement)}
          data-piece={key}
          data-seen={isHeldBack ? "gm" : undefined}
          data-spotlit={key === spotlight}
          data-dimmed={hasSpotlight && key !== spotlight}
          data-off-frame={(key !== spotlight && isOffFrame(placement)) || undefined}
        >
          {board && <AudienceBoard {...board} />}
          {art?.element === "img" && <img src={art.src} alt="" draggable={false} />}
          {art?.element === "video" && (
            <video src={art.src} loop={art.loop} controls={isPlayed} preload="metadata" playsInline />
          )}
          <div>
            <small>
              {isHeldBack && <Icon name="eye-off" />}
              {ITEM_KIND_LABELS[kind]}
            </small>
            {name && <b>{name}</b>}
            {lines.map((line, index) => (
              <p key={index}>{line}</p>
            ))}
          </div>
        </div>
      ))}
      {children}
    </div>
  );
}
