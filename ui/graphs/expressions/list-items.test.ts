import { expect, test } from "vitest";

import type { Variable } from "../../../common/world-settings.ts";
import { withItemsLike } from "./list-items.ts";

const DECLARED: Variable[] = [
  { name: "chapter", type: "integer", scope: "global" },
  { name: "room", type: "string", scope: "global" },
  { name: "seen", type: "set", element_type: "integer", scope: "global" },
];

test.each([
  [{ var: "chapter" }, ["1", "two"], [1, "two"]],
  [{ var: "seen" }, ["1", 2], [1, 2]],
  [{ var: "room" }, ["101", 102], ["101", "102"]],
  [{ literal: true }, ["false"], [false]],
  [{ var: "" }, ["1", 2], ["1", 2]],
])("beside %j the typed items %j are %j", (other, literal, fitting) => {
  expect(withItemsLike({ literal }, other, DECLARED)).toEqual({ literal: fitting });
});
