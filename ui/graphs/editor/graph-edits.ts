/**
 * Changes to a graph as its file holds it. The canvas shows only what it can read, but every edit is made in the stored
 * lists: a node of a newer Tavro, its connections and unknown keys all outlive the next save.
 */
import { isMapping, recordsIn } from "../../../common/unknown-values.ts";
import {
  defaultNodeData,
  salvageEntryGraph,
  storedGraphLists,
  type EntryGraph,
  type EntryGraphEdge,
  type EntryGraphNode,
} from "../../store/rules/graphs/entry-graph.ts";
import { checkGraphConnection } from "../../store/rules/graphs/graph-connections.ts";
import type { EntryGraphNodeType } from "../../store/rules/graphs/graph-words.ts";
import { patchedRecord } from "../../store/rules/patched-record.ts";
import { layeredLayout, type LayoutOptions, type Point } from "../canvas/layered-layout.ts";
import { freeId } from "./free-id.ts";
import { hasSeveralOutputs, NODE_TYPES, outputsOf, SINGLE_OUTPUT, sizeOf } from "./node-types.ts";

/** False where an edit would have to write over something that is no graph at all. */
export function isEditableGraph(stored: unknown): boolean {
  const faults: string[] = [];
  storedGraphLists(stored, faults);
  return faults.length === 0;
}

function withLists(
  stored: unknown,
  lists: { nodes?: readonly unknown[]; edges?: readonly unknown[] },
): object {
  return { ...(isMapping(stored) && stored), ...storedGraphLists(stored), ...lists };
}

/** The places in the stored list of the nodes that are shown. */
function shownPlaces(nodes: readonly unknown[]): Map<string, number> {
  const places = new Map<string, number>();
  nodes.forEach((raw, place) => {
    const [node] = salvageEntryGraph({ nodes: [raw] }).graph.nodes;
    if (node && !places.has(node.id)) places.set(node.id, place);
  });
  return places;
}

/** Two connections with one id would be drawn, chosen and deleted as one, so later ones get an id of their own. */
export function withDistinctEdges(stored: unknown): unknown {
  const { edges } = storedGraphLists(stored);
  const ids = new Set<unknown>();
  const distinct = edges.map((edge) => {
    if (!isMapping(edge)) return edge;
    const id = ids.has(edge["id"])
      ? freeId("edge", [...ids, ...recordsIn(edges).map((one) => one["id"])])
      : edge["id"];
    ids.add(id);
    return id === edge["id"] ? edge : { ...edge, id };
  });
  return distinct.some((edge, place) => edge !== edges[place])
    ? withLists(stored, { edges: distinct })
    : stored;
}

function patchNodes(
  stored: unknown,
  patches: Iterable<readonly [string, (raw: Record<string, unknown>) => object]>,
) {
  const nodes = [...storedGraphLists(stored).nodes];
  const places = shownPlaces(nodes);
  for (const [id, patch] of patches) {
    const place = places.get(id) ?? -1;
    const raw = nodes[place];
    if (isMapping(raw)) nodes[place] = patchedRecord(raw, patch(raw));
  }
  return withLists(stored, { nodes });
}

function withoutEdges(stored: unknown, isMeant: (edge: Record<string, unknown>) => boolean) {
  const edges = storedGraphLists(stored).edges.filter((edge) => !isMapping(edge) || !isMeant(edge));
  return withLists(stored, { edges });
}

const touching = (id: string) => (edge: Record<string, unknown>) =>
  edge["source"] === id || edge["target"] === id;

/** The node's middle comes to lie at the point, or below it where another card is in the way. */
export function addNode(stored: unknown, type: EntryGraphNodeType, middle: Point) {
  const { nodes, edges } = storedGraphLists(stored);
  // A new node must not inherit the loose connections of one that is gone.
  const taken = [
    ...recordsIn(nodes).map(({ id }) => id),
    ...recordsIn(edges).flatMap(({ source, target }) => [source, target]),
  ];
  const id = freeId(NODE_TYPES[type].stem, taken);
  const data = defaultNodeData(type);
  const { width, height } = sizeOf({ type, data });
  const position = { x: Math.round(middle.x - width / 2), y: Math.round(middle.y - height / 2) };
  const others = salvageEntryGraph(stored).graph.nodes.map((node) => ({ ...node.position, ...sizeOf(node) }));
  for (const other of others.toSorted((one, next) => one.y - next.y)) {
    const isBeside = position.x + width <= other.x || other.x + other.width <= position.x;
    if (!isBeside && position.y + height > other.y) {
      position.y = position.y < other.y + other.height ? other.y + other.height + 36 : position.y;
    }
  }
  return { id, stored: withLists(stored, { nodes: [...nodes, { id, type, position, data }] }) };
}

export function moveNodes(stored: unknown, positions: ReadonlyMap<string, Point>): object {
  return patchNodes(
    stored,
    [...positions].map(([id, point]) => [
      id,
      (raw) => ({ position: { ...(raw["position"] as object), ...point } }),
    ]),
  );
}

/** An option that is gone takes its connection along. */
export function setNodeData(stored: unknown, node: EntryGraphNode, data: EntryGraphNode["data"]): object {
  const kept = new Set(outputsOf({ type: node.type, data }).map(({ handle }) => handle));
  const gone = new Set<unknown>(outputsOf(node).flatMap(({ handle }) => (kept.has(handle) ? [] : handle)));
  const changed = patchNodes(stored, [[node.id, () => ({ data })]]);
  return withoutEdges(changed, (edge) => edge["source"] === node.id && gone.has(edge["sourceHandle"]));
}

export function changeNodeType(stored: unknown, id: string, type: EntryGraphNodeType): object {
  return withoutEdges(
    patchNodes(stored, [[id, () => ({ type, data: defaultNodeData(type) })]]),
    touching(id),
  );
}

export function deleteNode(stored: unknown, id: string): object {
  const { nodes } = storedGraphLists(stored);
  const place = shownPlaces(nodes).get(id);
  return withoutEdges(withLists(stored, { nodes: nodes.filter((_, at) => at !== place) }), touching(id));
}

export function deleteEdge(stored: unknown, id: string): object {
  return withoutEdges(stored, (edge) => edge["id"] === id);
}

export function leavesBy(node: EntryGraphNode, handle: string) {
  const hasSeveral = hasSeveralOutputs(node);
  return (edge: Partial<Record<keyof EntryGraphEdge, unknown>>) =>
    edge.source === node.id && (!hasSeveral || edge.sourceHandle === handle);
}

/** An output has one connection: one that it has already is led to the new target, and keeps its label. */
export function connect(
  stored: unknown,
  source: string,
  sourceHandle: string | null,
  target: string,
): { stored: object } | { reason: string } {
  const { nodes } = salvageEntryGraph(stored).graph;
  const verdict = checkGraphConnection({ nodes, edges: [] }, { source, target });
  if (!verdict.ok) return verdict;
  const handle = sourceHandle ?? SINGLE_OUTPUT;
  const isOld = leavesBy(
    nodes.find(({ id }) => id === source)!,
    handle,
  );
  // One that leads to a node of a newer Tavro is not seen, and stays.
  const isShown = ({ target: at }: Record<string, unknown>) => nodes.some(({ id }) => id === at);
  const { edges } = storedGraphLists(stored);
  const place = edges.findIndex((edge) => isMapping(edge) && isOld(edge) && isShown(edge));
  const old = edges[place];
  if (isMapping(old)) return { stored: withLists(stored, { edges: edges.with(place, { ...old, target }) }) };
  const id = freeId(
    "edge",
    recordsIn(edges).map((edge) => edge["id"]),
  );
  const edge = { id, source, target, sourceHandle: handle, targetHandle: "input" };
  return { stored: withLists(stored, { edges: [...edges, edge] }) };
}

export function layoutEntryGraph(
  { nodes, edges }: EntryGraph,
  options: LayoutOptions = {},
  only?: ReadonlySet<string>,
): Map<string, Point> {
  const positions = layeredLayout(
    nodes.map((node) => ({ id: node.id, ...sizeOf(node) })),
    edges,
    options,
  );
  if (options.direction !== "LR" && forksMostlyCross({ nodes, edges }, positions)) {
    const right = Math.max(...nodes.map((node) => positions.get(node.id)!.x + sizeOf(node).width));
    for (const node of nodes) {
      const { x, y } = positions.get(node.id)!;
      positions.set(node.id, { x: right - x - sizeOf(node).width, y });
    }
  }
  return only ? new Map([...positions].filter(([id]) => only.has(id))) : positions;
}

/** The layout knows nothing of handles, and as readily puts a first option's node to the right of the second's. */
function forksMostlyCross({ nodes, edges }: EntryGraph, positions: ReadonlyMap<string, Point>): boolean {
  let crossed = 0;
  for (const node of nodes) {
    const targets = outputsOf(node).flatMap(({ handle }) => {
      const edge = edges.find(leavesBy(node, handle));
      return edge ? positions.get(edge.target)! : [];
    });
    targets.slice(1).forEach(({ x }, place) => (crossed += Math.sign(targets[place]!.x - x)));
  }
  return crossed > 0;
}
