/** When each rule of a world was last checked. The window keeps it: it is nothing that a collaborator needs. */
import { isMapping, isText } from "../../../common/unknown-values.ts";

const keyOf = (folder: string) => `halvek.highscribe.ruleCheckTimes:${folder}`;
const olderKeyOf = (folder: string) => `devadidov.ruleCheckTimes:${folder}`;

/** By rule id. What cannot be read counts as never checked. */
export function readRuleCheckTimes(folder: string | null): ReadonlyMap<string, string> {
  if (folder === null) return new Map();
  try {
    const stored: unknown = JSON.parse(localStorage.getItem(keyOf(folder)) ?? moveOlderKey(folder) ?? "{}");
    const pairs = Object.entries(isMapping(stored) ? stored : {});
    return new Map(pairs.filter((pair): pair is [string, string] => isText(pair[1])));
  } catch {
    return new Map();
  }
}

function moveOlderKey(folder: string): string | null {
  const text = localStorage.getItem(olderKeyOf(folder));
  if (text === null) return null;
  localStorage.setItem(keyOf(folder), text);
  localStorage.removeItem(olderKeyOf(folder));
  return text;
}

export function noteRuleChecks(folder: string, ruleIds: readonly string[], time: string): void {
  if (ruleIds.length === 0) return;
  const times = Object.fromEntries([
    ...readRuleCheckTimes(folder),
    ...ruleIds.map((id) => [id, time] as const),
  ]);
  try {
    localStorage.setItem(keyOf(folder), JSON.stringify(times));
  } catch (error) {
    console.warn("[devadidov] /highscribe: the times of the checks were not kept:", error);
  }
}
