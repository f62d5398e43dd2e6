/** A run as the screen holds it: the steps so far, and what it waits for. */
import type { Variable } from "../../../common/world-settings.ts";
import type { EntryGraph, EntryGraphNode } from "../../store/rules/graphs/entry-graph.ts";
import { walkCondition } from "../../store/rules/graphs/expressions.ts";
import { GRAPH_NODE_TYPES } from "../../store/rules/graphs/graph-words.ts";
import { choiceOptions } from "../editor/node-types.ts";
import { parseExpression } from "../expressions/parse-expression.ts";
import { canHoldValue, readVariable, type EvalContext, type SimState } from "./sim-state.ts";
import {
  buildReplayStep,
  gateHolds,
  stepSimulation,
  type ReplayStep,
  type SimStepResult,
} from "./step-simulation.ts";

export interface RunWorld extends EvalContext {
  /** The graph that is being edited among them, as it is now. */
  graphs: Pick<ReadonlyMap<string, EntryGraph>, "get">;
}

export interface SimRun {
  state: SimState;
  baseline: SimState;
  graphId: string;
  last: SimStepResult | null;
  replay: readonly ReplayStep[];
  /** The line that was said last. */
  said: EntryGraphNode | null;
  /** The variables that the person chose to leave without a value. */
  leftUnset: readonly string[];
  /** It went on for long without anything to read or to answer. */
  isCircling?: boolean;
}

export function startRun(graphId: string, state: SimState): SimRun {
  return { state, baseline: state, graphId, last: null, replay: [], said: null, leftUnset: [] };
}

export function currentNode({ state, graphId }: SimRun, { graphs }: RunWorld): EntryGraphNode | undefined {
  return graphs.get(graphId)?.nodes.find(({ id }) => id === state.currentNodeId);
}

/** A variable that the current node's conditions read, and that has neither a value nor a default. */
export function variableToAsk(run: SimRun, world: RunWorld): Variable | undefined {
  const { data } = currentNode(run, world) ?? { data: {} as EntryGraphNode["data"] };
  const names: string[] = [];
  for (const stored of [data["condition"], ...choiceOptions(data).map(({ condition }) => condition)]) {
    const condition = parseExpression(stored);
    if (condition) walkCondition(condition, { onVar: (name) => names.push(name) });
  }
  return names
    .filter((name) => !run.leftUnset.includes(name))
    .flatMap((name) => world.variables.get(name) ?? [])
    .find(
      (variable) => canHoldValue(variable, world) && readVariable(variable.name, run.state, world) === null,
    );
}

/** Where the person is: on the line that they read, though the run waits on the one after it. */
export function shownPlace(run: SimRun, world: RunWorld): { graphId: string; nodeId: string | null } {
  const { state, graphId, replay, said } = run;
  const line = replay.findLast(({ source_node_id: id }) => id === said?.id);
  const isRead = line === replay.at(-1) || currentNode(run, world)?.type === "dialogue-line";
  return line && isRead && !variableToAsk(run, world)
    ? { graphId: line.source_graph_id, nodeId: line.source_node_id }
    : { graphId, nodeId: state.currentNodeId };
}

export function stepRun(run: SimRun, world: RunWorld, choice?: string): SimRun {
  const { state, graphId, replay } = run;
  const graph = world.graphs.get(graphId) ?? { nodes: [], edges: [] };
  const input = { ...world, graph, currentGraphId: graphId, subgraphs: world.graphs, choice };
  const node = currentNode(run, world);
  const last = stepSimulation(state, input);
  const isSaid = node?.type === "dialogue-line" && gateHolds(node.data["condition"], state, world);
  const record = node && buildReplayStep(replay.length + 1, state, input, last);
  return {
    ...run,
    isCircling: false,
    last,
    state: last.state,
    graphId: record?.subgraph_target_id ?? record?.subgraph_resumed_id ?? graphId,
    replay: record ? [...replay, record] : replay,
    said: isSaid ? { ...node } : choice === undefined ? run.said : null,
  };
}

/** A graph may go round without ever asking anything. */
const MOST_STEPS_AT_ONCE = 200;

/** Steps on until there is something to read or to answer. A line is shown together with the choice that follows it. */
export function playRun(from: SimRun, world: RunWorld, choice?: string): SimRun {
  let run = choice === undefined ? { ...from, said: null } : stepRun(from, world, choice);
  for (let steps = 0; steps < MOST_STEPS_AT_ONCE; steps++) {
    const hasStopped =
      run.last !== from.last && ["needs-choice", "terminal", "refused"].includes(run.last?.kind ?? "");
    const hasNextLine = run.said !== null && currentNode(run, world)?.type === "dialogue-line";
    if (hasStopped || hasNextLine || variableToAsk(run, world)) return run;
    run = stepRun(run, world);
  }
  return { ...run, isCircling: true };
}

/** The steps that reached a node. They know their graph, which matters: two graphs may use the same node ids. */
export const trailOf = ({ replay }: SimRun) => replay.filter((step) => step.choice_id === null);

export function computeCoverage(run: SimRun, host: EntryGraph, hostId: string) {
  const reached = new Set(
    trailOf(run).flatMap((step) => (step.source_graph_id === hostId ? step.source_node_id : [])),
  );
  if (run.graphId === hostId && run.state.currentNodeId !== null) reached.add(run.state.currentNodeId);
  const rank = ({ type }: EntryGraphNode) => GRAPH_NODE_TYPES.indexOf(type);
  const unreachedNodes = host.nodes
    .filter(({ id }) => !reached.has(id))
    .toSorted((one, other) => rank(one) - rank(other) || one.id.localeCompare(other.id));
  return {
    totalNodes: host.nodes.length,
    reachedCount: host.nodes.length - unreachedNodes.length,
    unreachedNodes,
  };
}

/** The ids of the host graph's edges that the run went along, in that order. */
export function traversedEdgeIds({ replay }: SimRun, host: EntryGraph, hostId: string): string[] {
  return replay.flatMap((step) => {
    if (step.source_graph_id !== hostId || step.next_node_id === null) return [];
    const handle = step.choice_id ?? step.condition_branch;
    const edge = host.edges.find(
      ({ source, sourceHandle }) =>
        source === step.source_node_id && (handle === null || sourceHandle === handle),
    );
    return edge?.id ?? [];
  });
}
