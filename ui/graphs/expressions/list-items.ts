/**
 * Values of the kind that they are compared with. A number is never "true", and among the items that a person types into a
 * list, as texts alone, a 1 would never equal the number 1.
 */
import { type StaticType, valueExpressionType } from "../../store/rules/graphs/expression-checks.ts";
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

/** What a new condition or consequence holds until the person sets a value. */
const BLANKS: readonly unknown[] = [true, 0, ""];
const BLANK_OF: Readonly<Partial<Record<StaticType, LiteralItem>>> = {
  boolean: true,
  integer: 0,
  float: 0,
  string: "",
  enum: "",
  "entry-reference": "",
};

/** An operand whose blank value or list, if it has one, is of the kind that the other operand has. */
export function withValuesLike(
  operand: ValueExpression,
  other: ValueExpression,
  declared: readonly Variable[],
): ValueExpression {
  if (!("literal" in operand)) return operand;
  const { literal } = operand;
  const variables = new Map(declared.map((variable) => [variable.name, variable]));
  const type = valueExpressionType(other, variables);
  if (!Array.isArray(literal)) {
    const isOpen = !("literal" in other) && BLANKS.includes(literal);
    return isOpen ? { literal: BLANK_OF[type] ?? literal } : operand;
  }
  const elements = "var" in other ? variables.get(other.var)?.element_type : undefined;
  return { literal: itemsOfType(literal, type === "list" || type === "set" ? elements : type) };
}
