/*
 * Shows the fields for a selected node or connection and turns changes into edits of the draft.
 * NodeInspector passes draft.edit a function from the stored graph to the changed one, while the
 * lists shown come from the readable draft.graph. Connections gives each output of a node a field
 * for its target. GraphEdgeInspector edits nothing itself and leaves deletion to its caller.
 */
import { textOrEmpty } from "../../../common/unknown-values.ts";
import type { EntryGraphEdge, EntryGraphNode } from "../../store/rules/graphs/entry-graph.ts";
import { GRAPH_NODE_TYPES } from "../../store/rules/graphs/graph-words.ts";
import { Button } from "../../widgets/button.tsx";
import { SelectField } from "../../widgets/select-field.tsx";
import { useEntryWords } from "./entry-words.ts";
import { changeNodeType, deleteEdge, deleteNode, leavesBy, setNodeData } from "./graph-edits.ts";
import { NodeForm } from "./node-forms.tsx";
import { NODE_TYPES, outputsOf } from "./node-types.ts";
import type { GraphDraft } from "./use-graph-draft.ts";

interface NodeInspectorProps {
  node: EntryGraphNode;
  draft: GraphDraft;
  cycleWarning: string | undefined;
  onRun: () => void;
}

export function NodeInspector({ node, draft, cycleWarning, onRun }: NodeInspectorProps) {
  // The form is keyed by type, so a change of type mounts a new form without the old one's local
  // state. Its edits also pass a label made from the node's id, which the edits of type and the
  // deletion do not.
  return (
    <>
      <div title="Change this node's type. Its connections are removed because a different type has different handles.">
        <SelectField
          label="Node type"
          allowEmpty={false}
          hint={<span className="hvk-code">{node.id}</span>}
          value={node.type}
          options={GRAPH_NODE_TYPES.map((type) => ({ value: type, label: NODE_TYPES[type].label }))}
          onChange={(chosen) => {
            // The field hands back a plain value; looking it up narrows it to a known node type.
            const type = GRAPH_NODE_TYPES.find((known) => known === chosen);
            // Choosing the present type again must do nothing, since changeNodeType would reset
            // the data and remove the connections.
            if (type && type !== node.type) draft.edit((stored) => changeNodeType(stored, node.id, type));
          }}
        />
      </div>
      <NodeForm
        key={node.type}
        node={node}
        cycleWarning={cycleWarning}
        onChange={(data) => draft.edit((stored) => setNodeData(stored, node, data), `data of ${node.id}`)}
      />
      {node.type !== "end" && <Connections node={node} draft={draft} />}
      <div className="hvk-actions hvk-pane__last">
        <Button size="small" icon="play" onClick={onRun}>
          Run from here
        </Button>
        <Button
          look="danger"
          size="small"
          onClick={() => draft.edit((stored) => deleteNode(stored, node.id))}
        >
          Delete node
        </Button>
      </div>
    </>
  );
}

/** Connecting without a pointer. */
function Connections({ node, draft }: Pick<NodeInspectorProps, "node" | "draft">) {
  const { spoken } = useEntryWords();
  const { nodes, edges } = draft.graph;
  // Start nodes take no incoming connection, and a node is not offered as its own target.
  const options = nodes
    .filter(({ id, type }) => id !== node.id && type !== "start")
    .map(({ id, data }) => {
      // The first of the three keys that is present counts, even if its text is empty. The line is
      // cut to 40 after it is made plain, so a link is not cut in half. A node "ask" with the
      // prompt "Who goes there?" is listed as "ask: Who goes there?".
      const words = spoken(textOrEmpty(data["text"] ?? data["prompt"] ?? data["outcome"])).slice(0, 40);
      return { value: id, label: words ? `${id}: ${words}` : id };
    });
  return (
    <section className="hvk-stack">
      <h3 className="hvk-heading hvk-heading--small">Leads to</h3>
      {outputsOf(node).map(({ handle, label, at }) => {
        // For a node with a single output the handle is ignored, so an edge whose file names
        // another handle is still found.
        const edge = edges.find(leavesBy(node, handle));
        return (
          <SelectField
            key={at}
            label={label}
            emptyLabel="Nowhere yet"
            value={edge?.target}
            options={options}
            onChange={(target) => {
              // The empty choice deletes the connection by its id, and does nothing where the
              // output had none.
              if (target) draft.connect(node.id, handle, target);
              else if (edge) draft.edit((stored) => deleteEdge(stored, edge.id));
            }}
          />
        );
      })}
    </section>
  );
}

export function GraphEdgeInspector({ edge, onDelete }: { edge: EntryGraphEdge; onDelete: () => void }) {
  return (
    <div className="hvk-stack graph-branch">
      <h2 className="hvk-heading hvk-heading--small">Connection</h2>
      <p className="hvk-code">
        {edge.source} → {edge.target}
      </p>
      {edge.label && <p>Label: {edge.label}</p>}
      <Button look="danger" size="small" className="hvk-button--flush" onClick={onDelete}>
        Delete connection
      </Button>
    </div>
  );
}
