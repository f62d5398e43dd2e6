/**
 * New parts of a large map take minutes to send. Until they are at the table, every other change is published with the map as
 * far as it can be shown at once, or nothing could be taken off the players' screens meanwhile.
 */
import { fogMask, paintMask, rectsOfMask } from "../../../../common/campaign/board/fog-rects.ts";
import { drawableGrid } from "../../board/map-edits.ts";
import { previewsForChairs } from "../../scenes/scene-projection.ts";
import { tableHoldings } from "../../scenes/stage-media.ts";
import type { BattleMap } from "../../store/battle-maps.ts";
import type { BuiltStage } from "./publication.ts";

const lookOf = ({ map_uid, art, grid }: BattleMap) => JSON.stringify([map_uid, art, grid]);

/**
 * What players have and may keep, and what has arrived since. Null when that is the whole of what is uncovered, and for a map
 * that they have not seen yet, which waits until it is there.
 */
export function boardForNow(
  sessionUid: string,
  { map, previews }: BuiltStage,
  shown: BattleMap | null,
): BattleMap | null {
  if (!map || !shown || lookOf(map) !== lookOf(shown)) return null;
  const grid = drawableGrid(map.grid);
  const [wanted, before] = [map, shown].map(({ fog }) => fogMask(fog.revealed, grid)) as [Mask, Mask];
  const ready = { ...before, cells: before.cells.slice() };
  const audienceKeys = previewsForChairs(previews).flatMap((one) => (one.map ? one.audienceKey : []));
  for (const rect of tableHoldings(sessionUid).tiles.readyParts(audienceKeys, map)) paintMask(ready, rect, 1);

  const cells = wanted.cells.map((isWanted, at) => isWanted && ready.cells[at]!);
  const isSameAs = (mask: Mask) => cells.every((cell, at) => cell === mask.cells[at]);
  if (isSameAs(wanted)) return null;
  // The same rectangles as before, so that nothing is published which players have already.
  return { ...map, fog: isSameAs(before) ? shown.fog : { revealed: rectsOfMask({ ...grid, cells }) } };
}

type Mask = ReturnType<typeof fogMask>;
