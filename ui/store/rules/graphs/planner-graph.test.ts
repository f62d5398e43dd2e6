/*
 * Checks that planner texts survive being written into an entry's body and read back, and that
 * planner graphs are cleaned when stored and salvaged when damaged. The body tests go through
 * readPlannerBody and writePlannerBody in both directions. The graph tests use
 * serialisePlannerGraph, which returns graph and body together, and the salvaging functions, whose
 * warnings are compared as well.
 */
import { expect, test } from "vitest";

import { findBeatText, readPlannerBody, writePlannerBody } from "./planner-body.ts";
import {
  PLANNER_NODE_TYPE,
  readPlanner,
  salvagePlannerEdge,
  serialisePlannerGraph,
} from "./planner-graph.ts";
import type { PlannerNode } from "./planner-graph.ts";

/**
 * The title is always present, empty unless given, so expected beats can be built with the same
 * function as the input.
 */
function beat(id: string, data: object = {}): PlannerNode {
  return { id, type: PLANNER_NODE_TYPE, position: { x: 1, y: 2 }, data: { title: "", ...data } };
}

/** Pinned: planners on people's disks are written like this. */
const BODY = `Notes on the plot.

<!-- beat: arrival -->
The ship comes in.

    > at dawn

<!-- beat: feast -->
They eat.
`;

test("the body holds one text for each beat and keeps what belongs to none", () => {
  const body = readPlannerBody(BODY);
  expect(body.opening).toBe("Notes on the plot.");
  expect([...body.texts]).toEqual([
    ["arrival", "The ship comes in.\n\n    > at dawn"],
    ["feast", "They eat."],
  ]);
  expect(writePlannerBody(body)).toBe(BODY);
  const { start, end } = findBeatText(BODY, "feast")!;
  expect(BODY.slice(start, end)).toBe("They eat.");
  expect(findBeatText(BODY, "other")).toBeNull();
});

// The first text holds a line with one colon, so the body's own lines are written with two; the
// second holds two, which makes it three. The third shows that blank lines are trimmed around a
// text but not the indent of its first line.
test.each([
  ["a line like the body's own", "Look:\n<!-- beat: feast -->\nan example"],
  ["such a line at its start", "<!-- beat:: arrival -->"],
  ["indented first line", "    code"],
])("a text comes back as typed: %s", (_, text) => {
  const texts = new Map([
    ["arrival", text],
    ["feast", "They eat."],
  ]);
  const body = writePlannerBody({ opening: "", texts });
  expect(readPlannerBody(body)).toEqual({ opening: "", texts });
});

// The second line for the same beat is read as part of the first one's text. That text now holds a
// line with one colon, so the rewritten body uses two and the inner line is not taken for a beat.
test("a text that stands under the same beat twice is not lost", () => {
  const body = "<!-- beat: a -->\r\nOne.\r\n\r\n<!-- beat: a -->\r\nTwo.\r\n";
  const written = writePlannerBody(readPlannerBody(body));
  expect(readPlannerBody(written).texts.get("a")).toBe("One.\r\n\r\n<!-- beat: a -->\r\nTwo.");
});

// An id with a space cannot stand in a beat's line, so "the feast" gets a new one, and its edge
// and text must follow. Empty notes, references and labels go, as does the unknown `mood`, while
// `collapsed: false` stays. Texts come in the order of the nodes, and one without a beat is kept
// after them.
test("an edited planner is stored with its texts and without what beats do not have", () => {
  const graph = {
    nodes: [
      beat("the feast", { title: "Feast", note: "", entry_refs: [""], mood: "merry" }),
      beat("arrival", { collapsed: false, entry_refs: ["", "[[ship]]"] }),
    ],
    edges: [{ id: "e", source: "arrival", target: "the feast", label: "" }],
  };
  const texts = new Map([
    ["arrival", "At dawn."],
    ["the feast", "They eat."],
    ["stray", "Mine."],
  ]);
  const stored = serialisePlannerGraph(graph, { opening: "", texts });
  // The new id is not fixed, so it is read from the result and only its form is tested.
  const newId = stored.graph.nodes[0]!.id;
  expect(newId).toMatch(/^[\w-]+$/);
  expect(stored.graph).toEqual({
    nodes: [beat(newId, { title: "Feast" }), beat("arrival", { collapsed: false, entry_refs: ["[[ship]]"] })],
    edges: [{ id: "e", source: "arrival", target: newId }],
  });
  expect([...readPlannerBody(stored.body).texts]).toEqual([
    [newId, "They eat."],
    ["arrival", "At dawn."],
    ["stray", "Mine."],
  ]);
});

// The second beat repeats an id and the third has neither id nor position; all must remain, under
// three different ids.
test("no beat is lost for a damaged id or place", () => {
  const stored = { nodes: [beat("a"), beat("a", { title: "Second" }), { data: { title: "Third" } }] };
  const { graph, warnings } = readPlanner(stored, "");
  expect(graph.nodes.map(({ data }) => data.title)).toEqual(["", "Second", "Third"]);
  expect(new Set(graph.nodes.map(({ id }) => id)).size).toBe(3);
  expect(warnings).toHaveLength(3);
});

// The 4 is the edge's place in the list and appears in the warning. A line is dropped at its first
// fault: the second case also has an unknown source, yet only the missing target is told.
test.each([
  [{}, "graph.edges[4] missing valid id, dropped"],
  [{ id: "e", source: "x" }, 'graph.edges[4] (id "e") missing target, dropped'],
  [
    { id: "e", source: "x", target: "a" },
    'graph.edges[4] (id "e") source "x" does not match a valid node, dropped',
  ],
])("the line %j is dropped", (raw, warning) => {
  const warnings: string[] = [];
  expect(salvagePlannerEdge(raw, 4, new Set(["a"]), warnings)).toBeNull();
  expect(warnings).toEqual([warning]);
});
