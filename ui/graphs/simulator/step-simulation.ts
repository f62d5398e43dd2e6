/** One step through a graph, and the record of it. */
import { listOrNone, textOrEmpty } from "../../../common/unknown-values.ts";
import { linkedId } from "../../store/rules/stored-shapes.ts";
import type { EntryGraph, EntryGraphNode } from "../../store/rules/graphs/entry-graph.ts";
import { choiceOptions } from "../editor/node-types.ts";
import { parseExpression } from "../expressions/parse-expression.ts";
import { applyConsequence, evaluateCondition, type EvalContext, type SimState } from "./sim-state.ts";

/**
 * Extends the evaluation context, so one object can be passed straight on to the gates and
 * consequences of the step.
 */
export interface SimStepInput extends EvalContext {
  /**
   * Must be the graph that the state's current node belongs to. After a step that enters or leaves
   * a referenced graph, the next call needs that other graph here, with its id beside it.
   */
  graph: EntryGraph;
  currentGraphId: string;
  /**
   * Only "get" is needed, so anything with such a lookup will do. When absent, every reference
   * that names an entry is refused as not found.
   */
  subgraphs?: Pick<ReadonlyMap<string, EntryGraph>, "get"> | undefined;
  /**
   * The id of the picked option. Left undefined, a choice node answers with its options instead of
   * moving.
   */
  choice?: string | undefined;
}

/**
 * The keys are the reasons a step can give and the texts are what the pane shows for them. The
 * pane also tests for the prefix "choice-" to keep the options on screen, so a renamed or new key
 * can change what it draws.
 */
export const REFUSALS = {
  "no-current-node": "This graph has no Start node. Add one, or run from a node of your choice.",
  "current-node-not-found": "The node that the run stood on is not there any more.",
  "choice-not-found": "That option is not there any more.",
  "choice-option-no-target": "That option leads nowhere yet.",
  "no-outgoing-edge": "This node leads nowhere yet.",
  "condition-branch-no-target": "The branch that this condition takes leads nowhere yet.",
  "condition-unreadable": "This node’s condition is not filled in, or cannot be read.",
  "subgraph-target-empty": "This reference names no entry yet.",
  "subgraph-not-found": "The entry that this reference names was not found.",
  "subgraph-cycle-refused": "This reference leads back into a graph that is already running.",
  "subgraph-has-no-start": "The referenced graph has no Start node.",
  "subgraph-reference-no-return-target": "This reference has no node to come back to.",
};

/**
 * Every kind carries a state, so the caller can go on from any result. A refusal too may bring a
 * state that has the visit to the node recorded.
 */
export type SimStepResult = { state: SimState } & (
  | { kind: "advance" }
  | { kind: "needs-choice"; options: { id: string; label: string }[] }
  | { kind: "terminal"; outcome: string | null }
  | { kind: "enters-subgraph"; targetGraphId: string }
  | { kind: "exits-subgraph"; resumedGraphId: string }
  | { kind: "refused"; reason: keyof typeof REFUSALS }
);

const refused = (state: SimState, reason: keyof typeof REFUSALS): SimStepResult => ({
  kind: "refused",
  state,
  reason,
});

/** No condition lets everything pass; null is the answer of one that cannot be read. */
export function gateHolds(stored: unknown, state: SimState, context: EvalContext): boolean | null {
  if (stored === undefined || stored === null) return true;
  const condition = parseExpression(stored);
  // Callers have to keep null apart from false: a step refuses on null, while false skips a line
  // or takes the other branch.
  return condition ? evaluateCondition(condition, state, context) : null;
}

/**
 * Returns the target of the first edge that fits, in the graph's order; without a handle, any edge
 * out of the node fits. The target itself is not looked up, so one that does not exist would show
 * up only at the next step.
 */
function targetOf({ edges }: EntryGraph, nodeId: string, handle?: string): string | undefined {
  return edges.find(
    (edge) => edge.source === nodeId && (handle === undefined || edge.sourceHandle === handle),
  )?.target;
}

/**
 * Does the work of the current node and says where the run stands afterwards. The given state is
 * not written to, so a caller can keep it for the replay record or to go back.
 */
export function stepSimulation(before: SimState, input: SimStepInput): SimStepResult {
  const { graph, choice } = input;
  if (before.currentNodeId === null) return refused(before, "no-current-node");
  const node = graph.nodes.find(({ id }) => id === before.currentNodeId);
  if (!node) return refused(before, "current-node-not-found");
  const { id, type, data } = node;
  // A choice node is stepped twice, first to ask and then with the answer. Only the first records
  // the visit, so the path holds the node once; the caller must therefore carry on from the state
  // that came with "needs-choice". The Set is copied before adding, since the earlier state still
  // holds the old one.
  const state =
    type === "choice" && choice !== undefined
      ? before
      : { ...before, visited: new Set(before.visited).add(id), path: [...before.path, id] };
  const moved = (changed: SimState, currentNodeId: string): SimStepResult => ({
    kind: "advance",
    state: { ...changed, currentNodeId },
  });
  // The way on is looked up before any consequence is applied, so a node that leads nowhere
  // changes no values. Consequences are folded in order, each seeing the last one's result: gold
  // at 6, minus 5 and then times 2, ends at 2.
  function advance(consequences: readonly unknown[] = []): SimStepResult {
    const next = targetOf(graph, id);
    if (next === undefined) return refused(state, "no-outgoing-edge");
    return moved(
      consequences.reduce<SimState>((now, one) => applyConsequence(now, one, input), state),
      next,
    );
  }

  switch (type) {
    case "start":
    case "quest-marker":
      return advance();
    case "consequence":
      return advance(listOrNone(data["consequences"]));
    case "dialogue-line": {
      // A line behind a closed gate is not said, and so has no consequence.
      const isSaid = gateHolds(data["condition"], state, input);
      // A closed gate only silences the line; the run still moves on. Just an unreadable condition
      // stops it.
      return isSaid === null
        ? refused(state, "condition-unreadable")
        : advance(isSaid ? [data["consequence"]] : []);
    }
    case "condition": {
      // The empty object stands in for a missing condition. Passed on as it is, a missing one
      // would count as open and quietly take the "true" branch; an empty one cannot be read and is
      // refused.
      const holds = gateHolds(data["condition"] ?? {}, state, input);
      if (holds === null) return refused(state, "condition-unreadable");
      // The two branches are edges whose handles are the texts "true" and "false", hence the
      // String call.
      const next = targetOf(graph, id, String(holds));
      return next === undefined ? refused(state, "condition-branch-no-target") : moved(state, next);
    }
    case "choice": {
      const options = choiceOptions(data);
      if (choice === undefined) {
        // Lists all options, open or not; the pane works out for itself which conditions hold.
        return {
          kind: "needs-choice",
          state,
          options: options.map((one) => ({ id: one.id, label: one.label })),
        };
      }
      const option = options.find((one) => one.id === choice);
      if (!option) return refused(state, "choice-not-found");
      const changed = applyConsequence(state, option.consequence, input);
      // An option's id is also the handle of its edge: picking "pay" follows the edge written
      // choice/pay>end in the tests.
      const next = targetOf(graph, id, choice);
      return next === undefined ? refused(changed, "choice-option-no-target") : moved(changed, next);
    }
    case "end": {
      const frame = state.frameStack.at(-1);
      // With no frame waiting, this end closes the whole run. An end inside a referenced graph
      // only leads back, and its own outcome is not reported.
      if (!frame) return { kind: "terminal", state, outcome: textOrEmpty(data["outcome"]) || null };
      // Takes the newest frame off with slice, which copies, so the earlier state keeps its stack.
      const back = { ...state, currentNodeId: frame.returnNodeId, frameStack: state.frameStack.slice(0, -1) };
      return { kind: "exits-subgraph", state: back, resumedGraphId: frame.graphId };
    }
    case "subgraph-reference":
      return stepSubgraphReference(state, node, input);
  }
}

function stepSubgraphReference(state: SimState, node: EntryGraphNode, input: SimStepInput): SimStepResult {
  const { graph, currentGraphId, subgraphs } = input;
  const targetGraphId = linkedId(textOrEmpty(node.data["targetEntry"]));
  if (targetGraphId === "") return refused(state, "subgraph-target-empty");
  const target = subgraphs?.get(targetGraphId);
  if (!target) return refused(state, "subgraph-not-found");
  // Refuses a graph that is running now or waiting on the stack, as two graphs that refer to each
  // other would otherwise nest without end. If host enters inner, the stack holds host, and a
  // reference in inner back to host stops here.
  if (targetGraphId === currentGraphId || state.frameStack.some(({ graphId }) => graphId === targetGraphId)) {
    return refused(state, "subgraph-cycle-refused");
  }
  const start = target.nodes.find(({ type }) => type === "start");
  if (!start) return refused(state, "subgraph-has-no-start");
  // Settled before going in, so a reference without a way on is refused here and not after the
  // whole inner graph has been played.
  const returnNodeId = targetOf(graph, node.id);
  if (returnNodeId === undefined) return refused(state, "subgraph-reference-no-return-target");
  // The frame remembers the graph being left and the node after the reference; the "end" case
  // reads both to come back.
  const frameStack = [...state.frameStack, { graphId: currentGraphId, returnNodeId }];
  return { kind: "enters-subgraph", targetGraphId, state: { ...state, currentNodeId: start.id, frameStack } };
}

/**
 * Taken from the function's return value, so the type follows when a field is added there.
 */
export type ReplayStep = ReturnType<typeof buildReplayStep>;

/**
 * Flattens one step into a record that can be written as JSON. It needs the state from before the
 * step along with the same graph and choice that the step was given.
 */
export function buildReplayStep(
  step: number,
  { currentNodeId }: SimState,
  { graph, currentGraphId, choice }: Pick<SimStepInput, "graph" | "currentGraphId" | "choice">,
  result: SimStepResult,
) {
  // A record must name its source node, so a step refused for having no current node, or one not
  // in the graph, cannot be recorded and throws here.
  if (currentNodeId === null)
    throw new Error("[devadidov replay] buildReplayStep: preState has null currentNodeId");
  const source = graph.nodes.find(({ id }) => id === currentNodeId);
  if (!source) {
    throw new Error(
      `[devadidov replay] buildReplayStep: source node "${currentNodeId}" not in source graph "${currentGraphId}"`,
    );
  }
  const { kind, state } = result;
  // Null when the run did not move, although the state still names the node it stands on.
  const next =
    kind === "advance" || kind === "enters-subgraph" || kind === "exits-subgraph"
      ? state.currentNodeId
      : null;
  // The result does not say which branch was taken, so it is found again from the edges: the
  // handle whose edge leads to the node moved to.
  const branches = source.type === "condition" && kind === "advance" ? ["true", "false"] : [];
  // The visited Set is spread into an array because JSON.stringify writes a Set as an empty
  // object.
  return {
    step,
    source_node_id: source.id,
    source_graph_id: currentGraphId,
    source_node_type: source.type,
    result_kind: kind,
    next_node_id: next,
    choice_id: choice ?? null,
    condition_branch: branches.find((branch) => targetOf(graph, source.id, branch) === next) ?? null,
    subgraph_target_id: result.kind === "enters-subgraph" ? result.targetGraphId : null,
    subgraph_resumed_id: result.kind === "exits-subgraph" ? result.resumedGraphId : null,
    terminal_outcome: result.kind === "terminal" ? result.outcome : null,
    state: { ...state, visited: [...state.visited] },
  };
}
