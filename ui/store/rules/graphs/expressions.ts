/**
 * The small language in which quests and dialogues test and change the state of the game: the shapes of its values,
 * conditions and consequences, and the walk over them.
 */

import { isFilledText, isMapping, isOneOf } from "../../../../common/unknown-values.ts";
import {
  ADJUST_OPERATORS,
  COMPARISON_OPERATORS,
  LOGICAL_OPERATORS,
  MEMBERSHIP_OPERATORS,
  QUEST_STATES,
  RELATIONSHIP_FIELDS,
} from "./graph-words.ts";
import type {
  AdjustOperator,
  ComparisonOperator,
  LogicalOperator,
  MembershipOperator,
  QuestState,
  RelationshipField,
} from "./graph-words.ts";

/**
 * `null` is no literal, and neither is a mapping.
 */
export type LiteralItem = boolean | number | string;
/**
 * Lists are flat: an item cannot be a list itself.
 */
export type LiteralValue = LiteralItem | LiteralItem[];

/** An operand. */
export type ValueExpression =
  | { literal: LiteralValue }
  /** The name of a declared variable. */
  | { var: string }
  | { relationship: { from: string; to: string; field: RelationshipField } };

export interface ComparisonExpression {
  op: ComparisonOperator;
  left: ValueExpression;
  right: ValueExpression;
}

/**
 * Has the shape of a comparison but is kept apart, so that a visitor can treat the two
 * differently: the type checks demand numbers of ordered comparisons and not of these.
 */
export interface MembershipExpression {
  op: MembershipOperator;
  left: ValueExpression;
  right: ValueExpression;
}

/**
 * `args` may be empty as far as the guard is concerned; what an empty one amounts to is not
 * settled here.
 */
export interface LogicalExpression {
  op: LogicalOperator;
  args: ConditionExpression[];
}

/**
 * Holds a single `arg` and no list, so paths through it have no index: `["arg", "left"]`, against
 * `["args", 0, "left"]` under `&&`.
 */
export interface NegationExpression {
  op: "!";
  arg: ConditionExpression;
}

/**
 * `op` alone tells the four apart, for the guard as for the walk, so an operator must belong to
 * one of them only.
 */
export type ConditionExpression =
  | ComparisonExpression
  | MembershipExpression
  | LogicalExpression
  | NegationExpression;

/** One change to the state of the game. */
export type Consequence =
  | { kind: "set-variable"; variable: string; value: ValueExpression }
  | { kind: "adjust-variable"; variable: string; op: AdjustOperator; by: ValueExpression }
  /** `objective` is there whenever the state is `complete-objective`. */
  | { kind: "quest-state"; quest: string; state: QuestState; objective?: string }
  | { kind: "tag-mutate"; entry: string; op: "add" | "remove"; tags: string[] }
  | {
      /**
       * The three optional fields are independent of `op`: neither `set` nor `adjust` demands a
       * score.
       */
      kind: "relationship-mutate";
      from: string;
      to: string;
      op: "set" | "adjust";
      type?: string;
      score?: number;
      notes?: string;
    };

/** The way from a value down to a part of it. */
export type ExpressionPath = readonly (string | number)[];

/**
 * The first key found decides, in the order `literal`, `var`, `relationship`. A value with a bad
 * `literal` is refused even if its `var` is good.
 */
export function isValueExpression(value: unknown): value is ValueExpression {
  if (!isMapping(value)) return false;
  if (Object.hasOwn(value, "literal")) return isLiteralValue(value["literal"]);
  if (Object.hasOwn(value, "var")) return isFilledText(value["var"]);
  const relationship = value["relationship"];
  return (
    isMapping(relationship) &&
    typeof relationship["from"] === "string" &&
    typeof relationship["to"] === "string" &&
    isOneOf(RELATIONSHIP_FIELDS, relationship["field"])
  );
}

function isLiteralValue(value: unknown): value is LiteralValue {
  // An empty list passes, since `every` holds where there are no items.
  return Array.isArray(value) ? value.every(isLiteralItem) : isLiteralItem(value);
}

function isLiteralItem(value: unknown): value is LiteralItem {
  return typeof value === "boolean" || typeof value === "number" || typeof value === "string";
}

/**
 * Accepts a condition whole or not at all: it goes down through `args` and `arg`, and one bad
 * operand at the bottom refuses everything above it. Code that holds a `ConditionExpression` can
 * then read it without further tests.
 */
export function isConditionExpression(value: unknown): value is ConditionExpression {
  if (!isMapping(value)) return false;
  const { op } = value;
  if (isOneOf(COMPARISON_OPERATORS, op) || isOneOf(MEMBERSHIP_OPERATORS, op)) {
    return isValueExpression(value["left"]) && isValueExpression(value["right"]);
  }
  if (isOneOf(LOGICAL_OPERATORS, op)) {
    // `every` also hands over the index and the list; the guard takes one parameter, so it can be
    // passed directly. Giving it a second one would break this call.
    return Array.isArray(value["args"]) && value["args"].every(isConditionExpression);
  }
  // A missing or unknown operator ends here too and is refused.
  return op === "!" && isConditionExpression(value["arg"]);
}

/**
 * Looks only at the fields of the given kind; further keys do not make a consequence invalid.
 */
export function isConsequence(value: unknown): value is Consequence {
  if (!isMapping(value)) return false;
  switch (value["kind"]) {
    case "set-variable":
      return isFilledText(value["variable"]) && isValueExpression(value["value"]);
    case "adjust-variable":
      return (
        isFilledText(value["variable"]) &&
        isOneOf(ADJUST_OPERATORS, value["op"]) &&
        isValueExpression(value["by"])
      );
    case "quest-state": {
      const { quest, state, objective } = value;
      if (!isFilledText(quest) || !isOneOf(QUEST_STATES, state)) return false;
      // Completing an objective means nothing without telling which one. In the other states the
      // objective may be left out, but if it is there it must be a text.
      return state === "complete-objective" ? isFilledText(objective) : isAbsentOr("string", objective);
    }
    case "tag-mutate": {
      const { entry, op, tags } = value;
      // An empty list of tags passes; one item that is not a text refuses the whole change.
      return (
        isFilledText(entry) &&
        (op === "add" || op === "remove") &&
        Array.isArray(tags) &&
        tags.every((tag) => typeof tag === "string")
      );
    }
    case "relationship-mutate": {
      const { from, to, op, type, score, notes } = value;
      return (
        isFilledText(from) &&
        isFilledText(to) &&
        (op === "set" || op === "adjust") &&
        isAbsentOr("string", type) &&
        isAbsentOr("number", score) &&
        isAbsentOr("string", notes)
      );
    }
    default:
      return false;
  }
}

/**
 * Only `undefined` counts as absent. A stored `null` is refused, so `score: null` makes the
 * consequence invalid.
 */
function isAbsentOr(type: "string" | "number", value: unknown): boolean {
  return value === undefined || typeof value === type;
}

/** What a walk calls for each part it meets, a part before what is inside it. */
export interface ExpressionVisitor {
  /**
   * Called for variables that are read as operands. The variable that a consequence sets or
   * adjusts does not come through here.
   */
  onVar?(name: string, path: ExpressionPath): void;
  onComparison?(condition: ComparisonExpression, path: ExpressionPath): void;
  onMembership?(condition: MembershipExpression, path: ExpressionPath): void;
  onLogical?(condition: LogicalExpression, path: ExpressionPath): void;
  onUnary?(condition: NegationExpression, path: ExpressionPath): void;
  /**
   * The path is that of the consequence, not of its variable; a visitor that means the name has to
   * add `"variable"` itself.
   */
  onSetVariable?(consequence: ConsequenceOf<"set-variable">, path: ExpressionPath): void;
  onAdjustVariable?(consequence: ConsequenceOf<"adjust-variable">, path: ExpressionPath): void;
  onQuestState?(consequence: ConsequenceOf<"quest-state">, path: ExpressionPath): void;
  onTagMutate?(consequence: ConsequenceOf<"tag-mutate">, path: ExpressionPath): void;
  onRelationshipMutate?(consequence: ConsequenceOf<"relationship-mutate">, path: ExpressionPath): void;
}

/**
 * Picks the member of the union with that kind, so a handler can read its fields without testing
 * `kind` again.
 */
export type ConsequenceOf<Kind extends Consequence["kind"]> = Extract<Consequence, { kind: Kind }>;

/**
 * Goes through the tree depth first and from left to right. Steps down build a new path and leave
 * the old one unchanged, so a visitor may keep what it is given. The right operand of the second
 * argument of an `&&` is met at `["args", 1, "right"]`.
 */
export function walkCondition(
  condition: ConditionExpression,
  visitor: ExpressionVisitor,
  path: ExpressionPath = [],
): void {
  // The operators are spelled out so that each case narrows the condition to its own shape. A new
  // operator needs a case here as well, because one without a case is passed by in silence.
  switch (condition.op) {
    case "==":
    case "!=":
    case "<":
    case "<=":
    case ">":
    case ">=":
      visitor.onComparison?.(condition, path);
      walkOperand(condition.left, visitor, [...path, "left"]);
      walkOperand(condition.right, visitor, [...path, "right"]);
      return;
    case "contains":
    case "in":
    case "intersection-not-empty":
      visitor.onMembership?.(condition, path);
      walkOperand(condition.left, visitor, [...path, "left"]);
      walkOperand(condition.right, visitor, [...path, "right"]);
      return;
    case "&&":
    case "||":
      visitor.onLogical?.(condition, path);
      // The index is part of the path, as otherwise problems in two arguments could not be told
      // apart.
      condition.args.forEach((arg, index) => walkCondition(arg, visitor, [...path, "args", index]));
      return;
    case "!":
      visitor.onUnary?.(condition, path);
      walkCondition(condition.arg, visitor, [...path, "arg"]);
  }
}

/**
 * Only setting and adjusting hold an operand to go into; the other kinds are handed to their
 * handler as a whole. Expects a consequence that has passed `isConsequence`.
 */
export function walkConsequence(
  consequence: Consequence,
  visitor: ExpressionVisitor,
  path: ExpressionPath = [],
): void {
  switch (consequence.kind) {
    case "set-variable":
      // The handler runs before the operand is walked, so what it finds wrong with the target
      // stands before an undeclared variable in the value.
      visitor.onSetVariable?.(consequence, path);
      walkOperand(consequence.value, visitor, [...path, "value"]);
      return;
    case "adjust-variable":
      visitor.onAdjustVariable?.(consequence, path);
      walkOperand(consequence.by, visitor, [...path, "by"]);
      return;
    case "quest-state":
      visitor.onQuestState?.(consequence, path);
      return;
    case "tag-mutate":
      visitor.onTagMutate?.(consequence, path);
      return;
    case "relationship-mutate":
      visitor.onRelationshipMutate?.(consequence, path);
  }
}

function walkOperand(operand: ValueExpression, visitor: ExpressionVisitor, path: ExpressionPath): void {
  // Literals and relationships hold no variable name, so the walk ends at them without a call.
  if ("var" in operand) visitor.onVar?.(operand.var, path);
}
