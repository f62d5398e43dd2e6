/** An objective of a quest is called by its key, and what calls it follows when the key changes. */
import type { FrontMatter } from "../../../../common/entries.ts";
import {
  isFilledText,
  isMapping,
  ownValue,
  recordsIn,
  textOrEmpty,
} from "../../../../common/unknown-values.ts";
import { wikiLinkTarget } from "../wiki-links.ts";

export interface RenamedObjective {
  questId: string;
  before: string;
  after: string;
}

/**
 * The fields of a quest that change when one of its objectives, already renamed in `objectives`, had another key: its
 * rewards, and every marker and consequence of the quest that completes it. Nothing follows while either key is
 * another objective's too, and no reward is written over.
 */
export function withObjectiveKey(
  quest: Readonly<Record<string, unknown>>,
  renamed: RenamedObjective,
): Partial<FrontMatter> {
  const { before, after } = renamed;
  const keys = recordsIn(quest["objectives"]).map(({ id }) => id);
  const isClear = !keys.includes(before) && keys.indexOf(after) === keys.lastIndexOf(after);
  if (before === after || before === "" || after === "" || !isClear) return {};
  const completes = completesObjective(renamed);
  const followed = withReferences(
    quest,
    (record) =>
      completes(record) || (record["marker"] === "complete-objective" && record["objective"] === before),
    after,
  );
  const rewards = ownValue({ ...quest, ...followed }, "rewards");
  const moved = withRewardsMoved(rewards, before, after);
  return moved === rewards ? followed : { ...followed, rewards: moved };
}

/** The same for any other entry, whose consequences can complete an objective of that quest. */
export function withObjectiveOfOther(
  entry: Readonly<Record<string, unknown>>,
  renamed: RenamedObjective,
): Partial<FrontMatter> {
  return withReferences(entry, completesObjective(renamed), renamed.after);
}

/** The objectives that kept their words and got another key between two versions of a quest. */
export function renamedObjectives(previous: FrontMatter, next: FrontMatter): RenamedObjective[] {
  const [old, now] = [previous, next].map((quest) => recordsIn(quest["objectives"])) as [Row[], Row[]];
  const goneFrom = (rows: readonly Row[], others: readonly Row[]) =>
    rows.filter(
      ({ id, description }) =>
        isFilledText(id) && isFilledText(description) && !others.some((one) => one["id"] === id),
    );
  const [gone, added] = [goneFrom(old, now), goneFrom(now, old)];
  return gone.flatMap(({ id, description }) => {
    const alike = (rows: readonly Row[]) => rows.filter((one) => one["description"] === description);
    const [heir] = alike(added);
    // Of two that say the same, nobody can tell which became which.
    if (!heir || alike(added).length > 1 || alike(gone).length > 1) return [];
    return { questId: String(next["id"]), before: String(id), after: String(heir["id"]) };
  });
}

type Row = Record<string, unknown>;

const completesObjective =
  ({ questId, before }: RenamedObjective) =>
  ({ kind, quest, objective }: Row): boolean =>
    kind === "quest-state" &&
    objective === before &&
    (wikiLinkTarget(quest) ?? textOrEmpty(quest).trim()) === questId;

/** The fields that hold consequences, with the new key in every record that names the objective. */
function withReferences(entry: Readonly<Row>, isReference: (record: Row) => boolean, after: string): Row {
  function followed(value: unknown): unknown {
    if (Array.isArray(value)) return kept(value, value.map(followed));
    if (!isMapping(value)) return value;
    const parts = Object.entries(value).map(([key, part]) => [key, followed(part)] as const);
    const isSame = parts.every(([key, part]) => part === value[key]);
    const record = isSame ? value : Object.fromEntries(parts);
    return isReference(record) ? { ...record, objective: after } : record;
  }
  const changed: Row = {};
  for (const key of ["graph", "failures", "rewards"]) {
    const value = ownValue(entry, key);
    const next = followed(value);
    if (next !== value) changed[key] = next;
  }
  return changed;
}

const kept = (before: readonly unknown[], after: readonly unknown[]) =>
  after.every((part, place) => part === before[place]) ? before : after;

function withRewardsMoved(rewards: unknown, before: string, after: string): unknown {
  const byObjective = isMapping(rewards) ? rewards["on_objective"] : undefined;
  if (!isMapping(rewards) || !isMapping(byObjective)) return rewards;
  if (!Object.hasOwn(byObjective, before) || Object.hasOwn(byObjective, after)) return rewards;
  const moved = Object.entries(byObjective).map(([key, list]) => [key === before ? after : key, list]);
  return { ...rewards, on_objective: Object.fromEntries(moved) };
}
