/*
 * Draws the graph's nodes as cards and turns nodes and edges into the shapes that React Flow
 * takes. NODE_CARDS leads every node type to the same Card, which places the handles and leaves
 * the text to CardBody. Handles come from outputsOf, and toCanvasEdges must agree with them, or a
 * line has nothing to start from. The node where a run stands comes through CurrentNodeContext,
 * not through the node's data.
 */
import {
  Handle,
  Position,
  useUpdateNodeInternals,
  type Edge,
  type Node,
  type NodeProps,
} from "@xyflow/react";
import { createContext, memo, useContext, useEffect, useRef } from "react";

import { listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import type { EntryGraph, EntryGraphNode } from "../../store/rules/graphs/entry-graph.ts";
import {
  GRAPH_NODE_TYPES,
  QUEST_STATES,
  type EntryGraphNodeType,
} from "../../store/rules/graphs/graph-words.ts";
import { Icon } from "../../widgets/icon.tsx";
import { conditionText, consequenceText, QUEST_STATE_LABELS } from "../expressions/expression-words.ts";
import { useEntryWords } from "./entry-words.ts";
import { choiceOptions, hasSeveralOutputs, NODE_TYPES, outputsOf, sizeOf } from "./node-types.ts";

/** The node on which a run stands. */
export const CurrentNodeContext = createContext<string | null>(null);

type CardNode = Node<EntryGraphNode["data"], EntryGraphNodeType>;

function Card({ id, type, data, selected, isConnectable }: NodeProps<CardNode>) {
  // A context change reaches the card despite its memo, so a run can move on without new node
  // objects.
  const isCurrent = useContext(CurrentNodeContext) === id;
  const { label, icon, width } = NODE_TYPES[type];
  const outputs = outputsOf({ type, data });
  // The handles are passed as one string so that they compare by content, even if the array is new
  // on each drawing.
  useHandlesMeasured(id, JSON.stringify(outputs.map(({ handle }) => handle)));
  const shared = { className: "graph-handle", isConnectable };
  // The width is divided by 16 to give rem, so 240 becomes 15rem and grows with the root font
  // size. A start card gets no input handle.
  return (
    <div
      className="hvk-node hvk-step"
      style={{ width: `${width / 16}rem` }}
      data-node-type={type}
      data-selected={selected || undefined}
      aria-current={isCurrent ? "step" : undefined}
    >
      <p className="hvk-step__type">
        <Icon name={icon} />
        {label}
        {isCurrent && <span className="hvk-step__here">Now</span>}
      </p>
      <CardBody type={type} data={data} />
      {type !== "start" && <Handle {...shared} id="input" type="target" position={Position.Top} />}
      {outputs.map(({ handle, at }) => (
        <Handle
          key={at}
          {...shared}
          id={handle}
          type="source"
          position={Position.Bottom}
          style={{ left: `${at}%` }}
        >
          {type === "condition" && <span>{handle}</span>}
        </Handle>
      ))}
    </div>
  );
}

/** The canvas finds the handles when a card appears, and must be told when they change. */
function useHandlesMeasured(id: string, handles: string): void {
  const measure = useUpdateNodeInternals();
  // Begins with the first handles, so nothing is measured again on appearing. Going from ["a","b"]
  // to ["a"] measures once.
  const measured = useRef(handles);
  useEffect(() => {
    if (measured.current !== handles) measure(id);
    measured.current = handles;
  }, [id, handles, measure]);
}

const LONGEST_LINE = 60;

function shortened(line: string): string {
  // Splitting by code points keeps a character outside the basic plane, such as many emoji, from
  // being cut in half.
  const letters = Array.from(line);
  // A line of 60 stays whole; one of 61 becomes 57 characters and the "…", 58 in all.
  return letters.length > LONGEST_LINE ? `${letters.slice(0, LONGEST_LINE - 3).join("")}…` : line;
}

/**
 * Type and data are compared by identity, so selecting a card does not by itself redraw its text.
 */
const CardBody = memo(function CardBody({ type, data }: Pick<EntryGraphNode, "type" | "data">) {
  const { nameOf, spoken } = useEntryWords();
  const text = (key: string) => textOrEmpty(data[key]);
  switch (type) {
    case "start":
      return <p>{text("label")}</p>;
    case "end":
      return <p>{text("outcome")}</p>;
    case "dialogue-line": {
      // The line is made plain before it is shortened, or hidden signs would count towards its
      // length and a link could be cut through.
      const line = spoken(text("text"));
      return (
        <>
          {text("speaker") && <b>{nameOf(text("speaker"))}</b>}
          <p className="hvk-step__line">{line ? `“${shortened(line)}”` : "(empty line)"}</p>
        </>
      );
    }
    case "choice":
      return (
        <>
          {text("prompt") && <b>{spoken(text("prompt"))}</b>}
          <ul>
            {choiceOptions(data).map(({ label }, place) => (
              <li key={place}>{spoken(label)}</li>
            ))}
          </ul>
        </>
      );
    case "condition":
      return <p className="hvk-code">{conditionText(data["condition"], nameOf)}</p>;
    case "consequence":
      return listOrNone(data["consequences"]).map((one, place) => (
        <p key={place} className="hvk-code">
          {consequenceText(one, nameOf)}
        </p>
      ));
    case "quest-marker":
      // A marker that is not among the quest states is labelled as "start".
      return (
        <p>
          {QUEST_STATE_LABELS[QUEST_STATES.find((word) => word === data["marker"]) ?? "start"]}{" "}
          <span className="hvk-code">{text("objective")}</span>
        </p>
      );
    case "subgraph-reference":
      // An empty type reads as "quest". An empty target is caught before nameOf, which would show
      // "…" instead of "(none)".
      return (
        <>
          <p className="hvk-eyebrow">{text("targetEntryType") || "quest"}</p>
          <p className="hvk-code">{linkedId(text("targetEntry")) ? nameOf(text("targetEntry")) : "(none)"}</p>
        </>
      );
  }
});

const GraphNodeCard = memo(Card);
/**
 * Built once for the module, as React Flow expects its map of node types to stay the same object
 * between renders.
 */
export const NODE_CARDS = Object.fromEntries(GRAPH_NODE_TYPES.map((type) => [type, GraphNodeCard]));

export function toCanvasNode({ id, type, position, data }: EntryGraphNode): CardNode {
  // The estimated size lets the canvas place the card before it has been measured.
  const { width, height } = sizeOf({ type, data });
  const ariaLabel = `${NODE_TYPES[type].label} ${id}`;
  return { id, type, position, data, ariaLabel, initialWidth: width, initialHeight: height };
}

/** `traversed` holds the edges of a run in their order: the last is the one it has just come along. */
export function toCanvasEdges({ nodes, edges }: EntryGraph, traversed: readonly string[] = []): Edge[] {
  // Nodes with several outputs, whose edges need the handle's name to start at the right place.
  const forks = new Set(nodes.filter(hasSeveralOutputs).map(({ id }) => id));
  // With traversed as ["in", "by-a"], both edges get the run's class and "by-a" alone is animated.
  // With an empty list at(-1) is undefined and matches no id.
  return edges.map(({ id, source, target, sourceHandle = null, label }) => ({
    id,
    source,
    target,
    // The canvas draws no line to a handle that it does not know; without a name it takes the only one.
    sourceHandle: forks.has(source) ? sourceHandle : null,
    animated: traversed.at(-1) === id,
    ...(traversed.includes(id) && { className: "graph-edge--run" }),
    ...(label && { type: "labeled-pill", data: { pillLabel: label, pillVariant: "light" } }),
  }));
}
