/*
 * Finds a resting place for a dropped node in two stages. It first pushes the node out of whatever
 * it covers most, again and again, and if that does not settle it searches square rings around the
 * point of the drop. Positions are top left corners, and both stages use the same overlap test.
 */
import type { TreePosition } from "../../../common/tree-layouts.ts";

export interface PlacedNode {
  id: string;
  /** What kind of node it is; a divider is never in the way. */
  type?: string | undefined;
  position: TreePosition;
}

export const ENTRY_NODE = { width: 220, height: 168 };
export const JUNCTION_NODE = { width: 16, height: 16 };
export const DIVIDER_TYPE = "unconnectedDivider";

interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** Where a dropped node comes to rest, so that it covers no other. */
export function nudgeOutOfOverlap(
  dropped: PlacedNode,
  nodes: readonly PlacedNode[],
  margin = 20,
): TreePosition {
  const size = sizeOf(dropped);
  // The list may still hold the dropped node at its old place, which must not block it. Obstacles
  // get no margin, as the moving box already carries it; otherwise the gap would double.
  const obstacles = nodes
    .filter(({ id, type }) => id !== dropped.id && type !== DIVIDER_TYPE)
    .map((node) => boxAt(node.position, sizeOf(node), 0));
  const overlapAt = (position: TreePosition) => worstOverlap(boxAt(position, size, margin), obstacles);

  let position = dropped.position;
  // A push out of one box can lead into another, even back and forth between two, so the rounds
  // are limited.
  for (let round = 0; round < 12; round++) {
    const wayOut = overlapAt(position);
    if (!wayOut) return position;
    const { x, y } = wayOut;
    position =
      Math.abs(x) <= Math.abs(y)
        ? { x: position.x + x, y: position.y }
        : { x: position.x, y: position.y + y };
  }
  if (!overlapAt(position)) return position;

  // Measured from the drop and not from where the pushes led. The first ring with a free place
  // ends the search.
  for (let radius = 24; radius <= 1500; radius += 24) {
    const free = ringAround(dropped.position, radius).filter((candidate) => !overlapAt(candidate));
    if (free.length > 0) return nearestTo(dropped.position, free);
  }
  return position;
}

const sizeOf = ({ type }: PlacedNode) => (type === "junction" ? JUNCTION_NODE : ENTRY_NODE);

function boxAt({ x, y }: TreePosition, { width, height }: typeof ENTRY_NODE, margin: number): Box {
  return { left: x - margin, top: y - margin, right: x + width + margin, bottom: y + height + margin };
}

const shorter = (one: number, other: number) => (Math.abs(one) <= Math.abs(other) ? one : other);

/** The shortest ways out, sideways and up or down, of what is covered most; boxes that only touch do not count. */
function worstOverlap(box: Box, obstacles: readonly Box[]): TreePosition | null {
  let worst: TreePosition | null = null;
  for (const obstacle of obstacles) {
    if (box.left >= obstacle.right || box.right <= obstacle.left) continue;
    if (box.top >= obstacle.bottom || box.bottom <= obstacle.top) continue;
    // Signed moves: with box.left at 200 and an obstacle from 0 to 220, going right takes 20 and
    // going left -460, so 20 is kept.
    const x = shorter(obstacle.right - box.left, obstacle.left - box.right);
    const y = shorter(obstacle.bottom - box.top, obstacle.top - box.bottom);
    if (!worst || Math.abs(x * y) > Math.abs(worst.x * worst.y)) worst = { x, y };
  }
  return worst;
}

function ringAround({ x, y }: TreePosition, radius: number): TreePosition[] {
  const places: TreePosition[] = [];
  // Top and bottom rows include the corners, so the sides below leave them out. A radius of 24
  // gives eight places.
  for (let step = -radius; step <= radius; step += 24) {
    places.push({ x: x + step, y: y - radius }, { x: x + step, y: y + radius });
  }
  for (let step = -radius + 24; step < radius; step += 24) {
    places.push({ x: x - radius, y: y + step }, { x: x + radius, y: y + step });
  }
  return places;
}

function nearestTo({ x, y }: TreePosition, places: readonly TreePosition[]): TreePosition {
  const distance = (place: TreePosition) => Math.hypot(place.x - x, place.y - y);
  // Needs at least one place, since reduce without a start value throws on an empty list.
  return places.reduce((nearest, place) => (distance(place) < distance(nearest) ? place : nearest));
}
