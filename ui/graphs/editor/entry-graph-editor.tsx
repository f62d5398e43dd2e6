/*
 * Shows the graph of the entry being edited and turns what is done on the canvas into edits of its
 * draft. The draft gives the canvas its nodes and edges, the graphs of the world give the
 * findings, and a run of the simulator marks the edges it took and the node it stands on. What is
 * selected is held here as a mere kind and id, and decides between the inspectors and the idle
 * notes. Changes to the graph go through the draft, so the canvas is drawn from what the draft
 * holds and keeps no graph of its own.
 */
import { useMemo, useRef, useState } from "react";

import { textOrEmpty } from "../../../common/unknown-values.ts";
import { UndoButtons } from "../../services/undo-buttons.tsx";
import { useUndoKeys } from "../../services/undo-keys.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import type { EntryGraphNodeType } from "../../store/rules/graphs/graph-words.ts";
import { useVariablesStore } from "../../store/variables-store.ts";
import { Button } from "../../widgets/button.tsx";
import { IconButton } from "../../widgets/icon-button.tsx";
import { SeverityNotice } from "../../widgets/severity-notice.tsx";
import { GraphCanvas, type GraphCanvasHandle, type GraphSelection } from "../canvas/graph-canvas.tsx";
import { connectedNodeIds, type Point } from "../canvas/layered-layout.ts";
import { WorkspaceHead } from "../canvas/workspace-head.tsx";
import { shownPlace, traversedEdgeIds } from "../simulator/sim-run.ts";
import { SimulatorPane } from "../simulator/simulator-pane.tsx";
import { useSimulator } from "../simulator/use-simulator.ts";
import { addNode, deleteEdge, deleteNode, layoutEntryGraph, moveNodes } from "./graph-edits.ts";
import { GraphFindings, graphFindings } from "./graph-findings.tsx";
import { GraphEdgeInspector, NodeInspector } from "./graph-inspector.tsx";
import { AddNodeControls, RunFromHereMenu } from "./graph-tools.tsx";
import { CurrentNodeContext, NODE_CARDS, toCanvasEdges, toCanvasNode } from "./node-cards.tsx";
import { useGraphDraft } from "./use-graph-draft.ts";
import { useWorldGraphs } from "./use-world-graphs.ts";

/** The graph of the quest or dialogue that is being edited: simulator, canvas and inspector. */
export function EntryGraphEditor() {
  const draft = useGraphDraft();
  const { entryId, graph, warnings, isReadOnly } = draft;
  const graphs = useWorldGraphs(draft);
  const canvas = useRef<GraphCanvasHandle>(null);
  const inspected = useRef<HTMLDivElement>(null);
  // The canvas is looked up when the simulator calls, not now: on the first render the ref is
  // still empty.
  const simulator = useSimulator(entryId, graphs, (id) => canvas.current?.show(id));
  const { run } = simulator;
  // A run can stand in the graph of another entry. The graph's id is therefore compared below
  // before a card is marked as the current one.
  const here = run && shownPlace(run, simulator.world);
  const [selection, setSelection] = useState<GraphSelection | null>(null);
  const [menu, setMenu] = useState<{ nodeId: string; at: Point } | null>(null);

  const nodes = useMemo(() => graph.nodes.map(toCanvasNode), [graph]);
  const edges = useMemo(() => {
    // Without a run no edge is marked as traversed.
    const traversed = run ? traversedEdgeIds(run, graph, entryId) : [];
    return toCanvasEdges(graph, traversed);
  }, [graph, run, entryId]);
  // Null stands for variables that are not loaded, which is not the same as an empty list, where
  // none are declared.
  const declared = useVariablesStore(({ status, variables }) => (status === "ready" ? variables : null));
  const findings = useMemo(
    () =>
      graphFindings(graphs.host, {
        unread: warnings,
        hasEntry: graphs.has,
        cycleThrough: graphs.cycleThrough,
        variables: declared && new Map(declared.map((variable) => [variable.name, variable])),
      }),
    [warnings, graphs, declared],
  );
  // The selection is looked up anew in each render. When its node or edge is gone, after a delete
  // or an undo, this gives undefined and the inspector falls back to its idle notes.
  const node = selection?.kind === "node" ? graph.nodes.find(({ id }) => id === selection.id) : undefined;
  // The target comes from the host graph, the same one the findings are made from, and not from
  // the draft's graph.
  const target = node && graphs.host.nodes.find(({ id }) => id === node.id)?.data["targetEntry"];
  const edge = selection?.kind === "edge" ? graph.edges.find(({ id }) => id === selection.id) : undefined;

  // Serves the findings and the simulator pane, whose nodes may lie out of sight. A click on the
  // canvas sets the selection directly, as what was clicked is in view already.
  function reveal({ kind, id }: GraphSelection) {
    setSelection({ kind, id });
    if (kind === "node") canvas.current?.show(id);
  }
  function add(type: EntryGraphNodeType) {
    // The node is made before the edit because its id is needed afterwards, for the selection and
    // the focus. The centre is already in file units, so the node lands in the middle of the view
    // at any text size.
    const added = addNode(draft.stored, type, canvas.current?.centre() ?? { x: 0, y: 0 });
    draft.edit(() => added.stored);
    setSelection({ kind: "node", id: added.id });
    // Waits a frame so that the new node is rendered: before that the canvas does not know its id
    // and the inspector has no field to focus.
    requestAnimationFrame(() => {
      canvas.current?.show(added.id);
      // A node is added to be written: left on the button, each space between the words would add another.
      inspected.current
        ?.querySelector<HTMLElement>("[contenteditable=true], input[type=text]:not([role=combobox])")
        ?.focus();
    });
  }
  function simulate(from?: string) {
    // In a window of usual width the inspector would lie over what is played.
    setSelection(null);
    // Without an id no starting node is named; the node menu and the inspector's run button pass
    // theirs.
    simulator.start(from);
  }
  // With a set of ids only that group is laid out, otherwise the whole graph. The places are
  // worked out from the graph as read but written into the stored one.
  function layOut(only?: ReadonlySet<string>) {
    draft.edit((stored) => moveNodes(stored, layoutEntryGraph(graph, {}, only)));
    // The canvas itself waits a frame before fitting, so it measures the cards at their new
    // places.
    canvas.current?.fit();
  }
  // The selection may still name what was deleted; the lookup above then finds nothing.
  const remove = ({ kind, id }: GraphSelection) =>
    draft.edit((stored) => (kind === "node" ? deleteNode : deleteEdge)(stored, id));
  // A read-only draft hands over no history, so the keys have nothing to undo.
  useUndoKeys(isReadOnly ? null : draft.history);
  // Built once for two places: the simulator pane while a run is open, otherwise the idle
  // inspector. Selecting a node without a run hides the findings until the selection is cleared.
  const problems = <GraphFindings findings={findings} onSelect={reveal} />;

  return (
    <CurrentNodeContext value={here?.graphId === entryId ? here.nodeId : null}>
      <WorkspaceHead>
        <Button icon="play" pressed={run !== null} onClick={() => (run ? simulator.close() : simulate())}>
          Simulate
        </Button>
      </WorkspaceHead>
      <div className="hvk-room graph-room">
        {run && (
          <SimulatorPane
            simulator={simulator}
            run={run}
            host={graph}
            findings={problems}
            onSelect={(id) => reveal({ kind: "node", id })}
          />
        )}
        <GraphCanvas
          ref={canvas}
          label="Graph"
          nodes={nodes}
          edges={edges}
          nodeTypes={NODE_CARDS}
          readOnly={isReadOnly}
          selection={selection}
          onSelect={setSelection}
          onMove={(positions) => draft.edit((stored) => moveNodes(stored, positions))}
          onConnect={({ source, sourceHandle, target }) => draft.connect(source, sourceHandle, target)}
          onDelete={remove}
          onNodeMenu={(nodeId, at) => setMenu({ nodeId, at })}
          tools={
            !isReadOnly && (
              <>
                <AddNodeControls isEmpty={nodes.length === 0} onAdd={add} />
                <IconButton
                  small
                  icon="network"
                  label="Lay out the graph"
                  disabled={nodes.length === 0}
                  onClick={() => layOut()}
                />
                <IconButton
                  small
                  icon="waypoints"
                  label="Lay out the selected node’s group"
                  disabled={!node}
                  onClick={() => node && layOut(connectedNodeIds(graph, node.id))}
                />
                <UndoButtons {...draft.history} />
              </>
            )
          }
        />
        <aside
          className="hvk-pane hvk-inspector"
          aria-label="Inspector"
          data-idle={(!node && !edge) || undefined}
        >
          {draft.refusal && (
            <SeverityNotice severity="warn" live>
              {draft.refusal}
            </SeverityNotice>
          )}
          <div ref={inspected} className="graph-inspected" inert={isReadOnly}>
            {node && (
              <NodeInspector
                key={node.id}
                node={node}
                draft={draft}
                cycleWarning={graphs.cycleThrough(linkedId(textOrEmpty(target)))}
                onRun={() => simulate(node.id)}
              />
            )}
            {edge && (
              <GraphEdgeInspector edge={edge} onDelete={() => remove({ kind: "edge", id: edge.id })} />
            )}
          </div>
          {!node && !edge && (
            <>
              <p className="hvk-note">Select a node to edit its properties.</p>
              {nodes.length === 0 && !isReadOnly && (
                <p className="hvk-note">
                  There is none yet: “+ Add node” begins the graph. The entry’s text is under “Fields”, below.
                </p>
              )}
              {!run && problems}
            </>
          )}
        </aside>
      </div>
      {menu && (
        <RunFromHereMenu
          {...menu}
          onDismiss={() => setMenu(null)}
          onConfirm={() => {
            // The run starts at the node whose menu was opened, whatever was selected before.
            simulate(menu.nodeId);
            setMenu(null);
          }}
        />
      )}
    </CurrentNodeContext>
  );
}
