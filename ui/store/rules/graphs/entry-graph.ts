/**
 * The branching graph that quests and dialogues carry in their front matter, and how a stored one is read. Its words
 * are in `graph-words.ts`, the rules for its connections in `graph-connections.ts`.
 */

import { isFilledText, isFiniteNumber, isMapping } from "../../../../common/unknown-values.ts";
import type { ConditionExpression } from "./expressions.ts";
import { GRAPH_NODE_TYPES } from "./graph-words.ts";
import type { EntryGraphNodeType } from "./graph-words.ts";
import { asText, kindOf } from "../stored-values.ts";

export interface EntryGraphNode {
  id: string;
  type: EntryGraphNodeType;
  /** Where the node stands on the canvas. */
  position: { x: number; y: number };
  /** Its keys depend on the type; none of them is sure to be there. */
  data: Record<string, unknown>;
}

export interface EntryGraphEdge {
  id: string;
  source: string;
  target: string;
  /** The output it leaves from; absent for the one output of most nodes. */
  sourceHandle?: string;
  targetHandle?: string;
  label?: string;
}

export interface EntryGraph {
  nodes: EntryGraphNode[];
  edges: EntryGraphEdge[];
}

/** Always holds, so a new condition node can be played at once. */
function defaultCondition(): ConditionExpression {
  return { op: "==", left: { literal: true }, right: { literal: true } };
}

export function defaultNodeData(type: EntryGraphNodeType): Record<string, unknown> {
  switch (type) {
    case "start":
    case "end":
      return {};
    case "dialogue-line":
      return { text: "" };
    case "choice":
      return { options: [{ id: "opt-1", label: "Option 1" }] };
    case "condition":
      return { condition: defaultCondition() };
    case "consequence":
      return { consequences: [] };
    case "quest-marker":
      return { marker: "start" };
    case "subgraph-reference":
      return { targetEntry: "", targetEntryType: "quest" };
  }
}

export interface SalvagedEntryGraph {
  graph: EntryGraph;
  /** One sentence for each part that could not be kept. */
  warnings: string[];
}

/** Reads a stored graph and keeps what is sound, so that a damaged file still opens. */
export function salvageEntryGraph(stored: unknown): SalvagedEntryGraph {
  const warnings: string[] = [];
  const graph: EntryGraph = { nodes: [], edges: [] };
  const nodeIds = new Set<string>();
  const { nodes, edges } = storedGraphLists(stored, warnings);
  nodes.forEach((raw, index) => {
    const node = readNode(raw, nodeIds);
    if (typeof node === "string") {
      warnings.push(`graph.nodes[${index}]${node}`);
      return;
    }
    nodeIds.add(node.id);
    graph.nodes.push(node);
  });
  edges.forEach((raw, index) => {
    const edge = readEdge(raw, nodeIds);
    if (typeof edge === "string") warnings.push(`graph.edges[${index}]${edge}`);
    else graph.edges.push(edge);
  });
  return { graph, warnings };
}

/** The two lists of a stored graph as they are; what is no list is warned of and read as an empty one. */
export function storedGraphLists(
  stored: unknown,
  warnings: string[] = [],
): { nodes: readonly unknown[]; edges: readonly unknown[] } {
  if (stored === undefined || stored === null) return { nodes: [], edges: [] };
  if (!isMapping(stored)) {
    warnings.push(`graph field is not an object, expected { nodes, edges }, got ${kindOf(stored)}`);
    return { nodes: [], edges: [] };
  }
  function listUnder(key: "nodes" | "edges"): readonly unknown[] {
    const list = (stored as Record<string, unknown>)[key] ?? [];
    if (Array.isArray(list)) return list;
    warnings.push(`graph.${key} is not an array, expected list, got ${kindOf(list)}`);
    return [];
  }
  return { nodes: listUnder("nodes"), edges: listUnder("edges") };
}

/** The node, or why there is none. */
function readNode(raw: unknown, keptIds: ReadonlySet<string>): EntryGraphNode | string {
  if (!isMapping(raw)) return " is not an object, dropped";
  const { id, position, data } = raw;
  if (!isFilledText(id)) return " missing valid id, dropped";
  if (keptIds.has(id)) return ` id "${id}" duplicates an earlier node, dropped (first wins)`;
  const type = GRAPH_NODE_TYPES.find((known) => known === raw["type"]);
  if (!type) return ` type "${asText(raw["type"])}" is not one of ${GRAPH_NODE_TYPES.join(" / ")}, dropped`;
  if (!isMapping(position)) return " missing position, dropped";
  const { x, y } = position;
  if (!isFiniteNumber(x)) return ".position.x is not a finite number, dropped";
  if (!isFiniteNumber(y)) return ".position.y is not a finite number, dropped";
  // A list has none of the keys, so it reads as empty data; keeping it leaves the file as the user wrote it.
  const keptData = isMapping(data) || Array.isArray(data) ? (data as Record<string, unknown>) : {};
  return { id, type, position: { x, y }, data: keptData };
}

/** The edge, or why there is none. */
function readEdge(raw: unknown, nodeIds: ReadonlySet<string>): EntryGraphEdge | string {
  if (!isMapping(raw)) return " is not an object, dropped";
  const { id, source, target, sourceHandle, targetHandle, label } = raw;
  if (!isFilledText(id)) return " missing valid id, dropped";
  if (!isFilledText(source)) return " missing valid source, dropped";
  if (!nodeIds.has(source)) return ` source "${source}" does not match any salvaged node, dropped`;
  if (!isFilledText(target)) return " missing valid target, dropped";
  if (!nodeIds.has(target)) return ` target "${target}" does not match any salvaged node, dropped`;
  return {
    id,
    source,
    target,
    ...(isFilledText(sourceHandle) && { sourceHandle }),
    ...(isFilledText(targetHandle) && { targetHandle }),
    ...(isFilledText(label) && { label }),
  };
}
