/*
 * Checks how a stored graph is read, which connections are refused, how loose ends, lost nodes and
 * subgraph circles are found, and what a new condition node holds. The connection cases write
 * their graph as a short text that `graphOf` turns into nodes with default data; the salvage cases
 * hand over raw objects, because `graphOf` has no words for damaged parts. Warnings and reasons
 * are compared as whole texts and in order, so a new wording or another order of the checks shows
 * up here.
 */
import { expect, test } from "vitest";

import { defaultNodeData, salvageEntryGraph } from "./entry-graph.ts";
import type { EntryGraph, EntryGraphEdge, EntryGraphNode } from "./entry-graph.ts";
import { isConditionExpression } from "./expressions.ts";
import {
  checkGraphConnection,
  findInvalidConnections,
  findUnconnectedOutputs,
  findUnreachableNodes,
} from "./graph-connections.ts";
import type { EntryGraphNodeType } from "./graph-words.ts";
import { findSubgraphCycles } from "./subgraph-references.ts";

/**
 * Nodes built by `graphOf` share this one object, so a test that moved a node in place would move
 * its neighbours too.
 */
const position = { x: 0, y: 0 };

/** `start:s dialogue-line:a`, joined by `s>a`, or `c.opt-1>a` from one of several outputs. */
function graphOf(nodes: string, edges = ""): EntryGraph {
  return {
    nodes: words(nodes).map((word): EntryGraphNode => {
      // The cast tests nothing when the tests run: a misspelt type would go on into the graph with
      // `undefined` as its data.
      const [type, id] = word.split(":") as [EntryGraphNodeType, string];
      return { id, type, position, data: defaultNodeData(type) };
    }),
    edges: words(edges).map((word): EntryGraphEdge => {
      const [from, target] = word.split(">") as [string, string];
      // `c.opt-1>a` has by now given `c.opt-1` and `a`; this splits the first into the source `c`
      // and the handle `opt-1`. Ids in these texts must therefore hold neither a dot nor a `>`.
      const [source, sourceHandle] = from.split(".") as [string, string?];
      // The whole word becomes the edge's id, which lets a test name an edge by what it joins.
      // Without a dot there is no handle, and the spread adds no key.
      return { id: word, source, target, ...(sourceHandle && { sourceHandle }) };
    }),
  };
}

function words(text: string): string[] {
  // Splitting leaves an empty piece where two blanks meet; the filter drops it, so spacing does
  // not matter.
  return text.split(" ").filter(Boolean);
}

test("a damaged graph keeps what is sound and tells what was dropped", () => {
  // Each damaged part breaks a different rule. Edge `2` is sound in itself but leaves from `b`,
  // which falls for its type, so nodes have to be read before edges.
  const { graph, warnings } = salvageEntryGraph({
    nodes: [
      { id: "a", type: "start", position, data: ["kept"] },
      { id: "a", type: "end", position },
      { id: "b", type: "door", position },
      { id: "c", type: "end", position: { x: 10 } },
      { id: "d", type: "end", position, data: "lost" },
    ],
    edges: [
      { id: "1", source: "a", target: "d", sourceHandle: "", label: "go" },
      { id: "2", source: "b", target: "d" },
      { id: "3", source: "a" },
    ],
  });
  // Data that is a list stays as it was stored, while data that is a text is replaced by an empty
  // object and the node is kept.
  expect(graph).toEqual({
    nodes: [
      { id: "a", type: "start", position, data: ["kept"] },
      { id: "d", type: "end", position, data: {} },
    ],
    edges: [{ id: "1", source: "a", target: "d", label: "go" }],
  });
  // The numbers are places in the stored lists, not in the kept ones: `d` is kept second but stood
  // at index 4. Replacing the data of `d` gives no warning, since no part was dropped.
  expect(warnings).toEqual([
    'graph.nodes[1] id "a" duplicates an earlier node, dropped (first wins)',
    'graph.nodes[2] type "door" is not one of start / end / dialogue-line / choice / condition / consequence / quest-marker / subgraph-reference, dropped',
    "graph.nodes[3].position.y is not a finite number, dropped",
    'graph.edges[1] source "b" does not match any salvaged node, dropped',
    "graph.edges[2] missing valid target, dropped",
  ]);
});

// An absent graph is no damage and gives no warning. A list is refused as a whole before its
// `nodes` and `edges` are looked for, so it is told once, and the missing `edges` of the last case
// are not told at all.
test.each([
  [undefined, []],
  [[], ["graph field is not an object, expected { nodes, edges }, got array"]],
  ["text", ["graph field is not an object, expected { nodes, edges }, got string"]],
  [{ nodes: { a: 1 } }, ["graph.nodes is not an array, expected list, got object"]],
])("a graph stored as %j is empty", (stored, warnings) => {
  expect(salvageEntryGraph(stored)).toEqual({ graph: { nodes: [], edges: [] }, warnings });
});

test("a connection is refused for the first rule it breaks", () => {
  // The one output of `s` and the output `opt-1` of `c` are taken from the start, which the last
  // three pairs below rely on.
  const graph = graphOf("start:s choice:c end:e dialogue-line:a", "s>c c.opt-1>a");
  // Some pairs break two rules, which fixes their order: `e` to `e` is a self-loop as well, but is
  // refused because an end has no way out. `c` to `c` breaks neither the start nor the end rule
  // and so reaches the self-loop rule.
  const verdicts = [
    ["x", "e"],
    ["s", "x"],
    ["e", "e"],
    ["c", "s"],
    ["c", "c"],
    ["s", "a"],
    ["c", "a", "opt-1"],
    ["c", "a", "opt-2"],
  ].map(([source, target, sourceHandle]) => {
    const verdict = checkGraphConnection(graph, {
      source: source!,
      target: target!,
      ...(sourceHandle && { sourceHandle }),
    });
    return verdict.ok ? "ok" : `${verdict.ruleCode}: ${verdict.reason}`;
  });
  // The last pair passes because `opt-2` is still free, although the default choice holds only
  // `opt-1`: the rule asks whether an output is taken, not whether the option exists.
  expect(verdicts).toEqual([
    'missing-source-node: Source node "x" does not exist in the graph.',
    'missing-target-node: Target node "x" does not exist in the graph.',
    "end-cannot-be-source: End nodes cannot have outgoing edges.",
    "start-cannot-be-target: Start nodes cannot have incoming edges.",
    "self-loop: Self-loops are not allowed.",
    'duplicate-source-handle: Source "s" already has an outgoing edge.',
    'duplicate-source-handle: Source handle "opt-1" on "c" already has an outgoing edge.',
    "ok",
  ]);
  // Edges already in the graph are not measured against themselves; otherwise `s>c` would count as
  // a second edge from `s`.
  expect(findInvalidConnections(graph)).toEqual([]);
});

test("both edges that share an output are invalid", () => {
  // No edge wins for having come first, unlike with nodes that share an id: `s>e` is reported
  // along with `s>a`.
  const graph = graphOf("start:s end:e dialogue-line:a", "s>e s>a");
  expect(findInvalidConnections(graph).map(({ edgeId }) => edgeId)).toEqual(["s>e", "s>a"]);
});

test("loose ends and lost nodes are found", () => {
  // `lost` and `loop` lead to each other, so both have an incoming edge and no loose output, and
  // still no way from `s` gets to them.
  const graph = graphOf(
    "start:s condition:if choice:c end:e dialogue-line:lost consequence:loop",
    "s>if if.true>c lost>loop loop>lost",
  );
  expect(findUnconnectedOutputs(graph)).toEqual([
    {
      nodeId: "if",
      nodeType: "condition",
      sourceHandle: "false",
      reason: "Condition false branch has no outgoing edge.",
    },
    {
      nodeId: "c",
      nodeType: "choice",
      sourceHandle: "opt-1",
      reason: 'Choice option "Option 1" (id: opt-1) has no outgoing edge.',
    },
  ]);
  expect(findUnreachableNodes(graph).map(({ id }) => id)).toEqual(["e", "lost", "loop"]);
});

test("graphs that enter each other in a circle are found once", () => {
  // Builds only what the search for circles needs here: an id and one reference node for each
  // target.
  const entering = (id: string, ...targets: string[]) => {
    const nodes = targets.map((targetEntry) => ({ type: "subgraph-reference", data: { targetEntry } }));
    return { id, graph: { nodes } };
  };
  // `b` writes its target as a link, `[[a]]`, and it still has to match the id `a`. The target
  // `missing` has no entry and must end its branch without a circle.
  const entries = [entering("a", "b", "missing"), entering("b", "[[a]]"), entering("self", "self")];
  // The search begins at `a`, so the circle of `self`, which nothing on that way enters, stays
  // out.
  expect(findSubgraphCycles("a", entries)).toEqual([
    { rootEntryId: "a", pathEntryIds: ["a", "b", "a"], message: "Subgraph cycle: a → b → a" },
  ]);
  expect(findSubgraphCycles("self", entries)[0]?.pathEntryIds).toEqual(["self", "self"]);
});

test("a new condition node holds a condition that can be used", () => {
  // The default has to pass the same guard that stored conditions pass; one that failed it would
  // be skipped by the expression checks.
  expect(isConditionExpression(defaultNodeData("condition")["condition"])).toBe(true);
});
