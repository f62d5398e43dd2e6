/*
 * Works out which fields of a quest have to be patched after an objective's key has changed, and
 * returns them without writing to the quest. The two keys are checked first; then the graph, the
 * failures and the rewards are walked to their full depth. Parts without a change keep their
 * identity all the way up, and the final comparison depends on that to leave untouched fields out
 * of the result.
 */
import type { FrontMatter } from "../../../common/entries.ts";
import { ownValue } from "../../../common/unknown-values.ts";
import { linkedId } from "../../editing/form/stored-shapes.ts";
import { isPlainRecord } from "../../store/rules/plain-record.ts";
import { recordsIn, textOrEmpty } from "../../store/rules/stored-values.ts";

/**
 * The fields of a quest that change when one of its objectives, already renamed in `objectives`, had another key: its
 * rewards, and every marker and consequence of the quest that completes it. Nothing follows while either key is
 * another objective's too, and no reward is written over.
 */
export function withObjectiveKey(
  quest: Readonly<Record<string, unknown>>,
  questId: string,
  before: string,
  after: string,
): Partial<FrontMatter> {
  const keys = recordsIn(quest["objectives"]).map(({ id }) => id);
  // `objectives` already holds the new key, so the old one must be gone and the new one must not
  // occur twice. Renaming "a" to "b" beside another "b" gives ["b", "b"]: first index 0, last
  // index 1, so nothing follows.
  const isClear = !keys.includes(before) && keys.indexOf(after) === keys.lastIndexOf(after);
  if (before === after || before === "" || after === "" || !isClear) return {};

  // A consequence must also point to this quest, since another quest may use the same objective
  // key.
  const isNamedBy = ({ objective, marker, kind, quest: about }: Record<string, unknown>) =>
    objective === before &&
    (marker === "complete-objective" || (kind === "quest-state" && linkedId(textOrEmpty(about)) === questId));
  function followed(value: unknown): unknown {
    if (Array.isArray(value)) return kept(value, value.map(followed));
    if (!isPlainRecord(value)) return value;
    const parts = Object.entries(value).map(([key, part]) => [key, followed(part)] as const);
    const isSame = parts.every(([key, part]) => part === value[key]);
    const record = isSame ? value : Object.fromEntries(parts);
    // The inner parts have been followed by now, so a record that names the objective itself keeps
    // the changes made below it.
    return isNamedBy(record) ? { ...record, objective: after } : record;
  }

  const changed: Record<string, unknown> = {};
  for (const key of ["graph", "failures", "rewards"]) {
    const value = followed(ownValue(quest, key));
    const next = key === "rewards" ? withRewardsMoved(value, before, after) : value;
    if (next !== ownValue(quest, key)) changed[key] = next;
  }
  return changed;
}

const kept = (before: readonly unknown[], after: readonly unknown[]) =>
  after.every((part, place) => part === before[place]) ? before : after;

function withRewardsMoved(rewards: unknown, before: string, after: string): unknown {
  const byObjective = isPlainRecord(rewards) ? rewards["on_objective"] : undefined;
  if (!isPlainRecord(rewards) || !isPlainRecord(byObjective)) return rewards;
  if (!Object.hasOwn(byObjective, before) || Object.hasOwn(byObjective, after)) return rewards;
  // Renaming inside the entries keeps a textual key in its place; deleting and adding it would
  // move it to the end.
  const moved = Object.entries(byObjective).map(([key, list]) => [key === before ? after : key, list]);
  return { ...rewards, on_objective: Object.fromEntries(moved) };
}
