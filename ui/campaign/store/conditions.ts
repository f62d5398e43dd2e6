/** The conditions of combatants, and how they meet the game system's own list of them. */
import { type Condition, readCondition } from "../../../common/campaign/table-words.ts";
import type { StoredCondition } from "./encounter-record.ts";

/** Empty in a world whose game system names none. */
export type ConditionNames = readonly string[];

const sameName = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();

const stored = ({ name, value }: Condition): StoredCondition => ({
  id: name,
  ...(value !== undefined && { value }),
});

/** For a condition that somebody else asks for: where the game system has a list, it must be on it. */
export function resolveCondition(names: ConditionNames, condition: Condition): StoredCondition | null {
  const name = names.length === 0 ? condition.name : names.find((known) => sameName(known, condition.name));
  return name === undefined ? null : stored({ ...condition, name });
}

/** "slowed 2". The game master may name any condition, on the list or not. */
export function typedCondition(names: ConditionNames, typed: string): StoredCondition | null {
  const [, name = typed, digits] = /^(.*\S)\s+(\d{1,6})$/.exec(typed.trim()) ?? [];
  const condition = readCondition({ name, value: digits === undefined ? undefined : Number(digits) });
  return condition && (resolveCondition(names, condition) ?? stored(condition));
}

export function namedCondition(names: ConditionNames, { id, value }: StoredCondition): Condition {
  return {
    name: names.find((known) => sameName(known, id)) ?? id,
    ...(Number.isSafeInteger(value) && { value: value! }),
  };
}

/** A condition that is there already takes the new number, in its place. */
export function withCondition(
  conditions: readonly StoredCondition[],
  added: StoredCondition,
): readonly StoredCondition[] {
  const index = conditions.findIndex(({ id }) => sameName(id, added.id));
  if (index < 0) return [...conditions, added];
  return conditions[index]!.value === added.value ? conditions : conditions.with(index, added);
}
