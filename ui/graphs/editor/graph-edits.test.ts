/*
 * Runs the graph edits, the layout and the canvas edges on small stored graphs. The edit tests
 * share STORED, which mixes readable nodes with a node of unknown type and a bare string, and
 * compare the stored lists that come back. The layout tests first pass their graphs through
 * salvageEntryGraph, as the layout takes a readable graph.
 */
import { expect, test } from "vitest";

import { salvageEntryGraph } from "../../store/rules/graphs/entry-graph.ts";
import {
  addNode,
  changeNodeType,
  connect,
  deleteEdge,
  deleteNode,
  layoutEntryGraph,
  moveNodes,
  setNodeData,
  withDistinctEdges,
} from "./graph-edits.ts";
import { toCanvasEdges } from "./node-cards.tsx";

const position = { x: 0, y: 0 };
/**
 * Holds the id that the first added end node would otherwise get.
 */
const NEWER = { id: "end-1", type: "cutscene", position, data: { film: "dawn" } };
/**
 * Takes up both the first free edge id and the output "c" of "ask".
 */
const TO_NEWER = { id: "edge-1", source: "ask", sourceHandle: "c", target: "end-1" };
const STORED = {
  zoom: 2,
  nodes: [
    NEWER,
    "stray",
    { id: "start", type: "start", position, colour: "red" },
    { id: "ask", type: "choice", position, data: { options: [{ id: "a" }, { id: "b" }, { id: "c" }] } },
    { id: "done", type: "end", position },
  ],
  edges: [
    TO_NEWER,
    { id: "in", source: "start", target: "ask", label: "at dusk" },
    { id: "by-a", source: "ask", sourceHandle: "a", target: "done" },
    { id: "by-b", source: "ask", sourceHandle: "b", target: "done" },
  ],
};
const edgeIds = (stored: object) => (stored as typeof STORED).edges.map(({ id }) => id);

test("what a newer Tavro wrote outlives edits, and its ids are not given out again", () => {
  const added = addNode(
    deleteNode(moveNodes(STORED, new Map([["start", { x: 9, y: 9 }]])), "done"),
    "end",
    position,
  );
  // "end-1" belongs to the node that the canvas cannot show, so counting goes on to 2.
  expect(added.id).toBe("end-2");
  expect(added.stored).toMatchObject({
    zoom: 2,
    nodes: [NEWER, "stray", { colour: "red", position: { x: 9, y: 9 } }, { id: "ask" }, { id: "end-2" }],
    edges: [TO_NEWER, { id: "in" }],
  });
});

test("connections go with the option or the type that they left by", () => {
  const ask = salvageEntryGraph(STORED).graph.nodes.find(({ id }) => id === "ask")!;
  // Option "a" alone is gone, so "by-a" goes. "edge-1" leaves by "c", which is kept.
  expect(edgeIds(setNodeData(STORED, ask, { options: [{ id: "b" }, { id: "c" }] }))).toEqual([
    "edge-1",
    "in",
    "by-b",
  ]);
  // All four edges touch "ask": three leave it and one enters it.
  expect(edgeIds(changeNodeType(STORED, "ask", "condition"))).toEqual([]);
});

test("an output leads to one node, and nothing leads into a start", () => {
  // "start" has a single output, so "in" is led from "ask" to "done" instead of a fifth edge being
  // added. The empty objects hold the places of edges, as the lengths must match.
  expect(connect(STORED, "start", "output", "done")).toMatchObject({
    stored: { edges: [TO_NEWER, { id: "in", target: "done", label: "at dusk" }, {}, {}] },
  });
  expect(connect(STORED, "ask", "a", "start")).toHaveProperty("reason");
  // The edge that leaves by "c" leads to a node that is not shown, so it stays and a new one is
  // appended.
  expect(connect(STORED, "ask", "c", "done")).toMatchObject({
    stored: { edges: [TO_NEWER, {}, {}, {}, { sourceHandle: "c", target: "done" }] },
  });
});

test("of two connections with one id, one is deleted", () => {
  const twice = { ...STORED, edges: [...STORED.edges, { id: "in", source: "ask", target: "done" }] };
  // The later "in" was renamed "edge-2", since "edge-1" is taken, and so outlives the deletion.
  expect(edgeIds(deleteEdge(withDistinctEdges(twice), "in"))).toEqual(["edge-1", "by-a", "by-b", "edge-2"]);
  // Without duplicates the very same object comes back, not a copy.
  expect(withDistinctEdges(STORED)).toBe(STORED);
});

test.each([
  ["yes", "no"],
  ["no", "yes"],
])("a layout puts the true branch on the left, be it %s", (left, right) => {
  // Nodes and edges keep their order in both cases and only the handles swap, so one of the two
  // needs the layout mirrored.
  const { graph } = salvageEntryGraph({
    nodes: [
      { id: "if", type: "condition", position },
      { id: "yes", type: "end", position },
      { id: "no", type: "end", position },
    ],
    edges: ["yes", "no"].map((target) => ({
      id: target,
      source: "if",
      sourceHandle: String(target === left),
      target,
    })),
  });
  const places = layoutEntryGraph(graph);
  expect(places.get(left)!.x).toBeLessThan(places.get(right)!.x);
});

test("a layout leaves a card room for all its consequences", () => {
  const { graph } = salvageEntryGraph({
    nodes: [
      { id: "change", type: "consequence", position, data: { consequences: [{}, {}, {}, {}, {}, {}] } },
      { id: "done", type: "end", position },
    ],
    edges: [{ id: "next", source: "change", target: "done" }],
  });
  // The distance between the two tops has to exceed 30 + 6 × 18 = 138.
  const places = layoutEntryGraph(graph);
  // Six lines of text under the card's title.
  expect(places.get("done")!.y - places.get("change")!.y).toBeGreaterThan(30 + 6 * 18);
});

test("a line leaves from the output that its card has, whatever its file calls it", () => {
  const other = { id: "in", source: "start", sourceHandle: "next", target: "ask", targetHandle: "top" };
  const { graph } = salvageEntryGraph({ ...STORED, edges: [other, STORED.edges[2]] });
  // "start" has one output, so the name "next" is replaced by null. "ask" has several, so "a" must
  // stay.
  expect(toCanvasEdges(graph).map(({ sourceHandle }) => sourceHandle)).toEqual([null, "a"]);
});
