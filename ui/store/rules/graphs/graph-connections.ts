/** The rules for the connections of an entry graph: which may be made, and what is left without one. */

import { groupBy } from "../../../../common/groups.ts";
import { isMapping, listOrNone } from "../../../../common/unknown-values.ts";
import type { EntryGraph, EntryGraphEdge, EntryGraphNode } from "./entry-graph.ts";
import { ALLOWED_TARGET_TYPES } from "./graph-words.ts";
import type { EntryGraphNodeType } from "./graph-words.ts";
import { asText } from "../stored-values.ts";

/**
 * The order here is the order in which judge() tests. It returns at the first rule that fails, so
 * an edge that breaks several rules carries one code.
 */
export type ConnectionRuleCode =
  | "missing-source-node"
  | "missing-target-node"
  | "end-cannot-be-source"
  | "start-cannot-be-target"
  | "self-loop"
  | "disallowed-target-type"
  | "duplicate-source-handle";

export type ConnectionVerdict = { ok: true } | { ok: false; reason: string; ruleCode: ConnectionRuleCode };

/**
 * Has no id because the edge need not be in the graph yet; an edge that is there already is named
 * apart, by `ignoredEdgeId`.
 */
export type ProposedEdge = Pick<EntryGraphEdge, "source" | "target" | "sourceHandle">;

/** May this connection stand? An edge that is in the graph already is left out of the test by its id. */
export function checkGraphConnection(
  graph: EntryGraph,
  edge: ProposedEdge,
  ignoredEdgeId?: string,
): ConnectionVerdict {
  return judge(lookupsOf(graph), edge, ignoredEdgeId);
}

export interface InvalidConnection {
  edgeId: string;
  reason: string;
  ruleCode: ConnectionRuleCode;
}

export function findInvalidConnections(graph: EntryGraph): InvalidConnection[] {
  // Built once for all edges; calling checkGraphConnection in the loop would build both maps again
  // for each edge.
  const lookups = lookupsOf(graph);
  return graph.edges.flatMap((edge) => {
    // The edge is itself in the lookups, so without its own id as the ignored one it would be
    // refused as a duplicate of itself. When two edges with different ids leave by the same
    // handle, each finds the other and both are listed.
    const verdict = judge(lookups, edge, edge.id);
    return verdict.ok ? [] : [{ edgeId: edge.id, reason: verdict.reason, ruleCode: verdict.ruleCode }];
  });
}

interface GraphLookups {
  types: ReadonlyMap<string, EntryGraphNodeType>;
  edgesFrom: ReadonlyMap<string, readonly EntryGraphEdge[]>;
}

function lookupsOf(graph: EntryGraph): GraphLookups {
  return {
    types: new Map(graph.nodes.map(({ id, type }) => [id, type])),
    edgesFrom: edgesBySource(graph),
  };
}

const edgesBySource = ({ edges }: EntryGraph) => groupBy(edges, ({ source }) => source);

function judge(
  { types, edgesFrom }: GraphLookups,
  { source, target, sourceHandle }: ProposedEdge,
  ignoredEdgeId: string | undefined,
): ConnectionVerdict {
  const sourceType = types.get(source);
  const targetType = types.get(target);
  // Both ends must be known before the rules below, which look up the table by the source's type
  // and search it for the target's.
  if (!sourceType)
    return refuse("missing-source-node", `Source node "${source}" does not exist in the graph.`);
  if (!targetType)
    return refuse("missing-target-node", `Target node "${target}" does not exist in the graph.`);
  // The table refuses this pair too, since the list for "end" is empty and no list holds "start".
  // Testing both here first gives the more exact code and reason.
  if (sourceType === "end") return refuse("end-cannot-be-source", "End nodes cannot have outgoing edges.");
  if (targetType === "start")
    return refuse("start-cannot-be-target", "Start nodes cannot have incoming edges.");
  // Must be tested by id, as the table knows types only: it lets one choice follow another, and so
  // would let a choice follow itself.
  if (source === target) return refuse("self-loop", "Self-loops are not allowed.");
  if (!ALLOWED_TARGET_TYPES[sourceType].includes(targetType)) {
    return refuse("disallowed-target-type", `${sourceType} cannot connect to ${targetType}.`);
  }
  // One edge may leave by each handle. A missing handle counts as a handle of its own: a second
  // edge without one is refused, while "true" and "false" of a condition can both be taken. A
  // source without edges has nothing to search, and the undefined that results means the output is
  // free. When `ignoredEdgeId` is undefined, every edge of the source counts.
  const outputTaken = edgesFrom
    .get(source)
    ?.some((other) => other.id !== ignoredEdgeId && other.sourceHandle === sourceHandle);
  if (!outputTaken) return { ok: true };
  const output =
    sourceHandle === undefined ? `Source "${source}"` : `Source handle "${sourceHandle}" on "${source}"`;
  return refuse("duplicate-source-handle", `${output} already has an outgoing edge.`);
}

function refuse(ruleCode: ConnectionRuleCode, reason: string): ConnectionVerdict {
  return { ok: false, reason, ruleCode };
}

/** The nodes that no path from a start node reaches. */
export function findUnreachableNodes(graph: EntryGraph): EntryGraphNode[] {
  const edgesFrom = edgesBySource(graph);
  // With the edges s>a, a>b, b>a and c>b from the start node s, the set becomes s, a, b. Adding a
  // again changes nothing, so a cycle ends the walk, and c is returned. Without a start node the
  // set stays empty and every node is returned.
  const reached = new Set(graph.nodes.filter(({ type }) => type === "start").map(({ id }) => id));
  // The set grows while it is walked, so every node that is reached is walked from in turn.
  for (const id of reached) for (const { target } of edgesFrom.get(id) ?? []) reached.add(target);
  return graph.nodes.filter(({ id }) => !reached.has(id));
}

export interface UnconnectedOutput {
  nodeId: string;
  nodeType: EntryGraphNodeType;
  /** The option or branch, where the node has several outputs. */
  sourceHandle?: string;
  reason: string;
}

export function findUnconnectedOutputs(graph: EntryGraph): UnconnectedOutput[] {
  const edgesFrom = edgesBySource(graph);
  return graph.nodes.flatMap(({ id: nodeId, type: nodeType, data }): UnconnectedOutput[] => {
    const edges = edgesFrom.get(nodeId) ?? [];
    // An edge without a handle puts undefined in the set, which matches no option or branch: a
    // condition whose one edge has no handle is still listed for both "true" and "false".
    const handles = new Set(edges.map((edge) => edge.sourceHandle));
    // There is no default on purpose of the return type: under strict null checks, a type added to
    // GRAPH_NODE_TYPES does not compile until it has a case here.
    switch (nodeType) {
      case "end":
        return [];
      case "choice":
        // Works option by option, so a choice with an empty list of options yields nothing, even
        // when no edge leaves it.
        return choiceOptions(data)
          .filter(({ id }) => !handles.has(id))
          .map(({ id, label }) => {
            const reason = `Choice option "${label}" (id: ${id}) has no outgoing edge.`;
            return { nodeId, nodeType, sourceHandle: id, reason };
          });
      case "condition":
        return ["true", "false"]
          .filter((branch) => !handles.has(branch))
          .map((branch) => {
            const reason = `Condition ${branch} branch has no outgoing edge.`;
            return { nodeId, nodeType, sourceHandle: branch, reason };
          });
      case "start":
      case "dialogue-line":
      case "consequence":
      case "quest-marker":
      case "subgraph-reference":
        // These have a single output, so an edge counts here whatever its handle is.
        return edges.length > 0
          ? []
          : [{ nodeId, nodeType, reason: `${nodeType} node has no outgoing edge.` }];
    }
  });
}

/**
 * Reads stored data whose shape is not certain: options that are no mappings are passed over, and
 * a missing or null id or label becomes empty text before it is converted.
 */
function choiceOptions(data: Record<string, unknown>): { id: string; label: string }[] {
  return listOrNone(data["options"])
    .filter(isMapping)
    .map(({ id, label }) => ({ id: asText(id ?? ""), label: asText(label ?? "") }));
}
