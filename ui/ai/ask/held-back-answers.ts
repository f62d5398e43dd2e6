import type { AssistantMessage } from "../../../common/ai/assistant.ts";
import { SPOILER_THRESHOLDS, type SpoilerThreshold } from "../../../common/settings.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import type { AnyEntry, LoadedEntry } from "../../store/loaded-entry.ts";
import { holdsSecret } from "../../store/rules/holds-secret.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";

/** For each entry that the model was given, the rows that this may have been: several where an older answer tells no type. */
export function entriesReadFor<Row extends AnyEntry>(
  { retrievedEntryIds = [], retrievedEntryTypes = [] }: AssistantMessage,
  entries: readonly Row[],
): (readonly Row[])[] {
  return retrievedEntryIds.map((id, place) => {
    const type = retrievedEntryTypes[place];
    return (entryIndexOf(entries).byId.get(id) ?? []).filter(
      (row) => type === undefined || row.type === type,
    );
  });
}

/**
 * The ids of the answers that may tell what the filter hides: those made under a wider filter from entries with a
 * secret, or from entries that this world does not have, and those that had such an answer before them to go on.
 */
export function heldBackAnswers(
  messages: readonly AssistantMessage[],
  entries: readonly LoadedEntry[],
  threshold: SpoilerThreshold,
): Set<string> {
  const held = new Set<string>();
  if (threshold === "all") return held;
  const isHidden = (rows: readonly LoadedEntry[]) => rows.some((row) => isEntryHidden(row, threshold));
  // A long conversation draws on the same few entries again and again.
  const known = new Map<LoadedEntry, boolean>();
  const hasSecret = (row: LoadedEntry): boolean => {
    const answer = known.get(row) ?? holdsSecret(row, { entries, threshold });
    known.set(row, answer);
    return answer;
  };
  const mayHoldSecret = (rows: readonly LoadedEntry[]) => rows.length === 0 || rows.some(hasSecret);
  const noWider = SPOILER_THRESHOLDS.slice(0, SPOILER_THRESHOLDS.indexOf(threshold) + 1);
  for (const message of messages) {
    const { id, role, content, spoilerThreshold = "all" } = message;
    if (role !== "assistant" || content === "") continue;
    const read = entriesReadFor(message, entries);
    const mayTell = noWider.includes(spoilerThreshold)
      ? // An entry can have been hidden since.
        read.some(isHidden)
      : held.size > 0 || read.some(mayHoldSecret);
    if (mayTell) held.add(id);
  }
  return held;
}
