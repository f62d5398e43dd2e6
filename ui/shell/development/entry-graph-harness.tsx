/*
 * Runs the graph canvas and its editing functions on an object held in component state. A gesture
 * on the canvas goes through one of the edit functions, and the object that comes back replaces
 * the stored one. What is drawn is derived from that object, while the page prints the object
 * itself.
 */
import { useMemo, useRef, useState } from "react";

import {
  GraphCanvas,
  type GraphCanvasHandle,
  type GraphSelection,
} from "../../graphs/canvas/graph-canvas.tsx";
import { addNode, connect, deleteEdge, deleteNode, moveNodes } from "../../graphs/editor/graph-edits.ts";
import { AddNodeControls } from "../../graphs/editor/graph-tools.tsx";
import { NODE_CARDS, toCanvasEdges, toCanvasNode } from "../../graphs/editor/node-cards.tsx";
import { salvageEntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import { HarnessPage } from "./harness-page.tsx";

/** The canvas of quests and dialogues, on a graph that belongs to no entry. */
export function EntryGraphHarness() {
  // Kept in its stored form and not as the salvaged graph, so the result shows what the edits
  // write.
  const [stored, setStored] = useState<object>({ nodes: [], edges: [] });
  const [selection, setSelection] = useState<GraphSelection | null>(null);
  // Read when a node is added, to put it at the centre of the view; with no canvas mounted the
  // node goes to 0, 0.
  const canvas = useRef<GraphCanvasHandle>(null);
  // Worked out again only when the stored object changes, so selecting a node hands the canvas the
  // same arrays.
  const { nodes, edges } = useMemo(() => {
    const { graph } = salvageEntryGraph(stored);
    return { nodes: graph.nodes.map(toCanvasNode), edges: toCanvasEdges(graph) };
  }, [stored]);
  return (
    <HarnessPage title="Entry graph harness" result={stored}>
      <div className="hvk-room" style={{ flex: "none", height: "60vh" }}>
        <GraphCanvas
          ref={canvas}
          label="Graph"
          nodes={nodes}
          edges={edges}
          nodeTypes={NODE_CARDS}
          selection={selection}
          onSelect={setSelection}
          onMove={(positions) => setStored(moveNodes(stored, positions))}
          onConnect={({ source, sourceHandle, target }) => {
            // An answer without `stored` means there is no new graph, and the present one stays.
            const result = connect(stored, source, sourceHandle, target);
            if ("stored" in result) setStored(result.stored);
          }}
          onDelete={({ kind, id }) => setStored((kind === "node" ? deleteNode : deleteEdge)(stored, id))}
          tools={
            <AddNodeControls
              isEmpty={nodes.length === 0}
              onAdd={(type) =>
                setStored(addNode(stored, type, canvas.current?.centre() ?? { x: 0, y: 0 }).stored)
              }
            />
          }
        />
      </div>
    </HarnessPage>
  );
}
