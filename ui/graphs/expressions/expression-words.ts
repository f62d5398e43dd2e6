/** Conditions and consequences in one line each, for the cards; and the blank forms that their editors begin with. */
import { isMapping } from "../../../common/unknown-values.ts";
import type {
  ConditionExpression,
  Consequence,
  ValueExpression,
} from "../../store/rules/graphs/expressions.ts";
import type { QuestState } from "../../store/rules/graphs/graph-words.ts";
import { isConsequence } from "../../store/rules/graphs/expressions.ts";
import { parseExpression, parseExpressionValue } from "./parse-expression.ts";

/**
 * The Record type asks for a label for each kind, so a kind added to Consequence stops this from
 * type-checking until it has one. The order written here is also the order of CONSEQUENCE_KINDS.
 */
export const CONSEQUENCE_LABELS: Readonly<Record<Consequence["kind"], string>> = {
  "set-variable": "Set variable",
  "adjust-variable": "Adjust variable",
  "quest-state": "Quest state",
  "tag-mutate": "Tags",
  "relationship-mutate": "Relationship",
};
/**
 * Object.keys is typed as plain strings, and the cast holds because the Record admits no other
 * keys.
 */
export const CONSEQUENCE_KINDS = Object.keys(CONSEQUENCE_LABELS) as Consequence["kind"][];

export const QUEST_STATE_LABELS: Readonly<Record<QuestState, string>> = {
  start: "Start",
  "complete-objective": "Complete objective",
  complete: "Complete",
  fail: "Fail",
};

/**
 * A function, so that two forms never share and change one object. The empty name passes the
 * parser only with allowBlanks, and conditionText shows this blank as "… == true".
 */
export const blankCondition = (): ConditionExpression => ({
  op: "==",
  left: { var: "" },
  right: { literal: true },
});

/**
 * Gives each kind its required shape with the names left empty. A new "adjust-variable", for
 * instance, reads "… += 1" in consequenceText.
 */
export function defaultConsequence(kind: Consequence["kind"]): Consequence {
  switch (kind) {
    case "set-variable":
      return { kind, variable: "", value: { literal: true } };
    case "adjust-variable":
      return { kind, variable: "", op: "+", by: { literal: 1 } };
    case "quest-state":
      return { kind, quest: "", state: "start" };
    case "tag-mutate":
      return { kind, entry: "", op: "add", tags: [] };
    case "relationship-mutate":
      return { kind, from: "", to: "", op: "set" };
  }
}

/** Whether the form can show it: a well formed consequence, but for names that are still to be filled in. */
export function isConsequenceDraft(value: unknown): value is Consequence {
  if (!isMapping(value)) return false;
  // Works on a copy, so the stored value keeps its empty names while isConsequence judges one in
  // which "…" fills them.
  const filled = Object.entries(value).map(([key, part]) => {
    if (key !== "value" && key !== "by") return [key, part === "" ? "…" : part];
    // Operands are judged here, because blanks are allowed in them too. A readable one such as {
    // var: "" } is replaced by a plain literal, and an unreadable one becomes undefined.
    return [key, parseExpressionValue(part, { allowBlanks: true }) && { literal: true }];
  });
  return isConsequence(Object.fromEntries(filled));
}

/**
 * Only undefined and null count as not set, so false, 0 and "" are shown as values. The JSON form
 * keeps quotes around texts, which tells "1" from 1.
 */
export function valueText(value: unknown): string {
  return value === undefined || value === null ? "not set" : JSON.stringify(value);
}

type NameOf = (entryId: string) => string;

/**
 * An unfinished relationship has empty ids, and nameOf is called with those as well, so it must
 * accept "".
 */
function operandText(operand: ValueExpression, nameOf: NameOf): string {
  if ("literal" in operand) return valueText(operand.literal);
  if ("var" in operand) return operand.var || "…";
  const { from, to, field } = operand.relationship;
  return `${field} of ${nameOf(from)} → ${nameOf(to)}`;
}

/**
 * Brackets go around an "and" or "or" group only when it stands within another, as in "a == 1 and
 * (b == 2 or c == 3)". A negation writes its own brackets and therefore passes false.
 */
export function conditionText(stored: unknown, nameOf: NameOf): string {
  function textOf(condition: ConditionExpression, isInside: boolean): string {
    if ("arg" in condition) return `not (${textOf(condition.arg, false)})`;
    if ("left" in condition) {
      return `${operandText(condition.left, nameOf)} ${condition.op} ${operandText(condition.right, nameOf)}`;
    }
    const text = condition.args
      .map((arg) => textOf(arg, true))
      .join(condition.op === "&&" ? " and " : " or ");
    return isInside ? `(${text})` : text;
  }
  if (stored === undefined || stored === null) return "(no condition)";
  const condition = parseExpression(stored, { allowBlanks: true });
  return condition ? textOf(condition, false) : "(cannot be read)";
}

export function consequenceText(stored: unknown, nameOf: NameOf): string {
  if (!isConsequenceDraft(stored)) return "(cannot be read)";
  switch (stored.kind) {
    case "set-variable":
      return `${stored.variable || "…"} = ${operandText(stored.value, nameOf)}`;
    case "adjust-variable":
      return `${stored.variable || "…"} ${stored.op}= ${operandText(stored.by, nameOf)}`;
    case "quest-state":
      return `${QUEST_STATE_LABELS[stored.state]}: ${nameOf(stored.quest)}`;
    case "tag-mutate":
      return `${nameOf(stored.entry)} ${stored.op === "add" ? "+" : "−"} ${stored.tags.join(", ")}`;
    case "relationship-mutate":
      // With ??, a score of 0 is still shown. The type appears only where there is no score.
      return `${nameOf(stored.from)} → ${nameOf(stored.to)}: ${stored.op} ${stored.score ?? stored.type ?? ""}`;
  }
}
