/** The drawing under the pointer: the painter's elements, of which an edit makes only the changed ones anew. */
import { memo, useLayoutEffect, useMemo, useRef, type ReactElement } from "react";

import type { SpoilerThreshold } from "../../store/rules/spoilers.ts";
import { useSpoilerThreshold } from "../../store/use-visible-entries.ts";
import { paperColourOf, type KnownItem, type MapLayer, type Size } from "../drawing/drawing.ts";
import { pictureAddress, type BackingPicture } from "../files/world-pictures.ts";
import { referencesOf, stampSymbol } from "../picture/paint-drawing.ts";
import { paintBase, paperDefs } from "../picture/paint-ground.ts";
import { paintItem } from "../picture/paint-items.ts";
import { shown } from "../picture/picture-view.tsx";
import { STAMPS } from "../picture/stamp-set.ts";
import { SheetPlane } from "./plane.tsx";
import { useMapMakerStore, useMapSession } from "./session-context.ts";

/**
 * Subscribes to the whole drawing, so each edit renders it again. What keeps that cheap is the
 * memos below and the memoised `Layer`: an edit that leaves a layer object as it was passes that
 * layer over. The ground and each visible layer get a plane of their own.
 */
export const MapSheet = memo(function MapSheet({ backing }: { backing: BackingPicture | undefined }) {
  const drawing = useMapMakerStore((state) => state.drawing);
  const { base, width, height, layers } = drawing;
  const paper = paperColourOf(drawing);
  const backingHref = pictureAddress(backing?.path, useSpoilerThreshold());
  // Depends on the layers alone, so a new size or base of the sheet does not make the line
  // definitions again.
  const { guideIds, lineDefs } = useMemo(() => referencesOf({ layers }), [layers]);
  // A Set would be a new object after each edit of a layer and defeat the memo of `Layer`. A
  // string is compared by its text, so layers whose items did not change stay untouched while the
  // same ids come in the same order.
  const guides = JSON.stringify([...guideIds]);
  // The stamp symbols take in the paper colour, so a new colour makes the whole set again; nothing
  // else does.
  const symbols = useMemo(() => STAMPS.map((stamp) => shown(stampSymbol(stamp, paper), stamp.id)), [paper]);
  const ground = useMemo(
    () =>
      [
        ...(base.kind === "paper" ? paperDefs(paper) : []),
        ...paintBase({ base, width, height }, backingHref),
      ].map(shown),
    [base, paper, width, height, backingHref],
  );
  return (
    <>
      <svg className="map-definitions" aria-hidden>
        <defs>{symbols}</defs>
        <defs>
          {lineDefs.map((definition, place) => shown(definition, definition.attributes[0]?.[1] ?? place))}
        </defs>
      </svg>
      <SheetPlane>
        <svg
          className="map-sheet-ground"
          width={width}
          height={height}
          role="img"
          aria-label={backing?.caption || "The sheet"}
        >
          {ground}
        </svg>
        {base.kind === "image" && !backing && (
          <p className="map-no-picture" style={{ width, height, fontSize: width / 40 }}>
            No backing image set
          </p>
        )}
      </SheetPlane>
      {layers.map(
        (layer) =>
          layer.visible && (
            <Layer key={layer.id} layer={layer} paper={paper} guides={guides} width={width} height={height} />
          ),
      )}
    </>
  );
});

interface LayerProps extends Size {
  layer: MapLayer;
  paper: string;
  /** The tags of the lines that labels run along, as JSON: a text stays the same while they do. */
  guides: string;
}

/**
 * Takes the hidden items and the threshold from the store hooks itself. When an item is hidden the
 * layer renders again, but the items still shown come from the cache in `view`.
 */
const Layer = memo(function Layer({ layer, paper, guides, width, height }: LayerProps) {
  const hiddenItems = useMapMakerStore((state) => state.hiddenItems);
  const threshold = useSpoilerThreshold();
  // A new `view` starts with an empty cache. That is needed when one of these three changes, since
  // each is baked into the painted elements; the next render then paints every shown item of the
  // layer anew.
  const view = useMemo(() => itemViews(paper, guides, threshold), [paper, guides, threshold]);
  return (
    <SheetPlane opacity={layer.opacity}>
      <PaintedGround layer={layer.id} />
      <svg width={width} height={height} data-tavro-layer={layer.id} aria-hidden>
        {layer.items.map((item) => item.kind !== "unknown" && !hiddenItems.has(item.id) && view(item))}
      </svg>
    </SheetPlane>
  );
});

/** React passes over an element that it has seen before. */
function itemViews(
  paperColour: string,
  guides: string,
  threshold: SpoilerThreshold,
): (item: KnownItem) => ReactElement {
  const context = {
    paperColour,
    guideIds: new Set(JSON.parse(guides) as string[]),
    stampImageHref: (file: string) => pictureAddress(file, threshold),
  };
  // The key is the item object, not its id, so an edit has to replace an item rather than change
  // it in place, or the old element would go on being shown. Being weak, the map lets go of
  // replaced items by itself.
  const views = new WeakMap<KnownItem, ReactElement>();
  return (item) => {
    const view = views.get(item) ?? shown(paintItem(item, context), item.id);
    views.set(item, view);
    return view;
  };
}

/**
 * Puts the layer's canvas, which the session's paints own and React does not know of, into an
 * empty div. React renders no children there, so it never clashes with what is placed by hand.
 */
function PaintedGround({ layer }: { layer: string }) {
  const { paints } = useMapSession();
  const strokes = useMapMakerStore((state) => state.strokes);
  const holder = useRef<HTMLDivElement>(null);
  // A layout effect runs before the browser paints, so no frame shows the layer without its
  // canvas.
  useLayoutEffect(() => {
    const canvas = paints.canvasFor(layer, strokes);
    // A canvas that already hangs here is left alone; another one takes the place of whatever the
    // holder had.
    if (canvas && canvas.parentNode !== holder.current) holder.current?.replaceChildren(canvas);
  }, [paints, layer, strokes]);
  return <div ref={holder} className="map-paint" />;
}
