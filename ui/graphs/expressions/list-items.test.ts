/*
 * Checks how withValuesLike fits a literal to the operand beside it: blank values are swapped for
 * the blank of the other type, while list items are converted one by one.
 */
import { expect, test } from "vitest";

import type { Variable } from "../../../common/world-settings.ts";
import { withValuesLike } from "./list-items.ts";

const DECLARED: Variable[] = [
  { name: "chapter", type: "integer", scope: "global" },
  { name: "room", type: "string", scope: "global" },
  { name: "met", type: "boolean", scope: "global" },
  { name: "seen", type: "set", element_type: "integer", scope: "global" },
];

// Each row holds the other operand, the literal before and the literal expected. An item that
// cannot be converted, such as "two" beside integers, stays as it was.
test.each([
  // What nobody has set yet becomes a value that the variable can have.
  [{ var: "chapter" }, true, 0],
  [{ var: "met" }, 0, true],
  [{ var: "room" }, 0, ""],
  [{ var: "chapter" }, 3, 3],
  [{ var: "seen" }, true, true],
  [{ var: "chapter" }, ["1", "two"], [1, "two"]],
  [{ var: "seen" }, ["1", 2], [1, 2]],
  [{ var: "room" }, ["101", 102], ["101", "102"]],
  [{ literal: true }, ["false"], [false]],
  [{ var: "" }, ["1", 2], ["1", 2]],
])("beside %j the value %j is %j", (other, literal, fitting) => {
  expect(withValuesLike({ literal }, other, DECLARED)).toEqual({ literal: fitting });
});
