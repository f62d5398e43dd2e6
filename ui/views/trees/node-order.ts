import type { TreePosition } from "../../../common/tree-layouts.ts";
import { DIVIDER_TYPE, type PlacedNode } from "./nudge.ts";

/**
 * Where an arrow key leads from a node. Left and right go through all nodes as one reads them, so that each can be
 * reached; up and down go to the nearest one in that direction.
 */
export function neighbourOf(
  id: string,
  nodes: readonly PlacedNode[],
  direction: TreePosition,
): string | null {
  const order = nodes
    .filter(({ type }) => type !== DIVIDER_TYPE && type !== "union")
    .toSorted((a, b) => a.position.y - b.position.y || a.position.x - b.position.x);
  const at = order.findIndex((node) => node.id === id);
  const from = order[at];
  if (!from) return null;
  if (direction.x !== 0) return order[at + direction.x]?.id ?? null;

  let nearest: string | null = null;
  let least = Infinity;
  for (const { id: other, position } of order) {
    const down = (position.y - from.position.y) * direction.y;
    if (down <= 0) continue;
    // Straight up or down is nearer than far to the side.
    const distance = down + Math.abs(position.x - from.position.x) * 2;
    if (distance >= least) continue;
    nearest = other;
    least = distance;
  }
  return nearest;
}
