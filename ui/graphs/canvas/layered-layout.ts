/** Boxes in layers, so that every link runs the same way as far as loops allow. */
import { Graph, layout } from "@dagrejs/dagre";

export interface Point {
  x: number;
  y: number;
}

export interface LayoutOptions {
  direction?: "TB" | "LR";
  rankSep?: number;
  nodeSep?: number;
}

interface Link {
  source: string;
  target: string;
}

/** The top left corner of each box. */
export function layeredLayout(
  boxes: readonly { id: string; width: number; height: number }[],
  links: readonly Link[],
  { direction = "TB", rankSep = 48, nodeSep = 32 }: LayoutOptions = {},
): Map<string, Point> {
  if (boxes.length === 0) return new Map();
  // The engine keeps its nodes in plain objects, where an id such as `constructor` would be taken already.
  const keys = new Map(boxes.map(({ id }, place) => [id, `n${place}`]));
  const graph = new Graph();
  graph.setGraph({ rankdir: direction, ranksep: rankSep, nodesep: nodeSep });
  for (const { id, width, height } of boxes) graph.setNode(keys.get(id)!, { width, height });
  for (const { source, target } of links) {
    const [from, to] = [keys.get(source), keys.get(target)];
    if (from && to && from !== to) graph.setEdge(from, to, {});
  }
  layout(graph);
  return new Map(
    boxes.map(({ id, width, height }) => {
      const { x, y } = graph.node(keys.get(id)!) as Point;
      return [id, { x: Math.round(x - width / 2), y: Math.round(y - height / 2) }];
    }),
  );
}

/** A node and all that hang together with it, whichever way the links run. */
export function connectedNodeIds(
  { nodes, edges }: { nodes: readonly { id: string }[]; edges: readonly Link[] },
  nodeId: string,
): Set<string> {
  const reached = new Set(nodes.some(({ id }) => id === nodeId) ? [nodeId] : []);
  for (const id of reached) {
    for (const { source, target } of edges) {
      if (source === id) reached.add(target);
      else if (target === id) reached.add(source);
    }
  }
  return reached;
}
