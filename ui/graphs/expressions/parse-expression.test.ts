/*
 * Checks that unreadable conditions are refused whole and that expressionFault names the innermost
 * place and reason, and that an operand with several kinds is read by a fixed precedence.
 */
import { expect, test } from "vitest";

import { expressionFault, parseExpression } from "./parse-expression.ts";

const sound = { op: "==", left: { var: "gold" }, right: { literal: 1 } };
/**
 * A negation of itself has no end, so only the depth limit can stop the parser.
 */
const inItself: Record<string, unknown> = { op: "!" };
inItself["arg"] = inItself;

test.each([
  [{ op: "&&", args: [sound] }, "At the top: && requires at least 2 args (got 1)."],
  [{ op: "in", left: { var: "gold" } }, "At right side: not an object."],
  [
    { op: "||", args: [sound, { op: "!", arg: { ...sound, left: { literal: [[1]] } } }] },
    "At sub-condition 2, the negated condition, left side: literal array contains non-primitive.",
  ],
  [{ ...sound, left: { relationship: { from: "a", to: "b", field: "age" } } }, "must be one of type | score"],
  [inItself, "nested too deeply"],
])("a condition that cannot be read says where (%#)", (condition, fault) => {
  expect(parseExpression(condition)).toBeUndefined();
  expect(expressionFault(condition)).toContain(fault);
});

// The literal wins although var is written first, and the extra key is dropped from the result.
test("an operand of two kinds is the first of them", () => {
  expect(parseExpression({ ...sound, right: { var: "silver", literal: 1 } })).toEqual(sound);
});
