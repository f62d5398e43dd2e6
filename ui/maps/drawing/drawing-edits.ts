/** Changes to a drawing. What a change does not touch keeps its identity, and so is not painted again. */
import {
  freshTag,
  isLine,
  type KnownItem,
  type LineItem,
  type MapDrawing,
  type MapItem,
  type MapLayer,
  type Point,
  type Size,
} from "./drawing.ts";
import { toFrame, toSheet, turned } from "./geometry.ts";
import { labelSize } from "./new-items.ts";

/**
 * Where an item stands: its layer and its index in that layer's items. A Found belongs to the
 * drawing it was looked up in, since any edit may shift the place or replace the layer.
 */
interface Found {
  item: MapItem;
  layer: MapLayer;
  place: number;
}
/**
 * One index for each layers array, built at the first lookup. It holds because drawings are never
 * changed in place: an edit makes a new array and so a new index, while a changed item inside an
 * old array would go unnoticed. The weak keys let the index go with its drawing.
 */
const indexes = new WeakMap<MapDrawing["layers"], Map<string, Found>>();

/**
 * Searches every layer, unknown items included. Layers themselves are not in the index. An
 * undefined tag finds nothing, so callers may pass an optional pathId straight in.
 */
export function findItem({ layers }: MapDrawing, tag: string | undefined): Found | undefined {
  let index = indexes.get(layers);
  if (!index) {
    const made = new Map<string, Found>();
    for (const layer of layers)
      layer.items.forEach((item, place) => made.set(item.id, { item, layer, place }));
    indexes.set(layers, (index = made));
  }
  return tag === undefined ? undefined : index.get(tag);
}

/**
 * The result follows the order of the tags, not the stacking order. Tags that find nothing or an
 * unknown item are left out, and a tag given twice gives its item twice.
 */
export function knownItems(drawing: MapDrawing, tags: readonly string[]): KnownItem[] {
  return tags.flatMap((tag) => findItem(drawing, tag)?.item ?? []).filter((item) => item.kind !== "unknown");
}

/**
 * Items and layers share one set of tags, so a new tag is tested against both; the index knows
 * only the items.
 */
export function newTag(drawing: MapDrawing, prefix: string): string {
  return freshTag(prefix, {
    has: (tag) => findItem(drawing, tag) !== undefined || drawing.layers.some(({ id }) => id === tag),
  });
}

/**
 * The line that a label runs along. Undefined for other kinds of item, for a label without pathId,
 * and when the tag is gone or names something that is not a line.
 */
export function guideOf(drawing: MapDrawing, item: MapItem): LineItem | undefined {
  const guide = item.kind === "label" ? findItem(drawing, item.pathId)?.item : undefined;
  return isLine(guide) ? guide : undefined;
}

/** A line that nobody sees is there for its label alone, and goes where that goes. */
export const isBareGuide = (item: MapItem | undefined): boolean =>
  item?.kind === "path" && item.opacity === 0;

/**
 * Adds the unseen guides of the tagged labels, so that moving, deleting or copying a label takes
 * its guide along. A visible guide is not added and stays where it is.
 */
function withBareGuides(drawing: MapDrawing, tags: readonly string[]): string[] {
  const guides = knownItems(drawing, tags)
    .flatMap((item) => guideOf(drawing, item) ?? [])
    .filter(isBareGuide);
  // The given tags come first and the guides after them. The set keeps a guide from being listed
  // twice when it was tagged itself or serves two tagged labels.
  return [...new Set([...tags, ...guides.map(({ id }) => id)])];
}

/**
 * Replaces the layer with that tag by a merged copy; the others keep their identity. An unknown
 * tag changes no layer, but the drawing and its layers array are new all the same.
 */
export function changeLayer(drawing: MapDrawing, tag: string, change: Partial<MapLayer>): MapDrawing {
  return {
    ...drawing,
    layers: drawing.layers.map((layer) => (layer.id === tag ? { ...layer, ...change } : layer)),
  };
}

/**
 * The common path of changing, moving, deleting and copying. What replace returns takes the item's
 * place in the stack: one item swaps it, an empty list removes it, and a pair puts the second
 * directly above the first. Unknown items pass through even when tagged.
 */
function replaceItems(
  drawing: MapDrawing,
  tags: readonly string[],
  replace: (item: KnownItem) => KnownItem | KnownItem[],
): MapDrawing {
  const meant = new Set(tags);
  // Only layers that hold a tagged item are rebuilt. Copying the rest as well would have them
  // painted again for nothing.
  const layers = drawing.layers.map((layer) =>
    layer.items.some(({ id }) => meant.has(id))
      ? {
          ...layer,
          items: layer.items.flatMap<MapItem>((item) =>
            item.kind !== "unknown" && meant.has(item.id) ? replace(item) : item,
          ),
        }
      : layer,
  );
  return { ...drawing, layers };
}

export function changeItems<Item extends KnownItem = KnownItem>(
  drawing: MapDrawing,
  tags: readonly string[],
  change: Partial<Item>,
): MapDrawing {
  // A shallow merge: a nested value such as a path's style is replaced whole, so the change must
  // carry the complete style.
  return replaceItems(drawing, tags, (item) => ({ ...item, ...change }));
}

/** On top, unless a place is given. */
export function addItem(
  drawing: MapDrawing,
  layerTag: string,
  item: KnownItem,
  place = Infinity,
): MapDrawing {
  const layer = drawing.layers.find(({ id }) => id === layerTag);
  // The default place of Infinity is cut down to the length of the list, which appends the item.
  // An unknown layer tag gives back the same drawing.
  return layer ? changeLayer(drawing, layerTag, { items: layer.items.toSpliced(place, 0, item) }) : drawing;
}

export function moveItems(drawing: MapDrawing, tags: readonly string[], [dx, dy]: Point): MapDrawing {
  // Moving the frame is enough for lines too, as their points are relative to x and y.
  return replaceItems(drawing, withBareGuides(drawing, tags), (item) => ({
    ...item,
    x: item.x + dx,
    y: item.y + dy,
  }));
}

export function deleteItems(drawing: MapDrawing, tags: readonly string[]): MapDrawing {
  return replaceItems(drawing, withBareGuides(drawing, tags), () => []);
}

/**
 * Takes the items out first, then adds them one by one on top of the target layer. They end up in
 * the order of the tags, with unseen guides last. The items are read from the old drawing, since
 * the reduced one no longer has them.
 */
export function moveItemsToLayer(drawing: MapDrawing, tags: readonly string[], layerTag: string): MapDrawing {
  return knownItems(drawing, withBareGuides(drawing, tags)).reduce(
    (next, item) => addItem(next, layerTag, item),
    deleteItems(drawing, tags),
  );
}

export function duplicateItems(
  drawing: MapDrawing,
  tags: readonly string[],
  offset = 24,
): { drawing: MapDrawing; copies: string[] } {
  const all = withBareGuides(drawing, tags);
  // All new tags are settled before anything is copied, so that a label can find its guide's new
  // tag whichever of the two comes first in the stack.
  const copyTags = new Map(knownItems(drawing, all).map(({ id, kind }) => [id, newTag(drawing, kind)]));
  const next = replaceItems(drawing, all, (item) => {
    const copy = { ...item, id: copyTags.get(item.id) ?? item.id, x: item.x + offset, y: item.y + offset };
    // A copied label follows the copy of its line when that was copied too. Otherwise it keeps its
    // pathId and runs along the original line.
    const guide = copy.kind === "label" && copy.pathId !== undefined && copyTags.get(copy.pathId);
    return [item, { ...copy, ...(guide && { pathId: guide }) }];
  });
  // Only copies of the tags asked for are reported; a guide that came along unasked is copied but
  // not named here.
  return { drawing: next, copies: tags.flatMap((tag) => copyTags.get(tag) ?? []) };
}

export type StackMove = "back" | "backward" | "forward" | "front";

/**
 * Moves within the item's own layer, where index 0 is the back. Unknown items count as steps,
 * though nobody sees them.
 */
export function moveItemInStack(drawing: MapDrawing, tag: string, move: StackMove): MapDrawing {
  const found = findItem(drawing, tag);
  if (!found) return drawing;
  const { item, layer, place } = found;
  const top = layer.items.length - 1;
  const target = { back: 0, backward: Math.max(0, place - 1), forward: Math.min(top, place + 1), front: top }[
    move
  ];
  // The target is the final index, because the item is taken out before it is put in. In [a, b,
  // c], bringing a forward gives target 1: [b, c] becomes [b, a, c]. An item already in place
  // leaves the drawing as it is.
  return target === place
    ? drawing
    : changeLayer(drawing, layer.id, { items: layer.items.toSpliced(place, 1).toSpliced(target, 0, item) });
}

/**
 * Pins, paint and the picture behind a map stretch with its sheet. So does what is drawn, or it would no longer lie under
 * them. Names and stamps keep their proportions.
 */
export function resizeSheet(drawing: MapDrawing, { width, height }: Size): MapDrawing {
  const [across, down] = [width / drawing.width, height / drawing.height];
  // The geometric mean of both stretches, for what must keep its proportions. From 2000 × 1640 to
  // 4000 × 1640, across is 2, down is 1 and growth about 1.414. Being a product, it comes out the
  // same when the sides are changed one after the other.
  const growth = Math.sqrt(across * down);
  const stretched = ([x, y]: Point): Point => [x * across, y * down];
  function resized(item: MapItem): MapItem {
    if (item.kind === "unknown") return item;
    const [x, y] = stretched([item.x, item.y]);
    // A name on a line has no frame: its letters alone make it large.
    if (item.kind === "label")
      return {
        ...item,
        x,
        y,
        ...labelSize(item.size * growth),
        letterSpacing: item.letterSpacing * growth,
      };
    const frame = { x, y, scaleX: item.scaleX * growth, scaleY: item.scaleY * growth };
    if (isLine(item)) {
      // Takes each point to the old sheet, stretches it there and brings it back into the new
      // frame. The new frame has only the mean growth, so the uneven rest of the stretch goes into
      // the points.
      const follow = (points: readonly Point[]) =>
        points.map((point) => toFrame({ ...item, ...frame }, stretched(toSheet(item, point))));
      const points = follow(item.points);
      if (item.kind === "path") return { ...item, ...frame, points };
      const shapes = item.shapes?.map((shape) => ({ ...shape, points: follow(shape.points) }));
      return { ...item, ...frame, points, shapes };
    }
    if (item.kind !== "shape") return { ...item, ...frame };
    // The person changes width and height one after the other, which must do what one step would.
    const edge = (length: number, side: Point) => {
      const [east, south] = turned(side, item.rotation);
      // The squares of the turned side's parts add up to 1 and share out the stretch by direction.
      // With across 2 and down 1, an unturned width grows by 2 and one turned by 45 degrees by
      // about 1.414. Dividing by growth takes off what the new scaleX and scaleY already add.
      return (length * across ** (east * east) * down ** (south * south)) / growth;
    };
    return {
      ...item,
      ...frame,
      width: edge(item.width, [1, 0]),
      height: edge(item.height, [0, 1]),
      strokeWidth: item.strokeWidth * growth,
    };
  }
  return {
    ...drawing,
    width,
    height,
    scale: drawing.scale && { ...drawing.scale, pixels: drawing.scale.pixels * growth },
    layers: drawing.layers.map((layer) => ({ ...layer, items: layer.items.map(resized) })),
  };
}
