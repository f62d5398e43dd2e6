import type { AssistantMessage } from "../../../common/ai/assistant.ts";
import { SPOILER_THRESHOLDS, type SpoilerThreshold } from "../../../common/settings.ts";
import { entryIndexOf } from "../../store/entry-index.ts";
import type { LoadedEntry } from "../../store/loaded-entry.ts";
import { holdsSecret } from "../../store/rules/holds-secret.ts";
import { isEntryHidden } from "../../store/rules/visible-entries.ts";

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
  // Entries of two types can share an id, and either may have been read.
  const { byId } = entryIndexOf(entries);
  const isHidden = (entryId: string): boolean =>
    byId.get(entryId)?.some((row) => isEntryHidden(row, threshold)) === true;
  // A long conversation draws on the same few entries again and again.
  const known = new Map<string, boolean>();
  const mayHoldSecret = (entryId: string): boolean => {
    const answer =
      known.get(entryId) ?? byId.get(entryId)?.some((row) => holdsSecret(row, threshold)) ?? true;
    known.set(entryId, answer);
    return answer;
  };
  const noWider = SPOILER_THRESHOLDS.slice(0, SPOILER_THRESHOLDS.indexOf(threshold) + 1);
  for (const { id, role, content, retrievedEntryIds = [], spoilerThreshold = "all" } of messages) {
    if (role !== "assistant" || content === "") continue;
    const mayTell = noWider.includes(spoilerThreshold)
      ? // An entry can have been hidden since.
        retrievedEntryIds.some(isHidden)
      : held.size > 0 || retrievedEntryIds.some(mayHoldSecret);
    if (mayTell) held.add(id);
  }
  return held;
}
