/*
 * Draws a stored graph for reading, with no handlers for selecting or editing passed to the
 * canvas. The stored value may be of any shape; salvageEntryGraph makes a graph of it, and if that
 * has no nodes, not even the heading appears.
 */
import { useMemo } from "react";

import { salvageEntryGraph } from "../store/rules/graphs/entry-graph.ts";
import { GraphCanvas } from "./canvas/graph-canvas.tsx";
import { NODE_CARDS, toCanvasEdges, toCanvasNode } from "./editor/node-cards.tsx";

/** A quest's or dialogue's graph on the page that one reads. */
export function ReadGraph({ stored }: { stored: unknown }) {
  const { nodes, edges } = useMemo(() => {
    const { graph } = salvageEntryGraph(stored);
    return { nodes: graph.nodes.map(toCanvasNode), edges: toCanvasEdges(graph) };
  }, [stored]);
  if (nodes.length === 0) return null;
  return (
    <section className="editors-read editors-stack" aria-label="Graph">
      <h2 className="hvk-heading">Graph</h2>
      <div className="graph-quest-map graph-quest-map--tall">
        <GraphCanvas label="Graph" nodes={nodes} edges={edges} nodeTypes={NODE_CARDS} />
      </div>
    </section>
  );
}
