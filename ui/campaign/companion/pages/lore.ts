/** Shared entries in words: their names, their fields, and their family. */
import type { CurrentGenerationDto } from "../../../../common/campaign/hosted/wire-types.ts";
import type { SharedEntry } from "../../../../common/campaign/shared-payload.ts";
import type { KinRelation } from "../../../../common/campaign/table-words.ts";
import { isMapping, isText, shown } from "../../../../common/unknown-values.ts";
import { humanizeLabel } from "../../../widgets/labels.ts";
import type { TableOutcome } from "../client/table-client.ts";
import { parsePublicationPayload } from "../table/publication-readers.ts";

const NOT_SET = "Not set";
/**
 * Levels 0 to 8 are written out. Anything at level 9 except a missing value becomes "…", which
 * bounds the recursion.
 */
const DEEPEST = 8;

/**
 * Flattens a value of any shape into one line, calling itself for list items and mapping values.
 * An empty list or mapping gives an empty string, which an enclosing list drops: `[null, []]`
 * reads "Not set", with no trailing comma.
 */
function inWords(value: unknown, depth = 0): string {
  if (value === null || value === undefined) return NOT_SET;
  if (depth > DEEPEST) return "…";
  if (Array.isArray(value))
    return value
      .map((item) => inWords(item, depth + 1))
      .filter(Boolean)
      .join(", ");
  if (!isMapping(value)) return shown(value);
  return Object.entries(value)
    .map(([key, item]) => `${humanizeLabel(key)}: ${inWords(item, depth + 1)}`)
    .join("; ");
}

export function fieldValueText(value: unknown): string {
  // Only text that opens like a JSON list or object is parsed; other text and values go straight
  // into words. A result with no words, as from `[]`, becomes "Not set".
  if (!isText(value) || !/^\s*[[{]/.test(value)) return inWords(value) || NOT_SET;
  try {
    return inWords(JSON.parse(value)) || NOT_SET;
  } catch {
    // Text such as "[sic] old" opens with a bracket but does not parse, so it is kept word for
    // word.
    return value;
  }
}

/**
 * The fallback phrase is for a missing name only; a name that is present but null reads "Not set".
 */
export const entryTitle = ({ fields: { name } }: SharedEntry): string =>
  name === undefined ? "Something you have heard of" : fieldValueText(name);

/**
 * The name is left out because entryTitle already shows it. An entry with only a name therefore
 * gives an empty list, which EntryPage checks for.
 */
export function entryFacts({ fields }: SharedEntry): (readonly [string, string])[] {
  return Object.entries(fields)
    .filter(([key]) => key !== "name")
    .map(([key, value]) => [humanizeLabel(key), fieldValueText(value)] as const);
}

/**
 * Reads a link from its other end: whoever lists the focus as their child is a parent of the
 * focus.
 */
const INVERSE: Record<KinRelation, KinRelation> = {
  parent: "child",
  child: "parent",
  spouse: "spouse",
  sibling: "sibling",
};

/** A link on either side is enough. Each person shows once, where their first link puts them. */
export function familyGroups(
  entries: readonly SharedEntry[],
  focus: SharedEntry,
): Record<KinRelation, SharedEntry[]> {
  // Holds the people who can still be placed; the loop below takes each one out once handled.
  const byUid = new Map(entries.map((entry) => [entry.projectionUid, entry]));
  // Links that point at the focus from other entries, turned round so that they read from the
  // focus like its own.
  const theirs = entries.flatMap(({ projectionUid, kin = [] }) =>
    kin
      .filter(({ to }) => to === focus.projectionUid)
      .map(({ relation }) => ({ to: projectionUid, relation: INVERSE[relation] })),
  );
  const groups: Record<KinRelation, SharedEntry[]> = { parent: [], spouse: [], sibling: [], child: [] };
  // Taken out first, so that a link from the focus to itself places nobody.
  byUid.delete(focus.projectionUid);
  // The focus's own links come first and so win when the two sides disagree. A link to someone who
  // is not in the list is skipped.
  for (const { to, relation } of [...(focus.kin ?? []), ...theirs]) {
    const relative = byUid.get(to);
    if (relative) groups[relation].push(relative);
    byUid.delete(to);
  }
  return groups;
}

export type LoreRefresh =
  | { kind: "ok"; entries: readonly SharedEntry[] }
  | { kind: "running" | "empty" | "stale" | "unavailable" | "unreadable" };

export function loreRefreshRead(answer: TableOutcome<CurrentGenerationDto>, onScreen: number): LoreRefresh {
  if (answer.outcome !== "ok") return { kind: "unavailable" };
  const { value } = answer;
  // Checked before the bytes, so that entries of another generation do not reach the page. No
  // generation at all counts as stale, while the right generation without bytes is "empty".
  if (value.generation === null || value.generation !== onScreen) return { kind: "stale" };
  if (value.bytes === null) return { kind: "empty" };
  const payload = parsePublicationPayload(value.bytes);
  return payload ? { kind: "ok", entries: payload.entries } : { kind: "unreadable" };
}

/**
 * "ok" and "empty" have no line, so the paragraph that shows this text stays blank for them.
 */
export const LORE_REFRESH_LINES: Partial<Record<LoreRefresh["kind"], string>> = {
  running: "Refreshing the lore you can read…",
  stale: "The campaign changed. Refreshing the latest lore…",
  unavailable: "Entry details could not be refreshed. Shared summaries remain available below.",
  unreadable: "Tavro could not read the latest entry details. Shared summaries remain available below.",
};
