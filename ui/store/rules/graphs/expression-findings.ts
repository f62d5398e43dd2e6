/*
 * Turns the problems of the expression checks into findings on named fields. A reporter is made
 * for one context and then handed stored values of unknown shape, each with its path. A value must
 * pass its shape guard first, because the checks walk it without testing it.
 */
import { listOrNone } from "../../../../common/unknown-values.ts";
import type { ReportFinding } from "../entry-warning.ts";
import { checkCondition, checkConsequence } from "./expression-checks.ts";
import type { ExpressionContext, ExpressionProblem } from "./expression-checks.ts";
import { isConditionExpression, isConsequence } from "./expressions.ts";
import type { ExpressionPath } from "./expressions.ts";

export interface ExpressionReporter {
  condition(stored: unknown, path: ExpressionPath): void;
  consequence(stored: unknown, path: ExpressionPath): void;
  consequences(stored: unknown, path: ExpressionPath): void;
}

/** Checks stored expressions and reports each problem where it stands. What is not well formed yet is passed over. */
export function expressionReporter(context: ExpressionContext, report: ReportFinding): ExpressionReporter {
  function reportAll(problems: readonly ExpressionProblem[]): void {
    for (const { path, rule, message } of problems) report(fieldAt(path), rule, message);
  }
  const reporter: ExpressionReporter = {
    condition(stored, path) {
      // The guard covers the whole tree, so a single malformed argument silences the condition as
      // a whole.
      if (isConditionExpression(stored)) reportAll(checkCondition(stored, context, path));
    },
    consequence(stored, path) {
      if (isConsequence(stored)) reportAll(checkConsequence(stored, context, path));
    },
    consequences(stored, path) {
      // An item that is not well formed is skipped alone, and the others keep their index in the
      // stored list.
      listOrNone(stored).forEach((item, index) => reporter.consequence(item, [...path, index]));
    },
  };
  return reporter;
}

/** `["objectives", 2, "id"]` is the field `objectives[2].id`. */
function fieldAt(path: ExpressionPath): string {
  // A dot goes only before a name that is not the first part; a number gets brackets and no dot.
  return path
    .map((part, index) => (typeof part === "number" ? `[${part}]` : `${index > 0 ? "." : ""}${part}`))
    .join("");
}
