/** Where the members of families stand. This is slow for a large one, so it reads nothing but what can go to a worker. */
import { Graph, layout as layOutInRows, type Edge } from "@dagrejs/dagre";

import type { TreePosition } from "../../../common/tree-layouts.ts";
import { inShelves, type Block } from "./hierarchy.ts";
import type { KinEdge } from "./kin.ts";
import { ENTRY_NODE } from "./nudge.ts";

export const UNION_NODE = { width: 12, height: 12 };

/** Between a union and one of its partners (from above) or children (below). */
export interface UnionEdge {
  id: string;
  source: string;
  target: string;
  /** The child is the couple's by adoption. */
  isAdopted?: boolean;
}

export interface FamilyTies {
  /** All who have kin. */
  ids: readonly string[];
  unionIds: readonly string[];
  unionEdges: readonly UnionEdge[];
  /** What no union tells of. */
  plainKin: readonly KinEdge[];
}

export const isSiblinghood = ({ category }: KinEdge) => category === "sibling" || category === "half-sibling";

/** Each family by itself, in rows of generations; families without a tie stand beside each other. */
export function inGenerations({
  ids,
  unionIds,
  unionEdges,
  plainKin,
}: FamilyTies): Map<string, TreePosition> {
  const positions = new Map<string, TreePosition>();
  const ties = [...unionEdges, ...plainKin];
  const sourcesOf = new Map<string, string[]>();
  for (const { source, target } of [...unionEdges, ...plainKin.filter((edge) => !isSiblinghood(edge))])
    sourcesOf.set(target, [...(sourcesOf.get(target) ?? []), source]);
  const parentsOf = (id: string): string[] =>
    (sourcesOf.get(id) ?? []).flatMap((source) =>
      source.startsWith("union:") ? (sourcesOf.get(source) ?? []) : [source],
    );
  const blocks = separateFamilies([...ids, ...unionIds], ties).map((members): Block => {
    const graph = new Graph();
    graph.setGraph({ rankdir: "TB", nodesep: 28, ranksep: 36, ranker: putInRows });
    graph.setDefaultEdgeLabel(() => ({}));
    const own = new Set(members);
    for (const id of members)
      graph.setNode(id, id.startsWith("union:") ? { ...UNION_NODE } : { ...ENTRY_NODE });
    for (const { source, target } of unionEdges) if (own.has(source)) graph.setEdge(source, target);
    for (const edge of plainKin) {
      if (!own.has(edge.source)) continue;
      if (isSiblinghood(edge)) {
        // Siblings stand in one row as if below their parents, whom nobody named, or only for one of them.
        const above = `siblings:${edge.id}`;
        graph.setNode(above, { ...UNION_NODE });
        for (const parent of [edge.source, edge.target].flatMap(parentsOf)) graph.setEdge(parent, above);
        graph.setEdge(above, edge.source);
        graph.setEdge(above, edge.target);
      } else {
        graph.setEdge(edge.source, edge.target, { minlen: 2 });
      }
    }
    layOutInRows(graph);
    const { width = 0, height = 0 } = graph.graph() as { width?: number; height?: number };
    return {
      width,
      height,
      place: (left, top) => {
        for (const id of members) {
          const { x, y } = graph.node(id) as TreePosition;
          positions.set(id, { x: left + x - ENTRY_NODE.width / 2, y: top + y - ENTRY_NODE.height / 2 });
        }
      },
    };
  });
  inShelves(blocks).place(0, 0);
  for (const id of unionIds) positions.delete(id);
  return positions;
}

/**
 * Everybody stands below their parents, and as low as their own children let them, so that who married into a family
 * stands beside the partner. The library's own way looks for the shortest lines, which takes it a quarter of a minute for
 * 2,000 people.
 */
function putInRows(graph: Graph): void {
  const inOrder = graph.sources();
  const missing = new Map(graph.nodes().map((id) => [id, graph.inEdges(id)?.length ?? 0]));
  // It grows while it is walked.
  for (const id of inOrder) {
    const above = (graph.inEdges(id) ?? []).map((edge) => rowOf(graph, edge.v) + lengthOf(graph, edge));
    Object.assign(graph.node(id) as object, { rank: Math.max(0, ...above) });
    for (const { w } of graph.outEdges(id) ?? []) {
      missing.set(w, missing.get(w)! - 1);
      if (missing.get(w) === 0) inOrder.push(w);
    }
  }
  for (const id of inOrder.toReversed()) {
    const below = (graph.outEdges(id) ?? []).map((edge) => rowOf(graph, edge.w) - lengthOf(graph, edge));
    if (below.length > 0) Object.assign(graph.node(id) as object, { rank: Math.min(...below) });
  }
}

const rowOf = (graph: Graph, id: string) => (graph.node(id) as { rank: number }).rank;
const lengthOf = (graph: Graph, edge: Edge) => (graph.edge(edge) as { minlen: number }).minlen;

function separateFamilies(
  ids: readonly string[],
  ties: readonly { source: string; target: string }[],
): string[][] {
  const neighbours = new Map<string, string[]>(ids.map((id) => [id, []]));
  for (const { source, target } of ties) {
    neighbours.get(source)?.push(target);
    neighbours.get(target)?.push(source);
  }
  const families: string[][] = [];
  const seen = new Set<string>();
  for (const id of ids) {
    if (seen.has(id)) continue;
    seen.add(id);
    const family = [id];
    // It grows while it is walked.
    for (const member of family) {
      for (const neighbour of neighbours.get(member) ?? []) {
        if (seen.has(neighbour)) continue;
        seen.add(neighbour);
        family.push(neighbour);
      }
    }
    families.push(family);
  }
  return families;
}
