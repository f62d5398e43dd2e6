/** What conditions and consequences get wrong about the variables that the world declares. */

import type { Variable, VariableScope, VariableType } from "../../variables-store.ts";
import { walkCondition, walkConsequence } from "./expressions.ts";
import type {
  ComparisonExpression,
  ConditionExpression,
  Consequence,
  ExpressionPath,
  ValueExpression,
} from "./expressions.ts";

/** What the checks read of a declared variable. */
export type DeclaredVariable = Pick<
  Variable,
  "name" | "type" | "scope" | "target_type" | "element_type" | "element_target_type"
>;

/**
 * The checks look variables up by the key of the map, so each has to stand under its own name.
 * Without `boundScopes`, only global variables count as having a value.
 */
export interface ExpressionContext {
  variables: ReadonlyMap<string, DeclaredVariable>;
  /** The scopes that have a subject where the expression is used. */
  boundScopes?: ReadonlySet<VariableScope>;
}

/**
 * The path starts with the one the caller handed in and ends at the part at fault, so the caller
 * can point at a field without searching.
 */
export interface ExpressionProblem {
  rule: "expression-undeclared-variable" | "expression-scope-mismatch" | "expression-type-mismatch";
  message: string;
  path: ExpressionPath;
}

/**
 * `unknown` means that the type cannot be told from the expression alone. The checks let it pass,
 * so they report only what is surely wrong.
 */
export type StaticType = VariableType | "unknown";

/**
 * A variable that is not declared is `unknown` rather than an error, because `checkVariableUse`
 * reports it already; a type problem on top would tell the same mistake twice.
 */
export function valueExpressionType(
  operand: ValueExpression,
  variables: ReadonlyMap<string, DeclaredVariable>,
): StaticType {
  if ("literal" in operand) return literalType(operand.literal);
  if ("var" in operand) return variables.get(operand.var)?.type ?? "unknown";
  if ("relationship" in operand) return operand.relationship.field === "score" ? "float" : "string";
  return "unknown";
}

/**
 * A number is an integer by its value, not by how it was written: 3.0 counts as `integer` and 3.5
 * as `float`. Items of a list are not looked at.
 */
function literalType(literal: unknown): StaticType {
  if (typeof literal === "boolean") return "boolean";
  if (typeof literal === "number") return Number.isInteger(literal) ? "integer" : "float";
  if (typeof literal === "string") return "string";
  return Array.isArray(literal) ? "list" : "unknown";
}

/**
 * `unknown` is not numeric here, so a caller that wants to let it pass has to ask for it first.
 */
function isNumeric(type: StaticType): boolean {
  return type === "integer" || type === "float";
}

/** Types whose values look alike before the game runs: an entry reference and a choice are texts too. */
const LOOKALIKES: readonly ReadonlySet<StaticType>[] = [
  new Set<StaticType>(["string", "enum", "entry-reference"]),
  new Set<StaticType>(["list", "set"]),
];

/**
 * Numbers widen in one direction only: 3 may go into a `float` variable, but 3.5 may not go into
 * an `integer` one. Lookalikes pass both ways, a `string` into an `enum` as well as the reverse.
 */
function canStore(value: StaticType, variable: VariableType): boolean {
  if (value === "unknown" || value === variable) return true;
  if (value === "integer" && variable === "float") return true;
  return LOOKALIKES.some((types) => types.has(value) && types.has(variable));
}

/**
 * Expects a condition that has passed `isConditionExpression`, since the walk does not test
 * shapes. Problems come in the order of the walk, so the type problems of a comparison stand
 * before those of the variables in it.
 */
export function checkCondition(
  condition: ConditionExpression,
  context: ExpressionContext,
  path: ExpressionPath = [],
): ExpressionProblem[] {
  const problems: ExpressionProblem[] = [];
  walkCondition(
    condition,
    {
      // Membership tests have no handler, so only the variables in them are checked, not their
      // types.
      onComparison: (comparison, at) => problems.push(...checkComparisonOperands(comparison, context, at)),
      onVar: (name, at) => problems.push(...checkVariableUse(name, context, at)),
    },
    path,
  );
  return problems;
}

/**
 * Quest, tag and relationship changes give no problems: no handler is set for them, and the walk
 * finds no operands in them.
 */
export function checkConsequence(
  consequence: Consequence,
  context: ExpressionContext,
  path: ExpressionPath = [],
): ExpressionProblem[] {
  const problems: ExpressionProblem[] = [];
  const { variables } = context;
  const mismatch = (message: string, at: ExpressionPath): void => {
    problems.push({ rule: "expression-type-mismatch", message, path: at });
  };
  walkConsequence(
    consequence,
    {
      onSetVariable({ variable: name, value }, at) {
        // The walk calls `onVar` for operands only, and the variable that is set is no operand.
        // Its name has to be checked here, while a variable inside the value comes through
        // `onVar`.
        problems.push(...checkVariableUse(name, context, [...at, "variable"]));
        const declared = variables.get(name);
        const type = valueExpressionType(value, variables);
        // Without a declaration there is no type to compare with, and the missing declaration has
        // been reported just above.
        if (declared && !canStore(type, declared.type)) {
          const message = `set-variable: cannot assign ${type} value to ${declared.type} variable '${name}'`;
          mismatch(message, [...at, "value"]);
        }
      },
      onAdjustVariable({ variable: name }, at) {
        problems.push(...checkVariableUse(name, context, [...at, "variable"]));
        const declared = variables.get(name);
        // An `integer` or `float` variable passes. For the text variable `title` the problem
        // points at the name and not at the amount, because no other amount would help.
        if (declared && !isNumeric(declared.type)) {
          const message = `adjust-variable: variable '${name}' is not numeric (type: ${declared.type})`;
          mismatch(message, [...at, "variable"]);
        }
      },
      onVar: (name, at) => problems.push(...checkVariableUse(name, context, at)),
    },
    path,
  );
  return problems;
}

/** Is the variable declared, and does it have a value where it is used? */
export function checkVariableUse(
  name: string,
  { variables, boundScopes }: ExpressionContext,
  path: ExpressionPath,
): ExpressionProblem[] {
  if (name === "") return [];
  const declared = variables.get(name);
  if (!declared) {
    const message = `Variable '${name}' is not declared in the Variables panel.`;
    return [{ rule: "expression-undeclared-variable", message, path }];
  }
  // A global variable has a value everywhere; one of another scope has it only where its subject
  // is known. With no bound scopes the lookup gives `undefined`, so the variable falls through to
  // the scope problem.
  if (declared.scope === "global" || boundScopes?.has(declared.scope)) return [];
  const message = `${declared.scope} variable '${name}' used at entry level; no subject binding available. Move it into a graph node, or make it a world-wide variable.`;
  return [{ rule: "expression-scope-mismatch", message, path }];
}

/** Only numbers have an order. */
export function checkComparisonOperands(
  comparison: ComparisonExpression,
  { variables }: ExpressionContext,
  path: ExpressionPath,
): ExpressionProblem[] {
  const { op } = comparison;
  // Equality can be asked of any two values, so `title == 3` is passed over while `title < 3` is a
  // problem.
  if (op === "==" || op === "!=") return [];
  // Each side is judged by itself, so a comparison of two texts gives two problems, one for each
  // operand.
  return (["left", "right"] as const).flatMap((side) => {
    const type = valueExpressionType(comparison[side], variables);
    if (type === "unknown" || isNumeric(type)) return [];
    const message = `Comparison '${op}' requires numeric operands, but ${side} operand is ${type}.`;
    return [{ rule: "expression-type-mismatch" as const, message, path: [...path, side] }];
  });
}

/**
 * Concerns a declaration and not an expression, so it names the variable and its field in place of
 * a path.
 */
export interface VariableProblem {
  rule: "variable-target-type-unknown" | "variable-element-target-type-unknown";
  variableName: string;
  field: "target_type" | "element_target_type";
  message: string;
}

/** Declared variables that point at entry types the world does not have. */
export function checkVariableTargetTypes(
  variables: Iterable<DeclaredVariable>,
  entryTypeIds: ReadonlySet<string>,
): VariableProblem[] {
  const problems: VariableProblem[] = [];
  for (const { name, type, target_type, element_type, element_target_type } of variables) {
    // The target type counts only while the variable is an entry reference; one that stands on a
    // text variable is ignored. A reference without a target type is passed over too.
    if (type === "entry-reference" && target_type && !entryTypeIds.has(target_type)) {
      problems.push({
        rule: "variable-target-type-unknown",
        variableName: name,
        field: "target_type",
        message: `Variable '${name}' points at the entry type '${target_type}', but this world has no entry type by that name.`,
      });
    }
    // `type` has a single value, so this case and the one above exclude each other, and a variable
    // gives at most one problem.
    const holdsEntries = (type === "list" || type === "set") && element_type === "entry-reference";
    if (holdsEntries && element_target_type && !entryTypeIds.has(element_target_type)) {
      problems.push({
        rule: "variable-element-target-type-unknown",
        variableName: name,
        field: "element_target_type",
        message: `Variable '${name}' holds entries of the type '${element_target_type}', but this world has no entry type by that name.`,
      });
    }
  }
  return problems;
}
