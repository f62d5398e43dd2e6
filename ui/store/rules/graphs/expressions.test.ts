/*
 * Checks the shape guards first, then the types that operands are given, then the problems found
 * in conditions, consequences and declarations. Most cases are rows of a value and its expected
 * outcome. The type and problem cases share the variables declared below; `nobody` is left out of
 * them on purpose, as the undeclared name. The guards do not look at declarations, so the names in
 * their rows need not exist.
 */
import { expect, test } from "vitest";

import {
  checkCondition,
  checkConsequence,
  checkVariableTargetTypes,
  valueExpressionType,
} from "./expression-checks.ts";
import type { DeclaredVariable } from "./expression-checks.ts";
import { isConditionExpression, isConsequence, isValueExpression } from "./expressions.ts";
import type { ConditionExpression, Consequence, ValueExpression } from "./expressions.ts";

/**
 * Keyed by name, as the checks look variables up. `mood` is the only one that is not global, so it
 * alone can raise a scope problem.
 */
const variables = new Map(
  (
    [
      { name: "gold", type: "integer", scope: "global" },
      { name: "weight", type: "float", scope: "global" },
      { name: "title", type: "string", scope: "global" },
      { name: "mood", type: "integer", scope: "per-character" },
    ] satisfies DeclaredVariable[]
  ).map((variable): [string, DeclaredVariable] => [variable.name, variable]),
);

// A literal list may mix its item types but not hold another list. In the third row the bad
// `literal` decides, although the `var` beside it would do: the guard does not go on to the next
// key.
test.each([
  [{ literal: ["a", 1, true] }, true],
  [{ literal: [["a"]] }, false],
  [{ literal: null, var: "gold" }, false],
  [{ var: "" }, false],
  [{ relationship: { from: "a", to: "", field: "score" } }, true],
  [{ relationship: { from: "a", to: "b", field: "colour" } }, false],
  [[], false],
])("%j as an operand: %s", (value, expected) => {
  expect(isValueExpression(value)).toBe(expected);
});

// The second row lacks its `right` deep inside, and the whole condition is refused for it. The
// first shows that a negation may hold any other condition; the last has an operator that is in
// none of the lists.
test.each([
  [{ op: "!", arg: { op: "in", left: { literal: 1 }, right: { var: "x" } } }, true],
  [{ op: "&&", args: [{ op: "==", left: { literal: 1 } }] }, false],
  [{ op: "~", left: { literal: 1 }, right: { literal: 1 } }, false],
])("%j as a condition: %s", (value, expected) => {
  expect(isConditionExpression(value)).toBe(expected);
});

// The first two rows differ only in `objective`, which that state cannot do without. A score has
// to be a number, so the text `"5"` is refused and not converted.
test.each([
  [{ kind: "quest-state", quest: "q", state: "complete-objective" }, false],
  [{ kind: "quest-state", quest: "q", state: "complete-objective", objective: "find" }, true],
  [{ kind: "quest-state", quest: "q", state: "lost" }, false],
  [{ kind: "adjust-variable", variable: "gold", op: "%", by: { literal: 1 } }, false],
  [{ kind: "tag-mutate", entry: "e", op: "add", tags: [1] }, false],
  [{ kind: "relationship-mutate", from: "a", to: "b", op: "set", score: "5" }, false],
  [{ kind: "relationship-mutate", from: "a", to: "b", op: "adjust", score: 5 }, true],
])("%j as a consequence: %s", (value, expected) => {
  expect(isConsequence(value)).toBe(expected);
});

// The score of a relationship is a float whatever it holds, and a name without a declaration is
// `unknown` rather than an error.
test.each<[ValueExpression, string]>([
  [{ literal: 3 }, "integer"],
  [{ literal: 3.5 }, "float"],
  [{ literal: [1, "a"] }, "list"],
  [{ var: "title" }, "string"],
  [{ var: "nobody" }, "unknown"],
  [{ relationship: { from: "a", to: "b", field: "score" } }, "float"],
])("%j is %s", (operand, type) => {
  expect(valueExpressionType(operand, variables)).toBe(type);
});

test("a condition is checked part by part, and each problem tells where it stands", () => {
  // Only the `<` asks for numbers, so the second argument, which sets the same text against 3,
  // stays silent. The third hides its variables under a negation, to show that the walk gets down
  // to them.
  const condition: ConditionExpression = {
    op: "&&",
    args: [
      { op: "<", left: { var: "title" }, right: { literal: 3 } },
      { op: "==", left: { var: "title" }, right: { literal: 3 } },
      { op: "!", arg: { op: "in", left: { var: "nobody" }, right: { var: "mood" } } },
    ],
  };
  // Paths go on from the given `gate`. The indexes jump from 0 to 2 because the sound argument
  // between them still counts, and `left` comes before `right` as the walk meets them.
  expect(checkCondition(condition, { variables }, ["gate"])).toEqual([
    {
      rule: "expression-type-mismatch",
      message: "Comparison '<' requires numeric operands, but left operand is string.",
      path: ["gate", "args", 0, "left"],
    },
    {
      rule: "expression-undeclared-variable",
      message: "Variable 'nobody' is not declared in the Variables panel.",
      path: ["gate", "args", 2, "arg", "left"],
    },
    {
      rule: "expression-scope-mismatch",
      message:
        "per-character variable 'mood' used at entry level; no subject binding available. Move it into a graph node, or make it a world-wide variable.",
      path: ["gate", "args", 2, "arg", "right"],
    },
  ]);
  // Binding the scope of `mood` takes away its scope problem; the other problems may stay, so only
  // the rule's absence is asked for.
  const bound = { variables, boundScopes: new Set(["per-character"] as const) };
  expect(checkCondition(condition, bound).map(({ rule }) => rule)).not.toContain("expression-scope-mismatch");
});

// An integer goes into the float `weight` without a problem, but 3.5 does not go into the integer
// `gold`. The undeclared `nobody` gives one problem and not two, because its unknown type is no
// mismatch.
test.each<[Consequence, string[]]>([
  [{ kind: "set-variable", variable: "weight", value: { literal: 3 } }, []],
  [
    { kind: "set-variable", variable: "gold", value: { var: "nobody" } },
    ["value: Variable 'nobody' is not declared in the Variables panel."],
  ],
  [
    { kind: "set-variable", variable: "gold", value: { literal: 3.5 } },
    ["value: set-variable: cannot assign float value to integer variable 'gold'"],
  ],
  [
    { kind: "adjust-variable", variable: "title", op: "+", by: { literal: 1 } },
    ["variable: adjust-variable: variable 'title' is not numeric (type: string)"],
  ],
])("%j", (consequence, problems) => {
  const found = checkConsequence(consequence, { variables });
  // Joins path and message into one text, so a row also fixes which part is blamed: the value when
  // setting, the variable when adjusting.
  expect(found.map(({ path, message }) => `${path.join(".")}: ${message}`)).toEqual(problems);
});

test("variables that point at a missing entry type are told", () => {
  // `old` names the missing type `god` as well, but it is a text variable, so its target type does
  // not count and it must not appear below.
  const declared: DeclaredVariable[] = [
    { name: "patron", type: "entry-reference", scope: "global", target_type: "god" },
    {
      name: "party",
      type: "list",
      scope: "global",
      element_type: "entry-reference",
      element_target_type: "hero",
    },
    { name: "old", type: "string", scope: "global", target_type: "god" },
  ];
  const problems = checkVariableTargetTypes(declared, new Set(["character"]));
  expect(problems.map(({ variableName, field }) => `${variableName}.${field}`)).toEqual([
    "patron.target_type",
    "party.element_target_type",
  ]);
});
