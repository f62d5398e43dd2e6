/** A family as the canvas draws it: cards, couples, bent lines, and what their colours mean. */
import { type Edge, MarkerType } from "@xyflow/react";

import type { TreeLayout, TreePosition } from "../../../common/tree-layouts.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import type { LegendRow } from "./canvas-bar.tsx";
import { dividerNode, entryNode, handlesOf } from "./entry-node.tsx";
import type { LaidOutFamily, PlacedFamily } from "./family-layout.ts";
import { junctionNode } from "./family-nodes.tsx";
import { UNION_NODE } from "./generations.ts";
import type { KinEdge } from "./kin.ts";
import { ADOPTED, COUPLE, edgeLabel, kinLook } from "./kin-words.ts";
import { ENTRY_NODE } from "./nudge.ts";
import { placeInRoute, type RoutedEdgeData } from "./routed-edge.tsx";
import type { TreeNode } from "./tree-canvas.tsx";

/**
 * One object for all union nodes, so their data stays the same reference from one call to the
 * next.
 */
const NO_DATA = {};
const UNION_HANDLES = handlesOf(UNION_NODE);

/**
 * Turns a placed family into canvas nodes: cards, then unions, then junctions, and last the
 * divider where there is one. The positions already include those without kin, since the placing
 * step adds them to the same map.
 */
export function familyNodes(
  family: LaidOutFamily,
  placed: PlacedFamily,
  {
    byId,
    focusId,
    junctions,
  }: {
    byId: ReadonlyMap<string, AnyEntry>;
    focusId: string | null;
    junctions: TreeLayout["junctions"];
  },
): TreeNode[] {
  const unconnected = new Set(family.unconnectedIds);
  const cards = [...placed.positions].flatMap(([id, position]): TreeNode[] => {
    const row = byId.get(id);
    // The family drawn may be older than the rows, while a new layout is still being found. An id
    // whose row is gone gets no card.
    if (!row) return [];
    const card = entryNode(row, position, id === focusId);
    // They always stand in their grid.
    return [unconnected.has(id) ? { ...card, draggable: false } : card];
  });
  // A union's place is worked out from its partners each time the family is placed, so it cannot
  // be dragged.
  const unions = placed.unions.map(({ id, position }): TreeNode => ({
    id,
    type: "union",
    position,
    data: NO_DATA,
    ...UNION_NODE,
    handles: UNION_HANDLES,
    draggable: false,
    focusable: false,
  }));
  const divider = placed.divider ? [dividerNode(placed.divider, unconnected.size, 968)] : [];
  return [...cards, ...unions, ...junctions.map(junctionNode), ...divider];
}

export function familyEdges(
  family: LaidOutFamily,
  positions: PlacedFamily["positions"],
  junctions: TreeLayout["junctions"],
  connections: TreeLayout["connections"],
): Edge[] {
  const cards = [...positions.values()];
  const places = new Map(junctions.map(({ id, position }) => [id, position]));
  // Partner edges end at an id that starts with "union:", child edges start from one. Partners a
  // and b with a child c give "a>union:a+b" as a partner line and "union:a+b>c" as a branch.
  // Partner edges have no isAdopted and so take the look of a couple.
  const fromUnions = family.unionEdges.map(({ id, source, target, isAdopted }): Edge => ({
    id,
    source,
    target,
    type: target.startsWith("union:") ? "partner" : "branch",
    sourceHandle: "bottom",
    targetHandle: "top",
    className: `tree-edge ${(isAdopted ? ADOPTED : COUPLE).className}`,
  }));
  // The index in the id keeps two ties between the same two characters apart.
  const plain = family.plainEdges.map((edge, index): Edge => {
    const via = routeOf(connections, edge);
    // A route may name a junction that is not in the list; it is skipped, and the line goes on to
    // the next bend.
    const waypoints = via.flatMap((id) => places.get(id) ?? []).map(middleOfJunction);
    // A parent-child line without bends is drawn as a branch from bottom to top. Its first bend
    // makes it a routed line, which gets no fixed handles.
    const isStep = edge.category === "parent-child" && waypoints.length === 0;
    const data: RoutedEdgeData = { waypoints, cards, label: edgeLabel(edge), kin: edge };
    const isDirected = edge.category === "mentor-student" || edge.category === "liege-vassal";
    return {
      // Its own id has the label in it, which may name somebody hidden, and the page holds the id.
      id: `${edge.source}|${edge.target}|${index}`,
      source: edge.source,
      target: edge.target,
      data,
      ...(isStep ? { type: "branch", sourceHandle: "bottom", targetHandle: "top" } : { type: "routed" }),
      ...(isDirected && { markerEnd: { type: MarkerType.ArrowClosed, color: "var(--canvas-link)" } }),
      className: `tree-edge ${kinLook(edge).className}`,
    };
  });
  return [...fromUnions, ...plain];
}

/** The new junction of a line that is bent there, and the line's whole way with it. */
export function bendAt(
  edge: KinEdge,
  at: TreePosition,
  { junctions, connections }: Pick<TreeLayout, "junctions" | "connections">,
  characters: ReadonlyMap<string, TreePosition>,
) {
  const { visual } = kinLook(edge);
  // The position is the corner, 8 up and left of the point clicked: a click at 208, 108 stores
  // 200, 100, and middleOfJunction adds the 8 again when drawing.
  const junction = {
    id: crypto.randomUUID(),
    type: visual === "custom" ? `custom-${edge.label ?? ""}` : visual,
    position: { x: at.x - 8, y: at.y - 8 },
  };
  const via = routeOf(connections, edge);
  const middle = (id: string) => {
    const { x, y } = characters.get(id) ?? at;
    return { x: x + ENTRY_NODE.width / 2, y: y + ENTRY_NODE.height / 2 };
  };
  // One point is kept for each id, even where no junction is found, so that a place counted along
  // these points still fits the list of ids.
  const bends = via.map((id) => junctions.find((one) => one.id === id)?.position ?? at);
  const place = placeInRoute([middle(edge.source), ...bends, middle(edge.target)], at);
  // With the way j1, j2 and place 1, the result is j1, the new one, j2. It runs from the edge's
  // source on, so it must be saved with the ends in that order. The saved route itself is not
  // altered.
  return { junction, viaJunctions: via.toSpliced(place, 0, junction.id) };
}

const middleOfJunction = ({ x, y }: TreePosition) => ({ x: x + 8, y: y + 8 });

type Ends = { source: string; target: string };

/**
 * Direction does not count, so two different ties between the same two characters share one route.
 */
export const joins = (route: Ends, edge: Ends) =>
  (route.source === edge.source && route.target === edge.target) ||
  (route.source === edge.target && route.target === edge.source);

/** The junctions between two characters, from the edge's source on. */
function routeOf(connections: TreeLayout["connections"], edge: Ends): readonly string[] {
  const route = connections.find((one) => joins(one, edge));
  if (!route) return [];
  // A route saved from b to a as j2, j1 reads j1, j2 for an edge from a to b. The reversal makes a
  // copy and leaves the saved list as it was.
  return route.source === edge.source ? route.viaJunctions : route.viaJunctions.toReversed();
}

/** Only what is drawn. */
export function familyLegend({ unionEdges, plainEdges }: LaidOutFamily): LegendRow[] {
  const looks: LegendRow[] = [
    ...(unionEdges.length > 0 ? [COUPLE] : []),
    ...(unionEdges.some(({ isAdopted }) => isAdopted) ? [ADOPTED] : []),
    ...plainEdges.map(kinLook),
  ];
  // One row for each label: three ties with the same label give a single row, at the place of the
  // first.
  return [...new Map(looks.map((look) => [look.label, look])).values()];
}
