/** The roads, rivers and sea lanes of a drawing as a network, and the shortest way along it. */
import type { MapDrawing, Point } from "./drawing.ts";
import { distance, nearestOnLine, outlineOf, stretchesOf, toSheet } from "./geometry.ts";
import { isRoute } from "./new-items.ts";

/**
 * Nodes are told apart by identity, not position: two roads that meet have a node each, linked as
 * neighbours.
 */
interface RouteNode {
  point: Point;
  neighbours: Set<RouteNode>;
}
export interface RouteGraph {
  nodes: RouteNode[];
  /**
   * Only the drawn stretches. Links across a junction are found in `neighbours` alone, so a
   * journey cannot start or end in the gap between two roads.
   */
  pieces: [RouteNode, RouteNode][];
}
export interface Route {
  points: readonly Point[];
  length: number;
}

function join(one: RouteNode, other: RouteNode): void {
  one.neighbours.add(other);
  other.neighbours.add(one);
}

/**
 * First each route becomes a chain of nodes, then nodes no more than `junction` apart are linked.
 * Only points are compared, so two straight roads that cross without a point near the crossing
 * stay separate.
 */
export function buildRouteGraph({ layers }: Pick<MapDrawing, "layers">, junction = 12): RouteGraph {
  const graph: RouteGraph = { nodes: [], pieces: [] };
  for (const item of layers.flatMap(({ items }) => items)) {
    if (item.kind !== "path" || !isRoute(item)) continue;
    const points = outlineOf(item).map((point) => toSheet(item, point));
    // A curve is cut finely enough that a track which ends anywhere on it has a point within reach.
    const fine = item.smooth
      ? [
          ...stretchesOf(points, item.closed).flatMap((stretch) => cut(stretch, junction)),
          ...(item.closed ? [] : points.slice(-1)),
        ]
      : points;
    const nodes = fine.map((point): RouteNode => ({ point, neighbours: new Set() }));
    nodes.forEach((node, place) => {
      graph.nodes.push(node);
      // The last point of a closed path leads back to its first; that of an open one has no next.
      const next = nodes[place + 1] ?? (item.closed ? nodes[0] : undefined);
      if (!next) return;
      join(node, next);
      graph.pieces.push([node, next]);
    });
  }
  // Sorted by x, so the inner loop can stop at the first node too far to the right instead of
  // comparing every pair. Being near in x is not enough, hence the full distance check inside.
  const byX = graph.nodes.toSorted((a, b) => a.point[0] - b.point[0]);
  byX.forEach((node, place) => {
    for (
      let at = place + 1, other = byX[at];
      other && other.point[0] - node.point[0] <= junction;
      other = byX[++at]
    ) {
      if (distance(node.point, other.point) <= junction) join(node, other);
    }
  });
  return graph;
}

/** Without its end. */
function cut([start, end]: [Point, Point], longest: number): Point[] {
  // A stretch of 100 with a longest step of 12 gives 9 points, about 11.1 apart. Two equal points
  // give none, and the next stretch or the added last point supplies that place.
  const count = Math.min(50, Math.ceil(distance(start, end) / longest));
  return Array.from({ length: count }, (_, step) => [
    start[0] + ((end[0] - start[0]) * step) / count,
    start[1] + ((end[1] - start[1]) * step) / count,
  ]);
}

export function shortestRoute({ pieces }: RouteGraph, from: Point, to: Point, snap: number): Route | null {
  const stretches = pieces.map(([a, b]) => [a.point, b.point] as const);
  // `place` is used as an index into `pieces`, so `stretches` must keep the same order.
  const start = nearestOnLine(from, stretches);
  const end = nearestOnLine(to, stretches);
  if (start.distance > snap || end.distance > snap) return null;
  // The two ends are not neighbours of each other below, so without this the way would lead
  // through an end of the stretch and back.
  if (start.place === end.place)
    return { points: [start.point, end.point], length: distance(start.point, end.point) };

  // These two nodes know their neighbours, but the graph does not know them. It stays unchanged
  // for the next search, and the loop has to offer `last` itself.
  const first: RouteNode = { point: start.point, neighbours: new Set(pieces[start.place]) };
  const last: RouteNode = { point: end.point, neighbours: new Set(pieces[end.place]) };
  const best = new Map<RouteNode, { length: number; before?: RouteNode }>([[first, { length: 0 }]]);
  const lengthTo = (node: RouteNode) => best.get(node)?.length ?? Infinity;
  const waiting = new Set([first]);
  while (waiting.size > 0) {
    const node = [...waiting].reduce((nearest, other) =>
      lengthTo(other) < lengthTo(nearest) ? other : nearest,
    );
    // The nearest waiting node cannot be reached by a shorter way any more, so the search may end
    // here.
    if (node === last) break;
    waiting.delete(node);
    for (const next of last.neighbours.has(node) ? [...node.neighbours, last] : node.neighbours) {
      const length = lengthTo(node) + distance(node.point, next.point);
      if (length >= lengthTo(next)) continue;
      best.set(next, { length, before: node });
      waiting.add(next);
    }
  }
  if (!best.has(last)) return null;
  const points: Point[] = [];
  // Follows `before` back from the end to `first`, which has none, so the points come out in
  // reverse.
  for (let node: RouteNode | undefined = last; node; node = best.get(node)?.before) points.push(node.point);
  return { points: points.toReversed(), length: lengthTo(last) };
}
