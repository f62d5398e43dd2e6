/** How secret an entry is, and whether a reader chose to see that much. */
import { SPOILER_THRESHOLDS, type SpoilerThreshold } from "./settings.ts";

/** Stands for the name of an entry that the reader chose not to see. */
export const HIDDEN_ENTRY = "Hidden entry";

export const SPOILER_LEVELS = ["public", "teased", "revealed", "hidden"] as const;
export type SpoilerLevel = (typeof SPOILER_LEVELS)[number];

export const SPOILER_LEVEL_RANK: Readonly<Record<SpoilerLevel, number>> = {
  public: 0,
  teased: 1,
  revealed: 2,
  hidden: 3,
};

const HIGHEST_RANK_SHOWN: ReadonlyMap<string, number> = new Map([
  ["public", 0],
  ["teased", 1],
  ["revealed", 2],
  ["all", 3],
]);

/** An unknown level outranks every known one, so a misspelt level hides rather than shows. */
export function rankOf(level: unknown): number {
  const known = SPOILER_LEVELS.find((name) => name === level);
  return known ? SPOILER_LEVEL_RANK[known] : Infinity;
}

export function spoilerVisible(level: unknown, threshold: SpoilerThreshold): boolean {
  return rankOf(level ?? "public") <= (HIGHEST_RANK_SHOWN.get(threshold) ?? -1);
}

/** Whether a filter shows no more than another. One that nobody has noted may have shown everything. */
export const showsNoMore = (one: SpoilerThreshold = "all", other: SpoilerThreshold): boolean =>
  SPOILER_THRESHOLDS.slice(0, SPOILER_THRESHOLDS.indexOf(other) + 1).includes(one);
