/*
 * Checks that a new type gets an unused key and the next default colours, and that validation
 * reports the first broken row.
 */
import { expect, test } from "vitest";

import { DEFAULT_EVENT_TYPES } from "../../../common/world-settings.ts";
import { listProblem, withNewType } from "./event-type-list.ts";

test("a new type gets a free key and the next colours", () => {
  const types = withNewType(withNewType(DEFAULT_EVENT_TYPES, " Festival "), "☾");
  // With ten defaults, rows 10 and 11 take the colours at 10 % 10 = 0 and 11 % 10 = 1.
  expect(types.slice(10)).toEqual([
    { id: "festival-2", name: "Festival", fill: "#DDCC77", stroke: "#885500" },
    expect.objectContaining({ id: "type", fill: "#88CCEE" }),
  ]);
});

const good = DEFAULT_EVENT_TYPES[0]!;
test.each([
  [[good, good], 'Duplicate key "battle". Every type needs a unique key.'],
  [
    [{ ...good, fill: "#DDCC7" }, good],
    '"Battle" has an invalid colour. Use a six-digit hex (e.g. #DDCC77).',
  ],
  [[{ ...good, stroke: "885500" }], '"Battle" has an invalid colour. Use a six-digit hex (e.g. #DDCC77).'],
  [[{ ...good, name: " ", fill: "" }], "Every event type needs a name."],
  [[{ ...good, fill: "#ddcc77" }], undefined],
])("a list is checked from the top (%#)", (types, message) => {
  // For a good list `?.` turns null into undefined, which the last case expects.
  expect(listProblem(types)?.message).toBe(message);
});
