/*
 * Draws the quests of a sequence as a map from left to right. The stored rows are turned into
 * nodes and edges, layeredLayout gives each node its place, and GraphCanvas shows them with
 * ArcQuestNode as the card. A click on a card opens that quest's entry.
 */
import { Handle, Position, type Edge, type Node, type NodeProps } from "@xyflow/react";
import { useMemo } from "react";
import { useNavigate } from "react-router";

import { recordsIn, textOrEmpty } from "../../common/unknown-values.ts";
import { linkedId } from "../store/rules/stored-shapes.ts";
import { entryRoute } from "../store/entry-route.ts";
import { GraphCanvas } from "./canvas/graph-canvas.tsx";
import { layeredLayout } from "./canvas/layered-layout.ts";
import { useEntryWords } from "./editor/entry-words.ts";
import { HIDDEN_ENTRY } from "../store/rules/visible-entries.ts";

type QuestNode = Node<{ number: number }>;
/**
 * Given to the layout and to the nodes alike, so the space reserved fits the card.
 */
const SIZE = { width: 168, height: 56 };

/** A quest that the sequence names twice is one node, which the way comes back to. */
function arcQuestMapLayout(sequence: unknown): { nodes: QuestNode[]; edges: Edge[] } {
  // Rows without a quest are dropped before linking, so their neighbours are joined directly.
  const quests = recordsIn(sequence)
    .map((row) => ({ id: linkedId(textOrEmpty(row["quest_id"])), branch: textOrEmpty(row["branch_type"]) }))
    .filter(({ id }) => id !== "");
  const ids = quests.map(({ id }) => id);
  // The last quest leads nowhere, hence the slice, and place + 1 always exists. The branch type of
  // a row styles the edge that leaves it.
  const links = quests.slice(0, -1).map(({ id: source, branch }, place): Edge => {
    const target = ids[place + 1]!;
    const isAside = branch === "optional" || branch === "branching";
    return {
      id: `arc-edge-${source}-${target}`,
      source,
      target,
      ...(isAside && { className: `graph-edge--${branch}` }),
    };
  });
  // The sequence A, B, A, B gives A to B twice; one edge remains, with the style of the later row.
  const edges = [...new Map(links.map((edge) => [edge.id, edge])).values()];
  const boxes = [...new Set(ids)].map((id) => ({ id, ...SIZE }));
  const places = layeredLayout(boxes, edges, { direction: "LR", rankSep: 80, nodeSep: 40 });
  // The number is the first place in the sequence: in A, B, A, C the last card is number 4, and 3
  // is not used.
  const nodes = boxes.map((box) => ({
    ...box,
    type: "quest",
    position: places.get(box.id)!,
    data: { number: ids.indexOf(box.id) + 1 },
  }));
  return { nodes, edges };
}

function ArcQuestNode({ id, data }: NodeProps<QuestNode>) {
  const navigate = useNavigate();
  // For a hidden quest the id is left out below as well, since it could give the name away.
  const name = useEntryWords().nameOf(id);
  return (
    <button
      type="button"
      className="hvk-node hvk-step graph-quest nopan"
      data-node-type="quest-marker"
      onClick={() => void navigate(entryRoute(id, "quest"))}
    >
      <b className="hvk-clip">
        {data.number}. {name}
      </b>
      {name !== HIDDEN_ENTRY && <span className="hvk-code hvk-clip">{id}</span>}
      <Handle className="graph-handle" type="target" position={Position.Left} isConnectable={false} />
      <Handle className="graph-handle" type="source" position={Position.Right} isConnectable={false} />
    </button>
  );
}

/**
 * Defined outside the component, because React Flow expects the same object on each render.
 */
const NODE_CARDS = { quest: ArcQuestNode };

export function ArcQuestMap({ sequence }: { sequence: unknown }) {
  const { nodes, edges } = useMemo(() => arcQuestMapLayout(sequence), [sequence]);
  if (nodes.length === 0) return <p className="hvk-note">Add quests above to populate the map.</p>;
  return (
    <div className="graph-quest-map">
      {/* With another number of quests it is fitted anew. */}
      <GraphCanvas key={nodes.length} label="Quest map" nodes={nodes} edges={edges} nodeTypes={NODE_CARDS} />
    </div>
  );
}
