/*
 * Checks which entries a focused view shows, and that the layout gives each one a place without
 * overlap. Trees are written as short strings that are parsed into entries. The layout tests pass
 * them through the visibility step first, without a focus, so the layout gets the same ids and
 * edges as it would in a view.
 */
import { expect, test } from "vitest";

import { hierarchicalLayout, visibleHierarchy, type HierarchyEntry } from "./hierarchy.ts";
import { ENTRY_NODE } from "./nudge.ts";

/** "b<a" is b with the parent a. */
const entriesOf = (text: string): HierarchyEntry[] =>
  text.split(" ").map((word) => {
    // A word without "<" splits into one part, so "a" gets the parent null and not undefined.
    const [id, parentId = null] = word.split("<");
    return { id: id!, parentId };
  });

const layOut = (text: string, saved = {}) => {
  const { ids, edges } = visibleHierarchy(entriesOf(text), null, []);
  return hierarchicalLayout(ids, edges, saved, (id) => id);
};

test.each<[entries: string, focus: string | null, pins: string[], depth: number, shown: string]>([
  ["a b<a c<b d", null, [], 1, "a b c d"],
  ["a b<a c<b d", "b", [], 1, "a b c"],
  ["a b<a c<b d", "a", [], 1, "a b"],
  ["a b<a c<b d", "a", [], 2, "a b c"],
  ["a b<a c<b d", "a", ["d", "gone"], 1, "a b d"],
  // It stands alone, so everything is shown, and the pin changes nothing.
  ["a b<a c<b d", "d", ["a"], 1, "a b c d"],
  ["a b<a c<b d", "gone", [], 1, "a b c d"],
  ["a<b b<a", "a", [], 5, "a b"],
])("of %s around %s with pins %j and depth %i", (entries, focus, pins, depth, shown) => {
  expect(visibleHierarchy(entriesOf(entries), focus, pins, depth).ids.join(" ")).toBe(shown);
});

test("a parent that is unknown or not shown draws no line", () => {
  expect(visibleHierarchy(entriesOf("a b<gone c<a"), null, []).edges).toEqual([{ source: "a", target: "c" }]);
});

test("no two cards cover each other, whatever the tree", () => {
  // n0 to n6 name n-1, which does not exist, and so become tops; n7 to n13 hang below n0. There n7
  // has children itself, so a stack stands beside a tree.
  const many = Array.from({ length: 60 }, (_, index) => `n${index}<n${Math.floor(index / 7) - 1}`).join(" ");
  for (const tree of ["a", "a b c", "a b<a c<b", "a<b b<a c<a", "a<a", many]) {
    const { positions } = layOut(tree);
    expect(positions.size).toBe(tree.split(" ").length);
    const places = [...positions.values()];
    places.forEach((one, index) => {
      const covered = places
        .slice(index + 1)
        .filter(
          (other) =>
            Math.abs(one.x - other.x) < ENTRY_NODE.width && Math.abs(one.y - other.y) < ENTRY_NODE.height,
        );
      expect(covered, tree).toEqual([]);
    });
  }
});

test("a place chosen by hand holds, and names from files are no keys of our own", () => {
  const { positions, unconnected } = layOut("a b<a constructor", { b: { x: -5, y: 9 } });
  expect(positions.get("b")).toEqual({ x: -5, y: 9 });
  // Nothing is connected to it, so it stands in the first column of the grid. Plain objects
  // inherit a property of this name, which must not pass for a saved place.
  expect(positions.get("constructor")).toEqual({ x: 0, y: expect.any(Number) as number });
  expect(unconnected?.count).toBe(1);
});
