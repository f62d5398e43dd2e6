/** The items that a person types into a list. As texts alone, a 1 among them would never equal the number 1. */
import { valueExpressionType } from "../../store/rules/graphs/expression-checks.ts";
import type { LiteralItem, ValueExpression } from "../../store/rules/graphs/expressions.ts";
import type { Variable } from "../../store/variables-store.ts";

/** The items as values of the type, where they can be such. */
export function itemsOfType(items: readonly LiteralItem[], type: string | undefined): LiteralItem[] {
  return items.map((item) => {
    const text = String(item);
    if (type === "integer" || type === "float") return Number.isFinite(Number(text)) ? Number(text) : item;
    if (type === "boolean") return ["true", "false"].includes(text) ? text === "true" : item;
    return type === undefined || type === "unknown" ? item : text;
  });
}

/** An operand whose list, if it is one, holds the kind of values that the other operand has. */
export function withItemsLike(
  operand: ValueExpression,
  other: ValueExpression,
  declared: readonly Variable[],
): ValueExpression {
  if (!("literal" in operand) || !Array.isArray(operand.literal)) return operand;
  const variables = new Map(declared.map((variable) => [variable.name, variable]));
  const type = valueExpressionType(other, variables);
  const elements = "var" in other ? variables.get(other.var)?.element_type : undefined;
  return { literal: itemsOfType(operand.literal, type === "list" || type === "set" ? elements : type) };
}
