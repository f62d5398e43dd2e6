/** The rules for what a quest carries beside its graph. */

import { displayWords } from "../../../../common/display-words.ts";
import type { FrontMatter } from "../../../../common/entries.ts";
import { isFilledText, isMapping, listOrNone } from "../../../../common/unknown-values.ts";
import type { ReportFinding } from "../entry-warning.ts";
import { expressionReporter } from "./expression-findings.ts";
import type { DeclaredVariable } from "./expression-checks.ts";
import { asText } from "../stored-values.ts";

const STATUSES = ["not-started", "available", "in-progress", "complete", "failed"];
const DIFFICULTIES = ["trivial", "easy", "medium", "hard", "epic", "variable"];

/**
 * A finding does not stop the check, so one objective can get several: a second "Find" without a
 * description is reported for its format, its repetition and its description.
 */
export function checkQuest(quest: FrontMatter, report: ReportFinding): void {
  checkWord("status", quest["status"], STATUSES, report);
  checkWord("difficulty", quest["difficulty"], DIFFICULTIES, report);
  const seen = new Set<string>();
  listOrNone(quest["objectives"]).forEach((objective, index) => {
    if (!isMapping(objective)) return;
    const { id: key, description } = objective;
    // An objective without a filled key gets no finding for that, but its description is still
    // checked below.
    if (isFilledText(key)) {
      const field = `objectives[${index}].id`;
      // "find-key_2" passes; "2nd-key" and "Find" do not.
      if (!/^[a-z][a-z\d_-]*$/.test(key)) {
        const message = `Objective key "${key}" must start with a lowercase letter and use only lowercase letters, digits, hyphens and underscores.`;
        report(field, "quest-objective-id-format", message);
      }
      if (seen.has(key)) {
        report(field, "quest-objective-id-unique", `Objective key "${key}" is used twice in this quest.`);
      }
      seen.add(key);
    }
    // Covers a description that is missing, not text, or only spaces. The message counts from 1
    // and the field from 0: `objectives[0]` is "Objective 1".
    if (typeof description !== "string" || description.trim() === "") {
      const message = `Objective ${index + 1} has no description.`;
      report(`objectives[${index}].description`, "quest-objective-description-required", message);
    }
  });
}

function checkWord(
  field: "status" | "difficulty",
  value: unknown,
  words: readonly string[],
  report: ReportFinding,
): void {
  // An absent word is allowed. The field also forms the rule's name: a status outside the list
  // gives `quest-status-invalid`.
  if (value === undefined || value === null || words.includes(asText(value))) return;
  const label = field === "status" ? "Status" : "Difficulty";
  const choices = words.map(displayWords).join(", ");
  report(
    field,
    `quest-${field}-invalid`,
    `${label} "${asText(value)}" is not valid. Choose one of: ${choices}.`,
  );
}

/**
 * Hands each stored expression to one of two reporters, with its path as a list of keys and
 * indexes. Values go over as stored, so a reporter gets undefined where a field is absent.
 */
export function checkQuestExpressions(
  quest: FrontMatter,
  variables: ReadonlyMap<string, DeclaredVariable>,
  report: ReportFinding,
): void {
  const { condition, consequences } = expressionReporter({ variables }, report);
  listOrNone(quest["objectives"]).forEach((objective, index) => {
    if (isMapping(objective)) {
      condition(objective["completion_condition"], ["objectives", index, "completion_condition"]);
    }
  });
  listOrNone(quest["prerequisites"]).forEach((prerequisite, index) => {
    if (isMapping(prerequisite)) {
      condition(prerequisite["condition"], ["prerequisites", index, "condition"]);
    }
  });
  const { rewards } = quest;
  if (isMapping(rewards)) {
    consequences(rewards["on_complete"], ["rewards", "on_complete"]);
    // The keys of this mapping become the last part of the path; anything but a mapping counts as
    // empty.
    const perObjective = isMapping(rewards["on_objective"]) ? rewards["on_objective"] : {};
    for (const [key, list] of Object.entries(perObjective)) {
      consequences(list, ["rewards", "on_objective", key]);
    }
  }
  // Stands outside the block above, so failures are checked for a quest without rewards too.
  consequences(quest["failures"], ["failures"]);
}
