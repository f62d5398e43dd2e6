/** What the random tables screen rolls on. */
import { counted } from "../../../common/display-words.ts";
import type { EnumList } from "../../../common/one-file.ts";
import type { RandomFilterSet } from "../../../common/random-filter-sets.ts";
import { applyBrowserFilters } from "../../entries/apply-filters.ts";
import { readSortKey } from "../../entries/sort-keys.ts";
import { filterSetToBrowserFilters } from "../../store/browser-filters.ts";
import { currentDraftWorld } from "../../store/edit-drafts.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import { searchEntries } from "../../store/entry-search.ts";
import type { AnyEntry } from "../../store/loaded-entry.ts";
import { hasWeights } from "./weighted-draw.ts";

export type RollSource = "entries" | "list";

/** `all`, `type:` and an entry type, or `set:` and the id of a saved filter set. */
export type EntryScope = "all" | `type:${string}` | `set:${string}`;

export const randomTablesSource = (address: URLSearchParams): RollSource =>
  address.get("source") === "entries" ? "entries" : "list";

/** The entries that can come up, each as likely as any other. */
export function entryRollPool(
  entries: readonly AnyEntry[],
  scope: EntryScope,
  sets: readonly RandomFilterSet[],
  options: { leaveOutFollowUps: boolean },
): readonly AnyEntry[] {
  const set = scope.startsWith("set:") ? sets.find(({ id }) => `set:${id}` === scope) : undefined;
  const pool = entriesInScope(entries, scope, set);
  return options.leaveOutFollowUps || set?.exclude_stubs
    ? pool.filter(({ entry }) => entry["needs_followup"] !== true)
    : pool;
}

function entriesInScope(
  entries: readonly AnyEntry[],
  scope: EntryScope,
  set: RandomFilterSet | undefined,
): readonly AnyEntry[] {
  if (scope === "all") return entries.filter(({ type }) => type !== "asset");
  if (scope.startsWith("type:")) return entryIndexOf(entries).byType.get(scope.slice("type:".length)) ?? [];
  // A set that was deleted meanwhile has no entries.
  if (!set) return [];
  const { search, ...filters } = filterSetToBrowserFilters(set.filters, readSortKey);
  return applyBrowserFilters(search.trim() === "" ? entries : searchEntries(entries, search), filters);
}

export function rollDisplayName({ entry }: AnyEntry): string {
  return typeof entry.name === "string" && entry.name.trim() !== "" ? entry.name : entry.id;
}

/** The list to open: the address's, else the one rolled on last, else the first. */
export function chooseRollList(
  ids: readonly string[],
  fromAddress: string | null,
  remembered: string | null,
): string | null {
  const wanted = [fromAddress, remembered].find((id) => id !== null && ids.includes(id));
  return wanted ?? ids[0] ?? null;
}

export function rollListLabel(list: EnumList): string {
  const count = list.values.length;
  const weighted = hasWeights(list) ? " · weighted" : "";
  return `${list.name} · ${counted(count, "value")}${weighted}`;
}

const lastListKey = (): string | null => {
  const world = currentDraftWorld();
  return world ? `halvek.randomTables.lastList:${world}` : null;
};

export function rememberedRollList(): string | null {
  const key = lastListKey();
  try {
    return (key && localStorage.getItem(key)) || null;
  } catch {
    return null;
  }
}

export function rememberRollList(id: string): void {
  const key = lastListKey();
  try {
    if (key) localStorage.setItem(key, id);
  } catch {
    // The next visit begins at the first list; that is all.
  }
}
