/*
 * Draws a connection as straight segments between two cards and works out where a further junction
 * fits into such a line. Junctions from the edge's data take precedence; without them, a way
 * around the cards is computed from both positions. Each end is then cut back to the border of its
 * box, and the resulting points give both the path and the place of the label.
 */
import { BaseEdge, useInternalNode, type EdgeProps } from "@xyflow/react";
import { useMemo } from "react";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { TextAsWritten } from "../../entries/entry-body.tsx";
import { wayAround } from "./way-around.ts";

export interface RoutedEdgeData extends Record<string, unknown> {
  /** The junctions it passes, in order. */
  waypoints: readonly TreePosition[];
  /** Where all cards stand: a line that nobody led goes around them. */
  cards: readonly TreePosition[];
  label?: string | undefined;
}

/** A connection drawn from card to card, through the junctions it was led through. */
export function RoutedEdge({ id, source, target, data, markerEnd }: EdgeProps) {
  const from = useInternalNode(source);
  const to = useInternalNode(target);
  const { waypoints: led, cards, label } = data as RoutedEdgeData;
  const [fromPlace, toPlace] = [from?.position, to?.position];
  const waypoints = useMemo(
    () => (led.length > 0 || !fromPlace || !toPlace ? led : wayAround(fromPlace, toPlace, cards)),
    [led, cards, fromPlace, toPlace],
  );
  // Stays below the hooks, which React needs to run in the same order on every render.
  if (!from || !to) return null;
  const [start, end] = [boxOf(from), boxOf(to)];
  // Each end aims at its nearest junction, or at the middle of the other box if there is none, so
  // there are at least two points.
  const points = [
    edgeTowards(start, waypoints[0] ?? middleOf(end)),
    ...waypoints,
    edgeTowards(end, waypoints.at(-1) ?? middleOf(start)),
  ];
  const path = points.map(({ x, y }, index) => `${index === 0 ? "M" : "L"}${x},${y}`).join(" ");
  const place = middleOfPath(points);
  return (
    <>
      <BaseEdge id={id} path={path} {...(markerEnd && { markerEnd })} />
      {label && (
        <text className="tree-edge__label" x={place.x} y={place.y - 5} textAnchor="middle">
          <TextAsWritten text={label} />
        </text>
      )}
    </>
  );
}

interface Box extends TreePosition {
  width: number;
  height: number;
}

function boxOf(node: { position: TreePosition; width?: number; height?: number }): Box {
  return { ...node.position, width: node.width ?? 0, height: node.height ?? 0 };
}

const middleOf = ({ x, y, width, height }: Box) => ({ x: x + width / 2, y: y + height / 2 });

/** Where a line from the middle of a box to a point leaves the box. */
function edgeTowards(box: Box, point: TreePosition): TreePosition {
  const middle = middleOf(box);
  const [x, y] = [point.x - middle.x, point.y - middle.y];
  // The side reached first decides: for a box of 200 by 100 and a point 200 right and 50 down,
  // min(1, 0.5, 1) gives 0.5, so the line leaves at 100 right, 25 down. The 1 keeps a point inside
  // the box where it is, and 1e-6 avoids dividing by zero.
  const share = Math.min(1, box.width / 2 / Math.abs(x || 1e-6), box.height / 2 / Math.abs(y || 1e-6));
  return { x: middle.x + x * share, y: middle.y + y * share };
}

function middleOfPath(points: readonly TreePosition[]): TreePosition {
  // Counts segments, not length: four points give 1, the segment between the second and third.
  const half = Math.floor((points.length - 1) / 2);
  const [before, after] = [points[half], points[half + 1]];
  if (!before || !after) return { x: 0, y: 0 };
  return { x: (before.x + after.x) / 2, y: (before.y + after.y) / 2 };
}

/** Between which two points of a connection a new junction belongs. */
export function placeInRoute(points: readonly TreePosition[], added: TreePosition): number {
  // The extra length of passing through the new point: between (0,0) and (10,0), adding (5,12)
  // costs 13 + 13 - 10 = 16.
  const detour = (index: number) => {
    const [before, after] = [points[index]!, points[index + 1]!];
    const distance = (a: TreePosition, b: TreePosition) => Math.hypot(a.x - b.x, a.y - b.y);
    return distance(before, added) + distance(added, after) - distance(before, after);
  };
  let best = 0;
  // On a tie the earlier segment stays.
  for (let index = 1; index < points.length - 1; index++) if (detour(index) < detour(best)) best = index;
  return best;
}
