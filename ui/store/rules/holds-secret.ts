import type { LoadedEntry } from "../loaded-entry.ts";
import type { SpoilerThreshold } from "./spoilers.ts";
import { entryForThreshold, isEntryHidden } from "./visible-entries.ts";

/** Whether the filter hides the entry, or a passage or a field of it. A model that read it whole may tell that. */
export function holdsSecret(row: LoadedEntry, threshold: SpoilerThreshold): boolean {
  if (threshold === "all") return false;
  const [shown, whole] = [entryForThreshold(row, threshold), entryForThreshold(row, "all")];
  return (
    isEntryHidden(row, threshold) ||
    shown.body !== whole.body ||
    JSON.stringify(shown.entry) !== JSON.stringify(whole.entry)
  );
}
