/** What the things on a battle map are called on the game master's screen. */
import { cellLabel } from "../../../common/campaign/board/cells.ts";
import type { MapMarker, MapPiece, MapWall } from "../store/battle-maps.ts";

/**
 * Gives display text for stored values of tokens, markers and walls, so that a problem sentence
 * and a list row word the same thing alike.
 */
export const TOKEN_SIDE_LABELS: Record<MapPiece["side"], string> = { party: "Party", npc: "NPC" };

export const PRESENTATION_LABELS: Record<MapPiece["presentation"], string> = {
  portrait: "Portrait",
  name: "Name",
  number: "Number",
  none: "Plain disc",
};

/**
 * A name of nothing but spaces counts as empty, so a row or a problem sentence still has something
 * to show.
 */
export const tokenLabel = ({ name }: MapPiece): string => name.trim() || "Unnamed token";
export const markerLabel = ({ note }: MapMarker): string => note.trim() || "Marker without a note";

export const visibilityLabel = ({ isHidden }: { isHidden: boolean }): string =>
  isHidden ? "Hidden (never sent to any player)" : "Visible where the fog is lifted";

export const wallLabel = ({ x1, y1, x2, y2 }: MapWall): string =>
  `${cellLabel({ cx: x1, cy: y1 })} to ${cellLabel({ cx: x2, cy: y2 })}`;
