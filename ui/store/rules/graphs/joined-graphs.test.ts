/*
 * Checks how two changed versions of a graph are joined, when a join is refused with null, and how
 * another version's differences are told. The cases build their versions from the shared `before`,
 * so what a case does not replace is unchanged.
 */
import { expect, test } from "vitest";

import { graphDifferences, joinGraphs } from "./joined-graphs.ts";

const line = (id: string, text: string, x = 0) => ({
  id,
  type: "dialogue-line",
  position: { x, y: 0 },
  data: { text },
});
const edge = (source: string, target: string) => ({ id: `${source}>${target}`, source, target });
const [hail, toll, farewell] = [line("hail", "Halt!"), line("toll", "Three coins."), line("end", "Go on.")];
const before = { nodes: [hail, toll, farewell], edges: [edge("hail", "toll")] };

test("what two people changed in different places of a graph is in it afterwards", () => {
  const mine = {
    nodes: [line("hail", "Who is there?"), toll, line("new", "Wait.")],
    edges: [edge("hail", "toll"), edge("toll", "new")],
  };
  // Theirs moves "hail" while mine rewords it, which joins because position and data are compared
  // apart. The farewell is unchanged here, so its removal in mine stands.
  const theirs = {
    ...before,
    nodes: [line("hail", "Halt!", 40), line("toll", "Four coins."), farewell],
    later: 1,
  };
  expect(joinGraphs(before, mine, theirs)).toEqual({
    nodes: [line("hail", "Who is there?", 40), line("toll", "Four coins."), line("new", "Wait.")],
    edges: [edge("hail", "toll"), edge("toll", "new")],
    later: 1,
  });
});

// The third case fails last: its nodes and edges join without conflict, and only then is the new
// edge found to lead to the removed "end".
test.each([
  ["the same words", { ...before, nodes: [line("hail", "Stop!"), toll, farewell] }],
  ["what was removed here", { ...before, nodes: [hail, toll, line("end", "Farewell.")] }],
  ["a connection to what was removed here", { ...before, edges: [...before.edges, edge("toll", "end")] }],
  ["a list that cannot be told apart", { ...before, nodes: [...before.nodes, line("toll", "Again.")] }],
])("the person decides about %s", (_, theirs) => {
  const mine = { ...before, nodes: [line("hail", "Who is there?"), toll] };
  expect(joinGraphs(before, mine, theirs)).toBeNull();
});

test("of another version only what differs is shown", () => {
  const theirs = { ...before, nodes: [line("hail", "Stop!"), toll] };
  expect(graphDifferences(before, theirs)).toBe(
    `${JSON.stringify(line("hail", "Stop!"))}\nend is not in it.`,
  );
});
