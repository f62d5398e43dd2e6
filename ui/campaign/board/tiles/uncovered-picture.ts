/** For previews: what the fog leaves of a map's picture, cut out as for the players. No fogged pixel is in it. */
import { useEffect, useState } from "react";
import type { CellRect } from "../../../../common/campaign/board/cells.ts";
import type { MapProjection } from "../../../../common/campaign/board/projected-map.ts";
import { useMapArt } from "./map-art.ts";
import { renderTile } from "./tile-renderer.ts";

const LONGEST_SIDE_PX = 1600;

type Uncovered = Pick<MapProjection, "grid" | "revealed">;

async function cutOut(art: ImageBitmap, { grid, revealed }: Uncovered): Promise<string> {
  const scale = Math.min(1, LONGEST_SIDE_PX / Math.max(art.width, art.height));
  const small = await createImageBitmap(art, { resizeWidth: Math.ceil(art.width * scale) });
  const bytes = await renderTile({
    art: small,
    grid: {
      ...grid,
      cellSizePx: grid.cellSizePx * scale,
      originXPx: grid.originXPx * scale,
      originYPx: grid.originYPx * scale,
    },
    span: { tx: 0, ty: 0, rect: { x: 0, y: 0, w: grid.cols, h: grid.rows } },
    maskedTo: revealed.flatMap(({ x, y, w, h }) =>
      Array.from({ length: w * h }, (_, index) => ({ cx: x + (index % w), cy: y + Math.floor(index / w) })),
    ),
  });
  small.close();
  return URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: "image/png" }));
}

/** Empty until it is cut, and without a picture. */
export function useUncoveredPicture(
  path: string | undefined,
  map: MapProjection | null | undefined,
): readonly { src: string; rect: CellRect }[] {
  const load = useMapArt(path ?? "");
  const art = load?.kind === "art" ? load.art : null;
  // A projection is made anew at every drawing, and its pieces do not matter here.
  const wanted = map ? JSON.stringify({ grid: map.grid, revealed: map.revealed } satisfies Uncovered) : "";
  const [src, setSrc] = useState("");
  useEffect(() => {
    if (!art || wanted === "") return undefined;
    const cutting = cutOut(art, JSON.parse(wanted) as Uncovered);
    let isWanted = true;
    cutting.then(
      (address) => isWanted && setSrc(address),
      () => {},
    );
    return () => {
      isWanted = false;
      setSrc("");
      cutting.then(URL.revokeObjectURL, () => {});
    };
  }, [art, wanted]);
  return src && map ? [{ src, rect: { x: 0, y: 0, w: map.grid.cols, h: map.grid.rows } }] : [];
}
