/*
 * Runs culture renames through `namePatternsFile.plan` and compares the loaded patterns as ordered
 * pairs, so the place of an entry counts as well as its steps.
 */
import { expect, test } from "vitest";

import { yamlCompat } from "../../common/yaml.ts";
import { namePatternsFile } from "./name-patterns.ts";

const from = (culture: string) => [{ kind: "list", culture, label: "Towns" }];
const rename = (patterns: object, old: string, next: string) => {
  const text = namePatternsFile.plan("/w", yamlCompat.dump({ version: 1, patterns }), {
    family: "name-patterns",
    renameCulture: { from: old, to: next },
  });
  // A plan of null, for a rename that touches nothing, is passed on as null.
  return text && Object.entries((yamlCompat.load(text) as { patterns: object }).patterns);
};

// In the first case the old `b` entry goes, and the steps of `a` and `c` that drew from `a` now
// draw from `b`.
test.each([
  [
    "takes its structure along, over one left there",
    { a: from("a"), c: from("a"), b: from("c") },
    [
      ["b", from("b")],
      ["c", from("b")],
    ],
  ],
  ["is followed by those who draw from it", { b: from("a") }, [["b", from("b")]]],
  ["that nobody mentions changes nothing", { b: from("c") }, null],
])("a renamed culture %s", (_what, patterns, expected) => {
  expect(rename(patterns, "a", "b")).toEqual(expected);
});

test("a rename to the same name is refused", () => {
  expect(() => rename({}, "a", "a")).toThrow("a different new one");
});
